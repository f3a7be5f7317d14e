/*
 * Makes annotations, puts them into the lists of pages and takes them out with all that hangs on
 * them. Making and listing are separate steps, and listing sets the page that the annotation
 * names. Removal first finds the popups and any other page that lists the annotation, then changes
 * the list, and destroys objects only when no page is left that needs them. PagePopups remembers
 * the popups of the list used last and watches its objects, so that a run of removals need not
 * read the whole list each time.
 */
#include "engine/annotations/annotations.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/api/codes_annotations.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/objects/watch.h"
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
  // Popups are told apart by their references and later destroyed as objects, so one written
  // directly into a list does not count.
  return IsAnnotation(object) && IsIndirect(object) && GetName(GetEntry(object, Names::Subtype)) == Names::Popup;
}

// The popups of one page, by the annotations that they name. Programs remove very many annotations one by one.
class PagePopups : public DocumentPart {
 public:
  explicit PagePopups(Document& document) : watch_(document.Store()) {}

  std::vector<QorObj> Of(QorObj annotation, QorObj list) {
    // list_ is empty until the work below is done. If something raises an error midway, the next
    // call finds no known list and starts afresh.
    bool isListKnown = std::exchange(list_, QorObj()) == list;
    if (!isListKnown) Forget();
    // A changed annotation is only read again. A changed object that is not in known_, such as the
    // list itself, makes the loop below go through the whole list.
    for (QorObj const changed : watch_.TakeChanges()) {
      isListKnown = isListKnown && known_.count(changed.value);
      if (known_.count(changed.value)) Read(changed);
    }
    watch_.Add(list);
    // A known list gives no rounds at all. Otherwise only the items that are not in known_ yet are
    // read.
    for (int32_t i = isListKnown ? 0 : CountItems(list); i-- > 0;) {
      QorObj const one = GetItem(list, i);
      if (known_.insert(one.value).second) Read(one);
    }
    list_ = list;
    std::vector<QorObj> popups;
    auto const [first, last] = popups_.equal_range(annotation.value);
    for (auto one = first; one != last; ++one) {
      // Read adds entries and removes none, so a popup may be here under a former parent, or twice
      // under the same one. Both are sorted out now.
      bool const isCurrent = IsPopup(one->second) && GetEntry(one->second, Names::Parent) == annotation;
      if (isCurrent && std::find(popups.begin(), popups.end(), one->second) == popups.end()) {
        popups.push_back(one->second);
      }
    }
    return popups;
  }

  void AcceptRemoval() { watch_.Accept(); }

 private:
  void Forget() {
    watch_.Clear();
    known_.clear();
    popups_.clear();
  }
  void Read(QorObj one) {
    watch_.Add(one);
    if (IsPopup(one)) popups_.insert({GetEntry(one, Names::Parent).value, one});
  }

  ObjectWatch watch_;
  QorObj list_;
  std::unordered_set<uint64_t> known_;                // annotations of the list
  std::unordered_multimap<uint64_t, QorObj> popups_;  // some name another one by now
};

// The popup of an annotation. Either may be the only one that names the other.
std::vector<QorObj> PopupsOf(QorObj annotation, QorObj list) {
  std::vector<QorObj> popups = Document::Of(annotation).Part<PagePopups>().Of(annotation, list);
  QorObj const named = GetEntry(annotation, Names::Popup);
  if (IsPopup(named) && std::find(popups.begin(), popups.end(), named) == popups.end()) popups.push_back(named);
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
  // With three items, an index of -1 or 5 becomes 3, which appends.
  InsertItem(list, index < 0 || index > count ? count : index, annotation);
  PutEntry(annotation, Names::P, page);
}

bool IsListed(QorObj page, QorObj annotation) {
  auto const lists = [annotation](QorObj one) { return Contains(GetEntry(one, Names::Annots), annotation); };
  QorObj const own = GetEntry(annotation, Names::P);
  // An annotation that names its page needs a look at two lists only; one that does not is looked
  // for on all pages.
  if (IsDictionary(own)) return lists(page) || lists(own);
  std::vector<QorObj> const pages = Document::Of(page).Part<Pages>().All();  // it need not say on which it is
  return std::any_of(pages.begin(), pages.end(), lists);
}

void RemoveAnnotation(QorObj page, int32_t index) {
  if (index < 0 || index >= CountItems(GetEntry(page, Names::Annots))) return;
  QorObj const list = OwnAnnotations(page), annotation = GetItem(list, index);
  Document& document = Document::Of(page);
  // The other page and the popups are looked up while the list is still complete.
  QorObj const other = document.Part<SharedAnnotations>().OtherPage(annotation, {page});
  std::vector<QorObj> gone = IsAnnotation(annotation) ? PopupsOf(annotation, list) : std::vector<QorObj>();
  RemoveItem(list, index);
  // A page may list the same annotation twice. While one entry is left, the annotation and its
  // popups stay.
  if (!IsAnnotation(annotation) || Contains(list, annotation)) return;
  for (QorObj const popup : gone) {
    for (int32_t i; (i = FindItem(list, popup)) >= 0;) RemoveItem(list, i);
  }
  gone.push_back(annotation);
  // Another page still shows the annotation, so it is given to that page and nothing is destroyed.
  // Its popups have left this page's list only.
  if (other) return PutEntry(annotation, Names::P, other);
  if (GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget) RemoveWidgets(document, {annotation});
  CarriedMarks& marks = document.Part<CarriedMarks>();
  // The looks, and below them the tags, are dealt with before Destroy, while the annotation can
  // still be read.
  if (auto const* const looks = marks.LooksOf(annotation)) {
    QorObj const form = document.Part<LiveContent>().FindForm(page, *looks);
    if (form) Attempt([&] { marks.FollowLook(annotation, page, form); });
  }
  RemoveAnnotationTags(document, gone);
  for (QorObj const one : gone) Destroy(one);
  // The removal has itself changed the watched list. Accepting that spares the next call from
  // reading all of it again.
  document.Part<PagePopups>().AcceptRemoval();
}
