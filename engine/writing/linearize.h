// Writes a file that shows its first page before all of it has arrived: the objects in the order of linear_order.h,
// cross-references for the first page at the beginning, and hints that tell where each page is.
#pragma once

#include "engine/writing/writer.h"

namespace objects {

SavedFile WriteLinearized(ObjectStore& store, File& target, WriteSettings const& settings);

}  // namespace objects
