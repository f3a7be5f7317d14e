/*
 * Goes through an array plainly until the same large one has been searched often, then counts its
 * references once, so that a later search for an absent one ends at the count. Four arrays are
 * tracked, and a new one takes their slots in turn.
 */
#include "engine/objects/searched_arrays.h"

#include <algorithm>

namespace objects {

// An array with empty counts needs no notes: Find counts it anew at its next search.
SearchedArrays::Counts* SearchedArrays::CountsOf(ArrayNode const& array, Value value) {
  if (value.KindOf() != Value::Kind::Reference) return nullptr;
  for (Searched& one : all_) {
    if (one.array == &array && !one.counts.empty()) return &one.counts;
  }
  return nullptr;
}

Value const* SearchedArrays::Find(ArrayNode const& array, Value wanted) {
  constexpr uint32_t kLarge = 1000, kMany = 200;  // searches that take as long as counting
  if (array.size < kLarge || wanted.KindOf() != Value::Kind::Reference) {
    return std::find(array.begin(), array.end(), wanted);
  }
  auto known = std::find_if(all_.begin(), all_.end(), [&](Searched const& one) { return one.array == &array; });
  if (known == all_.end()) {
    known = all_.begin() + oldest_;
    oldest_ = (oldest_ + 1) % all_.size();
    *known = {&array};
  }
  if (++known->searches < kMany) return std::find(array.begin(), array.end(), wanted);
  if (known->counts.empty()) {
    Counts counts;
    for (Value const item : array) {
      if (item.KindOf() == Value::Kind::Reference) ++counts[item.AsReference()];
    }
    known->counts = std::move(counts);
    areSome_ = true;
  }
  auto const count = known->counts.find(wanted.AsReference());
  if (count == known->counts.end() || !count->second) return array.end();
  if (count->second > 1) return std::find(array.begin(), array.end(), wanted);
  // Steps inward from both ends, so that one near the end is found early, too. Only right for a
  // count of exactly 1: with more, the back could meet a later one first.
  for (Value const *first = array.begin(), *last = array.end(); first < last;) {
    if (*first++ == wanted) return first - 1;
    if (*--last == wanted) return last;
  }
  return array.end();
}

}  // namespace objects
