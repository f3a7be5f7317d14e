// Many soft masks show or hide and mix nothing, as those of layered scans: plain masks say the same. Many others hide
// nothing at all.
#pragma once

#include <vector>

#include "engine/document/document.h"

// Changes all pictures that the pages and their annotations show. They look as before, here and on other pages.
void MakeMasksPlain(Document& document, std::vector<QorObj> const& pages);
