#include "engine/structure/tag_copies.h"

#include <algorithm>
#include <set>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_types.h"

namespace {

constexpr int kMostLevels = 1000;
constexpr int kMostChildren = 10'000'000;  // hostile files may list the same ones everywhere

// Of a type: another one, or an array of one and its namespace.
bool HaveSameMeaning(QorObj a, QorObj b) {
  if (!IsArray(a) || !IsArray(b)) return GetName(a) == GetName(b);
  auto const spaceOf = [](QorObj meaning) { return GetString(GetEntry(GetItem(meaning, 1), Names::NS)); };
  return GetName(GetItem(a, 0)) == GetName(GetItem(b, 0)) && spaceOf(a) == spaceOf(b);
}

// The same values, down to those of what they hold.
bool AreAlike(QorObj a, QorObj b, int& most) {
  if (AreEqual(a, b)) return true;
  bool const isArray = IsArray(a);
  if (--most < 0 || !(isArray ? IsArray(b) && CountItems(a) == CountItems(b) : IsDictionary(a) && IsDictionary(b))) {
    return false;
  }
  auto const areIn = [&](QorObj from, QorObj other) {
    return EnumerateEntries(from, [&](QorObj key, QorObj value) {
      return AreAlike(value, isArray ? GetItem(other, GetInteger(key)) : GetEntry(other, GetName(key)), most);
    });
  };
  return areIn(a, b) && (isArray || areIn(b, a));
}

bool IsSameClass(QorObj a, QorObj b) {
  int most = 1000;  // values; hostile ones may hold each other in many ways
  return AreAlike(a, b, most);
}

// Resources of pages that are copied within their document show the same forms as before. But the marks in a form lead
// back to one element each, so that the copies need tagged forms of their own.
class OwnForms {
 public:
  OwnForms(QorDoc store, std::unordered_set<uint64_t> tagged) : store_(store), tagged_(std::move(tagged)) {}

  // The same resources where no such form is in them, nor in what they show.
  QorObj In(QorObj resources, int level = 0) {
    constexpr int kMostLevels = 100;
    if (!IsDictionary(resources) || level > kMostLevels) return resources;
    if (auto const [known, isNew] = copies_.try_emplace(resources.value, resources); !isNew) return known->second;
    QorObj const objects = GetEntry(resources, Names::XObject);
    std::vector<std::pair<Atom, QorObj>> own;
    EnumerateEntries(objects, [&](QorObj name, QorObj object) {
      QorObj const inner = GetEntry(object, Names::Resources), ownInner = In(inner, level + 1);
      if (!tagged_.count(object.value) && ownInner == inner) return true;
      QorObj& copy = copies_[object.value];
      if (!copy) {
        copy = Copy(object, store_, Indirect::Yes);
        for (Atom const key : {Names::StructParent, Names::StructParents}) RemoveEntry(copy, key);
        if (ownInner != inner) PutEntry(copy, Names::Resources, ownInner);
      }
      own.emplace_back(GetName(name), copy);
      return true;
    });
    if (own.empty()) return resources;
    QorObj const copy = Copy(resources, store_, Indirect::Yes), newObjects = Copy(objects, store_, Indirect::No);
    for (auto const& [name, form] : own) PutEntry(newObjects, name, form);
    PutEntry(copy, Names::XObject, newObjects);
    return copies_[resources.value] = copy;
  }

  QorObj CopyOf(uint64_t form) const {
    auto const found = copies_.find(form);
    return found == copies_.end() ? QorObj() : found->second;
  }

 private:
  QorDoc const store_;
  std::unordered_set<uint64_t> const tagged_;    // forms and pictures
  std::unordered_map<uint64_t, QorObj> copies_;  // of them, and of what has them
};

// The IDs that elements of a document have, with the last number that each was tried with for elements of others.
struct TakenIds : DocumentPart {
  std::unordered_map<std::string, int> numbers;
  bool areKnown = false;

  explicit TakenIds(Document&) {}
};

}  // namespace

