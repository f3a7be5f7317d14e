// What keeps a font from following the standards.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/fonts/font.h"
#include "engine/standards/standards.h"

// Empty when all readers see the same glyphs for these codes, with the widths that the file says.
std::string FaultOf(QorObj font, std::vector<FontCode> const& codes, Standard standard);

// Whether a bare CFF program has glyphs that several codes show. Many readers know the first one of each.
bool HasExtraCodes(std::string_view program);
