#include "engine/render/cells.h"

void Cells::Touch(int y, int first, int last) {
  uint64_t* const bits = touched_.data() + size_t(y) * words_;
  int const from = first >> 2, to = last >> 2;
  if ((from >> 6) == (to >> 6)) {
    bits[from >> 6] |= (~0ull >> (63 - (to & 63))) & (~0ull << (from & 63));
  } else {
    bits[from >> 6] |= ~0ull << (from & 63);
    for (int i = (from >> 6) + 1; i < (to >> 6); ++i) bits[i] = ~0ull;
    bits[to >> 6] |= ~0ull >> (63 - (to & 63));
  }
}

// Thousands of shapes on one pixel may wrap around.
static void Add(int32_t& cell, int change) { cell = static_cast<int32_t>(uint32_t(cell) + uint32_t(change)); }

// A piece of an edge within one row. Each cell gets twice the area to the right of the edge in it, the next one the
// rest.
void Cells::Span(int y, int x0, int x1, int dy) {
  int32_t* const row = cells_.data() + size_t(y) * stride_;
  int first = x0 >> 8, last = x1 >> 8;
  if (first == last) {
    int const area = dy * ((x0 & 255) + (x1 & 255));
    Add(row[first], dy * 512 - area);
    Add(row[first + 1], area);
    Touch(y, first, first + 1);
    return;
  }
  if (first > last) {
    std::swap(first, last);
    std::swap(x0, x1);
  }
  Touch(y, first, last + 1);
  int64_t const step = (int64_t(dy) * (int64_t{1} << 32)) / (x1 - x0);  // of dy for 1/256 pixel
  int64_t sum = step * (256 - (x0 & 255));
  int done = static_cast<int>((sum + (int64_t{1} << 31)) >> 32);
  int area = done * ((x0 & 255) + 256);
  Add(row[first], done * 512 - area);
  int carry = area;
  for (int i = first + 1; i < last; ++i) {
    sum += step * 256;
    int const now = static_cast<int>((sum + (int64_t{1} << 31)) >> 32), part = now - done;
    done = now;
    Add(row[i], carry + part * 256);
    carry = part * 256;
  }
  int const rest = dy - done;
  area = rest * (x1 & 255);
  Add(row[last], carry + rest * 512 - area);
  Add(row[last + 1], area);
}

// The same, cut to the box: what lies left of it counts as running down its left edge, what lies right of it not at
// all.
void Cells::Piece(int y, int x0, int x1, int dy) {
  int const right = width_ << 8;
  if (static_cast<unsigned>(x0) <= static_cast<unsigned>(right) &&
      static_cast<unsigned>(x1) <= static_cast<unsigned>(right)) {
    return Span(y, x0, x1, dy);
  }
  if (x0 <= 0 && x1 <= 0) return Span(y, 0, 0, dy);
  if (x0 >= right && x1 >= right) return;
  int64_t const dx = int64_t(x1) - x0;
  auto const at = [&, from = x0](int x) { return static_cast<int>(dy * (int64_t(x) - from) / dx); };
  int begin = 0, end = dy;
  if (x0 < 0) {
    begin = at(0);
    Span(y, 0, 0, begin);
    x0 = 0;
  } else if (x0 > right) {
    begin = at(right);
    x0 = right;
  }
  if (x1 < 0) {
    end = at(0);
    Span(y, 0, 0, dy - end);
    x1 = 0;
  } else if (x1 > right) {
    end = at(right);
    x1 = right;
  }
  if (end != begin) Span(y, x0, x1, end - begin);
}

void Cells::Edge(int x0, int y0, int x1, int y1) {
  if (y0 == y1) return;
  int sign = 1;
  if (y0 > y1) {
    std::swap(x0, x1);
    std::swap(y0, y1);
    sign = -1;
  }
  int const firstRow = y0 >> 8, lastRow = (y1 - 1) >> 8;
  if (lastRow < 0 || firstRow >= height_) return;
  int const first = std::max(firstRow, 0), last = std::min(lastRow, height_ - 1);
  top_ = std::min(top_, first);
  bottom_ = std::max(bottom_, last + 1);
  auto const heightIn = [&](int row) { return sign * (std::min(y1 - row * 256, 256) - std::max(y0 - row * 256, 0)); };
  if (firstRow == lastRow) return Piece(first, x0, x1, sign * (y1 - y0));
  if (x0 == x1) {
    if (x0 >= width_ << 8) return;
    x0 = std::max(x0, 0);
    int const cell = x0 >> 8, part = (x0 & 255) * 2;
    int32_t* row = cells_.data() + size_t(first) * stride_ + cell;
    for (int y = first; y <= last; ++y, row += stride_) {
      int const dy = heightIn(y);
      row[0] += dy * (512 - part);
      row[1] += dy * part;
      Touch(y, cell, cell + 1);
    }
    return;
  }
  // x at the end of each row, in 32.32, always counted from the edge's own start.
  // Steps behind the last row may wrap around.
  auto const step = static_cast<uint64_t>((int64_t(x1 - x0) * (int64_t{1} << 32)) / (y1 - y0));
  uint64_t sum = (static_cast<uint64_t>(int64_t{x0}) << 32) + (1u << 31) + step * ((firstRow + 1) * 256 - y0);
  auto const place = [&] { return static_cast<int>(static_cast<int64_t>(sum) >> 32); };
  int x = x0;
  if (first > firstRow) {
    sum += step * 256 * (first - 1 - firstRow);
    x = place();
    sum += step * 256;
  }
  for (int y = first; y <= last; ++y) {
    int const next = y == lastRow ? x1 : place();
    Piece(y, x, next, heightIn(y));
    x = next;
    sum += step * 256;
  }
}
