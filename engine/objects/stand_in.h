// Objects of the temporary store for which a document has something of its own, so that it takes no copy.
#pragma once

#include "engine/api/types.h"

// Answers what stands for the object in the target, while others are being copied there; null: a copy does.
using StandIn = QorObj (*)(QorObj temporary, QorDoc target);

StandIn SetStandIn(StandIn find);  // answers the one before
