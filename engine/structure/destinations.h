// Places in a document that links and bookmarks lead to.
#pragma once

#include <functional>

#include "engine/document/pages.h"

// The explicit destination, an array, behind an array, a name, a string or a dictionary with "D". Null when the
// document has none of that name.
QorObj ResolveDestination(Document& document, QorObj destination);
QorObj DestinationOf(Document& document, QorObj link);  // or of a bookmark; null when it leads to none

// The page that an explicit destination leads to, or its twin when it has gone; null for none.
QorObj PageOf(Pages& pages, QorObj destination);

// All that leads to a place: bookmarks, annotations and the document as it opens, with the actions that follow. The
// destination is that entry of the owner. It ends when the procedure answers false.
void ForEachLink(Document& document, std::function<bool(QorObj owner, Atom key)> const& procedure);
bool ForEachLinkOn(QorObj page, std::function<bool(QorObj owner, Atom key)> const& procedure);  // its annotations

void ForEachNamedDestination(Document& document, std::function<void(QorObj destination)> const& procedure);