TagCopies::TagCopies(Document& source, Document& target, Bring bring, Copies const* earlier)
    : source_(source),
      target_(target),
      store_(target.Store().Handle()),
      bring_(std::move(bring)),
      earlier_(earlier),
      sourceRoot_(TagRoot(source)),
      sourceTags_(source.Part<PageTags>()),
      targetTags_(target.Part<PageTags>()) {}

QorObj TagCopies::FindEarlier(QorObj element) const { return earlier_ ? earlier_->FindTag(element) : QorObj(); }

// ---- What comes along -----------------------------------------------------------------------------------------------

void TagCopies::AddPage(QorObj from, QorObj to, QorObj entries) {
  if (!sourceRoot_) return;
  std::vector<PageTags::Tag> const& tags = sourceTags_.Of(from);
  owners_[from.value].copy = to;
  owners_[from.value].tags = tags;
  pages_.push_back({from, to, entries});
  for (PageTags::Tag const& tag : tags) {
    if (tag.mark == PageTags::kElsewhere) {
      outer_.push_back(tag.element);
      continue;
    }
    AddWithParents(tag.element, tag.mark);
    if (tag.mark == PageTags::kEmpty) empty_.push_back({tag.element, to});
  }
  if (IsWithinOneDocument()) return;
  // Forms can have marks of their own, and pictures can be tagged as a whole.
  QorObj const resources = source_.Part<Pages>().Attribute(from, Names::Resources);
  ForEachForm(resources, GetEntry(entries, Names::Resources), [this](QorObj form, QorObj copy) {
    if (!owners_.count(form.value)) AddObject(form, copy);
  });
}

void TagCopies::AddOwnForms() {
  std::unordered_set<uint64_t> seen, tagged;
  for (QorObj const element : outer_) {
    if (!seen.insert(element.value).second) continue;
    ForEachInTag(element, [&](QorObj child) {
      for (Atom const key : {Names::Stm, Names::Obj}) {
        QorObj const form = GetEntry(child, key);
        if (TypeOf(form) != ObjectType::Stream) continue;
        if (owners_.count(sourceTags_.PageOf(child, element).value)) tagged.insert(form.value);
      }
    });
  }
  if (tagged.empty()) return;
  OwnForms own(store_, tagged);
  for (Page const& page : pages_) {
    QorObj const resources = GetEntry(page.entries, Names::Resources), copy = own.In(resources);
    if (copy != resources) PutEntry(page.entries, Names::Resources, copy);
  }
  for (uint64_t const form : tagged) {
    if (QorObj const copy = own.CopyOf(form)) AddObject({form}, copy);
  }
}

void TagCopies::AddObject(QorObj from, QorObj to) {
  std::vector<PageTags::Tag> const& tags = sourceTags_.Of(from);
  if (!tags.empty()) {
    owners_[from.value].copy = to;
    owners_[from.value].tags = tags;
  }
  for (PageTags::Tag const& tag : tags) AddWithParents(tag.element, tag.mark);
}

void TagCopies::AddWithParents(QorObj element, int32_t mark) {
  if (mark != PageTags::kEmpty) marked_.insert(element.value);
  for (int level = 0; level < kMostLevels && IsDictionary(element) && element != sourceRoot_; level++) {
    if (!copies_.try_emplace(element.value).second) return;
    elements_.push_back(element);
    QorObj const parent = sourceTags_.ParentOf(element);
    children_[parent.value].push_back(element);
    element = parent;
  }
}

// ---- Elements -------------------------------------------------------------------------------------------------------

QorObj TagCopies::CopyOf(QorObj element) const {
  auto const found = copies_.find(element.value);
  return found == copies_.end() ? QorObj() : found->second;
}

