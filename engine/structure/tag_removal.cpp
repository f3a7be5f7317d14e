#include "engine/structure/tag_removal.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_order.h"

namespace {

constexpr int kMostLevels = 1000;

class TagRemoval {
 public:
  explicit TagRemoval(Document& document)
      : document_(document),
        root_(GetEntry(document.Store().Catalog(), Names::StructTreeRoot)),
        parents_(GetEntry(root_, Names::ParentTree)),
        ids_(GetEntry(root_, Names::IDTree)),
        tags_(document.Part<PageTags>()) {}

  // What the tree tells of the page, and what only the way back from it knows.
  void AddPage(QorObj page) {
    pages_.insert(page.value);
    Add(page, Names::StructParents);
  }
  void AddObject(QorObj object) {
    objects_.insert(object.value);
    Add(object, Names::StructParent);
  }
  void Keep(QorObj object) { kept_.insert(object.value); }

  void Apply() {
    tags_.Change([this] {
      std::vector<QorObj> empty;
      for (QorObj const element : elements_) {
        QorObj const first = FirstIn(element);
        if (RemoveMarks(element) && !pages_.empty()) RemoveActualText(element);
        if (FirstIn(element) != first) rests_.push_back(element);
        if (IsEmpty(element)) empty.push_back(element);
      }
      for (int level = 0; level < kMostLevels && !empty.empty(); level++) empty = RemoveFromParents(empty);
      for (uint64_t const page : pages_) tags_.RemoveContent(QorObj{page});
      if (pages_.empty()) return;
      rests_.erase(std::remove_if(rests_.begin(), rests_.end(), [](QorObj rest) { return !IsDictionary(rest); }),
                   rests_.end());
      PutRestsInOrder(document_, rests_);
    });
  }

 private:
  void Add(QorObj owner, Atom key) {
    for (PageTags::Tag const& tag : tags_.Of(owner)) AddElement(tag.element);
    QorObj const number = GetEntry(owner, key);
    if (IsNull(number) || !IsDictionary(parents_)) return;
    NumberTree parents(parents_);
    QorObj const found = parents.Find(GetInteger(number));
    if (IsDictionary(found)) AddElement(found);
    for (int32_t i = 0, count = CountItems(found); i < count; i++) {
      AddElement(GetItem(found, i));
    }
    parents.Remove(GetInteger(number));
  }

  void AddElement(QorObj element) {
    if (known_.insert(element.value).second) elements_.push_back(element);
  }

  bool Goes(QorObj child, QorObj element) const {
    bool const isNumber = TypeOf(child) == ObjectType::Integer;
    if (!isNumber && !IsDictionary(child)) return true;  // it names nothing
    QorObj const object = GetEntry(child, Names::Obj), mark = isNumber ? child : GetEntry(child, Names::MCID);
    if (!IsNull(object)) {
      if (objects_.count(object.value)) return true;
      if (kept_.count(object.value)) return false;
    } else if (IsNull(mark)) {
      return AtomText(GetName(GetEntry(child, Names::Type))) == "OBJR";  // of nothing; else an element
    }
    return pages_.count(tags_.PageOf(child, element).value);
  }

  bool IsEmpty(QorObj element) const {
    QorObj const children = GetEntry(element, Names::K);
    return IsDictionary(element) && element != root_ && (IsArray(children) ? !CountItems(children) : IsNull(children));
  }

  static QorObj FirstIn(QorObj element) { return GetItem(GetEntry(element, Names::K), 0); }

  // Answers whether there were any.
  bool RemoveMarks(QorObj element) const {
    QorObj const children = GetEntry(element, Names::K);
    if (!IsArray(children)) {
      bool const goes = Goes(children, element);
      if (goes) RemoveEntry(element, Names::K);
      return goes;
    }
    int32_t const count = CountItems(children);
    for (int32_t i = count; i-- > 0;) {
      if (Goes(GetItem(children, i), element)) RemoveItem(children, i);
    }
    return CountItems(children) < count;
  }

