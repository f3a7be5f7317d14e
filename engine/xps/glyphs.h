// The glyphs of one Glyphs element, and where each stands.
#pragma once

#include <string>
#include <vector>

#include "engine/fonts/font_program.h"
#include "engine/xps/node.h"

struct XpsGlyph {
  uint32_t glyph;
  std::u16string text;  // that it stands for; empty for all but the first glyph of a cluster
  Point place;          // of its origin, in the element's space
};

struct XpsGlyphRun {
  double size;
  bool isSideways, isBold, isSlanted;
  std::vector<XpsGlyph> glyphs;  // from left to right, as documents have them
  Box box;                       // around them, more or less

  // Their own font, or a substitute, in which their numbers mean nothing.
  enum class Numbers : bool { MeanNothing, Count };
  XpsGlyphRun(XpsNode const& element, FontProgram const& program, Numbers numbers);

  Matrix GlyphSpace(Point place) const;  // from ems to the element's space
};