void TagCopies::Copy(MovedTags::Gap const& gap) {
  if (IsWithinOneDocument()) AddOwnForms();
  if (elements_.empty()) return;
  QorObj const catalog = target_.Store().Catalog();
  if (!target_.Part<Pages>().Count()) {  // all of it will be tagged, as the source is
    Atom const whole = MakeAtom("MarkInfo");
    PutEntry(catalog, whole, bring_(GetEntry(source_.Store().Catalog(), whole)));
  }
  root_ = TagRoot(target_);
  if (!root_) {
    root_ = NewDictionary(store_, Indirect::Yes);
    PutEntry(root_, Names::Type, NewName({}, Names::StructTreeRoot));
    PutEntry(catalog, Names::StructTreeRoot, root_);
  }
  TagPlace const place = FindTagPlace(target_, gap);
  targetTags_.Change([&] {
    for (QorObj const element : elements_) {
      QorObj& copy = copies_[element.value];
      copy = FindEarlier(element);
      if (copy) continue;
      copy = NewDictionary(store_, Indirect::Yes);
      unplaced_.insert(element.value);
      newElements_.push_back({element, copy});
    }
    GiveIds();
    for (auto const& [from, to] : newElements_) Describe(from, to);
    for (auto const& [element, page] : empty_) PutEntry(CopyOf(element), Names::Pg, page);
    for (QorObj const element : elements_) {
      CopyChildren(element, CopyOf(element));
      CopyActualText(element, CopyOf(element));
    }
    Attach(place);
    for (auto const& [from, to] : newElements_) {
      if (!HasBeginningOf(from)) rests_.push_back(to);
    }
    ListForPages();
  });
}

void TagCopies::PutInOrder() {
  if (!rests_.empty()) targetTags_.Change([this] { PutRestsInOrder(target_, rests_); });
}

void TagCopies::Remember(Copies& copies) const {
  for (auto const& [from, to] : newElements_) copies.AddTag(from, to);
  for (Page const& page : pages_) {
    if (!newElements_.empty()) copies.AddTaggedPage(page.from, page.to, source_.Part<Pages>().IndexOf(page.from));
  }
  for (auto const& [id, copy] : ids_) copies.AddId(id, copy);
  for (auto const& [element, owner] : missing_) copies.WaitForTag(element, owner);
}

void TagCopies::Describe(QorObj from, QorObj to) {
  PutEntry(to, Names::Type, NewName({}, Names::StructElem));
  QorObj const type = GetEntry(from, Names::S), space = GetEntry(from, Names::NS);
  QorObj const copy = CopyType(type);  // also for readers who know no namespaces
  PutEntry(to, Names::S, IsDictionary(space) ? NewName({}, GetName(type)) : copy);
  PutEntry(to, Names::NS, CopyNamespace(space));
  QorObj const parent = CopyOf(sourceTags_.ParentOf(from));
  PutEntry(to, Names::P, parent ? parent : root_);
  // Others may lead to the rest of the document.
  static Atom const keys[] = {
      Names::C,
      Names::R,
      Names::T,
      Names::Lang,
      Names::Alt,
      Names::AF,
      Names::E,
      MakeAtom("Phoneme"),
      MakeAtom("PhoneticAlphabet"),
  };
  for (Atom const key : keys) {
    if (HasEntry(from, key)) PutEntry(to, key, bring_(GetEntry(from, key)));
  }
  PutEntry(to, Names::A, CopyAttributes(GetEntry(from, Names::A)));
  PutEntry(to, Names::C, CopyClasses(GetEntry(from, Names::C)));
  if (!parent && !HasEntry(to, Names::Lang)) {
    PutEntry(to, Names::Lang, bring_(GetEntry(source_.Store().Catalog(), Names::Lang)));
  }
  CopyReferences(from, to);
  if (!earlier_) return;
  for (Copies::Owner const& owner : earlier_->ReferringTo(from)) CopyReferences(owner.original, owner.copy);
}

bool TagCopies::IsHere(QorObj page) const { return owners_.count(page.value) || FindEarlier(page); }

bool TagCopies::HasBeginningOf(QorObj element) const {
  QorObj const first = TagChildren(element).At(0);
  return HasEntry(first, Names::S) ? CopyOf(first) || FindEarlier(first) : IsHere(sourceTags_.PageOf(first, element));
}

// To other elements, as from a number to its footnote.
void TagCopies::CopyReferences(QorObj from, QorObj to) {
  if (!HasEntry(from, Names::Ref) || !IsDictionary(to)) return;
  QorObj const references = GetEntry(from, Names::Ref), copies = NewArray(store_);
  for (int32_t i = 0, count = IsArray(references) ? CountItems(references) : 1; i < count; i++) {
    QorObj const element = IsArray(references) ? GetItem(references, i) : references;
    QorObj copy = CopyOf(element);
    if (!copy) copy = FindEarlier(element);
    if (!copy && IsWithinOneDocument()) copy = element;
    IsDictionary(copy) ? Append(copies, copy) : missing_.push_back({element, {from, to}});
  }
  if (CountItems(copies)) PutEntry(to, Names::Ref, copies);
}

