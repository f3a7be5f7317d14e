// Reads where a file says that its objects lie: cross-reference tables and streams, hybrid files, and all updates.
// Only for this folder.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/objects/store_body.h"

namespace objects {

// Fills the entries, the facts and the trailer. False when the data are missing or wrong: then only Repair can help.
bool ReadCrossReferences(ObjectStore::Body& body);

// Where the file ends when it was written over a longer one that nobody has cut, such as with C#'s File.OpenWrite; else
// 0. The rest of that lies behind it, and its lists, which come last, name objects that are gone. Call it once the
// lists are read.
uint64_t FindEndBeforeRest(ObjectStore::Body& body);

// For a file that has lost the way to its lists, such as one that lacks a piece amid: learns from them which of the
// objects that are not there have been, and answers where they say that objects lie. `lists` are the places of tables
// and streams, the newest last.
struct ListedPlace {
  EntryId id;
  uint64_t position;
};
std::vector<ListedPlace> LearnWhatIsLost(ObjectStore::Body& body, std::vector<uint64_t> const& lists);

// The header's version and place, which is shortly behind the given one; false when there is none.
bool ReadFileHeader(ObjectStore::Body& body, uint64_t from = 0);

// Puts the entries that older data have and the trailer lacks into it, except for those that describe the
// cross-reference data themselves. Takes the dictionary over.
void AddToTrailer(ObjectStore::Body& body, DictionaryNode* dictionary);

}  // namespace objects
