// Where a page lies on the paper.
#pragma once

#include "engine/api/quillery.h"
#include "engine/base/geometry.h"

struct Sheet {
  double width = 0, height = 0;  // of the paper, in points
  Matrix place = {};             // from the page's space to it
  double unit = 1;               // of the page's space, in points
};

// `visible` is what is printed of the page, whose units are so many points, and which viewers turn by so many degrees
// clockwise. Without a paper size the paper is as large as the page.
Sheet PlaceOnSheet(Box const& visible, int rotation, double unit, CorePrintRecord const& options, double paperWidth,
                   double paperHeight);
