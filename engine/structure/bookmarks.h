// The outline of a document, as far as other modules change it.
#pragma once

#include <vector>

#include "engine/structure/insertion.h"

// Adds copies of the bookmarks that lead to these pages, with those that they lie in, behind the last one of the
// target. The pages themselves have just been copied there. With the last page of a document comes what leads to none.
void CopyBookmarks(SourcePages const& source, Document& target);

// In reading order, whatever is wrong with their links.
std::vector<QorObj> AllBookmarks(Document& document);
