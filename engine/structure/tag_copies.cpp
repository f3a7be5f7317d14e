#include "engine/structure/tag_copies.h"

#include <algorithm>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

constexpr int kMostLevels = 1000;
constexpr int kMostChildren = 10'000'000;  // hostile files may list the same ones everywhere

template <class Procedure>
void ForEachChild(QorObj element, Procedure procedure) {
  QorObj const children = GetEntry(element, Names::K);
  if (!IsArray(children)) return procedure(children);
  for (int32_t i = 0, count = CountItems(children); i < count; i++) procedure(GetItem(children, i));
}

// As an array, whatever it is now.
QorObj ChildrenOf(QorDoc store, QorObj element) {
  QorObj const children = GetEntry(element, Names::K);
  if (IsArray(children)) return children;
  QorObj const list = NewArray(store, Indirect::Yes);
  if (!IsNull(children)) Append(list, children);
  PutEntry(element, Names::K, list);
  return list;
}

QorObj PageOf(QorObj mark, QorObj element) { return GetEntry(HasEntry(mark, Names::Pg) ? mark : element, Names::Pg); }

QorObj FindTags(QorObj tree, QorObj key) {
  return IsDictionary(tree) && !IsNull(key) ? NumberTree(tree).Find(GetInteger(key)) : QorObj();
}

// There may be a child for each line of a book. Then it is quicker to search for a few than to go through all.
bool AreFew(std::vector<QorObj> const& wanted, QorObj children) {
  return wanted.size() < size_t(CountItems(children)) / 50;
}

// As FindItem, but sooner where it is at that place.
int32_t FindNear(QorObj array, QorObj object, int32_t place) {
  return GetItem(array, place) == object ? place : FindItem(array, object);
}

}  // namespace

TagCopies::TagCopies(Document& source, Document& target, Bring bring, Bring known)
    : source_(source),
      target_(target),
      store_(target.Store().Handle()),
      bring_(std::move(bring)),
      known_(std::move(known)),
      sourceRoot_(GetEntry(source.Store().Catalog(), Names::StructTreeRoot)),
      sourceTags_(GetEntry(sourceRoot_, Names::ParentTree)) {}

// ---- What goes ------------------------------------------------------------------------------------------------------

namespace {

class TagRemoval {
 public:
  TagRemoval(QorObj root, std::vector<QorObj> const& pages) : root_(root), tags_(GetEntry(root, Names::ParentTree)) {
    for (QorObj const page : pages) pages_.insert(page.value);
  }

  void AddTagsOf(QorObj object, Atom key) {
    QorObj const number = GetEntry(object, key);
    if (IsNull(number)) return;
    QorObj const found = tags_.Find(GetInteger(number));
    if (IsDictionary(found)) elements_.push_back(found);
    for (int32_t i = 0, count = CountItems(found); i < count; i++) {
      QorObj const element = GetItem(found, i);
      if (elements_.empty() || elements_.back() != element) elements_.push_back(element);
    }
    tags_.Remove(GetInteger(number));
  }

  void Apply() {
    std::vector<QorObj> empty;
    for (QorObj const element : elements_) {
      RemoveMarks(element);
      if (IsEmpty(element)) empty.push_back(element);
    }
    for (int level = 0; level < kMostLevels && !empty.empty(); level++) empty = RemoveFromParents(empty);
  }

 private:
  bool IsMarkOfPages(QorObj child, QorObj element) const {
    bool const isMark =
        TypeOf(child) == ObjectType::Integer || HasEntry(child, Names::MCID) || HasEntry(child, Names::Obj);
    return isMark && pages_.count(PageOf(child, element).value);
  }

  bool IsEmpty(QorObj element) const {
    QorObj const children = GetEntry(element, Names::K);
    return IsDictionary(element) && element != root_ && (IsArray(children) ? !CountItems(children) : IsNull(children));
  }

  void RemoveMarks(QorObj element) const {
    QorObj const children = GetEntry(element, Names::K);
    if (!IsArray(children) && IsMarkOfPages(children, element)) RemoveEntry(element, Names::K);
    for (int32_t i = CountItems(children); i-- > 0;) {
      if (IsMarkOfPages(GetItem(children, i), element)) RemoveItem(children, i);
    }
  }

  // Answers the parents that have nothing else.
  std::vector<QorObj> RemoveFromParents(std::vector<QorObj> const& elements) {
    std::vector<QorObj> parents, empty;
    std::unordered_map<uint64_t, std::vector<QorObj>> children;
    for (QorObj const element : elements) {
      QorObj const parent = GetEntry(element, Names::P);
      std::vector<QorObj>& known = children[parent.value];
      if (known.empty()) parents.push_back(parent);
      known.push_back(element);
    }
    for (QorObj const parent : parents) {
      RemoveChildren(parent, children[parent.value]);
      if (IsEmpty(parent)) empty.push_back(parent);
    }
    return empty;
  }

