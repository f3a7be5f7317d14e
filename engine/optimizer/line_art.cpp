#include "engine/optimizer/line_art.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr uint8_t kHalf = 128;  // black, half white

}  // namespace

bool IsLineArt(RowReader& averages) {
  constexpr size_t kTile = 64, kMostLost = 2;  // pixels of a tile: specks of dust, but no gap in a thin line
  size_t const width = averages.Shape().width;
  std::array<std::vector<uint8_t>, 3> rows;
  for (std::vector<uint8_t>& row : rows) row.resize(width);
  std::vector<uint32_t> lost(width / kTile + 1);
  for (size_t y = 0; averages.Next(rows[2].data()); y++) {
    for (size_t x = 1; y >= 2 && x + 1 < width; x++) {
      uint8_t const level = rows[1][x];
      if (level == 0 || level == 255) continue;
      // With something of its kind near, only an edge moves.
      uint8_t darkest = 255, lightest = 0;
      for (std::vector<uint8_t> const& row : rows) {
        for (size_t i = x - 1; i <= x + 1; i++) {
          darkest = std::min(darkest, row[i]);
          lightest = std::max(lightest, row[i]);
        }
      }
      uint32_t& sum = lost[x / kTile];
      if (darkest > kHalf) sum += 255 - level;
      if (lightest < kHalf) sum += level;
      if (sum > kMostLost * 255) return false;
    }
    if (y % kTile == 0) std::fill(lost.begin(), lost.end(), 0);
    std::rotate(rows.begin(), rows.begin() + 1, rows.end());
  }
  return true;
}

LineArtRows::LineArtRows(std::unique_ptr<RowReader> averages)
    : RowReader({averages->Shape().width, averages->Shape().height, 1, 1}),
      averages_(std::move(averages)),
      above_(shape_.width, 255),
      levels_(shape_.width) {}

bool LineArtRows::Next(uint8_t* row) {
  if (!averages_->Next(levels_.data())) return false;
  std::fill_n(row, shape_.RowBytes(), uint8_t{0});
  auto const at = [this](size_t x) { return x < levels_.size() ? levels_[x] : uint8_t{255}; };
  for (size_t x = 0; x < levels_.size(); x++) {
    bool isWhite = levels_[x] > kHalf;
    if (levels_[x] == kHalf) {
      // Of two such edges one moves out and one in, and lines of one pixel stay.
      bool const isLevel = at(x - 1) == kHalf || at(x + 1) == kHalf;
      isWhite = (isLevel ? above_[x] : at(x - 1)) < kHalf;
    }
    row[x / 8] |= isWhite << (7 - x % 8);
  }
  above_.swap(levels_);
  return true;
}
