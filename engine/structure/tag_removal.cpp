#include "engine/structure/tag_removal.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/carried_marks.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_order.h"
#include "engine/structure/tag_types.h"

namespace {

constexpr int kMostLevels = 1000;

class TagRemoval {
 public:
  explicit TagRemoval(Document& document, TakenTags* taken = nullptr)
      : document_(document),
        taken_(taken),
        root_(TagRoot(document)),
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
    if (QorObj const tag = FindOnWayBack(document_, object, Names::StructParent); tag) ledTo_.insert(tag.value);
  }
  void Keep(QorObj object) { kept_.insert(object.value); }

  // Of pages that stay.
  void AddLost(std::vector<QorObj> const& pages, LostContent const& lost) {
    for (QorObj const page : pages) losing_.insert(page.value);
    for (auto const& [owner, number] : lost.marks) {
      lostMarks_.insert({owner.value, number});
      for (PageTags::Tag const& tag : tags_.Of(owner)) {
        if (tag.mark == number) AddElement(tag.element);
      }
    }
    for (QorObj const object : lost.objects) {
      lostObjects_.insert(object.value);
      for (PageTags::Tag const& tag : tags_.Of(object)) AddElement(tag.element);
    }
  }

  void RemoveOldTexts(RetoldMarks const& marks) {
    tags_.Change([&] {
      for (auto const& [owner, numbers] : marks) {
        for (PageTags::Tag const& tag : tags_.Of({{owner}})) {
          if (!numbers.count(tag.mark)) continue;
          RemoveTextsInPlace(tag.element);
          // That of a picture or a table tells of more than its words.
          Atom const type = MeaningOf(GetName(GetEntry(tag.element, Names::S)), GetEntry(root_, MakeAtom("RoleMap")));
          if (type != MakeAtom("Figure") && type != MakeAtom("Table")) RemoveEntry(tag.element, Names::Alt);
        }
      }
    });
  }

  void Apply() {
    tags_.Change([this] {
      for (QorObj const element : elements_) {
        QorObj const first = TagChildren(element).At(0);
        if (RemoveMarks(element) && !(pages_.empty() && losing_.empty())) RemoveTextsInPlace(element);
        if (TagChildren(element).At(0) != first) rests_.push_back(element);
      }
      for (int32_t const number : numbers_) {
        if (!staying_.count(number)) NumberTree(GetEntry(root_, Names::ParentTree)).Remove(number);
      }
      // From the end, so that few others have to move up each time.
      for (auto element = elements_.rbegin(); element != elements_.rend(); ++element) RemoveIfEmpty(*element);
      for (uint64_t const page : pages_) tags_.RemoveContent(QorObj{page});
      for (auto const& [owner, number] : lostMarks_) tags_.RemoveContent(QorObj{owner}, number);
      if (pages_.empty()) return;
      rests_.erase(std::remove_if(rests_.begin(), rests_.end(), [](QorObj rest) { return !IsDictionary(rest); }),
                   rests_.end());
      PutRestsInOrder(document_, rests_);
    });
  }

