// Which indirect objects of a store have changed, the newest last. An entry is noted when it is watched, and is watched
// no more until somebody asks for it again. ObjectWatch (watch.h) is the easy way to read this.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/objects/value.h"

namespace objects {

class ChangeLog {
 public:
  using Position = uint64_t;

  void Add(EntryId entry) {
    constexpr size_t kMost = 1 << 18;
    if (entries_.size() == kMost) {
      entries_.erase(entries_.begin(), entries_.begin() + kMost / 2);
      start_ += kMost / 2;
    }
    entries_.push_back(entry);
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
  std::vector<EntryId> entries_;
  Position start_ = 0;
};

}  // namespace objects
