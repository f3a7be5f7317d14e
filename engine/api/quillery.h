// The engine on one thread: its end, its temporary path, drawing switches, and printing.
#pragma once

#include "engine/api/codes_drawing.h"
#include "engine/api/codes_printing.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

using CorePrintCancelProc = Bool16 (*)(void* reserved, void* data);  // non-zero stops the job

// `stage` is a PrintStage or FlattenStage, as `phase` says; a null phase does not reach the caller. The answer is not
// used.
using CorePrintProgressProc = Bool16 (*)(int32_t page, int32_t pageCount, float progress, char const* phase,
                                         int32_t stage, void* data);

// What handlers of AddNotification really are.
using CoreBeforePageProc = void (*)(CoreDoc document, int32_t page, void* reserved, void* data);
using CoreAfterPageProc = void (*)(CoreDoc document, int32_t page, void* reserved1, void* reserved2, void* data);

// Transparency flattening, with the defaults for printing.
struct CoreFlattenRecord {
  FIELD(0, uint64_t, size, sizeof(CoreFlattenRecord));
  RESERVED(8, 12);
  FIELD(12, Bool16, useTextOutlines);
  FIELD(14, Bool16, unnamed14, 1);
  FIELD(16, Bool16, unnamed16, 1);
  FIELD(18, Bool16, convertStrokesToOutlines);
  FIELD(20, Bool16, clipComplexRegions, 1);
  RESERVED(22, 24);
  FIELD(24, float, internalDpi, 300);
  FIELD(28, float, externalDpi, 144);
  FIELD(32, float, unnamed32, 800);
  FIELD(36, int32_t, unnamed36, 250);
  FIELD(40, int32_t, unnamed40, 0x00500078);
  RESERVED(44, 48);
  FIELD(48, Bool16, preserveOverprint, 1);
  RESERVED(50, 52);
  FIELD(52, int32_t, maxPageFlatteningTime);  // seconds; 0 is no limit
};
static_assert(sizeof(CoreFlattenRecord) == 56);

