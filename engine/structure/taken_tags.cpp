/*
 * Records texts and children before they are taken from the tree, and puts them back by going
 * through the steps from the last to the first. Notes must be made while the entry or child is
 * still in its place, since they read it there. Elements come back as new objects, so PutBack
 * keeps a map from the old ones to these, by which the other steps find them.
 */
#include "engine/structure/taken_tags.h"

#include <algorithm>
#include <unordered_map>

#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_reader.h"

void TakenTags::NoteText(QorObj element, Atom key) {
  if (HasEntry(element, key)) steps_.push_back({element, key, GetEntry(element, key)});
}

void TakenTags::NoteChild(QorObj element, int32_t place) {
  TagChildren const children(element);
  QorObj const child = children.At(place);
  if (IsNull(child)) return;
  Step step{element, Names::K, child};
  if (HasEntry(child, Names::S)) {
    // The element itself may be destroyed afterwards, so a copy is kept. It goes without K, as its
    // children come back by steps of their own.
    step.value = Copy(child, GetStore(child), Indirect::No);
    step.was = child;
    RemoveEntry(step.value, Names::K);
  }
  step.before = children.At(place - 1);
  step.behind = children.At(place + 1);
  step.place = place;
  steps_.push_back(std::move(step));
}

// The way back has led nowhere since the element went.
static void ListOnWayBack(Document& document, QorObj mark, QorObj element) {
  if (QorObj const object = GetEntry(mark, Names::Obj); !IsNull(object)) {
    QorObj const key = GetEntry(object, Names::StructParent), tree = GetEntry(TagRoot(document), Names::ParentTree);
    // A key that already leads to an element is left as it is.
    if (IsNull(key) || !IsDictionary(tree) || !IsNull(FindOnWayBack(document, object, Names::StructParent))) return;
    return NumberTree(tree).Put(key, element);
  }
  QorObj const stream = GetEntry(mark, Names::Stm);
  QorObj const owner = IsNull(stream) ? document.Part<PageTags>().PageOf(mark, element) : stream;
  QorObj const elements = FindOnWayBack(document, owner, Names::StructParents);
  int32_t const number = GetInteger(TypeOf(mark) == ObjectType::Integer ? mark : GetEntry(mark, Names::MCID));
  // Only an empty slot of a list that is still there is filled; the list never grows.
  if (number >= 0 && number < CountItems(elements) && IsNull(GetItem(elements, number))) {
    PutItem(elements, number, element);
  }
}

void TakenTags::PutBack(Document& document) const {
  std::unordered_map<uint64_t, QorObj> renewed;  // by the elements that are gone
  auto const now = [&renewed](QorObj element) {
    auto const found = renewed.find(element.value);
    return found == renewed.end() ? element : found->second;
  };
  // Backwards, because an element that became empty was noted before its parent. The parent is
  // thus renewed first, and the child then finds it through `now`.
  for (auto step = steps_.rbegin(); step != steps_.rend(); ++step) {
    QorObj const element = now(step->element);
    if (!IsDictionary(element)) continue;  // it has gone with something else
    if (step->key != Names::K) {
      // A text that the element has been given since then stays.
      if (!HasEntry(element, step->key)) PutEntry(element, step->key, step->value);
      continue;
    }
    QorObj child = step->value;
    if (step->was) {
      child = renewed[step->was.value] = Copy(child, document.Store().Handle(), Indirect::Yes);
      // The parent may be a new object as well, and the copy would still name the old one.
      PutEntry(child, Names::P, element);
      QorObj const id = GetEntry(child, Names::ID), ids = GetEntry(TagRoot(document), Names::IDTree);
      // The ID is listed again only if no other element has taken it.
      if (!IsNull(id) && IsDictionary(ids) && IsNull(NameTree(ids).Find(GetString(id)))) NameTree(ids).Put(id, child);
    }
    TagChildren children(element);
    auto const find = [&](QorObj sibling) {
      return IsNull(now(sibling)) ? -1 : children.Find(now(sibling), step->place);
    };
    // Neighbours count for more than the number, since siblings may have come or gone. The child
    // goes before the one that was behind it, else after the one before it.
    int32_t place = find(step->behind);
    if (place < 0) place = find(step->before) + 1;
    // Zero, though something stood before it, means that neither neighbour was found. The old
    // place then serves, but no further than the end: 5 becomes 3 if three children are left.
    if (place == 0 && step->before) place = std::min(step->place, children.Count());
    children.Insert(place, child);
    if (!step->was) ListOnWayBack(document, child, element);
  }
}
