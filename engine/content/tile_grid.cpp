/*
 * Reads a tiling pattern's cell and steps and computes which columns and rows of tiles reach a
 * box.
 */
#include "engine/content/tile_grid.h"

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

std::optional<TileGrid> TileGrid::Of(QorObj pattern) {
  std::optional<Box> const cell = ReadBox(GetEntry(pattern, Names::BBox));
  if (!cell || !(cell->Width() > 0) || !(cell->Height() > 0)) return {};
  TileGrid grid{*cell, std::abs(GetDouble(GetEntry(pattern, Names::XStep))),
                std::abs(GetDouble(GetEntry(pattern, Names::YStep)))};
  // A step of zero gives way to the cell's size, since Under divides by it.
  if (!(grid.stepX > 0)) grid.stepX = cell->Width();
  if (!(grid.stepY > 0)) grid.stepY = cell->Height();
  return grid;
}

TileGrid::Part TileGrid::Under(Box const& box) const {
  // Each tile goes from `low` to `high` beyond its place.
  auto const range = [](double begin, double end, double low, double high, double step) {
    // A cell from 0 to 10, a step of 10 and a box from 25 to 42 give ceil(1.5) = 2 to floor(4.2) =
    // 4.
    return Part::Range{std::ceil((begin - high) / step), std::floor((end - low) / step)};
  };
  return {range(box.left, box.right, cell.left, cell.right, stepX),
          range(box.bottom, box.top, cell.bottom, cell.top, stepY),
          {stepX, stepY}};
}
