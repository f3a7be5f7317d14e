#include "engine/redaction/ink_around.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kAll = 0.97;  // of a row or column, but for what packing has changed

}  // namespace

PixelBox PixelsAround(Box const& box) {
  return {static_cast<int>(std::floor(box.left)), static_cast<int>(std::floor(box.bottom)),
          static_cast<int>(std::ceil(box.right)), static_cast<int>(std::ceil(box.top))};
}

std::vector<bool> MoreThan(int least, std::vector<int> const& counts) {
  std::vector<bool> result;
  for (int const count : counts) result.push_back(count > least);
  return result;
}

InkAround::InkAround(PixelBox const& place, PixelBox const& window, int reach, int height)
    : place_(place), window_(window), reach_(reach), height_(height), ink_(size_t(window.Width()) * window.Height()) {}

std::vector<int> InkAround::InColumns(int top, int bottom) const {
  std::vector<int> counts(window_.Width());
  for (int y = std::max(top, window_.top); y < std::min(bottom, window_.bottom); y++) {
    for (int x = window_.left; x < window_.right; x++) counts[x - window_.left] += IsAt(x, y);
  }
  return counts;
}

std::vector<int> InkAround::InRows(int left, int right) const {
  std::vector<int> counts(window_.Height());
  for (int y = window_.top; y < window_.bottom; y++) {
    for (int x = std::max(left, window_.left); x < std::min(right, window_.right); x++) {
      counts[y - window_.top] += IsAt(x, y);
    }
  }
  return counts;
}

std::vector<bool> InkAround::RowsOfLetters(int least) const {
  std::vector<int> const counts = InRows(place_.left, place_.right);
  std::vector<bool> rows = MoreThan(least, counts);
  if (place_.Width() < height_) return rows;  // a single letter may be so, too
  for (size_t i = 0; i < rows.size(); i++) rows[i] = rows[i] && counts[i] <= kAll * place_.Width();
  return rows;
}

int InkAround::RestOf(std::vector<bool> const& ink, Span place, int step, int least) const {
  auto const isInk = [&](int at) { return at >= 0 && at < int(ink.size()) && ink[at]; };
  int const first = step > 0 ? place.end : place.begin - 1;
  int rest = 0, inside = 0;
  while (rest < reach_ && isInk(first + rest * step)) rest++;
  if (rest == reach_) return 0;
  for (int at = first - step; inside < rest && at >= place.begin && at < place.end && isInk(at); at -= step) inside++;
  return inside < std::min(rest, least) ? 0 : rest;
}

int InkAround::RestOfRows(std::vector<bool> const& rows, int step, int least) const {
  return RestOf(rows, {place_.top - window_.top, place_.bottom - window_.top}, step, least);
}

int InkAround::RestOfColumns(std::vector<bool> const& columns, int step, int least) const {
  return RestOf(columns, {place_.left - window_.left, place_.right - window_.left}, step, least);
}

// Whether all between the place and an edge of what is known has ink, as the color of a banner goes on behind its text.
bool InkAround::IsBackground(int left, int right) const {
  if (left > window_.left && right < window_.right) return false;
  std::vector<int> const counts = InColumns(place_.top, place_.bottom);
  return std::all_of(&counts[left - window_.left], &counts[right - window_.left],
                     [&](int count) { return count > kAll * place_.Height(); });
}

PixelBox InkAround::WithRests() const {
  std::vector<bool> const rows = RowsOfLetters(0), columns = MoreThan(0, InColumns(place_.top, place_.bottom));
  int left = place_.left - RestOfColumns(columns, -1, reach_), right = place_.right + RestOfColumns(columns, 1, reach_);
  if (IsBackground(left, place_.left)) left = place_.left;
  if (IsBackground(place_.right, right)) right = place_.right;
  return {left, place_.top - RestOfRows(rows, -1, reach_), right, place_.bottom + RestOfRows(rows, 1, reach_)};
}
