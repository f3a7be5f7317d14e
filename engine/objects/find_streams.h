// Streams of a store, found without reading its other objects.
#pragma once

#include <vector>

#include "engine/objects/store.h"

// Finds those whose dictionary is short and has the key, from the entry `next` on, which moves behind the last one:
// asked again, it answers what has come since.
std::vector<QorObj> FindStreams(ObjectStore& store, Atom key, EntryId& next);
