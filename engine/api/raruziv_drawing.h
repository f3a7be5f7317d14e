// Drawing, inks, color settings and functions. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_drawing.h"
#include "engine/api/codes_printing.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// 0 stops. Passed through Core::MakeCallback. The record holds only during the call.
using CoreInkProc = Bool16 (*)(CoreInkRecord const* ink, void* data);

struct CoreWindowDrawRecord {
  FIELD(0, uint32_t, size, sizeof(CoreWindowDrawRecord));
  RESERVED(4, 16);
  FIELD(16, void*, surface);       // a cairo_t
  FIELD(24, FixedMatrix, matrix);  // page space to surface
  FIELD(48, DrawFlags, flags);
  FIELD(52, FixedRect, update);  // in page space; all 0 is everything
  RESERVED(68, 72);
  FIELD(72, CoreCancelProc, cancel);  // or null
  FIELD(80, void*, cancelData);
  FIELD(88, CoreOCContext, context);            // null: the document's own
  FIELD(96, CoreRenderProgressProc, progress);  // or null
  FIELD(104, void*, progressData);
};
static_assert(sizeof(CoreWindowDrawRecord) == 112);

struct CorePlateRecord {
  FIELD(0, uint64_t, size, sizeof(CorePlateRecord));
  FIELD(8, Atom, name);  // of the ink
  FIELD(12, PreviewOption, preview);
  RESERVED(13, 24);
  FIELD(24, CoreStream, stream);  // takes the plate's PostScript
  RESERVED(32, 48);
  FIELD(48, float, frequency, 60);  // of the screen, above 0
  FIELD(52, float, angle, 45);      // of the screen, 0 or more
  FIELD(56, InkType, type);
  RESERVED(57, 60);
  FIELD(60, int32_t, index);
  FIELD(64, float, density, 1);  // above 0
  FIELD(68, Atom, alias);        // Atom::Empty for none
};
static_assert(sizeof(CorePlateRecord) == 72);

struct CoreSeparationJobRecord {
  FIELD(0, uint64_t, size, sizeof(CoreSeparationJobRecord));
  FIELD(8, int32_t, psLevel, 2);
  FIELD(12, Bool16, binaryOk);
  FIELD(14, Bool16, emitAnnotations);
  FIELD(16, Bool16, emitHalftones, 1);
  FIELD(18, Bool16, emitTransfer, 1);
  FIELD(20, Bool16, emitSeparableImagesOnly);
  FIELD(22, Bool16, suppressCjkSubstitution);
  FIELD(24, EmitFontOption, fonts, EmitFontOption::All);
  FIELD(26, Bool16, ttAsT42);
  FIELD(28, Bool16, printerHasCjkFonts);
  RESERVED(30, 32);
  FIELD(32, int32_t, transparencyLevel, 75);  // 0 raster to 100 keep vectors
  FIELD(36, Bool16, useCmykWorkingSpace);
  FIELD(38, char[256], profileName);     // destination profile, NUL-terminated
  FIELD(294, Bool16, convertToProcess);  // as overprint preview does
  FIELD(296, int32_t, plateCount);
  RESERVED(300, 304);
  FIELD(304, CorePlateRecord* const*, plates);
  FIELD(312, CoreOCContext, context);    // null: the document's own
  FIELD(320, Bool16, applyPrintStates);  // of optional-content groups
  FIELD(322, Bool16, invert);
  FIELD(324, MirrorPrint, mirrorPrint);
  RESERVED(326, 328);
  FIELD(328, PageMarks, pageMarks);
  FIELD(332, Bool16, westernMarksStyle);
  RESERVED(334, 352);
};
static_assert(sizeof(CoreSeparationJobRecord) == 352);

namespace RARuziv {

// ---- Drawing onto a surface -----------------------------------------------------------------------------------------

// Draws with the settings of the record and the thread's drawing switches.
inline constexpr Slot<Table::RARuziv, 489, void(CorePage page, CoreWindowDrawRecord const* record)>
    DrawPageWithRecord{};

// Draws onto a cairo_t through the matrix, only inside `update`, in page space; all 0 is everything. A null surface
// raises.
inline constexpr Slot<Table::RARuziv, 151,
                      void(CorePage page, void* reserved, void* surface, DrawFlags flags, FixedMatrix const* matrix,
                           FixedRect const* update, CoreCancelProc cancel, void* cancelData)>
    DrawPage{};

// ---- Inks and separations -------------------------------------------------------------------------------------------

// Calls a CoreInkProc once per ink of the page, process inks first.
inline constexpr Slot<Table::RARuziv, 382, void(CorePage page, CoreCallback proc, void* data, int32_t reserved)>
    EnumInks{};

// Separates the page and writes each plate as PostScript to its stream. The caller closes the streams.
inline constexpr Slot<Table::RARuziv, 383, void(CorePage page, CoreSeparationJobRecord const* record)>
    MakeSeparations{};

// ---- Color settings of this thread ---------------------------------------------------------------------------------

// Off at first.
inline constexpr Slot<Table::RARuziv, 560, void(Bool16 on)> SetBlackPointCompensation{};
inline constexpr Slot<Table::RARuziv, 561, Bool16()> GetBlackPointCompensation{};

// What DeviceRGB means, in drawing and conversion. Copies the ICC profile; raises for one of another color family.
inline constexpr Slot<Table::RARuziv, 562, void(void const* profile, uint32_t size)> SetRgbWorkingSpace{};
inline constexpr Slot<Table::RARuziv, 563, void(void const* profile, uint32_t size)> SetCmykWorkingSpace{};
inline constexpr Slot<Table::RARuziv, 564, void(void const* profile, uint32_t size)> SetGrayWorkingSpace{};

// ---- Functions of PDF files -----------------------------------------------------------------------------------------

// Evaluates a function of type 0, 2, 3 or 4, clipped to "Domain" and "Range"; answers the number of outputs, at most
// 32, for which there must be room. Raises when the function takes another number of inputs.
inline constexpr Slot<Table::RARuziv, 647,
                      int32_t(QorObj function, float const* inputs, int32_t inputCount, float* outputs)>
    EvaluateFunctionWithCount{};

// The same, trusting the caller with the number of inputs.
inline constexpr Slot<Table::RARuziv, 349, int32_t(QorObj function, float const* inputs, float* outputs)>
    EvaluateFunction{};

}  // namespace RARuziv
