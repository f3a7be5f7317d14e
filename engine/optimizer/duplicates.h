// Finds objects that say the same, so that one of them can stand for all.
#pragma once

#include <vector>

#include "engine/objects/store.h"

// Streams, and what content uses: fonts, colors, states. Never pages, annotations, fields, bookmarks, tags or layers.
// The answer is for WriteSettings::standIns.
std::vector<EntryId> FindDuplicates(ObjectStore& store);