  // A damaged file may take anything for a tag, even a page: only what the parent knows goes.
  static void RemoveChildren(QorObj parent, std::vector<QorObj> const& gone) {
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
      if (IsIndirect(child)) Destroy(child);
    }
  }

  QorObj const root_;
  NumberTree tags_;
  std::unordered_set<uint64_t> pages_;
  std::vector<QorObj> elements_;
};

}  // namespace

void RemoveTags(Document& document, std::vector<QorObj> const& pages) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj const root = GetEntry(document.Store().Catalog(), Names::StructTreeRoot);
  if (!IsDictionary(GetEntry(root, Names::ParentTree))) return;
  TagRemoval removal(root, pages);
  for (QorObj const page : pages) {
    removal.AddTagsOf(page, Names::StructParents);
    QorObj const annotations = GetEntry(page, Names::Annots);
    for (int32_t i = 0, count = CountItems(annotations); i < count; i++) {
      removal.AddTagsOf(GetItem(annotations, i), Names::StructParent);
    }
  }
  removal.Apply();
}

// ---- What comes along -----------------------------------------------------------------------------------------------

void TagCopies::AddPage(QorObj from, QorObj to) {
  if (!IsDictionary(sourceTags_)) return;
  AddOwner(from, to, FindTags(sourceTags_, GetEntry(from, Names::StructParents)));
  // Forms can have marks of their own, and pictures can be tagged as a whole.
  QorObj const resources = source_.Part<Pages>().Attribute(from, Names::Resources);
  EnumerateEntries(GetEntry(resources, Names::XObject), [&](QorObj, QorObj object) {
    QorObj const own = GetEntry(object, Names::StructParents), whole = GetEntry(object, Names::StructParent);
    if ((IsNull(own) && IsNull(whole)) || owners_.count(object.value) || objects_.count(object.value)) return true;
    QorObj const copy = bring_(object);
    if (copy == object) return true;  // within one document, which shares them
    if (!IsNull(own)) AddOwner(object, copy, FindTags(sourceTags_, own));
    if (!IsNull(whole)) AddObject(object, copy);
    return true;
  });
}

void TagCopies::AddOwner(QorObj from, QorObj to, QorObj tags) {
  owners_[from.value] = {to, std::vector<QorObj>(CountItems(tags))};
  for (int32_t i = 0, count = CountItems(tags); i < count; i++) AddWithParents(GetItem(tags, i));
}

void TagCopies::AddObject(QorObj from, QorObj to) {
  QorObj const element = FindTags(sourceTags_, GetEntry(from, Names::StructParent));
  if (!IsDictionary(element)) return;
  objects_[from.value] = to;
  AddWithParents(element);
}

void TagCopies::AddWithParents(QorObj element) {
  marked_.insert(element.value);
  for (int level = 0; level < kMostLevels && IsDictionary(element) && element != sourceRoot_; level++) {
    if (!copies_.try_emplace(element.value).second) return;
    elements_.push_back(element);
    QorObj const parent = GetEntry(element, Names::P);
    children_[parent.value].push_back(element);
    element = parent;
  }
}

// ---- Elements -------------------------------------------------------------------------------------------------------

QorObj TagCopies::CopyOf(QorObj element) const {
  auto const found = copies_.find(element.value);
  return found == copies_.end() ? QorObj() : found->second;
}

void TagCopies::Copy(Place place) {
  if (elements_.empty()) return;
  QorObj const catalog = target_.Store().Catalog();
  if (!target_.Part<Pages>().Count()) {  // all of it will be tagged, as the source is
    Atom const whole = MakeAtom("MarkInfo");
    PutEntry(catalog, whole, bring_(GetEntry(source_.Store().Catalog(), whole)));
  }
  root_ = GetEntry(catalog, Names::StructTreeRoot);
  if (!IsDictionary(root_)) {
    root_ = NewDictionary(store_, Indirect::Yes);
    PutEntry(root_, Names::Type, NewName({}, Names::StructTreeRoot));
    PutEntry(catalog, Names::StructTreeRoot, root_);
  }
  for (QorObj const element : elements_) {
    QorObj& copy = copies_[element.value];
    copy = known_(element);
    if (copy) continue;
    copy = NewDictionary(store_, Indirect::Yes);
    unplaced_[element.value] = copy;
    newElements_.push_back({element, copy});
  }
  for (auto const& [from, to] : newElements_) Describe(from, to);
  for (QorObj const element : elements_) CopyChildren(element, CopyOf(element));
  Attach(place);
}

