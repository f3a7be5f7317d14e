// The inks that a page is printed with.
#pragma once

#include <array>
#include <vector>

#include "engine/color/color_space.h"
#include "engine/document/document.h"

struct Ink {
  Atom name;
  bool isProcess = false;
  std::array<uint8_t, 3> rgb{};  // of the full ink; so is cmyk
  std::array<float, 4> cmyk{};
  double angle = 45;           // of the screen, in degrees: the patterns of a page's inks must not meet
  Ref<ColorSpace> space = {};  // Separation; null for process inks, and where nothing tells what the ink alone is like
};

// All four process inks once any of their colors is used, then the others as they come. Annotations count, those for
// screens and those for paper. "None" is none, and "All" is those that there are: process inks if there are no others.
std::vector<Ink> InksOf(Document& document, QorObj page);
