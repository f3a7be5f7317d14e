%{
#include "services/print_user_params.h"
%}

// An option in the record that the engine reads.
%define OPTION(TYPE, FIELD, NAME)
  FIELD_AT(TYPE, record.FIELD, NAME)
%enddef

/// What is printed of a document, and how. These settings belong to the `PrintUserParams` that they came from, or stand
/// by themselves.
EXPORT(PrintParams)
class CPrintParams {
 public:
  /// Creates settings for all pages, which become smaller where the paper is too small.
  CPrintParams();
  ~CPrintParams();

  /// The pages to print, in this order. When there are none, `PrintUserParams.StartPage` and `PrintUserParams.EndPage`
  /// count. The list is a copy: set a changed one again.
  PROPERTY(std::vector<PDPageRange>, PageRanges)
  /// Whether the last page is printed first.
  OPTION(bool, reverse, Reverse)
  /// The number of copies, one complete copy after the other; 0 for one. `PrintUserParams.NCopies` counts instead where
  /// it is set.
  OPTION(int32_t, numCollatedCopies, NumCollatedCopies)
  /// The sides of the paper that are used.
  OPTION(Duplex, duplex, Duplex)
  /// The parts of a page that are printed.
  OPTION(PrintWhat, printWhat, PrintWhat)
  /// The annotations that are printed. Those without an appearance look as in `Page.GetImage`.
  OPTION(PrintAnnots, printWhatAnnot, PrintWhatAnnot)
  /// The layers to print; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext *, OptionalContentContext)
  /// Whether layers decide themselves if they are printed.
  OPTION(bool, applyOcgPrintOverrides, ApplyOCGPrintOverrides)

  /// The size of the pages in percent.
  OPTION(float, scale, Scale)
  /// Whether pages that are larger than the paper become smaller.
  OPTION(bool, shrinkToFit, ShrinkToFit)
  /// Whether pages that are smaller than the paper become larger.
  OPTION(bool, expandToFit, ExpandToFit)
  /// Whether wide pages are turned on tall paper, and tall ones on wide paper, and all are centered.
  OPTION(bool, rotateAndCenter, RotateAndCenter)
  /// Whether pages are centered on the paper.
  OPTION(bool, centerCropBox, CenterCropBox)
  /// Whether pages are turned by 90 degrees.
  OPTION(bool, rotate, Rotate)
  /// Whether paper as large as each page is asked for. Where the printer does not have it, it uses its usual paper. Set
  /// this for `Document.ExportAsPostScript`, too, unless whoever prints the file chooses the paper: without it, the
  /// file does not name any, and programs that convert it cut off what is larger than theirs.
  OPTION(bool, setPageSize, SetPageSize)
  /// The part of each page that is printed, in the page's own space; empty for everything that viewers show.
  PROPERTY(CRect, BoundingBox)
  /// Whether pages are mirrored.
  OPTION(MirrorPrint, mirrorPrint, Mirrorprint)
  /// Whether white is printed for black, and black for white.
  OPTION(bool, negative, Negative)

  /// The version of PostScript that is written, 2 or 3. Choose 3 for programs that make PDF files of it: from 2, images
  /// with transparency get faint lines across them.
  OPTION(int32_t, psLevel, PsLevel)
  /// Whether a page is written for a printer, or to be placed in other documents.
  OPTION(OutputType, outputType, OutputType)
  /// Whether images may have any bytes. Otherwise the PostScript is text, which takes more room, but works everywhere.
  OPTION(bool, binaryOk, BinaryOK)
  /// Has no effect: data always say where they end.
  OPTION(bool, useSubFileDecode, UseSubFileDecode)
  /// Whether images that occur several times stay in the memory of the printer, with `OptimizeForSpeed` and from
  /// `PsLevel` 3 on. Otherwise they are written each time.
  OPTION(bool, useExecForm, UseExecForm)
  /// Whether fonts are written once, before all pages. Otherwise each page has its own, so that it can be cut out of
  /// the file.
  OPTION(bool, optimizeForSpeed, OptimizeForSpeed)
  /// Whether TrueType fonts are written before all others.
  OPTION(bool, emitTtFontsFirst, EmitTTFontsFirst)
  /// Whether TrueType fonts are written as they are, as fonts of Type 42, with the hints that make them clear on coarse
  /// printers. Otherwise printers get their outlines.
  OPTION(bool, ttAsT42, TTasT42)
  /// Whether TrueType fonts are written as they are, as CIDFonts of Type 2. This takes `PsLevel` 3; below it has no
  /// effect.
  OPTION(bool, ttAsCidT2, TTasCIDT2)

