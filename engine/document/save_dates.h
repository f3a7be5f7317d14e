// The dates that a save leaves in a document: "ModDate" of the information dictionary, and those of the XMP packet.
#pragma once

#include <ctime>

#include "engine/objects/edits.h"

// Brings the dates up to date, in both places the same, where the document has them.
void EditDates(ObjectStore& store, std::time_t now, Edits& edits);
