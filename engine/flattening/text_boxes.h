// Boxes around what texts draw, which is seldom as wide or high as their fonts say.
//
//   TextBoxes boxes;
//   Box const box = boxes.Around(text);
#pragma once

#include <map>

#include "engine/content/sink.h"
#include "engine/editing/element.h"

class TextBoxes {
 public:
  // In the page's space, with lines around the letters; empty when nothing is drawn.
  Box Around(ShownText const& text);

 private:
  Box const& Around(Ref<Font> const& font, FontCode code);

  GlyphBoxes glyphs_;                       // at size 1
  std::map<Font const*, Ref<Font>> fonts_;  // that they are of
};
