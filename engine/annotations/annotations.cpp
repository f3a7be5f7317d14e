#include "engine/annotations/annotations.h"

#include "engine/api/codes_annotations.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/tag_removal.h"

namespace {

// A list that no other page has, too.
QorObj OwnList(QorObj page) {
  QorObj const list = GetEntry(page, Names::Annots);
  if (IsArray(list) && !IsIndirect(list)) return list;
  QorObj const own = NewArray({}, Indirect::No, CountItems(list) + 1);
  for (int32_t i = 0; i < CountItems(list); i++) Append(own, GetItem(list, i));
  PutEntry(page, Names::Annots, own);
  return GetEntry(page, Names::Annots);
}

// Damaged files list anything, and no page shall go as an annotation.
bool IsAnnotation(QorObj object) {
  QorObj const type = GetEntry(object, Names::Type);
  return IsDictionary(object) && (IsNull(type) || GetName(type) == Names::Annot);
}

void Unlist(QorObj list, QorObj annotation) {
  int32_t const index = FindItem(list, annotation);
  if (index >= 0) RemoveItem(list, index);
}

}  // namespace

QorObj NewAnnotation(QorObj page, Atom subtype, Box const& box) {
  QorDoc const store = GetStore(page);
  QorObj const annotation = NewDictionary(store, Indirect::Yes, 8);
  PutEntry(annotation, Names::Type, NewName({}, Names::Annot));
  PutEntry(annotation, Names::Subtype, NewName({}, subtype));
  PutEntry(annotation, Names::Rect, NewBox({}, box));
  PutEntry(annotation, Names::P, page);
  PutEntry(annotation, Names::F, NewInteger({}, static_cast<int32_t>(AnnotationFlags::Print)));
  return annotation;
}

void ListAnnotation(QorObj page, int32_t index, QorObj annotation) {
  if (GetStore(annotation) != GetStore(page)) {
    Fail(EngineError::BadArgument, "The annotation belongs to another document.");
  }
  QorObj const list = OwnList(page);
  int32_t const count = CountItems(list);
  InsertItem(list, index < 0 || index > count ? count : index, annotation);
  PutEntry(annotation, Names::P, page);
}

bool IsListed(QorObj page, QorObj annotation) {
  return Contains(GetEntry(page, Names::Annots), annotation) ||
         Contains(GetEntry(GetEntry(annotation, Names::P), Names::Annots), annotation);
}

void RemoveAnnotation(QorObj page, int32_t index) {
  if (index < 0 || index >= CountItems(GetEntry(page, Names::Annots))) return;
  QorObj const list = OwnList(page), annotation = GetItem(list, index);
  RemoveItem(list, index);
  if (!IsAnnotation(annotation) || Contains(list, annotation)) return;
  QorObj const popup = GetEntry(annotation, Names::Popup);
  Document& document = Document::Of(page);
  if (GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget) RemoveWidgets(document, {annotation});
  std::vector<QorObj> gone{annotation};
  if (IsAnnotation(popup) && IsIndirect(popup) && GetName(GetEntry(popup, Names::Subtype)) == Names::Popup) {
    Unlist(list, popup);
    gone.push_back(popup);
  }
  RemoveAnnotationTags(document, gone);
  for (QorObj const one : gone) Destroy(one);
}
