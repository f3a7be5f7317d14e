// Text that files keep where no reader shows it: editors remember there what they have written.
#pragma once

#include <string>
#include <vector>

#include "engine/objects/object.h"

// The entries of a page that the file format does not know; of other content, such as a form or tile, all that say
// more than how to draw it.
std::vector<Atom> ForeignEntries(QorObj content);

// Without what tells what an element of the structure tree shows, or marked content. Answers whether there was any.
bool RemoveDescriptions(QorObj properties);

// Content without comments, without operators and operands that mean nothing, and without all that surrounds nothing
// any more, which would tell how much was there.
std::string WithoutRemarks(std::string text);
