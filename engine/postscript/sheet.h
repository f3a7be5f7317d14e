// The place of a page on the paper.
#pragma once

#include <vector>

#include "engine/api/quillery.h"
#include "engine/base/geometry.h"

struct Sheet {
  double width = 0, height = 0;  // of the paper, in points
  Matrix place = {};             // from the page's space to it
  double unit = 1;               // of the page's space, in points
};

struct PaperSize {
  double width = 0, height = 0;  // points
};

struct Papers {
  PaperSize usual = {};                 // empty: as large as each page
  std::vector<PaperSize> printer = {};  // what there is for pages that want paper of their own size; none: any size
};

// `visible` is what is printed of the page, whose units are so many points, and which viewers turn by so many degrees
// clockwise.
Sheet PlaceOnSheet(Box const& visible, int rotation, double unit, CorePrintRecord const& options, Papers const& papers);
