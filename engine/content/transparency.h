// Whether pages use transparency.
#pragma once

#include <map>
#include <tuple>
#include <vector>

#include "engine/content/interpreter.h"

// Opacity, blending and soft masks of anything that is painted, in whatever the page uses and in layers that are hidden
// now, too. Transparency groups that do none of this do not count.
bool HasTransparency(Document& document, QorObj page, bool withAnnotations);
bool HasTransparency(Document& document, QorObj form);

// Whether something overprints within an isolated group: it must not do so with what lies beneath the group, as it
// would where there are no groups.
bool HasOverprintInGroups(Document& document, QorObj page);
bool HasOverprint(Document& document, QorObj page);  // anywhere in its content

// Whether what is painted in that state covers what lies beneath it.
bool IsOpaque(GraphicState const& state, bool fills, bool strokes);

// The same for single things, with the tiles and glyphs that they are painted with. For sinks of an interpreter, while
// they are told of them, which enter and leave each form.
class MixingThings {
 public:
  explicit MixingThings(Interpreter const& interpreter) : interpreter_(interpreter) {}

  bool Mixes(PaintedPath const& path);
  bool Mixes(ShownText const& text);
  bool Mixes(ShownImage const& image);
  bool Mixes(PaintedShading const& shading);
  bool Mixes(PlacedForm const& form);  // as a whole: a group

  void Enter(PlacedForm const& form);
  void Leave() { groups_.pop_back(); }

 private:
  // Those around, as far as they can only show changed colors of things in them, which mix with them then.
  struct Groups {
    bool areGray = false, areCmyk = false;
  };
  class OtherColorsFinder;

  bool Mixes(GraphicState const& state, bool fills, bool strokes);
  bool Mixes(InnerContent const& inner);
  Groups Around() const { return groups_.empty() ? Groups() : groups_.back(); }

  Interpreter const& interpreter_;
  // Tiles and glyphs, by their streams, resources and the groups around.
  std::map<std::tuple<uint64_t, uint64_t, bool, bool>, bool> inner_;
  std::vector<Groups> groups_;
};