// It stands for all that is in the element. A part of that is read as it is on the page.
void TagCopies::CopyActualText(QorObj from, QorObj to) {
  if (!HasEntry(from, Names::ActualText) || HasEntry(to, Names::ActualText)) return;
  std::vector<QorObj> open = {from};
  while (!open.empty()) {
    QorObj const element = open.back();
    open.pop_back();
    bool isWhole = true;
    ForEachInTag(element, [&](QorObj child) {
      isWhole = isWhole && ++childCount_ <= kMostChildren;
      if (!isWhole) return;
      if (HasEntry(child, Names::S)) {
        if (sourceTags_.ParentOf(child) == element) open.push_back(child);
      } else if (QorObj const page = sourceTags_.PageOf(child, element); IsDictionary(page)) {
        isWhole = IsHere(page);
      }
    });
    if (!isWhole) return;
  }
  PutEntry(to, Names::ActualText, bring_(GetEntry(from, Names::ActualText)));
}

// ---- IDs ------------------------------------------------------------------------------------------------------------

// Cells of tables name their headers by these.
void TagCopies::GiveIds() {
  for (auto const& [from, to] : newElements_) {
    QorObj const id = GetEntry(from, Names::ID);
    if (IsNull(id)) continue;
    QorObj const given = NewString({}, NewId(std::string(GetString(id))));
    PutEntry(to, Names::ID, given);
    NameTree(GetEntry(root_, Names::IDTree)).Put(given, to);
  }
}

// The one that stands for an ID of the source. Where another element has it, it gets a number.
std::string TagCopies::NewId(std::string const& id) {
  if (std::string const* const earlier = earlier_ ? earlier_->FindId(id) : nullptr) return *earlier;
  std::string& given = ids_[id];
  if (!given.empty()) return given;
  ListIds();
  NameTree taken(GetEntry(root_, Names::IDTree));
  std::unordered_map<std::string, int>& numbers = target_.Part<TakenIds>().numbers;
  given = id;
  while (!IsNull(taken.Find(given)) || !numbers.try_emplace(given, 1).second) {
    given = id + "_" + std::to_string(++numbers[id]);
  }
  return given;
}

// Those that the document has not listed itself.
void TagCopies::ListIds() {
  TakenIds& taken = target_.Part<TakenIds>();
  if (taken.areKnown && IsDictionary(GetEntry(root_, Names::IDTree))) return;
  if (!IsDictionary(GetEntry(root_, Names::IDTree))) {
    // Indirect, so that other changes of the root give no reason to look through all of it again.
    PutEntry(root_, Names::IDTree, NewDictionary(store_, Indirect::Yes));
  }
  NameTree list(GetEntry(root_, Names::IDTree));
  for (TagNode const& node : ReadTags(target_)) {
    QorObj const id = GetEntry(node.object, Names::ID);
    if (!node.IsElement() || IsNull(id)) continue;
    taken.numbers.try_emplace(std::string(GetString(id)), 1);
    if (IsNull(list.Find(GetString(id)))) list.Put(NewString({}, GetString(id)), node.object);
  }
  taken.areKnown = true;
}

// ---- Attributes -----------------------------------------------------------------------------------------------------

