#include "engine/annotations/annotations.h"

#include <algorithm>

#include "engine/api/codes_annotations.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/structure/carried_marks.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/shared_annotations.h"
#include "engine/structure/tag_removal.h"

namespace {

// Damaged files list anything, and no page shall go as an annotation.
bool IsAnnotation(QorObj object) {
  QorObj const type = GetEntry(object, Names::Type);
  return IsDictionary(object) && (IsNull(type) || GetName(type) == Names::Annot);
}

bool IsPopup(QorObj object) {
  return IsAnnotation(object) && IsIndirect(object) && GetName(GetEntry(object, Names::Subtype)) == Names::Popup;
}

// Takes the popup of an annotation off the list. Either may be the only one that names the other.
std::vector<QorObj> UnlistPopups(QorObj list, QorObj annotation) {
  std::vector<QorObj> popups;
  if (QorObj const named = GetEntry(annotation, Names::Popup); IsPopup(named)) popups.push_back(named);
  for (int32_t i = CountItems(list); i-- > 0;) {
    QorObj const one = GetItem(list, i);
    bool const isKnown = std::find(popups.begin(), popups.end(), one) != popups.end();
    if (!isKnown && (GetEntry(one, Names::Parent) != annotation || !IsPopup(one))) continue;
    RemoveItem(list, i);
    if (!isKnown) popups.push_back(one);
  }
  return popups;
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
  QorObj const list = OwnAnnotations(page);
  int32_t const count = CountItems(list);
  InsertItem(list, index < 0 || index > count ? count : index, annotation);
  PutEntry(annotation, Names::P, page);
}

bool IsListed(QorObj page, QorObj annotation) {
  auto const lists = [annotation](QorObj one) { return Contains(GetEntry(one, Names::Annots), annotation); };
  QorObj const own = GetEntry(annotation, Names::P);
  if (IsDictionary(own)) return lists(page) || lists(own);
  std::vector<QorObj> const pages = Document::Of(page).Part<Pages>().All();  // it need not say on which it is
  return std::any_of(pages.begin(), pages.end(), lists);
}

void RemoveAnnotation(QorObj page, int32_t index) {
  if (index < 0 || index >= CountItems(GetEntry(page, Names::Annots))) return;
  QorObj const list = OwnAnnotations(page), annotation = GetItem(list, index);
  Document& document = Document::Of(page);
  QorObj const other = document.Part<SharedAnnotations>().OtherPage(annotation, {page});
  RemoveItem(list, index);
  if (!IsAnnotation(annotation) || Contains(list, annotation)) return;
  std::vector<QorObj> gone = UnlistPopups(list, annotation);
  gone.push_back(annotation);
  if (other) return PutEntry(annotation, Names::P, other);
  if (GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget) RemoveWidgets(document, {annotation});
  CarriedMarks& marks = document.Part<CarriedMarks>();
  if (auto const* const looks = marks.LooksOf(annotation)) {
    QorObj const form = document.Part<LiveContent>().FindForm(page, *looks);
    if (form) Attempt([&] { marks.FollowLook(annotation, page, form); });
  }
  RemoveAnnotationTags(document, gone);
  for (QorObj const one : gone) Destroy(one);
}
