// Fonts of Type 1, which every PostScript printer draws by itself, made of outlines.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/postscript/printed_glyph.h"

// Steps in an em, to which all lengths are rounded.
inline constexpr int kType1Units = 2000;

// Defines the font under that name.
std::string Type1Program(std::string_view fontName, std::vector<PrintedGlyph> const& glyphs);