QorObj TagCopies::CopyAttributes(QorObj attributes) {
  if (IsArray(attributes)) {  // with numbers of revisions between them
    QorObj const copies = NewArray(store_);
    for (int32_t i = 0, count = CountItems(attributes); i < count; i++) {
      QorObj const item = GetItem(attributes, i);
      Append(copies, IsArray(item) ? QorObj() : CopyAttributes(item));
    }
    return copies;
  }
  QorObj const headers = GetEntry(attributes, Names::Headers), space = GetEntry(attributes, Names::NS);
  if (!IsDictionary(attributes) || (IsNull(headers) && IsNull(space))) return bring_(attributes);
  QorObj const copy = NewDictionary(store_);
  EnumerateEntries(attributes, [&](QorObj key, QorObj value) {
    if (value != headers && value != space) PutEntry(copy, GetName(key), bring_(value));
    return true;
  });
  PutEntry(copy, Names::NS, CopyNamespace(space));
  if (!IsArray(headers)) return copy;
  QorObj const ids = NewArray(store_);
  for (int32_t i = 0, count = CountItems(headers); i < count; i++) {
    std::string id(GetString(GetItem(headers, i)));
    // Headers that have not come yet, or never will, are not those of another table. Within a document they are there.
    if (!IsWithinOneDocument() || ids_.count(id)) id = NewId(id);
    Append(ids, NewString({}, id));
  }
  PutEntry(copy, Names::Headers, ids);
  return copy;
}

// ---- Types ----------------------------------------------------------------------------------------------------------

// Since PDF 2.0, elements say whose types they have. Documents name the same owners.
QorObj TagCopies::CopyNamespace(QorObj space) {
  if (!IsDictionary(space) || IsWithinOneDocument()) return space;
  QorObj& known = namespaces_[space.value];
  if (known) return known;
  QorObj const all = NeedArray(store_, root_, Names::Namespaces);
  QorObj const roles = GetEntry(space, Names::RoleMapNS);
  for (int32_t i = 0, count = CountItems(all); i < count; i++) {
    QorObj const one = GetItem(all, i);
    if (GetString(GetEntry(one, Names::NS)) != GetString(GetEntry(space, Names::NS))) continue;
    bool const agrees = EnumerateEntries(roles, [&](QorObj type, QorObj meaning) {
      QorObj const ours = GetEntry(GetEntry(one, Names::RoleMapNS), GetName(type));
      return IsNull(ours) || HaveSameMeaning(ours, meaning);
    });
    if (agrees) known = one;
  }
  QorObj copy = known;
  if (!copy) {
    copy = NewDictionary(store_, Indirect::Yes);
    PutEntry(copy, Names::Type, NewName({}, "Namespace"));
    PutEntry(copy, Names::NS, NewString({}, GetString(GetEntry(space, Names::NS))));
    PutEntry(copy, MakeAtom("Schema"), bring_(GetEntry(space, MakeAtom("Schema"))));
    Append(all, copy);
    known = copy;
  }
  EnumerateEntries(roles, [&](QorObj type, QorObj meaning) {
    QorObj const ours = NeedDictionary(store_, copy, Names::RoleMapNS);
    if (HasEntry(ours, GetName(type))) return true;
    if (!IsArray(meaning)) {
      PutEntry(ours, GetName(type), NewName({}, GetName(meaning)));
      return true;
    }
    QorObj const pair = NewArray(store_);
    Append(pair, NewName({}, GetName(GetItem(meaning, 0))));
    Append(pair, CopyNamespace(GetItem(meaning, 1)));
    PutEntry(ours, GetName(type), pair);
    return true;
  });
  return copy;
}

// Documents may have types of their own, and say for which others they stand. Two may differ in that.
QorObj TagCopies::CopyType(QorObj type) {
  Atom const name = GetName(type);
  if (IsWithinOneDocument()) return NewName({}, name);
  QorObj const theirs = GetEntry(sourceRoot_, Names::RoleMap);
  Atom const meaning = MeaningOf(name, theirs);
  if (IsStandardType(meaning)) FreeType(meaning);
  if (HasEntry(theirs, name) && !IsStandardType(name)) {
    QorObj const ours = NeedDictionary(store_, root_, Names::RoleMap);
    if (!HasEntry(ours, name)) PutEntry(ours, name, NewName({}, meaning));
  }
  bool const isSame = MeaningOf(name, GetEntry(root_, Names::RoleMap)) == meaning;
  return NewName({}, isSame ? name : meaning);
}

