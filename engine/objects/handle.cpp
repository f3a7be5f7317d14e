#include "engine/objects/handle.h"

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
  std::unique_ptr<Group>& group = groups_[id / kGroup];
  if (!group || !group->cells[id % kGroup]) return;
  group->cells[id % kGroup] = cell;
  bool const isFull = next_ / kGroup > id / kGroup;
  if (!cell && !--group->used && isFull) group.reset();
}

}  // namespace objects
