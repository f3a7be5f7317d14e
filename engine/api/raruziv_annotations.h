// Annotations, redaction and watermarks. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_annotations.h"
#include "engine/api/codes_services.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// One mark for redaction. Null pointers mean "not given", both ways. Blocks are made by BrioSupport::Allocate.
struct CoreRedactionRecord {
  FIELD(0, uint32_t, size, sizeof(CoreRedactionRecord));
  FIELD(4, int32_t, page);
  FIELD(8, FixedQuad*, quads);  // areas to remove
  FIELD(16, uint32_t, quadCount);
  RESERVED(20, 24);
  FIELD(24, CoreColorValueRecord*, redactedColor);  // of the area once redacted
  FIELD(32, CoreTextHandle, overlayText);
  FIELD(40, TextAlign, align);  // of the overlay text
  RESERVED(42, 48);
  FIELD(48, CoreColorValueRecord*, fillColor);  // of the mark; so are opacity and border
  FIELD(56, Fixed, fillOpacity);
  RESERVED(60, 64);
  FIELD(64, CoreColorValueRecord*, borderColor);
  FIELD(72, CoreColorValueRecord*, textColor);
  FIELD(80, Fixed, fontSize);
  RESERVED(84, 88);
  FIELD(88, CoreFont, font);   // not owned by the record
  FIELD(96, char*, fontName);  // when there is no font
  FIELD(104, Bool16, repeatText);
  FIELD(106, Bool16, scaleText);  // to fit
  RESERVED(108, 112);
  FIELD(112, CoreTextHandle, title);
  FIELD(120, CoreTextHandle, note);  // kept apart from "Contents"
};
static_assert(sizeof(CoreRedactionRecord) == 128);

struct CoreRedactionListRecord {
  FIELD(0, uint64_t, size, sizeof(CoreRedactionListRecord));  // not read
  FIELD(8, CoreAnnotation const*, marks);
  FIELD(16, int32_t, markCount);
  RESERVED(20, 40);
};
static_assert(sizeof(CoreRedactionListRecord) == 40);

// What a "DA" string says, such as "0 g /Helv 12 Tf".
struct CoreDefaultAppearanceRecord {
  FIELD(0, Atom, font, Atom::None);  // None: it names none
  FIELD(4, CoreColorValueRecord, color);
  FIELD(24, double, fontSize);
};
static_assert(sizeof(CoreDefaultAppearanceRecord) == 32);

// The place of a watermark.
struct CoreWatermarkRecord {
  FIELD(0, uint64_t, size, sizeof(CoreWatermarkRecord));
  FIELD(8, CorePageRangeRecord, pages, 0, PagePosition::ToEnd);
  FIELD(24, Bool16, fixedPrint);  // same place and size on every paper
  FIELD(26, Bool16, onTop, 1);    // above the page's content
  FIELD(28, Bool16, showOnScreen, 1);
  FIELD(30, Bool16, showInPrint, 1);
  FIELD(32, HorizAlign, horizAlign, HorizAlign::Center);
  FIELD(34, VertAlign, vertAlign, VertAlign::Middle);
  FIELD(36, float, horizValue);         // inward from the aligned edge; from the centre to the right
  FIELD(40, float, vertValue);          // inward from the aligned edge; from the centre up
  FIELD(44, Bool16, percentageValues);  // the two above in percent of the page, else in points
  RESERVED(46, 48);
  FIELD(48, float, scale, 0.5);  // factor on the watermark's own size
  FIELD(52, float, rotation);    // degrees, counter-clockwise
  FIELD(56, float, opacity, 1);  // 0 to 1
  RESERVED(60, 104);
};
static_assert(sizeof(CoreWatermarkRecord) == 104);

struct CoreWatermarkTextRecord {
  FIELD(0, uint64_t, size, sizeof(CoreWatermarkTextRecord));
  FIELD(8, CoreTextHandle, text);
  FIELD(16, TextAlign, align);
  RESERVED(18, 24);
  FIELD(24, CoreFont, font);  // null during the call: the name counts
  FIELD(32, Atom, fontName);
  FIELD(36, float, fontSize);
  FIELD(40, CoreColorValueRecord, color);
  RESERVED(60, 64);
};
static_assert(sizeof(CoreWatermarkTextRecord) == 64);

