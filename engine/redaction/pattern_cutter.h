// Patterns and shadings without what they show in the area of a page.
//
//   PatternCutter cutter(document, seen, area, leftovers, rewriteTile);
//   if (std::optional<Color> const rest = cutter.Cut(state.fill, painted, state.clip)) …  // paint with that instead
//
// Tells the leftovers what has lost something, and what is still drawn.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "engine/content/tile_grid.h"
#include "engine/redaction/leftovers.h"
#include "engine/redaction/redacted_area.h"

class PatternCutter {
 public:
  // What a tile becomes without an area; itself when it stays. Nobody sees what it has beside the box.
  using RewriteTile = std::function<QorObj(InnerContent const& tile, RedactedArea const& area, Box const& seen)>;

  // The area lies in the space of the content, of which nothing is seen beside the box. All but that must outlive it.
  PatternCutter(Document& document, Box const& seen, RedactedArea const& area, Leftovers& leftovers,
                RewriteTile rewriteTile);

  // Cuts what a color paints in a box of the page. Nothing when the color stays.
  std::optional<Color> Cut(Color const& color, Box const& painted, Clip const& clip);

  // The same shading when it stays. One that is not painted in the area loses what it has there, too, if anybody can
  // tell.
  QorObj CutShading(QorObj shading, Matrix const& matrix, Box const& painted);

  // Notes that nothing is painted with a color any more.
  void NoteLoss(Color const& color);
  void NoteLostShading(QorObj shading);

 private:
  struct PlacedTile {
    Point move;
    QorObj stream;
    Box marked;  // what the area takes of it; empty: nothing
  };

  // The same pattern when it stays. `seen` is what anybody sees of the painted box.
  QorObj CutPattern(Color const& color, Box const& painted, Box const& seen);
  QorObj CutTiles(InnerContent const& tile, Box const& painted, Box const& seen);
  std::vector<Polygon> HiddenParts(InnerContent const& tile, Box const& cell, std::vector<PlacedTile> const& tiles,
                                   Box const& seen) const;
  QorObj OneTileOf(QorObj pattern, TileGrid const& grid, TileGrid::Part const& part,
                   std::vector<PlacedTile> const& tiles);

  Document& document_;
  Box const seen_;
  RedactedArea const& area_;
  Leftovers& leftovers_;
  RewriteTile const rewriteTile_;
  std::map<std::string, QorObj> done_;  // by what they were, and their places
};
