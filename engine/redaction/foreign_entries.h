// Entries that files keep where no reader shows them: editors remember there what they have written.
#pragma once

#include <vector>

#include "engine/document/document.h"

// The entries of a page that the file format does not know; of other content, such as a form or tile, all that say
// more than how to draw it.
std::vector<Atom> ForeignEntries(QorObj content);

// Those of the document, of what pages inherit, and of what their content uses besides other content. Others that use
// it, too, draw the same without them.
void RemoveForeignEntries(Document& document, std::vector<QorObj> const& pages);

// Without what tells what an element of the structure tree shows, or marked content. Answers whether there was any.
bool RemoveDescriptions(QorObj properties);
