// Fonts and color profiles that a store has got from others. Documents that one program makes, such as letters, have
// the same ones: these need not come with each of them. Only for this folder.
#pragma once

#include <cstddef>
#include <functional>
#include <unordered_map>

#include "engine/objects/stream.h"

namespace objects {

class SharedStreams {
 public:
  // Whether it is one of these. The key is that of the entry which refers to it.
  static bool MayHave(ObjectStore::Body& source, StreamNode const& stream, Atom key);

  // One that is about to be copied, with its data, which are read once.
  struct Candidate {
    StreamData data;
    size_t hash;  // of them
  };
  static Candidate Read(ObjectStore::Body& source, StreamNode const& stream);

  void Add(Candidate const& candidate, EntryId copy);
  // An equal stream that may stand for it; kNoEntry: there is none.
  EntryId Find(ObjectStore::Body& target, ObjectStore::Body& source, StreamNode const& stream,
               Candidate const& candidate, std::function<bool(EntryId)> const& may) const;

 private:
  std::unordered_multimap<size_t, EntryId> copies_;  // by the hashes of their data
};

}  // namespace objects
