// What lies beneath the transparent things of a page, as far as it has plain colors.
//
//   ThingsBeneath const beneath = FindThingsBeneath(document, page, pageBox);
//   for (MixingThing const& thing : beneath.mixing) Cover(thing.place, thing.below);
//
// Things are numbered as they are painted, whatever is in them: a sink that counts each path, text, picture and shading
// has the same numbers.
#pragma once

#include <vector>

#include "engine/content/paint_place.h"
#include "engine/flattening/mixing_colors.h"

struct MixingThing {
  static constexpr size_t kPaper = SIZE_MAX;

  size_t number;
  PaintPlace place;
  Box box;
  GraphicState state;  // with the opacity and blending of a group that is one with it
  PaintOp paint;
  size_t base = kPaper;            // one thing that covers all of its box
  std::vector<size_t> below = {};  // what lies on that, in the order of painting
  size_t size = 0;                 // about so many bytes spell them
  int depth = 0;                   // how deep patterns in patterns show them
};

struct ThingsBeneath {
  std::vector<MixingThing> mixing;  // in the order of painting
  std::vector<PaintPlace> groups;   // that mix, and whose things are all among them
};

ThingsBeneath FindThingsBeneath(Document& document, QorObj page, Box const& pageBox);
