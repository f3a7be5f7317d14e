// What the other tables leave out: drawing into a buffer, font embedding, text runs, the optimiser and the thread's
// tolerance switches.
#pragma once

#include "engine/api/codes_color.h"
#include "engine/api/codes_drawing.h"
#include "engine/api/codes_errors.h"
#include "engine/api/codes_services.h"
#include "engine/api/content_records.h"
#include "engine/api/large_pages.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// One drawing into a buffer. Pixels are interleaved, 8 bits per component, in the order of the color space:
// DeviceGray, DeviceRGB, DeviceRGBA, DeviceCMYK, or one byte per ink for DeviceN. Each row starts on a multiple of 4
// bytes. The bitmap is as large as the destination's width and height, rounded. The matrix already holds the page's
// rotation.
struct CoreDrawRecord {
  FIELD(0, uint32_t, size, sizeof(CoreDrawRecord));
  RESERVED(4, 32);
  FIELD(32, void*, buffer);           // null: only ask for the bytes needed
  FIELD(40, CoreCancelProc, cancel);  // or null
  FIELD(48, void*, cancelData);
  FIELD(56, uint64_t, bufferSize);
  FIELD(64, Atom, colorSpace);  // its name; "ICCBased" with `profile`
  FIELD(68, int32_t, bitsPerComponent, 8);
  FIELD(72, SmoothFlags, smoothing);
  FIELD(76, DrawFlags, flags);
  FIELD(80, Bool16, ignoreCopyPermission);  // draw although the document forbids copying
  FIELD(82, Bool16, areRowsClosed);         // they follow each other without a gap
  RESERVED(84, 88);
  FIELD(88, FloatRect const*, destination);  // in pixels
  FIELD(96, FloatRect const*, update);       // in page space; no clipping when it equals `destination`
  FIELD(104, FloatMatrix const*, matrix);    // page space to bitmap
  FIELD(112, CoreProfile, profile);          // of the output, or null
  FIELD(120, RenderIntent, intent, RenderIntent::RelativeColorimetric);
  RESERVED(124, 128);
  FIELD(128, CoreOCContext, context);  // null: the document's own
  FIELD(136, uint8_t, inkCount);
  RESERVED(137, 144);
  FIELD(144, uint8_t const*, inkCountToo);       // the same number
  FIELD(152, CoreInkRecord const*, inks);        // in plane order
  FIELD(160, CoreRenderProgressProc, progress);  // or null
  FIELD(168, void*, progressData);
};
static_assert(sizeof(CoreDrawRecord) == 176);

// The texts may be null and stay the engine's. `object` is null.
using CoreReportProc = void (*)(ReportKind kind, EngineError code, CoreTextHandle message, CoreTextHandle detail,
                                CoreMap object, void* data);

// Who hears of the progress of font embedding.
struct CoreEmbedFontsRecord {
  FIELD(0, uint64_t, size, sizeof(CoreEmbedFontsRecord));
  FIELD(8, CoreProgressRecord const*, monitor);  // or null
  FIELD(16, void*, monitorData);
  FIELD(24, CoreCancelProc, cancel);  // or null
  FIELD(32, void*, cancelData);
  FIELD(40, CoreReportProc, report);  // or null
  FIELD(48, void*, reportData);
  RESERVED(56, 72);
};
static_assert(sizeof(CoreEmbedFontsRecord) == 72);

// A picture file's picture, as an image.
struct CoreFilePictureRecord {
  FIELD(0, CoreElement, image);    // upright in its size; whoever hears of it owns the reference
  FIELD(8, int32_t, orientation);  // of its data, as in Exif: how they must be turned
  FIELD(12, Bool16, isDamaged);    // some of it is not what it was
  RESERVED(14, 16);
};
static_assert(sizeof(CoreFilePictureRecord) == 16);
using CoreFilePictureProc = Bool16 (*)(CoreFilePictureRecord const* picture, void* data);  // 0 stops

struct CoreSeenImageRecord {
  FIELD(0, uint32_t, width);  // that of its mask, where this is larger; so is the height
  FIELD(4, uint32_t, height);
  FIELD(8, uint32_t, components);
  FIELD(12, uint32_t, bits);
  FIELD(16, CoreStream, samples);  // "Decode" is applied; the caller closes both streams before the image goes
  FIELD(24, CoreStream, opacity);  // a byte for each pixel, 255 where it is opaque; null when all are
};
static_assert(sizeof(CoreSeenImageRecord) == 32);

