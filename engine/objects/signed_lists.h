// What was added to a signed file counts only where its cross-reference data say so: else whoever adds an object
// changes what seems signed.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/objects/store.h"
#include "engine/objects/value.h"

namespace objects {

// What the first signature of a file signs, from the first byte on; 0: there is none.
uint64_t EndOfSignedPart(ObjectStore::Body& body);

// What the cross-reference data of a signed file have said, for the time when they prove to be damaged elsewhere.
class SignedLists {
 public:
  void Read(ObjectStore::Body& body);  // once all entries are known; does nothing for other files

  bool Keep(EntryId id) const { return id < isInPlace_.size() && isInPlace_[id]; }  // it leads to its object
  // Whether an object of that number counts that a search has found there.
  bool Allow(EntryId id, uint64_t place) const {
    return !Keep(id) && (!signedEnd_ || place < signedEnd_ || (id < isListed_.size() && isListed_[id]));
  }

 private:
  uint64_t signedEnd_ = 0;
  std::vector<bool> isListed_, isInPlace_;
};

}  // namespace objects
