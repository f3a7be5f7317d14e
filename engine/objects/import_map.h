// What one store has copied from another one. Lives in the target. Only for this folder.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/objects/change_log.h"

namespace objects {

class ImportMap {
 public:
  std::unordered_map<EntryId, EntryId> copies;     // by the source's entry
  std::unordered_map<EntryId, EntryId> sources;    // the other way round; some of them are forgotten above
  std::unordered_map<EntryId, EntryId> layers;     // of the temporary store, and what they are in the source
  std::unordered_map<EntryId, EntryId> originals;  // the same for what was copied before it lost something there
  std::unordered_set<EntryId> alone;               // those of them that no other one refers to, as far as is known
  std::unordered_set<EntryId> parted;  // copied only in part, each time anew, though others refer to such copies
  std::vector<EntryId> changed;        // copied otherwise than the source's file has them, or from nowhere there
  // Objects with copies, by what they refer to; some no longer do. Made when first needed, then kept up to date.
  std::unordered_map<EntryId, std::vector<EntryId>> users;
  bool knowsUsers = false;
  std::vector<EntryId> withPages;  // those that refer to pages by themselves, which may be mapped otherwise next time

  // The places up to which the stores' changes are known.
  ChangeLog::Position sourceChanges = 0, targetChanges = 0;
  bool hadMappedPages = false;
};

}  // namespace objects
