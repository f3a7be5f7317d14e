// Single things of content as pixels, where a program has no words for them.
//
//   DrawnThing const drawn = DrawThing(document, colors, box, dpi, [&](Recorder& recorder, Matrix const& toPixels) {
//     recorder.TakeShading(…);  // in the space of the pixels
//   });
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/imagecodecs/rows.h"
#include "engine/render/recorder.h"

struct DrawnThing {
  PictureShape shape;
  std::string pixels;
  std::vector<uint8_t> opacity;  // of each pixel, 0 or 255
  Matrix place;                  // of the unit square
  bool isSmooth = false;         // colors run into each other: where it is packed, a little may be lost
};

// Pixels per point that a picture of so many dots per inch has, unless it would have too many, or be endlessly long.
double PixelScale(Box const& box, double dpi, double mostPixels);

// What lies in the box. Empty when that is nothing.
DrawnThing DrawThing(Document& document, PixelColors const& colors, Box const& box, double dpi, CoreOCContext layers,
                     std::function<void(Recorder& recorder, Matrix const& toPixels)> const& draw);
