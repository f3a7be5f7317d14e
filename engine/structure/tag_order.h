// Where tags go so that they are read in the order of the pages.
#pragma once

#include "engine/document/document.h"

struct TagPlace {
  QorObj parent;  // an element, or the root of the tree
  int32_t index;  // among its children
};

// Between the tags of two pages, but never within a paragraph, list or table that both have. Null for a page: there is
// none with tags on that side.
TagPlace FindTagPlace(Document& document, QorObj before, QorObj after);

// Whether any content may stand among the children of an element.
bool IsTagContainer(Document& document, QorObj element);
