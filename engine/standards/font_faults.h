// What keeps a font from following the standards.
#pragma once

#include <string>
#include <vector>

#include "engine/fonts/font.h"
#include "engine/standards/standards.h"

// Empty when all readers see the same glyphs for these codes, with the widths that the file says.
std::string FaultOf(QorObj font, std::vector<FontCode> const& codes, Standard standard);
