// What viewers show of a page.
#pragma once

#include "engine/base/geometry.h"
#include "engine/document/document.h"

Box VisibleBox(Document& document, QorObj page);  // in its own space, before its rotation; never empty