void TagCopies::Describe(QorObj from, QorObj to) {
  PutEntry(to, Names::Type, NewName({}, "StructElem"));
  PutEntry(to, Names::S, StandardType(GetEntry(from, Names::S)));
  QorObj const parent = CopyOf(GetEntry(from, Names::P));
  PutEntry(to, Names::P, parent ? parent : root_);
  // Others may lead to the rest of the document.
  for (char const* const name : {"A", "C", "R", "T", "Lang", "Alt", "E", "ActualText", "Phoneme", "PhoneticAlphabet"}) {
    Atom const key = MakeAtom(name);
    if (HasEntry(from, key)) PutEntry(to, key, bring_(GetEntry(from, key)));
  }
  CopyClasses(GetEntry(from, Names::C));
  Atom const language = MakeAtom("Lang");
  if (!parent && !HasEntry(to, language)) {
    PutEntry(to, language, bring_(GetEntry(source_.Store().Catalog(), language)));
  }
  // Cells of tables name their headers by these.
  if (QorObj const id = GetEntry(from, Names::ID); !IsNull(id)) {
    NameTree ids(NeedDictionary(store_, root_, MakeAtom("IDTree")));
    if (IsNull(ids.Find(GetString(id)))) {
      PutEntry(to, Names::ID, NewString({}, GetString(id)));
      ids.Put(NewString({}, GetString(id)), to);
    }
  }
}

// Documents may have types of their own, and say for which others they stand. Two may differ in that.
QorObj TagCopies::StandardType(QorObj type) {
  Atom const roles = MakeAtom("RoleMap");
  QorObj const theirs = GetEntry(sourceRoot_, roles);
  Atom const name = GetName(type);
  QorObj const meaning = GetEntry(theirs, name);
  if (IsNull(meaning)) return NewName({}, name);
  QorObj const ours = NeedDictionary(store_, root_, roles);
  if (!HasEntry(ours, name)) PutEntry(ours, name, NewName({}, GetName(meaning)));
  if (GetName(GetEntry(ours, name)) == GetName(meaning)) {
    // What that stands for may need a line, too.
    Atom next = GetName(meaning);
    for (int level = 0; level < 10 && HasEntry(theirs, next) && !HasEntry(ours, next); level++) {
      PutEntry(ours, next, NewName({}, GetName(GetEntry(theirs, next))));
      next = GetName(GetEntry(theirs, next));
    }
    return NewName({}, name);
  }
  Atom standard = GetName(meaning);
  for (int level = 0; level < 10 && HasEntry(theirs, standard); level++) standard = GetName(GetEntry(theirs, standard));
  return NewName({}, standard);
}

void TagCopies::CopyClasses(QorObj classes) {
  QorObj const theirs = GetEntry(sourceRoot_, MakeAtom("ClassMap"));
  auto const copy = [&](QorObj name) {
    if (TypeOf(name) != ObjectType::Name || !HasEntry(theirs, GetName(name))) return;
    QorObj const ours = NeedDictionary(store_, root_, MakeAtom("ClassMap"));
    if (!HasEntry(ours, GetName(name))) PutEntry(ours, GetName(name), bring_(GetEntry(theirs, GetName(name))));
  };
  copy(classes);
  for (int32_t i = 0, count = CountItems(classes); i < count; i++) copy(GetItem(classes, i));
}

// ---- Their content --------------------------------------------------------------------------------------------------

// In the order of the source, among those that have come before.
void TagCopies::CopyChildren(QorObj from, QorObj to) {
  QorObj const children = ChildrenOf(store_, to);
  if (!marked_.count(from.value)) return PlaceElements(from, children, 0);
  int32_t at = 0;
  ForEachChild(from, [&](QorObj child) {
    if (++childCount_ > kMostChildren) return;
    if (auto const found = unplaced_.find(child.value); found != unplaced_.end()) {
      InsertItem(children, at++, found->second);
      unplaced_.erase(found);
    } else if (QorObj const older = known_(child)) {
      int32_t const place = FindNear(children, older, at);
      if (place >= 0) at = place + 1;
    } else if (QorObj const mark = CopyMark(child, from, to); !IsNull(mark)) {
      InsertItem(children, at++, mark);
    } else if (known_(PageOf(child, from))) {
      at = std::min(at + 1, CountItems(children));
    }
  });
}

