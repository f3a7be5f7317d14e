// Pages, fields and annotations are turned by quarters of a circle.
#pragma once

#include "engine/base/geometry.h"

// Counterclockwise; the identity for degrees that are no multiple of 90. What fills a box of that size, whose lower
// left corner is the origin, fills one that lies there, too.
inline Matrix QuarterTurn(int degrees, double width = 0, double height = 0) {
  switch ((degrees % 360 + 360) % 360) {
    case 90:
      return {0, 1, -1, 0, height, 0};
    case 180:
      return {-1, 0, 0, -1, width, height};
    case 270:
      return {0, -1, 1, 0, 0, width};
  }
  return {};
}
