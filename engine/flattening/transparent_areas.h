// The parts of a page in which something mixes with what lies beneath it, and what it takes to cover each with a
// picture that looks the same.
//
//   for (TransparentArea const& area : FindTransparency(document, page, box, {}).areas) Cover(area.box, area.end);
#pragma once

#include "engine/content/paint_place.h"
#include "engine/document/document.h"
#include "engine/flattening/mixing_colors.h"
#include "engine/flattening/opaque_paints.h"

struct TransparentArea {
  Box box;                         // in the page's space, around all of it
  std::vector<PaintPlace> things;  // that mix there, in the order of painting
  PaintPlace end;  // where the picture goes: behind an operator after all of them, where no clip cuts off what it needs

  struct Picture {
    Matrix place;  // of the unit square
    uint32_t width = 0, height = 0;
  };
  std::optional<Picture> only;  // the one thing in it, on a plain color: the area's pixels may follow its own

  SeenColors colors = SeenColors::None;
  bool isFine = false;     // text or lines are seen there, which pixels must not make coarse
  bool isSmooth = false;   // pictures are, for which viewers are to smooth their pixels
  bool isClipped = false;  // the picture goes where the one clip that all things have is still there

  // The page, if others take most of it, too, and mix by opacity alone. What one of them shows is all that those after
  // it lie upon.
  std::optional<Box> ground;
};

inline PaintPlace const kEndOfPage{SIZE_MAX};  // outside all states that content has left open

struct PageTransparency {
  // Things that overprint nothing, since they are the first ones in their place of an isolated group.
  std::vector<PaintPlace> covering;
  std::vector<TransparentArea> areas;    // in the order of their pictures
  SeenColors colors = SeenColors::None;  // of all that is on the page
};

// Looks at a page without annotations. What layers hide is no part of any area, nor is what is now painted opaque.
PageTransparency FindTransparency(Document& document, QorObj page, Box const& pageBox, OpaquePaints const& opaque);