// Lets a type stand for itself in a document that has used it for another one.
void TagCopies::FreeType(Atom type) {
  QorObj const types = GetEntry(root_, Names::RoleMap);
  Atom const meaning = MeaningOf(type, types);
  if (meaning == type) return;
  auto const rename = [type, meaning](QorObj owner, Atom key) {
    if (GetName(GetEntry(owner, key)) == type) PutEntry(owner, key, NewName({}, meaning));
  };
  EnumerateEntries(types, [&](QorObj key, QorObj) {
    rename(types, GetName(key));
    return true;
  });
  for (TagNode const& node : ReadTags(target_)) {
    if (node.IsElement() && !HasEntry(node.object, Names::NS)) rename(node.object, Names::S);
  }
  RemoveEntry(types, type);
}

QorObj TagCopies::CopyClasses(QorObj classes) {
  if (IsWithinOneDocument() || IsNull(classes)) return classes;
  if (!IsArray(classes)) return CopyClass(classes);
  QorObj const copies = NewArray(store_);  // with numbers of revisions between them
  for (int32_t i = 0, count = CountItems(classes); i < count; i++) Append(copies, CopyClass(GetItem(classes, i)));
  return copies;
}

// Two documents may call different attributes the same.
QorObj TagCopies::CopyClass(QorObj name) {
  Atom const theirs = GetName(name);
  QorObj const attributes = GetEntry(GetEntry(sourceRoot_, MakeAtom("ClassMap")), theirs);
  if (TypeOf(name) != ObjectType::Name) return NewInteger({}, GetInteger(name));
  if (IsNull(attributes)) return NewName({}, theirs);
  auto const [known, isNew] = classes_.try_emplace(theirs, theirs);
  if (isNew) {
    QorObj const copy = CopyAttributes(attributes), ours = NeedDictionary(store_, root_, MakeAtom("ClassMap"));
    Atom& free = known->second;
    for (int number = 2; HasEntry(ours, free) && !IsSameClass(GetEntry(ours, free), copy); number++) {
      free = KeyIn(ours, std::string(AtomText(theirs)) + "_" + std::to_string(number));
    }
    if (!HasEntry(ours, free)) PutEntry(ours, free, copy);
  }
  return NewName({}, known->second);
}

// ---- Their content --------------------------------------------------------------------------------------------------

// In the order of the source, among those that have come before.
void TagCopies::CopyChildren(QorObj from, QorObj to) {
  if (!HasEntry(to, Names::K)) PutEntry(to, Names::K, NewArray(store_));
  TagChildren children(to);
  if (!marked_.count(from.value)) return PlaceElements(from, children);
  int32_t at = 0;
  ForEachInTag(from, [&](QorObj child) {
    if (++childCount_ > kMostChildren) return;
    if (IsUnplacedIn(from, child)) {
      children.Insert(at++, CopyOf(child));
      unplaced_.erase(child.value);
    } else if (QorObj const older = FindEarlier(child)) {
      int32_t const place = children.Find(older, at);
      if (place >= 0) at = place + 1;
    } else if (QorObj const mark = CopyMark(child, from, to); !IsNull(mark)) {
      children.Insert(at++, mark);
    } else if (FindEarlier(sourceTags_.PageOf(child, from))) {
      at = std::min(at + 1, children.Count());
    }
  });
}

// Damaged files list elements in several places, even in themselves.
bool TagCopies::IsUnplacedIn(QorObj from, QorObj child) const {
  return unplaced_.count(child.value) && sourceTags_.ParentOf(child) == from;
}

// By their places in the source.
std::map<int32_t, QorObj> TagCopies::UnplacedChildren(QorObj from) const {
  std::map<int32_t, QorObj> children;
  auto const found = children_.find(from.value);
  if (found == children_.end()) return children;
  TagChildren const siblings(from);
  int32_t last = -1;
  for (QorObj const child : found->second) {
    last = siblings.Find(child, last + 1);
    if (last >= 0 && IsUnplacedIn(from, child)) children[last] = child;
  }
  return children;
}

