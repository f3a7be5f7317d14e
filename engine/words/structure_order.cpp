#include "engine/words/structure_order.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_reader.h"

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

bool StructureOrder::IsTagged() const { return IsDictionary(GetEntry(TagRoot(document_), Names::ParentTree)); }

int32_t StructureOrder::IndexIn(QorObj parent, uint64_t child) {
  auto [known, isNew] = indexes_.try_emplace(parent.value);
  if (isNew) {
    TagChildren const children(parent);
    for (int32_t i = 0, count = children.Count(); i < count; i++)
      known->second.emplace(KeyOf(children.At(i), parent), i);
  }
  auto const found = known->second.find(child);
  return found == known->second.end() ? 0 : found->second;
}

QorObj StructureOrder::ParentOf(QorObj element) {
  if (QorObj const said = GetEntry(element, Names::P); IsDictionary(said)) return said;
  if (!parents_) {
    parents_.emplace();
    std::vector<TagNode> const tags = ReadTags(document_);
    for (TagNode const& tag : tags) {
      if (tag.IsElement() && tag.parent >= 0) parents_->emplace(tag.object.value, tags[size_t(tag.parent)].object);
    }
  }
  auto const found = parents_->find(element.value);
  return found == parents_->end() ? QorObj() : found->second;
}

StructureOrder::Place StructureOrder::PlaceOf(QorObj owner, int32_t mark) {
  if (changes_ != document_.ChangeCount()) {
    indexes_.clear();
    parents_.reset();
    changes_ = document_.ChangeCount();
  }
  Place place;
  MeetsDamage([&] {
    QorObj const root = TagRoot(document_);
    QorObj element = GetItem(FindOnWayBack(document_, owner, Names::StructParents), mark);
    if (!IsDictionary(element)) return;
    place.push_back(IndexIn(element, KeyOf(owner, mark)));
    for (int level = 0; level < kMostLevels && element != root; level++) {
      QorObj const parent = ParentOf(element);
      if (IsNull(parent)) break;
      place.push_back(IndexIn(parent, element.value));
      element = parent;
    }
    if (element != root) place.clear();  // such as a row that its table has lost
  });
  std::reverse(place.begin(), place.end());
  return place;
}
