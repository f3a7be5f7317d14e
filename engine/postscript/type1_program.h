// Fonts of Type 1, which every PostScript printer draws by itself, made of outlines.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/geometry.h"

struct Type1Glyph {
  std::string name;
  uint8_t code;
  double advance;       // in ems, as are the outlines
  Path const* outline;  // null: it draws nothing
  double stretch = 1;   // of its width
};

// Steps in an em, to which all lengths are rounded.
inline constexpr int kType1Units = 2000;

// Defines the font under that name.
std::string Type1Program(std::string_view fontName, std::vector<Type1Glyph> const& glyphs);
