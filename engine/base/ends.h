// Ends of things that lie one behind the other, each as long as it is. Changing one costs as much as the way from the
// one changed before, so that whoever goes through them is quick, wherever he begins.
#pragma once

#include <algorithm>
#include <cstddef>

#include "engine/base/two_ended_vector.h"

class Ends {
 public:
  size_t Count() const { return ends_.size(); }
  size_t operator[](size_t index) const { return ends_[index] + (index < lateFrom_ ? 0 : late_); }
  size_t StartOf(size_t index) const { return index ? (*this)[index - 1] : 0; }
  size_t Total() const { return StartOf(Count()); }

  // The one in which the place lies; Count() for a place behind all.
  size_t Find(size_t place) const {
    bool const isBefore = lateFrom_ && place < ends_[lateFrom_ - 1];
    auto const lateOnes = ends_.begin() + lateFrom_;
    size_t const* const found =
        isBefore ? std::upper_bound(ends_.begin(), lateOnes, place)
                 : std::partition_point(lateOnes, ends_.end(), [&](size_t end) { return end + late_ <= place; });
    return static_cast<size_t>(found - ends_.begin());
  }

  void Insert(size_t index, size_t length) {
    Reach(index);
    ends_.insert(ends_.begin() + index, StartOf(index) - late_);
    late_ += length;
  }
  void SetLength(size_t index, size_t length) {
    Reach(index);
    late_ += length - ((*this)[index] - StartOf(index));
  }
  void Remove(size_t index, size_t count) {
    Reach(index);
    late_ -= StartOf(index + count) - StartOf(index);
    ends_.erase(ends_.begin() + index, ends_.begin() + index + count);
  }
  void Clear() { *this = Ends(); }

 private:
  // Makes the ends before `index` right, and all others late.
  void Reach(size_t index) {
    for (; lateFrom_ < index; lateFrom_++) ends_[lateFrom_] += late_;
    for (; lateFrom_ > index; lateFrom_--) ends_[lateFrom_ - 1] -= late_;
  }

  TwoEndedVector<size_t> ends_;
  size_t lateFrom_ = 0, late_ = 0;  // what has to be added to each from there on; less than 0 wraps around
};