 private:
  void Add(QorObj owner, Atom key) {
    for (PageTags::Tag const& tag : tags_.Of(owner)) AddElement(tag.element);
    QorObj const found = FindOnWayBack(document_, owner, key);
    if (IsNull(found)) return;
    if (IsDictionary(found)) AddElement(found);
    for (int32_t i = 0, count = CountItems(found); i < count; i++) AddElement(GetItem(found, i));
    numbers_.insert(GetInteger(GetEntry(owner, key)));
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
      if (ledTo_.count(element.value) && IsLeftBehind(object, tags_.PageOf(child, element))) return true;
    } else if (IsNull(mark)) {
      return AtomText(GetName(GetEntry(child, Names::Type))) == "OBJR";  // of nothing; else an element
    }
    QorObj const page = tags_.PageOf(child, element);
    if (pages_.count(page.value)) return true;
    if (!IsNull(page) && !losing_.count(page.value)) return false;  // others may still show it
    if (!IsNull(object)) return lostObjects_.count(object.value) != 0;
    QorObj const stream = GetEntry(child, Names::Stm), owner = IsNull(stream) ? page : stream;
    return lostObjects_.count(owner.value) || lostMarks_.count({owner.value, GetInteger(mark)});
  }

  // Some programs write a changed note anew, while its tag goes on naming what it was before.
  static bool IsLeftBehind(QorObj annotation, QorObj page) {
    auto const isOn = [&](QorObj one) { return Contains(GetEntry(one, Names::Annots), annotation); };
    return HasEntry(annotation, Names::Rect) && !HasEntry(annotation, Names::StructParent) && !isOn(page) &&
           !isOn(GetEntry(annotation, Names::P));
  }

  // Joined documents may have several pages with one number, which leads to the tags of one of them.
  void NoteStaying(QorObj child, QorObj element) {
    if (HasEntry(child, Names::S)) return;
    QorObj const object = GetEntry(child, Names::Obj), stream = GetEntry(child, Names::Stm);
    QorObj const owner = !IsNull(object) ? object : !IsNull(stream) ? stream : tags_.PageOf(child, element);
    Atom const key = IsNull(object) ? Names::StructParents : Names::StructParent;
    if (HasEntry(owner, key)) staying_.insert(GetInteger(GetEntry(owner, key)));
  }

  // Answers whether there were any, or never was anything.
  bool RemoveMarks(QorObj element) {
    TagChildren children(element);
    int32_t const count = children.Count();
    for (int32_t i = count; i-- > 0;) {
      QorObj const child = children.At(i);
      if (!Goes(child, element)) {
        NoteStaying(child, element);
        continue;
      }
      if (taken_) taken_->NoteChild(element, i);
      children.Remove(i);
    }
    return !count || children.Count() < count;
  }

  // They stand for all that was in the element and in those around it, also for what has gone.
  void RemoveTextsInPlace(QorObj element) {
    for (int level = 0; level < kMostLevels && IsDictionary(element) && shortened_.insert(element.value).second;
         level++) {
      for (Atom const key : {Names::ActualText, MakeAtom("E")}) {
        if (taken_) taken_->NoteText(element, key);
        if (HasEntry(element, key)) RemoveEntry(element, key);
      }
      element = tags_.ParentOf(element);
    }
  }

  // Without it, those behind it in its row would come under other heads.
  bool IsCell(QorObj element) const {
    Atom const type = MeaningOf(GetName(GetEntry(element, Names::S)), GetEntry(root_, Names::RoleMap));
    return type == MakeAtom("TD") || type == MakeAtom("TH");
  }

  bool HasContent(QorObj element) const {
    int most = kMostLevels;
    return !IsNull(tags_.FindPage(element, {}, TagEnd::First, most));
  }

  void RemoveTexts(QorObj element) {
    for (Atom const key : {Names::ActualText, Names::Alt, Names::T, MakeAtom("E")}) {
      if (taken_) taken_->NoteText(element, key);
      RemoveEntry(element, key);
    }
  }

  // With the elements around it that have nothing else.
  void RemoveIfEmpty(QorObj element) {
    for (int level = 0; level < kMostLevels && IsDictionary(element) && element != root_; level++) {
      if (TagChildren(element).Count()) return;
      QorObj const parent = tags_.ParentOf(element);
      bool const isCell = IsCell(element);
      if (isCell && HasContent(parent)) return RemoveTexts(element);
      TagChildren siblings(parent);
      int32_t& place = places_[parent.value];
      place = siblings.Find(element, place - 1);
      if (place < 0) return;  // damaged files take anything for a tag, even a page: only what the parent knows goes
      if (taken_) taken_->NoteChild(parent, place);
      siblings.Remove(place);
      if (!place) rests_.push_back(parent);
      if (QorObj const id = GetEntry(element, Names::ID); !IsNull(id) && IsDictionary(ids_)) {
        if (NameTree ids(ids_); AreEqual(ids.Find(GetString(id)), element)) ids.Remove(GetString(id));
      }
      for (QorObj const object :
           {GetEntry(element, Names::K), element}) {  // an empty list, which may be an object, too
        if (IsIndirect(object)) Destroy(object);
      }
      // Cells that were left for the sake of this one go, too.
      QorObj const rest = isCell ? siblings.At(siblings.Count() - 1) : QorObj();
      element = IsCell(rest) ? rest : parent;
    }
  }

  Document& document_;
  TakenTags* const taken_;
  QorObj const root_, ids_;
  PageTags& tags_;
  std::unordered_set<uint64_t> pages_, objects_, kept_, known_, shortened_;
  std::unordered_set<uint64_t> ledTo_;                 // tags of the objects, as these say themselves
  std::unordered_set<uint64_t> losing_, lostObjects_;  // pages that stay, and what has gone from them
  std::set<std::pair<uint64_t, int32_t>> lostMarks_;
  std::unordered_set<int32_t> numbers_, staying_;  // on the way back
  std::vector<QorObj> elements_;
  std::unordered_map<uint64_t, int32_t> places_;  // from which the last child of an element has gone
  std::vector<QorObj> rests_;                     // of elements that have lost what they began with
};

template <class Procedure>
void ForEachAnnotation(QorObj page, Procedure procedure) {
  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = 0, count = CountItems(annotations); i < count; i++) procedure(GetItem(annotations, i));
}

}  // namespace

void RemoveTags(Document& document, std::vector<QorObj> const& pages, AnnotationTags annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (!TagRoot(document)) return;
  for (QorObj const page : pages) document.Part<CarriedMarks>().Follow(page);
  TagRemoval removal(document);
  for (QorObj const page : pages) {
    ForEachAnnotation(page, [&](QorObj annotation) {
      annotations == AnnotationTags::Go ? removal.AddObject(annotation) : removal.Keep(annotation);
    });
    removal.AddPage(page);
  }
  removal.Apply();
}

void MoveTags(Document& document, LostContent const& lost) {
  std::map<uint64_t, std::set<int32_t>> numbers;
  for (auto const& [owner, number] : lost.marks) numbers[owner.value].insert(number);
  for (auto const& [owner, lostThere] : numbers) document.Part<CarriedMarks>().Follow({{owner}}, &lostThere);
  for (QorObj const object : lost.objects) document.Part<CarriedMarks>().Follow(object);
}

void RemoveTags(Document& document, std::vector<QorObj> const& pages, LostContent const& lost, TakenTags* taken) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if ((lost.marks.empty() && lost.objects.empty()) || !TagRoot(document)) return;
  MoveTags(document, lost);
  TagRemoval removal(document, taken);
  removal.AddLost(pages, lost);
  removal.Apply();
}

void RemoveOldTexts(Document& document, RetoldMarks const& marks) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (!marks.empty() && TagRoot(document)) TagRemoval(document).RemoveOldTexts(marks);
}

void RemoveAnnotationTags(Document& document, std::vector<QorObj> const& annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (!TagRoot(document)) return;
  TagRemoval removal(document);
  for (QorObj const annotation : annotations) removal.AddObject(annotation);
  removal.Apply();
}
