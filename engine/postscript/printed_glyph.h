// What fonts of a program are made of.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/geometry.h"

struct PrintedGlyph {
  std::string name;          // no two in a font have the same
  uint32_t code;             // one byte, or two
  uint32_t number;           // in the font program that it comes from
  double advance;            // in ems, as are the outlines
  Path const* outline;       // null: it draws nothing
  double stretch;            // of its width
  std::u16string_view text;  // that it stands for
};