  /// Whether there is a sheet for each ink.
  OPTION(bool, emitColorSeps, EmitColorSeps)
  /// Whether the printer makes a sheet for each ink. This takes `PsLevel` 3.
  OPTION(bool, emitInRipSeps, EmitInRipSeps)
  /// Whether gray and CMYK are written in place of RGB, so that other programs can separate the inks.
  OPTION(bool, emitSeparableImagesOnly, EmitSeparableImagesOnly)
  /// Whether inks that are printed over others show their effect on printers that cannot print so. What that changes
  /// becomes an image; all else stays as it is.
  OPTION(bool, doOpp, DoOPP)
  /// Has no effect: all colors except spot inks are converted before they reach the printer.
  OPTION(bool, hostBasedCm, HostBasedCM)
  /// Has no effect: only colors of devices and inks are written.
  OPTION(bool, suppressCsa, SuppressCSA)
  /// Whether the document's own halftones are written. With `EmitColorSeps`, each ink has its usual angle.
  OPTION(bool, emitHalftones, EmitHalftones)
  /// Whether transfer functions of the document are left to the printer. Otherwise its colors are changed before they
  /// are written.
  OPTION(bool, emitTransfer, EmitTransfer)
  /// Whether the document's way to make black ink is written.
  OPTION(bool, emitBg, EmitBG)
  /// Whether the document's way to remove other inks below black is written.
  OPTION(bool, emitUcr, EmitUCR)
  /// Whether the precision that the document wants for curves is written.
  OPTION(bool, emitFlatness, EmitFlatness)
  /// Whether inks are printed over others where the document says so. Otherwise they cover each other.
  OPTION(bool, emitDeviceExtGState, EmitDeviceExtGState)

  /// Whether pages with transparency, which printers do not know, are refused: printing fails.
  OPTION(bool, disableFlattening, DisableFlattening)
  /// At 0, a page with transparency becomes one image; otherwise only what is transparent does.
  OPTION(int32_t, transparencyQuality, TransparencyQuality)
  /// The pixels per inch of text and lines that become images, because something transparent covers them.
  OPTION(int32_t, bitmapResolution, BitmapResolution)
  /// The pixels per inch of smooth shades, which become images at `PsLevel` 2.
  OPTION(int32_t, gradientResolution, GradientResolution)
  /// The pixels per inch of transparent things without text and lines.
  PROPERTY(float, FlattenInfoExternalDPI)
  /// Has no effect: JPEG 2000 images are always printed with all their pixels.
  OPTION(bool, useFullResolutionJp2kData, UseFullResolutionJP2KData)

  /// The marks printed beside the pages. They take half an inch on each side.
  OPTION(PageMarks, whichMarks, WhichMarks)
  /// Whether the marks of `WhichMarks` look as in the West.
  OPTION(bool, westernMarksStyle, WesternMarksStyle)
  /// The width of the lines of `WhichMarks`, in points; 0 for the usual width.
  OPTION(float, lineWidth, LineWidth)

  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incBaseFonts, IncBaseFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incEmbeddedFonts, IncEmbeddedFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incType1Fonts, IncType1Fonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incTrueTypeFonts, IncTrueTypeFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incCidFonts, IncCIDFonts)
  /// Has no effect: the procedures that are used are always written.
  OPTION(int16_t, incProcsets, IncProcsets)
  /// Has no effect: what is used is always written.
  OPTION(int16_t, incOtherResources, IncOtherResources)
  /// Has no effect: fonts of East Asia are written as others are.
  OPTION(int16_t, farEastFontOpt, FarEastFontOpt)
  /// Has no effect: another font always replaces a missing one.
  OPTION(bool, suppressCjkSubstitution, SuppressCJKSubstitution)
  /// Has no effect: fonts have names of their own.
  OPTION(bool, useFontAliasNames, UseFontAliasNames)
  /// Has no effect: PostScript in documents is never printed.
  OPTION(bool, emitPs, EmitPS)
  /// Has no effect.
  OPTION(bool, emitRawData, EmitRawData)
  /// Has no effect: pages leave nothing in the printer's memory.
  OPTION(bool, saveVm, SaveVM)
  /// Has no effect.
  OPTION(bool, useMaxVm, UseMaxVM)
  /// Has no effect.
  OPTION(bool, macQdPrinter, MacQDPrinter)
  /// Has no effect.
  OPTION(bool, brokenCrds, BrokenCRDs)
  /// Has no effect.
  OPTION(int32_t, lastWidth, LastWidth)
  /// Has no effect.
  OPTION(int32_t, lastHeight, LastHeight)
  /// Has no effect: a page is always one sheet.
  OPTION(int16_t, doTiling, DoTiling)
  /// Has no effect.
  OPTION(int32_t, trapType, TrapType)
  /// Has no effect.
  OPTION(int32_t, markStyle, MarkStyle)
  /// Has no effect.
  OPTION(int32_t, suppressOppWhenNoSpots, SuppressOPPWhenNoSpots)
  /// Has no effect.
  OPTION(bool, doProofing, DoProofing)
  /// Has no effect.
  OPTION(bool, inkBlack, InkBlack)
  /// Has no effect.
  OPTION(bool, paperWhite, PaperWhite)
  /// Has no effect: pages are always turned as viewers show them.
  OPTION(bool, emitPageRotation, EmitPageRotation)
  /// Has no effect: pages are always cut as viewers show them.
  OPTION(bool, emitPageClip, EmitPageClip)
};