namespace RARuziv {

// ---- A page's annotations -------------------------------------------------------------------------------------------

inline constexpr Slot<Table::RARuziv, 157, int32_t(CorePage page)> CountAnnotations{};

// The null object for an entry that is no dictionary.
inline constexpr Slot<Table::RARuziv, 152, CoreAnnotation(CorePage page, int32_t index)> GetAnnotation{};

// Makes an annotation of any subtype with that index (AnnotationPosition); writes "Type", "Subtype", "Rect" and "P".
inline constexpr Slot<Table::RARuziv, 153,
                      CoreAnnotation(CorePage page, int32_t index, Atom subtype, FixedRect const* rect)>
    AddNewAnnotation{};

// The same without an entry in the page's list; AddAnnotation makes that.
inline constexpr Slot<Table::RARuziv, 14, CoreAnnotation(CorePage page, Atom subtype, FixedRect const* rect)>
    CreateAnnotation{};

// Raises for an annotation of another document or one already listed.
inline constexpr Slot<Table::RARuziv, 154, void(CorePage page, int32_t index, CoreAnnotation annotation)>
    AddAnnotation{};

// Takes it off the page, its popup too; its handles stop being valid.
inline constexpr Slot<Table::RARuziv, 155, void(CorePage page, int32_t index)> RemoveAnnotation{};

// -1 when it is not in the page's list.
inline constexpr Slot<Table::RARuziv, 156, int32_t(CorePage page, CoreAnnotation annotation)> GetAnnotationIndex{};

// ---- Every annotation -----------------------------------------------------------------------------------------------

// Whether its dictionary lives and it has not been removed.
inline constexpr Slot<Table::RARuziv, 15, Bool16(CoreAnnotation annotation)> IsAnnotationValid{};
inline constexpr Slot<Table::RARuziv, 19, Bool16(CoreAnnotation a, CoreAnnotation b)> IsSameAnnotation{};
inline constexpr Slot<Table::RARuziv, 26, QorObj(CoreAnnotation annotation)> GetAnnotationObject{};
inline constexpr Slot<Table::RARuziv, 16, Atom(CoreAnnotation annotation)> GetAnnotationSubtype{};

// Normalised; all 0 when missing.
inline constexpr Slot<Table::RARuziv, 17, void(CoreAnnotation annotation, FixedRect* rect)> GetAnnotationRect{};
inline constexpr Slot<Table::RARuziv, 18, void(CoreAnnotation annotation, FixedRect const* rect)> SetAnnotationRect{};
inline constexpr Slot<Table::RARuziv, 36, AnnotationFlags(CoreAnnotation annotation)> GetAnnotationFlags{};
inline constexpr Slot<Table::RARuziv, 37, void(CoreAnnotation annotation, AnnotationFlags flags)> SetAnnotationFlags{};

// Answers 0 without a color and then fills in black.
inline constexpr Slot<Table::RARuziv, 20, Bool16(CoreAnnotation annotation, CoreColorValueRecord* color)>
    GetAnnotationColor{};
inline constexpr Slot<Table::RARuziv, 21, void(CoreAnnotation annotation, CoreColorValueRecord const* color)>
    SetAnnotationColor{};

// Empty when missing, as the contents.
inline constexpr Slot<Table::RARuziv, 536, void(CoreAnnotation annotation, CoreTextHandle title)> GetAnnotationTitle{};
inline constexpr Slot<Table::RARuziv, 537, void(CoreAnnotation annotation, CoreTextHandle title)> SetAnnotationTitle{};
inline constexpr Slot<Table::RARuziv, 538, void(CoreAnnotation annotation, CoreTextHandle contents)>
    GetAnnotationContents{};
inline constexpr Slot<Table::RARuziv, 539, void(CoreAnnotation annotation, CoreTextHandle contents)>
    SetAnnotationContents{};

// Makes a form the normal appearance. One that CreateForm made is drawn in the page's space, so that its box becomes
// the annotation's rectangle. One that had a place already keeps its box and matrix, and is copied when it is in use.
inline constexpr Slot<Table::RARuziv, 1001, void(CoreAnnotation annotation, CoreElement form)> SetNormalAppearance{};

// The form XObject that shows it, or a dictionary with one for each state. For a field that has none, or whose form
// shows an older value, a new form with what is seen in its place: nothing is stored.
inline constexpr Slot<Table::RARuziv, 1003, QorObj(CoreAnnotation annotation)> GetNormalAppearance{};

// Answers 0 when there is no "DA".
inline constexpr Slot<Table::RARuziv, 1002, Bool16(CoreAnnotation annotation, CoreDefaultAppearanceRecord* look)>
    GetDefaultAppearance{};

// ---- Links ----------------------------------------------------------------------------------------------------------

// Writes "A"; "Dest" goes. An action of another document is copied in.
inline constexpr Slot<Table::RARuziv, 34, void(CoreAnnotation annotation, CoreAction action)> SetLinkAction{};

// Makes room for a "Dest", since a link may have only one of the two. 1 when there was an action.
inline constexpr Slot<Table::RARuziv, 364, Bool16(CoreAnnotation annotation)> RemoveLinkAction{};

// ---- Optional content -----------------------------------------------------------------------------------------------

// Null when missing. A plain group answers as a membership of that one group.
inline constexpr Slot<Table::RARuziv, 431, CoreOCMD(CoreAnnotation annotation)> GetAnnotationMembership{};
inline constexpr Slot<Table::RARuziv, 430, void(CoreAnnotation annotation, CoreOCMD membership)>
    SetAnnotationMembership{};
inline constexpr Slot<Table::RARuziv, 432, void(CoreAnnotation annotation)> RemoveAnnotationMembership{};

// Whether its membership shows it in that context; annotation flags do not count.
inline constexpr Slot<Table::RARuziv, 435, Bool16(CoreAnnotation annotation, CoreOCContext context)>
    IsAnnotationVisible{};

// ---- Copying --------------------------------------------------------------------------------------------------------

// 0 when the document's permissions forbid copying.
inline constexpr Slot<Table::RARuziv, 505, Bool16(CorePage page, CoreAnnotation annotation)> CanCopyAnnotation{};

// A copy that outlives its document, for FreeAnnotationCopy.
inline constexpr Slot<Table::RARuziv, 506, CoreAnnotationCopy(CorePage page, CoreAnnotation annotation)>
    CopyAnnotation{};

// 0 when the page's document may not be changed.
inline constexpr Slot<Table::RARuziv, 507, Bool16(CorePage page, FixedPoint const* point, CoreAnnotationCopy copy)>
    CanPasteAnnotation{};

// Adds a copy as the page's last annotation. `point` becomes its lower left corner; null keeps its place. A target page
// of another document is dropped.
inline constexpr Slot<Table::RARuziv, 508,
                      CoreAnnotation(CorePage page, FixedPoint const* point, CoreAnnotationCopy copy)>
    PasteAnnotation{};
inline constexpr Slot<Table::RARuziv, 509, void(CoreAnnotationCopy copy)> FreeAnnotationCopy{};

// ---- Redaction ------------------------------------------------------------------------------------------------------

// A "Redact" annotation, the last on the page that the record names, with a visible appearance. Without quads nothing
// will be removed.
inline constexpr Slot<Table::RARuziv, 566, CoreAnnotation(CoreDoc doc, CoreRedactionRecord const* record)>
    CreateRedaction{};

// The caller frees the record's blocks with BrioSupport::Free and its texts with HXExtra::DestroyText, not the font.
inline constexpr Slot<Table::RARuziv, 567, void(CoreAnnotation annotation, CoreRedactionRecord* record)> GetRedaction{};

// Rewrites the mark and its appearance, but ignores the page number and leaves "Contents" alone.
inline constexpr Slot<Table::RARuziv, 568, void(CoreAnnotation annotation, CoreRedactionRecord const* record)>
    SetRedaction{};

// Removes text, paths and pixels under the marks for good, draws fill and overlay text, and deletes the marks. Null:
// every mark of the document. Raises rather than leave covered content in the file.
inline constexpr Slot<Table::RARuziv, 565, void(CoreDoc doc, CoreRedactionListRecord const* list)> ApplyRedactions{};

// ---- Watermarks -----------------------------------------------------------------------------------------------------

// Stamps the look of a page, of any document, onto the target pages.
inline constexpr Slot<Table::RARuziv, 528, void(CoreDoc doc, CorePage source, CoreWatermarkRecord const* placement)>
    AddPageWatermark{};

// Stamps text with an embedded font.
inline constexpr Slot<Table::RARuziv, 529,
                      void(CoreDoc doc, CoreWatermarkTextRecord const* text, CoreWatermarkRecord const* placement)>
    AddTextWatermark{};

}  // namespace RARuziv
