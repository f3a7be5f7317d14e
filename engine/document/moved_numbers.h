// Numbers of the things of a row after others have come and gone: those that they had then, and those now. What has
// gone counts as being where the next one is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class MovedNumbers {
 public:
  MovedNumbers() { stretches_.reserve(kMost + 2); }

  // Both cannot fail. After many in places far from each other, it IsFull: then one has to begin anew.
  void Insert(int32_t index, int32_t count);
  void Remove(int32_t index, int32_t count);
  bool IsFull() const { return stretches_.size() > kMost; }

  int32_t Now(int32_t then) const;

 private:
  static constexpr size_t kMost = 64;

  struct Stretch {  // up to the next one
    int32_t then, now;
    bool isGone;  // all of it; else it has stayed together
  };
  void SplitAt(int32_t now);
  Stretch const* Behind(int32_t then) const;

  std::vector<Stretch> stretches_{{0, 0, false}};
};