// The same for what has no marks of its own, which may be the parent of all that a long document has.
void TagCopies::PlaceElements(QorObj from, QorObj children, int32_t at) {
  QorObj const siblings = GetEntry(from, Names::K);
  std::vector<std::pair<int32_t, QorObj>> places;
  int32_t last = -1;
  std::vector<QorObj> const& wanted = children_[from.value];
  if (AreFew(wanted, siblings)) {
    for (QorObj const child : wanted) {
      last = FindNear(siblings, child, last + 1);
      if (last >= 0 && unplaced_.count(child.value)) places.push_back({last, child});
    }
  } else {
    ForEachChild(from, [&](QorObj child) {
      last++;
      if (unplaced_.count(child.value)) places.push_back({last, child});
    });
  }
  std::sort(places.begin(), places.end(), [](auto const& a, auto const& b) { return a.first < b.first; });
  bool const hasOlder = at < CountItems(children);
  last = -1;
  for (auto const& [place, child] : places) {
    // Beside the nearest one that has come before.
    for (int32_t before = place - 1, after = place + 1; hasOlder && before > last; before--, after++) {
      QorObj const left = known_(GetItem(siblings, before)), right = known_(GetItem(siblings, after));
      if (!left && !right) continue;
      at = left ? FindItem(children, left) + 1 : std::max(FindItem(children, right), 0);
      break;
    }
    last = place;
    auto const copy = unplaced_.find(child.value);
    if (copy == unplaced_.end()) continue;  // listed twice
    InsertItem(children, at++, copy->second);
    unplaced_.erase(copy);
  }
}

// Null for what belongs to other pages.
QorObj TagCopies::CopyMark(QorObj mark, QorObj from, QorObj to) {
  bool const isNumber = TypeOf(mark) == ObjectType::Integer;
  QorObj const object = GetEntry(mark, Names::Obj), stream = GetEntry(mark, Names::Stm);
  if (!isNumber && !IsDictionary(mark)) return {};
  auto const pageCopy = owners_.find(PageOf(mark, from).value);
  if (!IsNull(object)) {
    auto const found = objects_.find(object.value);
    if (found == objects_.end()) return {};
    objectTags_.push_back({found->second, to});
    QorObj const copy = NewDictionary({});
    PutEntry(copy, Names::Type, NewName({}, "OBJR"));
    PutEntry(copy, Names::Obj, found->second);
    if (pageCopy != owners_.end()) PutEntry(copy, Names::Pg, pageCopy->second.copy);
    return copy;
  }
  if (!isNumber && !HasEntry(mark, Names::MCID)) return {};  // an element
  int32_t const number = GetInteger(isNumber ? mark : GetEntry(mark, Names::MCID));
  auto const owner = IsNull(stream) ? pageCopy : owners_.find(stream.value);
  if (pageCopy == owners_.end() || owner == owners_.end() || number < 0) return {};
  if (size_t(number) >= owner->second.elements.size()) return {};
  owner->second.elements[size_t(number)] = to;
  if (!HasEntry(to, Names::Pg)) PutEntry(to, Names::Pg, pageCopy->second.copy);
  if (IsNull(stream) && GetEntry(to, Names::Pg) == pageCopy->second.copy) return NewInteger({}, number);
  QorObj const copy = NewDictionary({});
  PutEntry(copy, Names::Type, NewName({}, "MCR"));
  PutEntry(copy, Names::Pg, pageCopy->second.copy);
  PutEntry(copy, Names::MCID, NewInteger({}, number));
  if (!IsNull(stream)) PutEntry(copy, Names::Stm, owner->second.copy);
  return copy;
}

// ---- The way from content to its tags -------------------------------------------------------------------------------

int32_t TagCopies::NextKey() {
  Atom const nextKey = MakeAtom("ParentTreeNextKey");
  NumberTree tags(NeedDictionary(store_, root_, Names::ParentTree));
  int32_t key = GetInteger(GetEntry(root_, nextKey));
  if (key < 0 || !HasEntry(root_, nextKey) || !IsNull(tags.Find(key))) {
    key = 0;
    for (auto const& entry : tags.Entries()) key = std::max(key, GetInteger(entry.key) + 1);
  }
  PutEntry(root_, nextKey, NewInteger({}, key + 1));
  return key;
}

void TagCopies::Attach(Place place) {
  QorObj const top = ChildrenOf(store_, root_);
  PlaceElements(sourceRoot_, top, place == Place::First ? 0 : CountItems(top));
  NumberTree tags(NeedDictionary(store_, root_, Names::ParentTree));
  for (auto const& [from, owner] : owners_) {
    if (owner.elements.empty()) continue;
    QorObj const elements = NewArray(store_, Indirect::Yes, int32_t(owner.elements.size()));
    for (QorObj const element : owner.elements) Append(elements, element);
    int32_t const key = NextKey();
    tags.Put(NewInteger({}, key), elements);
    PutEntry(owner.copy, Names::StructParents, NewInteger({}, key));
  }
  for (auto const& [object, element] : objectTags_) {
    int32_t const key = NextKey();
    tags.Put(NewInteger({}, key), element);
    PutEntry(object, Names::StructParent, NewInteger({}, key));
  }
}