// Printing options.
struct CorePrintRecord {
  FIELD(0, uint64_t, size, sizeof(CorePrintRecord));
  FIELD(8, CorePageRangeRecord const*, pageRanges);  // none: all pages
  FIELD(16, uint32_t, pageRangeCount);
  FIELD(20, Bool16, shrinkToFit, 1);
  FIELD(22, Bool16, expandToFit);
  FIELD(24, Bool16, rotateAndCenter, 1);
  FIELD(26, PrintWhat, printWhat);
  FIELD(28, PrintAnnots, printWhatAnnot);
  FIELD(30, Bool16, emitPs, 1);
  FIELD(32, int32_t, psLevel, 2);  // 1 is written as 2
  FIELD(36, OutputType, outputType);
  FIELD(38, int16_t, incBaseFonts);  // this and the other inc…: what is used is included in any case
  FIELD(40, int16_t, incEmbeddedFonts);
  FIELD(42, int16_t, incType1Fonts);
  FIELD(44, Bool16, unnamed44, 1);
  FIELD(46, int16_t, incTrueTypeFonts);
  FIELD(48, int16_t, incCidFonts);
  FIELD(50, int16_t, incProcsets);
  FIELD(52, int16_t, incOtherResources);
  RESERVED(54, 60);
  FIELD(60, Bool16, unnamed60, 1);
  FIELD(62, Bool16, emitTtFontsFirst);
  FIELD(64, Bool16, setPageSize);
  FIELD(66, Bool16, unnamed66, 1);
  FIELD(68, Bool16, unnamed68, 1);
  FIELD(70, Bool16, emitColorSeps);
  FIELD(72, Bool16, binaryOk, 1);
  FIELD(74, Bool16, useSubFileDecode);
  FIELD(76, Bool16, emitRawData);
  FIELD(78, Bool16, ttAsT42);
  FIELD(80, float, scale, 100);  // percent
  RESERVED(84, 86);
  FIELD(86, Bool16, emitHalftones);
  RESERVED(88, 90);
  FIELD(90, Bool16, centerCropBox, 1);
  FIELD(92, Bool16, emitSeparableImagesOnly);
  FIELD(94, Bool16, emitDeviceExtGState, 1);
  FIELD(96, FixedRect, boundingBox);
  FIELD(112, Bool16, useFontAliasNames);
  FIELD(114, Bool16, emitPageRotation);
  FIELD(116, Bool16, reverse);
  RESERVED(118, 128);
  FIELD(128, Bool16, emitPageClip);
  FIELD(130, Bool16, emitTransfer);
  FIELD(132, Bool16, emitBg);
  FIELD(134, Bool16, emitUcr);
  FIELD(136, int16_t, farEastFontOpt);  // no effect
  FIELD(138, Bool16, suppressCjkSubstitution);
  FIELD(140, Bool16, suppressCsa);
  RESERVED(142, 148);
  FIELD(148, Duplex, duplex);
  FIELD(150, int16_t, doTiling);  // no effect
  RESERVED(152, 160);
  FIELD(160, Bool16, rotate);
  FIELD(162, Bool16, hostBasedCm);
  RESERVED(164, 424);
  FIELD(424, Bool16, saveVm);
  FIELD(426, Bool16, doOpp);
  FIELD(428, int32_t, suppressOppWhenNoSpots);  // no effect
  FIELD(432, Bool16, optimizeForSpeed, 1);
  FIELD(434, Bool16, brokenCrds);
  FIELD(436, Bool16, useMaxVm);
  RESERVED(438, 440);
  FIELD(440, int32_t, lastWidth);
  FIELD(444, int32_t, lastHeight);
  FIELD(448, int32_t, bitmapResolution, 300);    // dpi
  FIELD(452, int32_t, gradientResolution, 150);  // dpi
  FIELD(456, int32_t, transparencyQuality, 80);  // 0 raster to 100 keep vectors
  RESERVED(460, 464);
  FIELD(464, CoreOCContext, context);  // null: the document's own
  FIELD(472, Bool16, applyOcgPrintOverrides);
  FIELD(474, Bool16, useFullResolutionJp2kData);
  FIELD(476, Bool16, emitInRipSeps);
  RESERVED(478, 480);
  FIELD(480, PageMarks, whichMarks);
  FIELD(484, Bool16, westernMarksStyle);
  FIELD(486, Bool16, doProofing);
  RESERVED(488, 744);
  FIELD(744, Bool16, inkBlack);
  FIELD(746, Bool16, paperWhite);
  FIELD(748, Bool16, useExecForm);
  RESERVED(750, 752);
  FIELD(752, CoreFlattenRecord const*, flatten);  // transparency flattening
  FIELD(760, Bool16, negative);
  FIELD(762, MirrorPrint, mirrorPrint);
  FIELD(764, int32_t, numCollatedCopies);
  FIELD(768, Bool16, emitFlatness);
  RESERVED(770, 772);
  FIELD(772, int32_t, trapType);  // no effect
  FIELD(776, Bool16, ttAsCidT2);
  RESERVED(778, 780);
  FIELD(780, int32_t, markStyle);  // no effect
  FIELD(784, float, lineWidth);
  FIELD(788, Bool16, macQdPrinter);
  RESERVED(790, 808);
  FIELD(808, Bool16, disableFlattening);
  RESERVED(810, 832);
};
static_assert(sizeof(CorePrintRecord) == 832);

struct CorePaperRecord {
  FIELD(0, double, width);  // points
  FIELD(8, double, height);
};

// What a printer has, for jobs whose pages lie on different paper.
struct CorePrinterRecord {
  FIELD(0, uint64_t, size, sizeof(CorePrinterRecord));
  FIELD(8, CorePaperRecord const*, papers);
  FIELD(16, uint32_t, paperCount);
  FIELD(20, uint32_t, trayCount);
  FIELD(24, char const* const*, trays);  // PostScript that chooses each of them
  FIELD(32, int32_t, usualTray);         // counted from 1, for pages that ask for none; 0: as the printer does it
};
static_assert(sizeof(CorePrinterRecord) == 40);

