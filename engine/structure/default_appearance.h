// What fields and free texts say about the look of their text.
//
//   DefaultAppearance const look = ReadDefaultAppearance("0 g /Helv 12 Tf");
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct DefaultAppearance {
  std::string font;                     // a name in the form's resources, or what others call the font; empty: none
  double size = 0;                      // 0: as large as fits
  std::vector<double> color;            // in gray, RGB or CMYK, by their number; empty: not said
  size_t fontStart = 0, fontEnd = 0;    // where the font's name stands in the text, with its slash
  size_t colorStart = 0, colorEnd = 0;  // where the color does, with its operator
};

DefaultAppearance ReadDefaultAppearance(std::string_view text);
