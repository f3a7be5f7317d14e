/*
 * Ranks marked content by its place in the structure tree. For each mark it first climbs from the
 * element that the parent tree names up to the root, noting the index among the children on each
 * level; these paths, compared from the root down, give the order. Where one climb fails, the
 * whole tree is read instead and all marks are looked up there. Indexes of children are kept
 * between calls until the document changes.
 */
#include "engine/words/structure_order.h"

#include <algorithm>
#include <map>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_reader.h"

namespace {

constexpr int kMostLevels = 100;

// What a child is known by: elements by their handles, marked content by its number and where it is.
uint64_t KeyOf(QorObj owner, int32_t mark) { return ~(owner.value * 0x9E3779B97F4A7C15 + static_cast<uint32_t>(mark)); }

// Must give the same key as the owner and number of a Mark. A stream goes before a page, as marks
// in a form are counted within it; a child without a page of its own takes that of its parent.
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

std::vector<uint32_t> StructureOrder::RanksOf(std::vector<Mark> const& marks) {
  if (changes_ != document_.ChangeCount()) {
    indexes_.clear();
    changes_ = document_.ChangeCount();
    // Programs that mark a word on each page would have it read for each of them.
    static Atom const nextKey = MakeAtom("ParentTreeNextKey");
    Extent const extent{document_.Part<Pages>().Count(), GetInteger(GetEntry(TagRoot(document_), nextKey))};
    if (std::exchange(extent_, extent) != extent) all_.reset();
  }
  std::vector<Place> places(marks.size());
  bool isTold = !all_;
  for (size_t i = 0; isTold && i < marks.size(); i++) {
    // Stays false if damage breaks off the climb, which then counts as a tree that does not agree.
    isTold = false;
    MeetsDamage([&] { isTold = FindOnWayBack(marks[i], places[i]); });
  }
  // Paths and positions in the whole tree cannot be compared, so one failure replaces the places
  // of all marks.
  if (!isTold) {
    if (!all_) ReadAll();
    for (size_t i = 0; i < marks.size(); i++) {
      auto const found = all_->find(KeyOf(marks[i].owner, marks[i].number));
      places[i] = found == all_->end() ? Place() : Place{found->second};
    }
  }
  // Places {2,0}, {}, {0,5} and {2,0} get the ranks 2, 0, 1 and 2: an empty place sorts first, and
  // equal ones share a rank.
  std::map<Place, uint32_t> order{{}};  // the first one stands for none
  for (Place const& place : places) order.emplace(place, 0);
  uint32_t last = 0;
  for (auto& [place, rank] : order) rank = last++;
  std::vector<uint32_t> ranks;
  for (Place const& place : places) ranks.push_back(order[place]);
  return ranks;
}

std::optional<int32_t> StructureOrder::IndexIn(QorObj parent, uint64_t child) {
  auto [known, isNew] = indexes_.try_emplace(parent.value);
  if (isNew) {
    TagChildren const children(parent);
    for (int32_t i = 0, count = children.Count(); i < count; i++)
      known->second.emplace(KeyOf(children.At(i), parent), i);
  }
  auto const found = known->second.find(child);
  return found == known->second.end() ? std::nullopt : std::optional(found->second);
}

// False where the tree does not agree.
bool StructureOrder::FindOnWayBack(Mark mark, Place& place) {
  QorObj const root = TagRoot(document_);
  QorObj element = GetItem(::FindOnWayBack(document_, mark.owner, Names::StructParents), mark.number);
  // Content that no element claims is no disagreement: its place stays empty, for rank 0.
  if (!IsDictionary(element)) return true;
  std::optional<int32_t> index = IndexIn(element, KeyOf(mark.owner, mark.number));
  // Child 1 of an element that is child 4 of the root's child 0 gives 1, 4 and, behind the loop,
  // 0, which is reversed to {0,4,1}. The limit ends a circle of parents.
  for (int level = 0; index && level < kMostLevels && element != root; level++) {
    place.push_back(*index);
    QorObj const parent = GetEntry(element, Names::P);
    index = IsDictionary(parent) ? IndexIn(parent, element.value) : std::nullopt;
    element = parent;
  }
  if (!index || element != root) return false;
  place.push_back(*index);
  std::reverse(place.begin(), place.end());
  return true;
}

void StructureOrder::ReadAll() {
  all_.emplace();
  std::vector<TagNode> const tags = ReadTags(document_);
  for (size_t i = 0; i < tags.size(); i++) {
    if (tags[i].kind == TagNode::Kind::Mark) all_->emplace(KeyOf(tags[i].Owner(), tags[i].mark), int32_t(i));
  }
}
