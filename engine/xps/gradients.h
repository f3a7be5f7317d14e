// Gradient brushes as shadings.
#pragma once

#include "engine/xps/conversion.h"

struct XpsGradient {
  XpsGradient(XpsConversion& conversion, XpsNode const& brush, Box const& area);

  // Functions as PDF spells them. The second has a gray for each opacity; empty where that is the same everywhere.
  std::string colors, opacities;
  Matrix matrix;  // from the shadings to the element
  double opacity = 1;
  double lastOpacity = 1;  // where the opacities leave something out
};
