#include "engine/objects/entries.h"

#include <algorithm>
#include <new>

namespace objects {

void EntryTable::Reserve(uint32_t size) {
  std::free(entries_);
  // Pages of zeros cost nothing until something is written to them.
  entries_ = static_cast<Entry*>(std::calloc(size, sizeof(Entry)));
  count_ = capacity_ = entries_ ? size : 0;
  if (!entries_) throw std::bad_alloc();
  others_.clear();
}

EntryId EntryTable::FindOther(uint32_t number) const {
  auto const found = others_.find(number);
  return found == others_.end() ? kNoEntry : found->second;
}

EntryId EntryTable::FindOrAdd(uint32_t number) {
  EntryId const known = Find(number);
  if (known != kNoEntry) return known;
  // An entry that has lost its number may still have handles.
  if (number < count_ && !entries_[number].number && entries_[number].state == Entry::State::Unknown) {
    entries_[number].number = number;
    return number;
  }
  return Append(number);
}

EntryId EntryTable::Append(uint32_t number) {
  if (count_ == capacity_) {
    if (capacity_ >= kNoEntry / 4) throw std::bad_alloc();
    uint32_t const capacity = std::max<uint32_t>(64, capacity_ * 2);
    void* const entries = std::realloc(static_cast<void*>(entries_), capacity * sizeof(Entry));
    if (!entries) throw std::bad_alloc();
    entries_ = static_cast<Entry*>(entries);
    capacity_ = capacity;
  }
  EntryId const id = count_;
  if (number != id) others_[number] = id;
  new (&entries_[id]) Entry;
  entries_[id].number = number;
  count_++;
  return id;
}

uint32_t EntryTable::NewNumber() {
  constexpr uint32_t kMostObjects = 8388607;  // that readers accept
  if (!nextNumber_) {
    for (EntryId id = 1; id < count_; id++) {
      uint32_t const number = entries_[id].number;
      if (number < kMostObjects) nextNumber_ = std::max(nextNumber_, number);
    }
    nextNumber_++;
  }
  // A file full of huge numbers still leaves small ones.
  if (nextNumber_ > kMostObjects) nextNumber_ = 1;
  while (Find(nextNumber_) != kNoEntry) nextNumber_++;
  return nextNumber_++;
}

}  // namespace objects
