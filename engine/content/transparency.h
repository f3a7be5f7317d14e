// Whether pages use transparency.
#pragma once

#include <unordered_map>

#include "engine/content/interpreter.h"

// Opacity, blending and soft masks of anything that is painted, in whatever the page uses and in layers that are hidden
// now, too. Transparency groups that do none of this do not count.
bool HasTransparency(Document& document, QorObj page, bool withAnnotations);
bool HasTransparency(Document& document, QorObj form);

// Whether what is painted in that state covers what lies beneath it.
bool IsOpaque(GraphicState const& state, bool fills, bool strokes);

// The same for single things, with the tiles and glyphs that they are painted with. For sinks of an interpreter, while
// they are told of them.
class MixingThings {
 public:
  explicit MixingThings(Interpreter const& interpreter) : interpreter_(interpreter) {}

  bool Mixes(PaintedPath const& path);
  bool Mixes(ShownText const& text);
  bool Mixes(ShownImage const& image);
  bool Mixes(PaintedShading const& shading);
  bool Mixes(PlacedForm const& form);  // as a whole: a group, also one that is gray or CMYK and shows other colors

 private:
  bool Mixes(GraphicState const& state, bool fills, bool strokes);
  bool Mixes(InnerContent const& inner);
  bool ChangesColors(PlacedForm const& form);

  Interpreter const& interpreter_;
  std::unordered_map<uint64_t, bool> inner_;   // tiles and glyphs by their streams
  std::unordered_map<uint64_t, bool> groups_;  // that change colors, by their forms
};
