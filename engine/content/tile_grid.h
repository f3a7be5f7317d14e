// The places where a tiling pattern repeats its tile, in the pattern's own space.
//
//   std::optional<TileGrid> const grid = TileGrid::Of(tile.stream);
//   grid->Under(box).ForEach(kMost, [&](Point move) { Draw(Matrix::Move(move.x, move.y) * tile.state.matrix); });
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/api/types.h"
#include "engine/base/geometry.h"

struct TileGrid {
  Box cell;                     // of the first tile
  double stepX = 0, stepY = 0;  // to the next ones; positive

  static std::optional<TileGrid> Of(QorObj pattern);  // nothing when it has no tiles to draw

  // Tiles in some rows and columns.
  struct Part {
    struct Range {
      double first, last;
      double Count() const { return std::max(0.0, last - first + 1); }
    } columns, rows;
    Point step;

    double Count() const { return columns.Count() * rows.Count(); }

    // Row by row. The action takes the way from the first tile to each. Their numbers are not counted up from the
    // first: far away, the next one may be the same.
    template <class Action>
    void ForEach(int most, Action&& action) const {
      for (double row = 0; row < rows.Count(); row++) {
        for (double column = 0; column < columns.Count(); column++) {
          if (!most--) return;
          action(Point{(columns.first + column) * step.x, (rows.first + row) * step.y});
        }
      }
    }
  };
  Part Under(Box const& box) const;  // those that reach into it
};
