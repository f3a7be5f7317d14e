// Packs the data of streams as small as they get, without loss.
#pragma once

#include <functional>

#include "engine/document/document.h"

// What does not get smaller stays as it is, and so do data that are damaged.
void PackStreams(Document& document, std::function<void(double share)> const& progress);
