// What has changed in a store.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

#include "engine/objects/entry_id.h"

namespace objects {

// Tells which indirect objects have changed, the newest last. An entry is noted when it is watched, and is watched no
// more until somebody asks for it again. ObjectWatch (watch.h) is the easy way to read this.
class ChangeLog {
 public:
  using Position = uint64_t;

  void Add(EntryId entry) noexcept {
    constexpr size_t kMost = 1 << 18;
    if (entries_.size() == kMost) Forget(kMost / 2);
    try {
      entries_.push_back(entry);
    } catch (std::bad_alloc const&) {
      Forget(entries_.size());
      start_++;
    }
  }
  Position End() const { return start_ + entries_.size(); }

  // Calls the procedure with what was noted since the position, and moves that to the end. False when the log has
  // forgotten some: any object may have changed.
  template <class Procedure>
  bool Read(Position& position, Procedure procedure) const {
    bool const isWhole = position >= start_;
    if (!isWhole) position = start_;
    while (position < End()) procedure(entries_[position++ - start_]);
    return isWhole;
  }

 private:
  void Forget(size_t count) {
    entries_.erase(entries_.begin(), entries_.begin() + static_cast<std::ptrdiff_t>(count));
    start_ += count;
  }

  std::vector<EntryId> entries_;
  Position start_ = 0;
};

// All changes, and the indirect objects that the next save has to write.
class Changes {
 public:
  void Note() { count_++; }
  void NoteLoose() { looseCount_++; }  // to direct objects that lie nowhere
  void NoteSaved() { savedCount_ = count_; }
  uint64_t Count() const { return count_; }
  uint64_t LooseCount() const { return looseCount_; }
  bool AreSaved() const { return entries_.empty() || count_ == savedCount_; }

  void Add(EntryId entry) { entries_.push_back(entry); }  // that is not there yet (Entry::isListed)
  void MakeRoom(size_t count) {                           // so that adding so many more cannot fail
    size_t const wanted = entries_.size() + count;
    if (wanted > entries_.capacity()) entries_.reserve(std::max(wanted, 2 * entries_.size()));
  }
  template <class Test>
  void Drop(Test test) {  // is asked once for each
    entries_.erase(std::remove_if(entries_.begin(), entries_.end(), test), entries_.end());
  }
  std::vector<EntryId> const& Entries() const { return entries_; }

  ChangeLog log;

 private:
  std::vector<EntryId> entries_;
  uint64_t count_ = 0, looseCount_ = 0, savedCount_ = 0;
};

}  // namespace objects
