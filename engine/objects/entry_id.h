// The place of an indirect object in its store, for as long as the store lives.
#pragma once

#include <cstdint>

// Names an entry: at first by the object's number for nearly all of them, but saving may renumber. 0 is the trailer.
using EntryId = uint32_t;
inline constexpr EntryId kNoEntry = 0xFFFFFFFF;
