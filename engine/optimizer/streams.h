// Packs the data of streams as small as they get, without loss of anything that shows.
#pragma once

#include <functional>

#include "engine/document/document.h"

// What does not get smaller stays as it is, and so do data that are damaged.
void PackStreams(Document& document, std::function<void(double share)> const& progress);

// Removes what JPEG pictures say of themselves, and answers whether there was any.
bool DropPictureNotes(Document& document);
