// Conversions of whole documents, in three tables that are fetched on every use (Core::GetTable). After Start, which
// answers 0 when the engine cannot do the work, BrioSupport::IsTableReady tells so too. Once started, the work ends
// with End on every path. Threads may convert at the same time. Other rules: raruziv.h.
#pragma once

#include "engine/api/codes_services.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

struct CoreFlattenRecord;
struct CoreSaveRecord;

struct CorePdfARecord {
  FIELD(0, uint64_t, size, sizeof(CorePdfARecord));
  FIELD(8, Bool16, removeAnnotations);
  FIELD(10, Bool16, abortOnFontErrors);  // else fonts are substituted
  FIELD(12, Bool16, abortOnXfa);         // else the form is removed
  RESERVED(14, 48);
  FIELD(48, Bool16, skipValidation);    // of the result
  FIELD(50, uint16_t, resolution, 72);  // dpi, of what must become an image
  RESERVED(52, 56);
  FIELD(56, CoreTextHandle, profileDescription);  // of the output; null: sRGB
  RESERVED(64, 72);
};
static_assert(sizeof(CorePdfARecord) == 72);

struct CorePdfXRecord {
  FIELD(0, uint64_t, size, sizeof(CorePdfXRecord));
  FIELD(8, Bool16, removeAnnotations);
  FIELD(10, Bool16, abortOnXfa);  // else the form is removed
  RESERVED(12, 40);
  FIELD(40, CoreTextHandle, profileDescription);  // of the output; null: the default CMYK output profile
};
static_assert(sizeof(CorePdfXRecord) == 48);

struct CoreFlattenPagesRecord {
  FIELD(0, uint64_t, size, sizeof(CoreFlattenPagesRecord));
  FIELD(8, CoreFlattenRecord const*, flatten);  // outlines, resolutions and overprint (quillery.h)
  FIELD(16, float, quality, 100);               // 0 to 100; 100 keeps as much as possible as vectors
  RESERVED(20, 40);
  FIELD(40, CoreTextHandle, profileDescription);  // of the blending space; null: the page's own
  FIELD(48, ColorCompressionScheme, colorCompression);
  FIELD(52, ColorCompressionScheme, grayCompression);
  FIELD(56, MonoCompressionScheme, monoCompression, MonoCompressionScheme::MonoCCITTGroup4Compression);
  FIELD(60, ImageQuality, colorQuality, ImageQuality::High);
  FIELD(64, ImageQuality, grayQuality, ImageQuality::High);
  RESERVED(68, 72);
};
static_assert(sizeof(CoreFlattenPagesRecord) == 72);

// PDF/A and PDF/X.
namespace PDFProcessor {

inline constexpr Slot<Table::PDFProcessor, 1, Bool16()> Start{};

// Writes a PDF/A version of `source` into `*target`, an empty document that the caller made, and leaves `source` as it
// was. 1: done, and `save` holds the flags and version to save it with. 0: the document cannot comply; the caller
// closes `*target`. Never a mere label.
inline constexpr Slot<Table::PDFProcessor, 3,
                      Bool16(CoreDoc source, CoreDoc* target, PdfAType kind, CorePdfARecord const* options,
                             CoreSaveRecord* save)>
    ConvertToPdfA{};

// The same for PDF/X.
inline constexpr Slot<Table::PDFProcessor, 6,
                      Bool16(CoreDoc source, CoreDoc* target, PdfXType kind, CorePdfXRecord const* options,
                             CoreSaveRecord* save)>
    ConvertToPdfX{};

// Why the last of these conversions on this thread has answered 0: a sentence without its full stop, in UTF-8, owned by
// the engine until the next one.
inline constexpr Slot<Table::PDFProcessor, 5, char const*()> GetReason{};

// Why a document that one of them has made follows its standard no more, and does not name it any longer, since it was
// saved last: the same kind of sentence, empty when nothing has changed about that.
inline constexpr Slot<Table::PDFProcessor, 7, char const*(CoreDoc doc)> GetNewFault{};
inline constexpr Slot<Table::PDFProcessor, 4, void()> End{};

}  // namespace PDFProcessor

// Transparency flattening.
namespace VEZudozizur {

inline constexpr Slot<Table::VEZudozizur, 1, Bool16()> Start{};

// Makes the pages look the same without transparency, both ends included; `last` below `first` does nothing. Pages
// without transparency stay untouched. `*result` is the number of pages changed.
inline constexpr Slot<Table::VEZudozizur, 5,
                      void(CoreDoc doc, int32_t first, int32_t last, int32_t* result,
                           CoreFlattenPagesRecord const* options)>
    FlattenPages{};
inline constexpr Slot<Table::VEZudozizur, 3, void()> End{};

}  // namespace VEZudozizur

// Documents from XPS files.
namespace DOV2OZU {

inline constexpr Slot<Table::DOV2OZU, 1, Bool16()> Start{};

// A document with live text, one reference, in `*result`; null when the file gives none. `settings` holds
// "PDFSettings", the path of the conversion settings file, of which only the image quality counts, and
// "PDFSettingsLang", always "ENU".
inline constexpr Slot<Table::DOV2OZU, 2,
                      void(CoreMap settings, void* reserved1, CorePath path, void* reserved2, CoreDoc* result,
                           void* reserved3)>
    ConvertXps{};
inline constexpr Slot<Table::DOV2OZU, 3, void()> End{};

}  // namespace DOV2OZU
