// TrueType fonts for printers that draw them by themselves, with the hints that they have for coarse pixels.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct Type42Glyph {
  std::string name;
  uint8_t code;
  uint32_t glyph;  // its number in the program
};

// Defines the font under that name. Raises for what is no TrueType program.
std::string Type42Program(std::string_view fontName, std::string_view program, std::vector<Type42Glyph> const& glyphs);
