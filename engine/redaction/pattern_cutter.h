// Patterns and shadings without what they show in the area of a page.
//
//   PatternCutter cutter(document, area, leftovers, rewriteTile);
//   if (std::optional<Color> const rest = cutter.Cut(state.fill, painted)) …  // paint with that instead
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
  // What a tile becomes without the area; itself when it stays.
  using RewriteTile = std::function<QorObj(InnerContent const& tile)>;

  // All of these must outlive it.
  PatternCutter(Document& document, RedactedArea const& area, Leftovers& leftovers, RewriteTile rewriteTile)
      : document_(document), area_(area), leftovers_(leftovers), rewriteTile_(std::move(rewriteTile)) {}

  // For what a color paints in a box of the page. Nothing when the color stays.
  std::optional<Color> Cut(Color const& color, Box const& painted);

  // The same shading when it stays. One that is not painted in the area loses what it has there, too, if anybody can
  // tell.
  QorObj CutShading(QorObj shading, Matrix const& matrix, bool isPainted);

  // Where nothing is painted with them any more.
  void NoteLoss(Color const& color);
  void NoteLostShading(QorObj shading);

 private:
  struct PlacedTile {
    Point move;
    QorObj stream;
  };

  // The same pattern when it stays.
  QorObj CutPattern(Color const& color, Box const& painted);
  QorObj CutTiles(InnerContent const& tile, Box const& painted);
  void HideLost(InnerContent const& tile, Box const& painted, std::vector<PlacedTile>& tiles,
                std::vector<std::pair<PlacedTile, Box>> const& changed) const;
  QorObj OneTileOf(QorObj pattern, TileGrid const& grid, std::vector<PlacedTile> const& tiles);

  Document& document_;
  RedactedArea const& area_;
  Leftovers& leftovers_;
  RewriteTile const rewriteTile_;
  std::map<std::string, QorObj> done_;  // by what they were, and their places
};