namespace KXExtras {

// ---- Drawing --------------------------------------------------------------------------------------------------------

// Answers the bytes needed for a null buffer, 0 for an empty destination; else draws and answers the same number. A
// cancel raises Cancelled.
inline constexpr Slot<Table::KXExtras, 3, uint64_t(CorePage page, CoreDrawRecord const* record)> DrawPage{};

// The CMYK profile in which this page is drawn, until the page is released. Takes its own reference.
inline constexpr Slot<Table::KXExtras, 30, void(CorePage page, CoreProfile profile)> SetPageProfile{};

// Whether device colors are calibrated as for printing. For this thread.
inline constexpr Slot<Table::KXExtras, 31, void(Bool16 on)> SetPrintCalibration{};

// ---- Tolerance of this thread ---------------------------------------------------------------------------------------

// Whether documents with XFA forms may be opened; if not, opening one raises XfaNotAccepted. Off at first.
inline constexpr Slot<Table::KXExtras, 16, void(Bool16 on)> SetAcceptXFA{};
inline constexpr Slot<Table::KXExtras, 17, Bool16()> GetAcceptXFA{};

// Whether malformed objects are accepted with a best guess. Damaged cross-reference tables are repaired in any case.
// Off at first.
inline constexpr Slot<Table::KXExtras, 28, void(uint8_t on)> SetRelaxedSyntax{};
inline constexpr Slot<Table::KXExtras, 29, Bool16()> GetRelaxedSyntax{};

// ---- Fonts and text -------------------------------------------------------------------------------------------------

// Embeds every font of the document that is not embedded, as a subset with widths and ToUnicode. Reports a font that it
// cannot find or may not embed and goes on.
inline constexpr Slot<Table::KXExtras, 11, void(CoreDoc document, EmbedFlags flags, CoreEmbedFontsRecord const* record)>
    EmbedAllFonts{};

// The same for the fonts listed. The list may be null when `count` is 0.
inline constexpr Slot<Table::KXExtras, 12,
                      void(CoreDoc document, CoreDocFont const* fonts, int32_t count, EmbedFlags flags,
                           CoreEmbedFontsRecord const* record)>
    EmbedFonts{};

// Non-zero when the font can show every character. Otherwise writes the UTF-16 index of the first one it cannot, unless
// the pointer is null. A null font shows nothing but the empty text.
inline constexpr Slot<Table::KXExtras, 18, Bool16(CoreFont font, CoreTextHandle text, int32_t* firstMissing)>
    CanShowText{};

// Puts the characters of a line into the order in which they stand from left to right, as runs of text hold them.
inline constexpr Slot<Table::KXExtras, 1008, void(CoreTextHandle line)> OrderText{};

// A new run; the caller owns the reference. Encodes the text through the font and raises when the font is null or lacks
// a character. The sizes are those of the records.
inline constexpr Slot<Table::KXExtras, 20,
                      CoreElement(CoreTextHandle string, CoreFont font, CoreGraphicStateRecord const* graphicState,
                                  uint32_t graphicStateSize, CoreTextStateRecord const* textState,
                                  uint32_t textStateSize, FixedMatrix const* matrix)>
    CreateTextRun{};

// Makes a run as CreateTextRun does and puts it into the text element after run `after` (ContentPosition). `kind` is 1,
// a run.
inline constexpr Slot<Table::KXExtras, 19,
                      void(CoreElement text, int32_t kind, int32_t after, CoreTextHandle string, CoreFont font,
                           CoreGraphicStateRecord const* graphicState, uint32_t graphicStateSize,
                           CoreTextStateRecord const* textState, uint32_t textStateSize, FixedMatrix const* matrix)>
    AddTextRun{};

// Replaces `text` with the run's Unicode text.
inline constexpr Slot<Table::KXExtras, 21, void(CoreElement run, CoreTextHandle text)> GetRunText{};

// Gives the run another text in its font. Raises when that lacks a new character.
inline constexpr Slot<Table::KXExtras, 1011, void(CoreElement run, CoreTextHandle text)> SetRunText{};

// Non-zero for the last word of a column or block of text.
inline constexpr Slot<Table::KXExtras, 7, Bool16(CoreWord word)> IsLastWordInRegion{};

// ---- Streams and content --------------------------------------------------------------------------------------------

// Works as Qor::NewStream, on an existing stream. A null dictionary keeps the entries that do not describe the data;
// another one is put over them.
inline constexpr Slot<Table::KXExtras, 10,
                      void(QorObj stream, CoreStream source, int32_t start, int32_t encode, QorObj dictionary,
                           QorObj filterParameters, int32_t length)>
    ReplaceStreamData{};

// Writes the form's new content (ZURIdidWrite::SetFormContent) into its XObject stream, with resources and bounding
// box.
inline constexpr Slot<Table::KXExtras, 37, void(CoreElement form)> UpdateForm{};

// The element's XObject stream.
inline constexpr Slot<Table::KXExtras, 23, void(CoreElement postScript, QorObj* stream)> GetPostScriptStream{};

// A new image with the palette applied, in the palette's base space, 8 bits per component. The caller owns the
// reference.
inline constexpr Slot<Table::KXExtras, 51, CoreElement(CoreElement image)> ExpandIndexedImage{};

// Image XObject in the thread's temporary document, of pixels with 8 bits for each component. It takes them over, and
// packs them with "FlateDecode" when somebody wants them as they are stored.
inline constexpr Slot<Table::KXExtras, 1004,
                      CoreElement(CoreImageRecord const* info, DoubleMatrix const* matrix, CoreColorSpace space,
                                  PictureBytes* samples)>
    CreateImageOfPixels{};

// Picture files (kx_extras_pictures.h): each picture as an image in the store; a null one is that of the thread's
// temporary document.
inline constexpr Slot<Table::KXExtras, 1010, void(CoreFile file, QorDoc store, CoreFilePictureProc take, void* data)>
    ImportPictures{};

// The samples of such an image where they lie, for as long as no other call is made. Null for others, and where there
// are not so many bytes of them.
inline constexpr Slot<Table::KXExtras, 1009, void const*(CoreElement image, uint64_t size)> LendSamples{};

// A new image that shows the same in the same place, with other pixels or another filter. Pixels are the nearest ones,
// each so many of the old ones from the one before. Null `filters` leave it in its own kind: a JPEG picture stays one.
inline constexpr Slot<Table::KXExtras, 1005,
                      CoreElement(CoreElement image, double stepX, double stepY, CoreFilterListRecord const* filters)>
    RemakeImage{};

// What is seen of an image, for picture files. Whoever takes no opacity gets samples as they are stored, with the matte
// that may be mixed into them. All is turned by the orientation, which counts as in Exif: 1 leaves it as it is.
inline constexpr Slot<Table::KXExtras, 1006,
                      void(CoreElement image, Bool16 takesOpacity, int32_t orientation, CoreSeenImageRecord* seen)>
    OpenSeenImage{};

// How its colors are converted that the device does not have.
inline constexpr Slot<Table::KXExtras, 1014, void(CoreElement image, Atom intent)> SetImageIntent{};

// Raises when nothing of its data can be read.
inline constexpr Slot<Table::KXExtras, 1007, void(CoreElement image)> CheckImageData{};

// ---- What belongs to no document, and how long it lives. Numbers from 1000 on
// ----------------------------------------

// The thread's document for whatever callers make without one. It stays the engine's: no reference is given. The value
// holds for the call; later ones may get another document, as long as nobody holds this one or an object in it.
inline constexpr Slot<Table::KXExtras, 1000, CoreDoc()> GetTemporaryDocument{};

// Callers hold the objects that they keep from one call to the next: those of the temporary document, and new streams,
// are destroyed once nobody holds them and nothing that is held or saved leads to them. 1: LetGoOfObject is due later,
// 0: the object lives as long as its document in any case.
inline constexpr Slot<Table::KXExtras, 1001, Bool16(QorObj object)> HoldObject{};
inline constexpr Slot<Table::KXExtras, 1002, void(QorObj object)> LetGoOfObject{};

// Says that no call is under way on the thread: a time to destroy what nobody holds.
inline constexpr Slot<Table::KXExtras, 1003, void()> EndCall{};

// ---- Optimiser ------------------------------------------------------------------------------------------------------

// Writes an optimised copy and leaves the document as it was. The target changes only when the copy is complete:
// neither a failure nor a cancel spoils it. Raises when it fails, Cancelled when it was cancelled.
inline constexpr Slot<Table::KXExtras, 38,
                      void(CoreDoc document, CorePath path, CoreFileSystem const* fileSystem, CoreOptimizer settings,
                           CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel,
                           void* cancelData)>
    Optimize{};

// New settings with the engine's defaults.
inline constexpr Slot<Table::KXExtras, 39, CoreOptimizer()> CreateOptimizer{};

// Runs on any thread, also after the engine has ended there. Ignores null.
inline constexpr Slot<Table::KXExtras, 40, void(CoreOptimizer settings)> DestroyOptimizer{};

// Resolutions are in dpi: above `maxResolution`, images are brought to `resampleTo`. Raises for an unknown kind.
inline constexpr Slot<Table::KXExtras, 45,
                      void(CoreOptimizer settings, OptimizerImageKind imageKind, int16_t maxResolution,
                           int16_t resampleTo, ImageCompression recompression, ImageQuality quality)>
    SetImageSettings{};
inline constexpr Slot<Table::KXExtras, 46,
                      void(CoreOptimizer settings, OptimizerImageKind imageKind, int16_t* maxResolution,
                           int16_t* resampleTo, ImageCompression* recompression, ImageQuality* quality)>
    GetImageSettings{};

// Raises for an unknown option.
inline constexpr Slot<Table::KXExtras, 47, void(CoreOptimizer settings, OptimizerOption option, uint8_t on)>
    SetOptimizerOption{};

// Exactly 1 or 0; 0 for an unknown option.
inline constexpr Slot<Table::KXExtras, 48, uint16_t(CoreOptimizer settings, OptimizerOption option)>
    GetOptimizerOption{};

// ---- Signatures -----------------------------------------------------------------------------------------------------

// Non-zero when a signature field holds a signature, or the catalog has one for usage rights.
inline constexpr Slot<Table::KXExtras, 52, Bool16(CoreDoc document)> HasSignature{};

}  // namespace KXExtras
