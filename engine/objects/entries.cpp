/*
 * Keeps the entries of a store in one array and finds them by object number. Reserve makes slots
 * whose id is their number; an entry whose id differs is found through `others_`. What the file
 * says comes in groups of 1024 numbers: a lookup asks the source for a group, the source answers
 * through Learn, and Learn may look up in turn. Reserve drops the source, so SetSource has to
 * follow it.
 */
#include "engine/objects/entries.h"

#include <algorithm>
#include <new>
#include <utility>

#include "engine/objects/whole_objects.h"

namespace objects {

void EntryTable::Reserve(uint32_t size, uint32_t most) {
  DropSource();
  std::free(entries_);
  // Pages of zeros cost nothing until something is written to them.
  entries_ = static_cast<Entry*>(std::calloc(size, sizeof(Entry)));
  // The counts drop to 0 before the throw, so that no id seems valid while there is no array.
  count_ = capacity_ = reserved_ = entries_ ? size : 0;
  if (!entries_) throw std::bad_alloc();
  others_.clear();
  mostOthers_ = most;
  nextNumber_ = endInFile_ = 1;
}

void EntryTable::SetSource(std::unique_ptr<EntrySource> source) {
  uint32_t const end = source->End();
  askedUpTo_ = std::min(end, reserved_);
  isAsked_.assign(askedUpTo_ / kGroup + 1, false);
  source_ = std::move(source);
  endInFile_ = std::max(end, 1u);
  // Numbers without a slot of their own are asked for at once. With 2500 slots and an end of 3000,
  // this fills 2500 to 2999; the rest follows group by group.
  if (end > askedUpTo_) source_->Fill(*this, askedUpTo_, end);
  AskForGroup(0);
}

void EntryTable::SetSize(uint32_t size) {
  // With an end of 10, new objects start at 11 and number 10 stays unused.
  endInFile_ = std::max(endInFile_, size);
  // Some files refer to an object behind their last one. Appended changes must not bring it to life.
  nextNumber_ = endInFile_ <= kHighestNumber ? endInFile_ + 1 : 1;
}

void EntryTable::DropSource() {
  askedUpTo_ = 0;
  source_.reset();
}

void EntryTable::AskForGroup(uint32_t group) {
  isAsked_[group] = true;  // filling finds entries, too
  try {
    source_->Fill(*this, group * kGroup, std::min((group + 1) * kGroup, askedUpTo_));
  } catch (...) {  // a caller's stream, which may do better next time
    isAsked_[group] = false;
    throw;
  }
}

void EntryTable::AskForAll() {
  for (uint32_t number = 0; number < askedUpTo_; number += kGroup) Ask(number);
  DropSource();
}

void EntryTable::Learn(uint32_t number, Entry const& found) {
  if (number >= reserved_ && others_.size() >= mostOthers_) return NoteDamage();
  // Where a file has more objects than it says, others may have come first.
  bool const isTaken = number >= count_ || (entries_[number].number && entries_[number].number != number);
  EntryId id = isTaken ? FindOrAdd(number) : number;
  bool const isFree = entries_[id].state == Entry::State::Free && entries_[id].position != Entry::kNowhere;
  if (isFree && found.IsFromFile()) entries_[id].wasFreed = true;
  if (entries_[id].state != Entry::State::Unknown) return;
  // Say a trailer named object 5 with generation 2, and the file has it with 0: entry 5 becomes
  // free and loses its number, and the object gets a new entry that `others_` finds under 5.
  if (number < askedUpTo_ && found.IsFromFile() && found.generation != entries_[id].generation) {
    // References that were met before mean another object.
    entries_[id].state = Entry::State::Free;
    entries_[id].number = 0;
    id = Append(number);
  }
  entries_[id].position = found.position;
  entries_[id].state = found.state;
  entries_[id].generation = found.generation;
  entries_[id].number = number;
}

EntryId EntryTable::FindOther(uint32_t number) const {
  auto const found = others_.find(number);
  return found == others_.end() ? kNoEntry : found->second;
}

EntryId EntryTable::FindOrAdd(uint32_t number) {
  EntryId const known = Find(number);
  if (known != kNoEntry && !entries_[known].HasNewNumber()) return known;
  if (known != kNoEntry) SetNumber(known, NewNumber());
  // An entry that has lost its number may still have handles.
  if (number < count_ && !entries_[number].number && entries_[number].state == Entry::State::Unknown) {
    entries_[number].number = number;
    return number;
  }
  return Append(number);
}

void EntryTable::SetNumber(EntryId id, uint32_t number) {
  others_.erase(entries_[id].number);
  entries_[id].number = number;
  if (number != id) others_[number] = id;
}

EntryId EntryTable::Append(uint32_t number) {
  if (count_ == capacity_) {
    if (capacity_ >= kNoEntry / 4) throw std::bad_alloc();
    // Doubling starts from less than 0x3FFFFFFF, so ids stay below 0x80000000, the bit that marks
    // direct objects in handles.
    uint32_t const capacity = std::max<uint32_t>(64, capacity_ * 2);
    void* const entries = std::realloc(static_cast<void*>(entries_), capacity * sizeof(Entry));
    if (!entries) throw std::bad_alloc();
    entries_ = static_cast<Entry*>(entries);
    capacity_ = capacity;
  }
  EntryId const id = count_;
  if (number != id) others_[number] = id;
  // realloc does not clear the new room, so the entry is constructed. The count rises last: had
  // the map insertion above thrown, no half-made entry would show.
  new (&entries_[id]) Entry;
  entries_[id].number = number;
  count_++;
  return id;
}

// Builds the map here, where memory may run out, so that Renumber only has to swap it in.
EntryTable::Numbers::Numbers(std::vector<uint32_t> byEntry) : byEntry_(std::move(byEntry)) {
  for (EntryId id = 1; id < byEntry_.size(); id++) {
    if (byEntry_[id] && byEntry_[id] != id) others_[byEntry_[id]] = id;
  }
}

void EntryTable::Renumber(Numbers numbers) {
  others_.swap(numbers.others_);
  nextNumber_ = endInFile_ = 1;
  for (EntryId id = 1; id < count_; id++) {
    uint32_t const number = entries_[id].number = id < numbers.byEntry_.size() ? numbers.byEntry_[id] : 0;
    nextNumber_ = std::max(nextNumber_, number + 1);
  }
}

// The search goes through Find, so a number that only the source knows counts as taken, too.
uint32_t EntryTable::NewNumber() {
  // A file with huge numbers still leaves small ones.
  if (endInFile_ <= kHighestNumber) nextNumber_ = std::max(nextNumber_, endInFile_);
  while (Find(nextNumber_) != kNoEntry) nextNumber_++;
  return nextNumber_++;
}

}  // namespace objects