// What to print and where to. Texts are NUL-terminated or null. Pages count from 0: the options' page ranges are
// printed; without any, startPage to endPage; when that is 0, all from startPage on. Where both records hold an option,
// a value here that is not 0 wins.
struct CorePrintJobRecord {
  FIELD(0, uint32_t, size, sizeof(CorePrintJobRecord));
  FIELD(4, Bool16, emitToFile);  // write PostScript to the stream
  RESERVED(6, 8);
  FIELD(8, CorePrintRecord const*, options);
  FIELD(16, CoreStream, stream);                             // for PostScript
  FIELD(24, uint16_t, paperWidth, PrintNotSet::PaperSize);   // points
  FIELD(26, uint16_t, paperHeight, PrintNotSet::PaperSize);  // points
  RESERVED(28, 40);
  FIELD(40, Bool16, emitToPrinter);
  RESERVED(42, 96);
  FIELD(96, int32_t, startPage);
  FIELD(100, int32_t, endPage);
  FIELD(104, int32_t, shrinkToFit);
  FIELD(108, int32_t, printAnnots);  // a PrintAnnots
  FIELD(112, int32_t, psLevel);
  FIELD(116, int32_t, copies);  // 0 is one copy
  FIELD(120, int32_t, binaryOk);
  FIELD(124, int32_t, emitHalftones);
  FIELD(128, int32_t, reverse);
  FIELD(132, int32_t, farEastFontOpt);
  FIELD(136, int32_t, transQuality);
  FIELD(140, int32_t, doOpp);
  FIELD(144, CorePrintCancelProc, cancel);  // or null
  FIELD(152, void*, cancelData);
  FIELD(160, int32_t, startResult);  // no effect
  RESERVED(164, 168);
  FIELD(168, char16_t const*, inFileName);
  FIELD(176, char16_t const*, outFileName);  // the printer's output goes into this file
  FIELD(184, char16_t const*, deviceName);
  FIELD(192, char16_t const*, driverName);
  FIELD(200, char16_t const*, portName);
  FIELD(208, CorePrinterRecord const*, printer);  // null: takes any paper, and counts its trays from 1
  RESERVED(216, 264);
  FIELD(264, CorePrintProgressProc, progress);  // or null
  FIELD(272, void*, progressData);
};
static_assert(sizeof(CorePrintJobRecord) == 280);

namespace Quillery {

// ---- The engine on this thread --------------------------------------------------------------------------------------

// Ends the engine on this thread: closes the documents still open and frees all that the thread holds. The thread's
// block stays readable. Does nothing on a thread that is not started.
inline constexpr Slot<Table::Quillery, 38, void()> EndThread{};

// Temporary files go into the directory of `path` under unique names, readable by the user only; its file name is not
// used. Null goes back to the system's default. The caller keeps and frees `path`.
inline constexpr Slot<Table::Quillery, 5, void(CoreFileSystem const* fileSystem, CorePath path)> SetTempPath{};

// The path last set, borrowed; null after a reset and before the first.
inline constexpr Slot<Table::Quillery, 6, CorePath(CoreFileSystem const* fileSystem)> GetTempPath{};

// ---- Drawing switches of this thread --------------------------------------------------------------------------------

// Sets the smoothing of RARuziv::DrawPageWithRecord.
inline constexpr Slot<Table::Quillery, 17, void(SmoothSwitches flags)> SetSmoothing{};
inline constexpr Slot<Table::Quillery, 19, SmoothSwitches()> GetSmoothing{};

// Keeps thin lines visible and of even width.
inline constexpr Slot<Table::Quillery, 54, void(Bool16 on)> SetThinLineHeuristics{};
inline constexpr Slot<Table::Quillery, 55, Bool16()> GetThinLineHeuristics{};

// ---- Drawing --------------------------------------------------------------------------------------------------------

// The same drawing as KXExtras::DrawPage, from single arguments: a null buffer asks for the bytes needed, a second call
// draws.
inline constexpr Slot<Table::Quillery, 26,
                      uint32_t(CorePage page, DrawFlags flags, FixedMatrix const* matrix, FixedRect const* update,
                               SmoothFlags smoothing, Atom colorSpace, int32_t bitsPerComponent,
                               FixedRect const* destination, void* buffer, uint32_t size, CoreCancelProc cancel,
                               void* cancelData)>
    DrawPage{};

// ---- Printing -------------------------------------------------------------------------------------------------------

// Writes PostScript to the job's stream, or prints to the named printer or into its output file. With neither
// emitToFile nor emitToPrinter it prints. Raises when it fails, Cancelled when it was cancelled.
inline constexpr Slot<Table::Quillery, 42, void(CoreDoc document, CorePrintJobRecord* job)> PrintDocument{};

// Calls the handler around each page that PrintDocument prints. Any other notification is accepted and never called.
inline constexpr Slot<Table::Quillery, 32,
                      void(PrintNotification notification, void* reserved, CoreProc handler, void* clientData)>
    AddNotification{};

// Takes the same four arguments. An unknown registration is ignored.
inline constexpr Slot<Table::Quillery, 33,
                      void(PrintNotification notification, void* reserved, CoreProc handler, void* clientData)>
    RemoveNotification{};

}  // namespace Quillery
