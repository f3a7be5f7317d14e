// Knows how often large arrays that are searched again and again have each object, so that nobody goes through all of
// one in vain, or to find the last.
#pragma once

#include <array>
#include <unordered_map>

#include "engine/objects/value.h"

namespace objects {

class SearchedArrays {
 public:
  // The first such reference, or the end.
  Value const* Find(ArrayNode const& array, Value wanted);

  // References come before the array has them, and go after it had them.
  void NoteComing(ArrayNode const& array, Value value) {
    if (Counts* const counts = areSome_ ? CountsOf(array, value) : nullptr) ++(*counts)[value.AsReference()];
  }
  void NoteGone(ArrayNode const& array, Value value) {
    if (Counts* const counts = areSome_ ? CountsOf(array, value) : nullptr) --(*counts)[value.AsReference()];
  }
  void Forget(Node const* array) {
    for (Searched& one : all_) {
      if (one.array == array) one = {};
    }
  }

 private:
  using Counts = std::unordered_map<EntryId, uint32_t>;
  struct Searched {
    Node const* array = nullptr;
    uint32_t searches = 0;
    Counts counts = {};  // empty at first
  };
  Counts* CountsOf(ArrayNode const& array, Value value);

  std::array<Searched, 4> all_;  // that were searched last
  size_t oldest_ = 0;
  bool areSome_ = false;  // with counts
};

}  // namespace objects
