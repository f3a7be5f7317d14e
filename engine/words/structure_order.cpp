#include "engine/words/structure_order.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

constexpr int kMostLevels = 100;

// What a child is known by: elements by their handles, marked content by its number and where it is.
uint64_t KeyOf(QorObj owner, int32_t mark) { return ~(owner.value * 0x9E3779B97F4A7C15 + static_cast<uint32_t>(mark)); }

uint64_t KeyOf(QorObj child, QorObj parent) {
  if (TypeOf(child) == ObjectType::Integer) return KeyOf(GetEntry(parent, Names::Pg), GetInteger(child));
  QorObj const mark = GetEntry(child, Names::MCID);
  if (IsNull(mark)) return child.value;
  QorObj owner = GetEntry(child, Names::Stm);
  if (IsNull(owner)) owner = GetEntry(child, Names::Pg);
  return KeyOf(IsNull(owner) ? GetEntry(parent, Names::Pg) : owner, GetInteger(mark));
}

}  // namespace

bool StructureOrder::IsTagged() const {
  return IsDictionary(GetEntry(GetEntry(document_.Store().Catalog(), Names::StructTreeRoot), Names::ParentTree));
}

int32_t StructureOrder::IndexIn(QorObj parent, uint64_t child) {
  auto [known, isNew] = indexes_.try_emplace(parent.value);
  if (isNew) {
    QorObj const children = GetEntry(parent, Names::K);
    int32_t const count = IsArray(children) ? CountItems(children) : 1;
    for (int32_t i = 0; i < count; i++) {
      QorObj const item = IsArray(children) ? GetItem(children, i) : children;
      known->second.emplace(KeyOf(item, parent), i);
    }
  }
  auto const found = known->second.find(child);
  return found == known->second.end() ? 0 : found->second;
}

StructureOrder::Place StructureOrder::PlaceOf(QorObj owner, int32_t mark) {
  if (changes_ != document_.ChangeCount()) {
    indexes_.clear();
    changes_ = document_.ChangeCount();
  }
  Place place;
  MeetsDamage([&] {
    QorObj const root = GetEntry(document_.Store().Catalog(), Names::StructTreeRoot);
    QorObj const parents = GetEntry(owner, Names::StructParents);
    if (IsNull(parents)) return;
    QorObj element = GetItem(NumberTree(GetEntry(root, Names::ParentTree)).Find(GetInteger(parents)), mark);
    if (!IsDictionary(element)) return;
    place.push_back(IndexIn(element, KeyOf(owner, mark)));
    for (int level = 0; level < kMostLevels && element != root; level++) {
      QorObj const parent = GetEntry(element, Names::P);
      if (!IsDictionary(parent)) break;
      place.push_back(IndexIn(parent, element.value));
      element = parent;
    }
  });
  std::reverse(place.begin(), place.end());
  return place;
}
