// Pages as pixels, for printers that have no words for what they are.
#pragma once

#include <string>

#include "engine/postscript/page_program.h"

// The whole page.
std::string PagePicture(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options);

// What a page looks like where its inks are printed over others, to stand behind a program in which they cover them.
// Empty where that is the same.
std::string OverprintPictures(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options);
