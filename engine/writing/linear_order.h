// The order of the objects in a linearized file: first what it takes to open the document and to show its first page,
// then each other page with what only that page needs, then what several pages share, then all the rest.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/objects/edits.h"
#include "engine/objects/store.h"
#include "engine/writing/writer.h"

namespace objects {

// What is written as one object of the file: an entry by itself, or an object stream of several.
struct LinearUnit {
  EntryId entry = kNoEntry;  // kNoEntry: a stream of the packed ones from `first` up to `last`
  uint32_t first = 0, last = 0;
};

struct LinearOrder {
  std::vector<LinearUnit> units;
  std::vector<EntryId> packed;

  // Places in `units`. All that comes before the first page opens the document.
  std::vector<uint32_t> pages;  // where each page begins with its own object
  uint32_t shared = 0;          // where the pages end
  uint32_t rest = 0;            // where the objects that pages share end
  uint32_t outlines = 0, outlineCount = 0;

  // Units that a page shares with others, by the page. Only those of the first page and the shared ones are told.
  std::vector<std::vector<uint32_t>> sharedUnits;
};

// Every page must have what it inherits: that goes into the edits. No pages in the result: the document has none.
LinearOrder OrderLinearly(ObjectStore& store, WriteSettings const& settings, Edits& edits);

}  // namespace objects