%nodefaultctor CPaperSource;
/// A paper source of a printer. `PrintUserParams` know paper sources by their numbers.
EXPORT(PaperSource)
struct CPaperSource {
  ~CPaperSource();
};

/// What is printed, on which printer, and on which paper. An option that is set here counts, and not the one in
/// `PrintParams`, except for page ranges. An option that is false, 0 or `AsMarked` counts as not set: switch things off
/// in `PrintParams`.
EXPORT(PrintUserParams)
class CPrintUserParams {
 public:
  /// Creates settings for the whole document, without a printer.
  CPrintUserParams();
  ~CPrintUserParams();

  /// More options.
  PART(CPrintParams, PrintParams)

  /// The name of the printer; empty for the default one.
  FIELD(WString, DeviceName)
  /// The make and model of the printer; empty when it is not known.
  FIELD(WString, DriverName)
  /// The address of the printer. It has no effect: printers are found by their names.
  FIELD(WString, PortName)
  /// The title of what is printed; empty for the name of the document's file.
  FIELD(WString, InFileName)
  /// The path of a file that gets what the printer would; empty to print.
  FIELD(WString, OutFileName)
  /// Chooses the default printer and its usual paper. Throws when there is none.
  void UseDefaultPrinter(CDocument const& document);
  /// Chooses the default printer; there is no dialog. Returns false when there is none.
  bool PosePrintDialog(CDocument const& document);

  /// The width of the paper, in points; 65535 for the printer's usual one.
  OPTION(uint16_t, paperWidth, PaperWidth)
  /// The height of the paper, in points; 65535 for the printer's usual one.
  OPTION(uint16_t, paperHeight, PaperHeight)
  /// Chooses the smallest paper of the printer that has room for a page of this size. It counts until another size is
  /// set. Throws when none is large enough.
  void ChoosePaperSourceBySize(double width, double height);
  /// The number of the tray with the paper, counted from 1; 0 for the printer's usual one, -1 when it is not set.
  PROPERTY(int32_t, PaperSource)
  /// The names of the printer's trays. Throws when `DeviceName` is empty.
  std::vector<WString> EnumeratePaperSources();
  /// Finds the number of a tray. Both its name and what the printer or its server calls it, which is the same in all
  /// languages, will do: "Tray 2" or "tray-2". Throws when no tray has the name.
  int32_t PaperSourceIdByName(WString const& name);

  /// The first page to print, counted from 0.
  PROPERTY(int32_t, StartPage)
  /// The last page to print, counted from 0. While it is 0, all pages from `StartPage` on are printed: to print the
  /// first page alone, set `PrintParams.PageRanges`.
  PROPERTY(int32_t, EndPage)
  /// Whether the last page is printed first: 0 for no.
  OPTION(int32_t, reverse, Reverse)
  /// The number of copies; 0 for one.
  OPTION(int32_t, copies, NCopies)
  /// Whether each copy is printed completely before the next. Otherwise each page is printed several times.
  PROPERTY(bool, Collate)
  /// Whether pages that are larger than the paper become smaller.
  PROPERTY(bool, ShrinkToFit)
  /// The annotations that are printed.
  PROPERTY(PrintAnnots, PrintAnnots)

  /// Has no effect: the members of `Document` decide where the output goes.
  OPTION(bool, emitToFile, EmitToFile)
  /// Has no effect: the members of `Document` decide where the output goes.
  OPTION(bool, emitToPrinter, EmitToPrinter)
  /// The version of PostScript that is written, 2 or 3.
  OPTION(int32_t, psLevel, PsLevel)
  /// Whether images may have any bytes: 0 for no.
  OPTION(int32_t, binaryOk, BinaryOK)
  /// Whether the document's own halftones are written: 0 for no.
  OPTION(int32_t, emitHalftones, EmitHalftones)
  /// Whether only what is transparent becomes images, and not whole pages: 0 for no.
  OPTION(int32_t, transQuality, TransQuality)
  /// Whether inks that are printed over others show their effect: 0 for no.
  OPTION(int32_t, doOpp, DoOPP)
  /// Has no effect: fonts of East Asia are written as others are.
  PROPERTY(int16_t, FarEastFontOpt)
  /// Has no effect.
  OPTION(int32_t, startResult, StartResult)

  %csmethodmodifiers UpdateDevModeAndNamesFromPrintDlgInternal "internal";
  %csmethodmodifiers UpdateDevModeFromPrintUserParamsInternal "internal";
  %csmethodmodifiers UpdatePrintUserParamsFromDevModeInternal "internal";
  void UpdateDevModeAndNamesFromPrintDlgInternal(void *settings, void *names);
  void UpdateDevModeFromPrintUserParamsInternal();
  void UpdatePrintUserParamsFromDevModeInternal();
};
