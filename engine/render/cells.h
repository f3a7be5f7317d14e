// How much of each pixel a path covers, exactly, by signed area.
//
//   cells.Begin(box);                          // pixels; the rest of the path only counts for its winding
//   for (…) cells.Line(p.x, p.y, q.x, q.y);    // closed contours, in any order
//   cells.Sweep<FillRule::Winding>(painter);   // painter.Solid(x, y, count, coverage), painter.Mask(x, y, count,
//   bytes)
//
// A cell holds the change of coverage at its pixel: a running sum over the row gives the coverage. A bit for each group
// of four cells tells which were touched. Points are put on a grid of 1/256 pixel first, counted from the page's
// corner, so that a band of rows gives the very bytes of the whole page.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include "engine/base/mapping.h"
#include "engine/render/pixels.h"

enum class FillRule : uint8_t { Winding, EvenOdd };

struct PixelPoint {
  float x, y;
};

// The other way: the pixels of a row whose middles lie in a convex shape, from the first to behind the last one. Shapes
// with a common edge have no pixel in common there, and leave none out.
struct PixelStretch {
  int begin, end;
};
template <int corners, class Point>
PixelStretch MiddlesIn(Point const* shape, int y, PixelBox const& box);

class Cells {
 public:
  static constexpr float kFarthest = 1 << 17;  // coordinates may be as far from 0

  void Begin(PixelBox const& box) {
    box_ = box;
    width_ = box.Width();
    height_ = box.Height();
    stride_ = (width_ + 2 + 7) & ~3;
    words_ = (stride_ / 4 + 63) / 64;
    size_t const cells = size_t(stride_) * height_, bits = size_t(words_) * height_;
    if (cells > cells_.size()) ResizeAhead(cells_, cells);  // all are 0 between paths
    if (bits > touched_.size()) touched_.resize(bits);
    if (size_t(stride_) > coverage_.size()) coverage_.resize(stride_ + 64);
    top_ = height_;
    bottom_ = 0;
  }

  void Line(float x0, float y0, float x1, float y1) {
    Edge(OnGrid(x0) - box_.left * 256, OnGrid(y0) - box_.top * 256, OnGrid(x1) - box_.left * 256,
         OnGrid(y1) - box_.top * 256);
  }

  template <FillRule rule, class Painter>
  void Sweep(Painter&& painter);

 private:
  using Four = int32_t __attribute__((vector_size(16)));
  using FourBytes = uint8_t __attribute__((vector_size(4)));
  static constexpr int kGap = 16;  // shorter stretches of the same coverage stay in the mask

  static int OnGrid(float value) { return static_cast<int>(lrintf(value * 256.f)); }

  template <class Painter>
  void Send(Painter& painter, int begin, int end, int y) {
    end = std::min(end, width_);
    if (end > begin) painter.Mask(box_.left + begin, box_.top + y, end - begin, coverage_.data() + begin);
  }
  void Touch(int y, int first, int last);
  void Span(int y, int x0, int x1, int dy);
  void Piece(int y, int x0, int x1, int dy);
  void Edge(int x0, int y0, int x1, int y1);

  PixelBox box_;
  int width_ = 0, height_ = 0, stride_ = 0, words_ = 0;
  int top_ = 0, bottom_ = 0;  // rows that were touched
  std::vector<int32_t> cells_;
  std::vector<uint64_t> touched_;
  std::vector<uint8_t> coverage_;
};

// ---------------------------------------------------------------------------------------------------------------------

template <int corners, class Point>
PixelStretch MiddlesIn(Point const* shape, int y, PixelBox const& box) {
  double const middle = y + 0.5;
  double left = box.right, right = box.left;
  for (int k = 0; k < corners; k++) {
    // The same edge gives the same place in both shapes that have it.
    Point const *a = &shape[k], *b = &shape[(k + 1) % corners];
    if (a->y > b->y || (a->y == b->y && a->x > b->x)) std::swap(a, b);
    if (middle < a->y || middle >= b->y) continue;
    double const x = a->x + (middle - a->y) * (double{b->x} - a->x) / (double{b->y} - a->y);
    left = std::min(left, x);
    right = std::max(right, x);
  }
  int const begin = static_cast<int>(std::ceil(std::max<double>(left, box.left) - 0.5));
  return {begin, std::max(begin, static_cast<int>(std::ceil(std::min<double>(right, box.right) - 0.5)))};
}

template <FillRule rule, class Painter>
void Cells::Sweep(Painter&& painter) {
  for (int y = top_; y < bottom_; ++y) {
    uint64_t* const touched = touched_.data() + size_t(y) * words_;
    int32_t* const row = cells_.data() + size_t(y) * stride_;
    uint8_t* const coverage = coverage_.data();
    int32_t sum = 0;
    int run = -1, end = 0;  // a mask from `run` to `end`; -1: none
    int last = 0;           // up to here all was sent or is in the mask
    uint8_t lastCoverage = 0;
    for (int word = 0; word < words_; ++word) {
      uint64_t bits = touched[word];
      if (!bits) continue;
      touched[word] = 0;
      do {
        int const group = __builtin_ctzll(bits);
        uint64_t const ones = bits >> group;
        int const count = std::min(~ones ? __builtin_ctzll(~ones) : 64, 64 - group);
        bits = group + count >= 64 ? 0 : bits & (~0ull << (group + count));
        int const x = (word * 64 + group) * 4, to = x + count * 4;
        if (x > last) {
          if (run >= 0 && x - last < kGap) {
            memset(coverage + last, lastCoverage, x - last);
          } else {
            if (run >= 0) Send(painter, run, end, y);
            run = -1;
            if (lastCoverage) {
              painter.Solid(box_.left + last, box_.top + y, std::min(x, width_) - last, lastCoverage);
            }
          }
        }
        if (run < 0) run = x;
        Four carry = {sum, sum, sum, sum};
        for (int i = x; i < to; i += 4) {
          Four v;
          memcpy(&v, row + i, sizeof v);
          memset(row + i, 0, sizeof v);
          v += __builtin_shufflevector(v, Four{}, 4, 0, 1, 2);
          v += __builtin_shufflevector(v, Four{}, 4, 4, 0, 1);
          v += carry;
          carry = __builtin_shufflevector(v, v, 3, 3, 3, 3);
          Four area = v >> 9;  // 256 is a full pixel
          if (rule == FillRule::EvenOdd) {
            area &= 511;
            Four const isBeyond = area > 256;
            area = (isBeyond & (512 - area)) | (~isBeyond & area);
          } else {
            Four const sign = area >> 31;
            area = (area ^ sign) - sign;
            Four const isBeyond = area > 256;
            area = (isBeyond & 256) | (~isBeyond & area);
          }
          area -= area >> 8;  // 256 becomes 255
          FourBytes const bytes = __builtin_convertvector(area, FourBytes);
          memcpy(coverage + i, &bytes, sizeof bytes);
        }
        sum = carry[3];
        end = last = to;
        lastCoverage = coverage[to - 1];
      } while (bits);
    }
    if (run >= 0) Send(painter, run, end, y);
    if (lastCoverage && last < width_) {
      painter.Solid(box_.left + last, box_.top + y, width_ - last, lastCoverage);
    }
  }
}
