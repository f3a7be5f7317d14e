// Some programs end each page with white that multiplies all of it, and changes nothing.
#pragma once

#include <vector>

#include "engine/document/document.h"

// Removes that, so that nobody looks for what lies beneath it.
void DropIdlePaint(Document& document, std::vector<QorObj> const& pages);
