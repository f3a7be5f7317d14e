// The parts of a page in which something mixes with what lies beneath it, and what it takes to cover each with a
// picture that looks the same.
//
//   for (TransparentArea const& area : FindTransparency(document, page, box).areas) Cover(area.box, area.end);
#pragma once

#include "engine/content/paint_place.h"
#include "engine/document/document.h"

// What takes more than RGB to show it.
struct SeenColors {
  bool hasCmyk = false, hasSpots = false;
};

struct TransparentArea {
  Box box;                         // in the page's space, around all of it
  std::vector<PaintPlace> things;  // that mix there, in the order of painting
  PaintPlace end;  // where the picture goes: behind an operator after all of them, where no clip cuts off what it needs

  SeenColors colors;
  bool isFine = false;  // text or lines are seen there, which pixels must not make coarse
};

inline PaintPlace const kEndOfPage{SIZE_MAX};  // outside all states that content has left open

struct PageTransparency {
  std::vector<TransparentArea> areas;
  SeenColors colors;  // of all that is on the page
};

// Without annotations. What layers hide is no part of any area.
PageTransparency FindTransparency(Document& document, QorObj page, Box const& pageBox);
