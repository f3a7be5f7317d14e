// What one store has copied from another one. Lives in the target.
#pragma once

#include <unordered_map>

#include "engine/objects/value.h"

namespace objects {

class ImportMap {
 public:
  struct Copied {
    EntryId target;
    bool refersToPages = false;  // by itself; they may be mapped otherwise the next time
  };
  std::unordered_map<EntryId, Copied> copies;  // by the source's entry

  // How many of the stores' watched changes (core.h) were looked at.
  size_t sourceChanges = 0, targetChanges = 0;
  bool hadMappedPages = false;
};

}  // namespace objects
