// All that can do something in a document: actions, and what has them.
#pragma once

#include <vector>

#include "engine/document/document.h"

// Actions with those that follow, bookmarks, the annotations of these pages, and the steps in which they are presented.
// Each once.
std::vector<QorObj> FindActions(Document& document, std::vector<QorObj> const& pages);
