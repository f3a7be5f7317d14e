// The press that a document names for its colors ("output intents"), for documents that get pages of it.
//
// Without it, black text in the press's profile would come on all four plates there, and pictures in RGB get the inks
// of another press.
#pragma once

#include "engine/document/document.h"

// What a target names itself stays.
void BringPress(Document& source, Document& target);

// Only where colors with the press's profile have come already: a logo makes no letter larger than it has to.
void BringPressOfCopies(Document& source, Document& target);