  // It stands for all that was in the element and in those around it, also for what has gone.
  void RemoveActualText(QorObj element) {
    for (int level = 0; level < kMostLevels && IsDictionary(element) && shortened_.insert(element.value).second;
         level++) {
      if (HasEntry(element, Names::ActualText)) RemoveEntry(element, Names::ActualText);
      element = tags_.ParentOf(element);
    }
  }

  // Answers the parents that have nothing else.
  std::vector<QorObj> RemoveFromParents(std::vector<QorObj> const& elements) {
    std::vector<QorObj> parents, empty;
    std::unordered_map<uint64_t, std::vector<QorObj>> children;
    for (QorObj const element : elements) {
      QorObj const parent = tags_.ParentOf(element);
      std::vector<QorObj>& known = children[parent.value];
      if (known.empty()) parents.push_back(parent);
      known.push_back(element);
    }
    for (QorObj const parent : parents) {
      QorObj const first = FirstIn(parent);
      RemoveChildren(parent, children[parent.value]);
      if (FirstIn(parent) != first) rests_.push_back(parent);
      if (IsEmpty(parent)) empty.push_back(parent);
    }
    return empty;
  }

  // A damaged file may take anything for a tag, even a page: only what the parent knows goes.
  void RemoveChildren(QorObj parent, std::vector<QorObj> const& gone) {
    QorObj const children = GetEntry(parent, Names::K);
    std::vector<QorObj> found;
    if (!IsArray(children)) {
      if (std::find(gone.begin(), gone.end(), children) == gone.end()) return;
      found.push_back(children);
      RemoveEntry(parent, Names::K);
    } else if (AreFew(gone, children)) {
      for (QorObj const child : gone) {
        int32_t const place = FindItem(children, child);
        if (place < 0) continue;
        found.push_back(child);
        RemoveItem(children, place);
      }
    } else {
      std::unordered_set<uint64_t> known;
      for (QorObj const child : gone) known.insert(child.value);
      QorObj const others = NewArray(GetStore(parent));
      for (int32_t i = 0, count = CountItems(children); i < count; i++) {
        QorObj const child = GetItem(children, i);
        known.count(child.value) ? found.push_back(child) : Append(others, child);
      }
      PutEntry(parent, Names::K, others);
    }
    for (QorObj const child : found) {
      if (QorObj const id = GetEntry(child, Names::ID); !IsNull(id) && IsDictionary(ids_)) {
        if (NameTree ids(ids_); AreEqual(ids.Find(GetString(id)), child)) ids.Remove(GetString(id));
      }
      if (IsIndirect(child)) Destroy(child);
    }
  }

  Document& document_;
  QorObj const root_, parents_, ids_;
  PageTags& tags_;
  std::unordered_set<uint64_t> pages_, objects_, kept_, known_, shortened_;
  std::vector<QorObj> elements_;
  std::vector<QorObj> rests_;  // of elements that have lost what they began with
};

template <class Procedure>
void ForEachAnnotation(QorObj page, Procedure procedure) {
  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = 0, count = CountItems(annotations); i < count; i++) procedure(GetItem(annotations, i));
}

bool IsTagged(Document& document) { return IsDictionary(GetEntry(document.Store().Catalog(), Names::StructTreeRoot)); }

}  // namespace

void RemoveTags(Document& document, std::vector<QorObj> const& pages, AnnotationTags annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (!IsTagged(document)) return;
  TagRemoval removal(document);
  for (QorObj const page : pages) {
    ForEachAnnotation(page, [&](QorObj annotation) {
      annotations == AnnotationTags::Go ? removal.AddObject(annotation) : removal.Keep(annotation);
    });
    removal.AddPage(page);
  }
  removal.Apply();
}

void RemoveAnnotationTags(Document& document, std::vector<QorObj> const& annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (!IsTagged(document)) return;
  TagRemoval removal(document);
  for (QorObj const annotation : annotations) removal.AddObject(annotation);
  removal.Apply();
}
