// Marks for redaction as the object model makes, reads and changes them.
#include "engine/annotations/annotations.h"
#include "engine/annotations/redaction_mark.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/base/memory.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/color/device_color.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/document/pages.h"
#include "engine/editing/lettering.h"

namespace {

using Color = RedactionMark::Color;

Color ColorOrNone(CoreColorValueRecord const* color) { return color ? ComponentsOf(*color) : Color(); }
std::u16string TextOrNone(CoreTextHandle text) { return text ? TextOf(text) : std::u16string(); }

RedactionMark FromRecord(CoreRedactionRecord const* record) {
  if (!record || (record->quadCount && !record->quads)) Fail(EngineError::BadArgument);
  RedactionMark mark;
  for (uint32_t i = 0; i < record->quadCount; i++) {
    FixedQuad const& quad = record->quads[i];
    mark.quads.push_back(
        {FromFixed(quad.topLeft), FromFixed(quad.topRight), FromFixed(quad.bottomLeft), FromFixed(quad.bottomRight)});
  }
  mark.interior = ColorOrNone(record->redactedColor);
  mark.text = TextOrNone(record->overlayText);
  mark.align = record->align;
  mark.textColor = ColorOrNone(record->textColor);
  mark.fontSize = FromFixed(record->fontSize);
  if (record->font) mark.font = &CountedOf<Font>(record->font);
  if (record->fontName) mark.fontName = record->fontName;
  mark.isRepeated = record->repeatText;
  mark.isScaled = record->scaleText;
  mark.fill = ColorOrNone(record->fillColor);
  mark.fillOpacity = FromFixed(record->fillOpacity);
  mark.border = ColorOrNone(record->borderColor);
  mark.note = TextOrNone(record->note);
  bool const isAligned = mark.align >= TextAlign::Left && mark.align <= TextAlign::Right;
  if (!isAligned || !(mark.fontSize > 0) || mark.fillOpacity < 0 || mark.fillOpacity > 1) {
    Fail(EngineError::BadArgument);
  }
  return mark;
}

// What a file names may be missing, but not what a caller asks for.
void CheckFont(RedactionMark const& mark, std::string const& oldName) {
  if (mark.font || mark.fontName.empty() || mark.fontName == oldName || FontCalled(mark.fontName)) return;
  Fail(EngineError::FontMissing, "There is no font called " + mark.fontName);
}

void Write(QorObj annotation, RedactionMark const& mark, CoreRedactionRecord const& record) {
  WriteRedactionMark(annotation, mark);
  if (record.title) PutText(annotation, Names::T, TextOf(record.title));
}

template <class Item>
Item* NewCopy(Item const& item) {
  return new (NewBlock(sizeof(Item))) Item(item);
}

// Blocks that the caller frees.
void ToRecord(RedactionMark const& mark, CoreRedactionRecord& record) {
  auto const color = [](Color const& color) { return color.empty() ? nullptr : NewCopy(ColorOf(color)); };
  auto const text = [](std::u16string const& text) { return text.empty() ? CoreTextHandle() : HandOut(text); };
  if (!mark.quads.empty()) {
    record.quads = static_cast<FixedQuad*>(NewBlock(mark.quads.size() * sizeof(FixedQuad)));
    for (RedactionMark::Quad const& quad : mark.quads) {
      record.quads[record.quadCount++] = {ToFixed(quad[0]), ToFixed(quad[1]), ToFixed(quad[2]), ToFixed(quad[3])};
    }
  }
  record.redactedColor = color(mark.interior);
  record.overlayText = text(mark.text);
  record.align = mark.align;
  record.textColor = color(mark.textColor);
  record.fontSize = ToFixed(mark.fontSize);
  if (mark.font) record.font = Borrow<CoreFont>(mark.font);
  if (!mark.font && !mark.fontName.empty()) record.fontName = CopyToBlock(mark.fontName);
  record.repeatText = mark.isRepeated;
  record.scaleText = mark.isScaled;
  record.fillColor = color(mark.fill);
  record.fillOpacity = ToFixed(mark.fillOpacity);
  record.borderColor = color(mark.border);
  record.note = text(mark.note);
}

}  // namespace

void FillRedactionMarkSlots() {
  Fill(RARuziv::CreateRedaction, [](CoreDoc doc, CoreRedactionRecord const* record) {
    RedactionMark const mark = FromRecord(record);
    CheckFont(mark, {});
    Document& document = Document::Of(doc);
    QorObj const page = document.Part<Pages>().At(record->page);
    QorObj const annotation = NewAnnotation(page, Names::Redact, {});
    Write(annotation, mark, *record);
    ListAnnotation(page, AnnotationPosition::Last, annotation);
    return CoreAnnotation{annotation};
  });
  Fill(RARuziv::GetRedaction, [](CoreAnnotation annotation, CoreRedactionRecord* record) {
    if (!record) Fail(EngineError::BadArgument);
    RedactionMark const mark = ReadRedactionMark(DictionaryOf(annotation));
    *record = {};
    ToRecord(mark, *record);
    record->page = Document::Of(annotation).Part<Pages>().IndexOf(GetEntry(annotation, Names::P));
  });
  Fill(RARuziv::SetRedaction, [](CoreAnnotation annotation, CoreRedactionRecord const* record) {
    RedactionMark const mark = FromRecord(record);
    CheckFont(mark, ReadRedactionMark(DictionaryOf(annotation)).fontName);
    Write(annotation, mark, *record);
  });
}
