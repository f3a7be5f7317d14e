// Places in a document that links and bookmarks lead to.
#pragma once

#include "engine/document/pages.h"

// The explicit destination, an array, behind an array, a name, a string or a dictionary with "D". Null when the
// document has none of that name.
QorObj ResolveDestination(Document& document, QorObj destination);

// The page that an explicit destination leads to; null for none.
QorObj PageOf(Pages& pages, QorObj destination);