// The same for what has no marks of its own, which may be the parent of all that a long document has.
void TagCopies::PlaceElements(QorObj from, TagChildren& children) {
  TagChildren const siblings(from);
  bool const hasOlder = children.Count();
  int32_t last = -1, at = 0;
  for (auto const& [place, child] : UnplacedChildren(from)) {
    // Beside the nearest one that has come before.
    for (int32_t before = place - 1, after = place + 1; hasOlder && before > last; before--, after++) {
      QorObj const left = FindEarlier(siblings.At(before)), right = FindEarlier(siblings.At(after));
      if (!left && !right) continue;
      at = left ? children.Find(left, at) + 1 : std::max(children.Find(right, at), 0);
      break;
    }
    last = place;
    if (unplaced_.erase(child.value)) children.Insert(at++, CopyOf(child));  // else it is listed twice
  }
}

// Null for what belongs to other pages.
QorObj TagCopies::CopyMark(QorObj mark, QorObj from, QorObj to) {
  bool const isNumber = TypeOf(mark) == ObjectType::Integer;
  if (!isNumber && !IsDictionary(mark)) return {};
  QorObj const object = GetEntry(mark, Names::Obj), stream = GetEntry(mark, Names::Stm);
  if (!isNumber && IsNull(object) && !HasEntry(mark, Names::MCID)) return {};  // an element
  auto const pageOwner = owners_.find(sourceTags_.PageOf(mark, from).value);
  QorObj const page = pageOwner == owners_.end() ? QorObj() : pageOwner->second.copy;
  if (!IsNull(object)) {
    auto const owner = owners_.find(object.value);
    if (owner == owners_.end()) return {};
    owner->second.whole = to;
    QorObj const copy = NewDictionary({});
    PutEntry(copy, Names::Type, NewName({}, "OBJR"));
    PutEntry(copy, Names::Obj, owner->second.copy);
    PutEntry(copy, Names::Pg, page);
    return copy;
  }
  int32_t const number = GetInteger(isNumber ? mark : GetEntry(mark, Names::MCID));
  auto const owner = IsNull(stream) ? pageOwner : owners_.find(stream.value);
  if (!page || owner == owners_.end() || number < 0) return {};
  owner->second.marks.push_back({number, to});
  return NewMark(to, page, number, IsNull(stream) ? QorObj() : owner->second.copy);
}

// ---- The way from content to its tags -------------------------------------------------------------------------------

void TagCopies::Attach(TagPlace place) {
  TagChildren siblings(place.parent);
  for (auto const& [number, element] : UnplacedChildren(sourceRoot_)) {
    QorObj const copy = CopyOf(element);
    if (!unplaced_.erase(element.value)) continue;  // listed twice
    PutEntry(copy, Names::P, place.parent);
    siblings.Insert(place.index++, copy);
  }
  if (!IsDictionary(GetEntry(sourceRoot_, Names::ParentTree))) return;  // words are read as they stand on the page then
  for (auto const& [from, owner] : owners_) {
    if (!owner.marks.empty()) PutOnWayBack(target_, owner.copy, Names::StructParents, ElementsByMark({from}, owner));
    if (owner.whole) PutOnWayBack(target_, owner.copy, Names::StructParent, owner.whole);
  }
}

void TagCopies::ListForPages() {
  for (auto const& [from, to] : newElements_) targetTags_.Add(to);
  for (auto const& [from, owner] : owners_) {
    for (PageTags::Tag const& tag : owner.tags) {
      if (QorObj const copy = CopyOf(tag.element)) targetTags_.Add(owner.copy, {copy, tag.mark});
    }
  }
}

QorObj TagCopies::ElementsByMark(QorObj from, Owner const& owner) {
  // Numbers may be missing, but no million of them for a few marks, unless the source has as long a list: some programs
  // count on from page to page.
  int32_t most = 1000 + 100 * static_cast<int32_t>(std::min<size_t>(owner.marks.size(), 1'000'000));
  QorObj const theirs = FindOnWayBack(source_, from, Names::StructParents);
  if (seenLists_.insert(theirs.value).second) most = std::max(most, CountItems(theirs));
  std::vector<QorObj> elements;
  for (auto const& [number, element] : owner.marks) {
    if (number >= most) continue;
    if (size_t(number) >= elements.size()) elements.resize(size_t(number) + 1);
    elements[size_t(number)] = element;
  }
  QorObj const list = NewArray(store_, Indirect::Yes, int32_t(elements.size()));
  for (QorObj const element : elements) Append(list, element);
  return list;
}
