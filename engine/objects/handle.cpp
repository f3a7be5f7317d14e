/*
 * Keeps one cell for each direct object, with its owner count in the upper bits, in groups of 256.
 * Add hands out rising ids; a full group is freed when its last cell empties.
 */
#include "engine/objects/handle.h"

#include <algorithm>

#include "engine/base/error.h"

namespace objects {

uint32_t DirectObjects::Add(Node* node) {
  if (next_ == kDirect) Fail(EngineError::MemoryLimit);
  uint32_t const id = next_;
  if (id / kGroup >= groups_.size()) groups_.push_back(std::make_unique<Group>());
  next_++;
  Group& group = *groups_.back();
  group.cells[id % kGroup] = reinterpret_cast<uintptr_t>(node);
  group.used++;
  return id;
}

void DirectObjects::Replace(uint32_t id, uint64_t cell) {
  if (!CellOf(id)) return;
  if (OwnersOf(id) && !(CellOf(id) & kIsForwarded)) owned_--;
  std::unique_ptr<Group>& group = groups_[id / kGroup];
  group->cells[id % kGroup] = cell;
  // The group that Add still fills has to stay even when empty, as Add writes to the last group.
  bool const isFull = next_ / kGroup > id / kGroup;
  if (!cell && !--group->used && isFull) group.reset();
}

void DirectObjects::AddOwners(uint32_t id, uint32_t count) {
  if (!count || !Find(id).node) return;
  uint32_t const before = OwnersOf(id);
  if (!before) owned_++;
  groups_[id / kGroup]->cells[id % kGroup] += (std::min(before + count, kMostOwners) - before) * kOwner;
}

void DirectObjects::RemoveOwner(uint32_t id) {
  uint32_t const before = Find(id).node ? OwnersOf(id) : 0;
  // A count that has reached 32767 sticks there, since the real one may be higher.
  if (!before || before == kMostOwners) return;
  if (before == 1) owned_--;
  groups_[id / kGroup]->cells[id % kGroup] -= kOwner;
}

}  // namespace objects
