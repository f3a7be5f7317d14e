// Paths of content as contours in pixels, flattened, and the outlines of lines.
#pragma once

#include <cmath>

#include "engine/base/geometry.h"
#include "engine/content/state.h"
#include "engine/render/display_list.h"

// Takes segments as ForEachSegment tells them. What is far beyond any page is moved nearer without a change of what is
// covered near it.
class ContourWriter {
 public:
  explicit ContourWriter(DisplayList& list) : list_(list), first_(static_cast<uint32_t>(list.contourEnds.size())) {
    list.points.resize(list.ContourBegin(first_));  // without what a writer that failed has left
  }

  void Move(Point p);
  void Line(Point p);
  void Curve(Point p, Point q, Point end);
  void Close();

  DisplayList::Contours Finish();
  Box const& Bounds() const { return bounds_; }  // of the points

 private:
  void Add(Point p);
  void EndContour();

  DisplayList& list_;
  uint32_t const first_;
  Point start_, here_;
  bool isFar_ = false;  // `here_` is
  Box bounds_ = Box::Empty();
};

// How lines are brought onto pixels.
struct LineFitting {
  double thinnest = 0.5;     // pixels; finer lines are drawn halfway to it, a width of 0 as one pixel
  bool isWhole = false;      // thin lines are drawn one pixel wide
  bool isAdjusted = false;   // upright and level lines are as wide as whole pixels, and cover them
  bool isOfLetters = false;  // not brought onto pixels, and a width of 0 is no more than the finest line
  bool isOfFilled = false;   // around letters that show without it: a finer line stays as it is
  // In pixels. Frames are often clipped to their own shape: adjusted lines on an edge stay within it, or, where a soft
  // edge cuts them, as they are.
  Box window{-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL};
  bool isWindowSoft = false;
};

// What a line covers. `visible` is in pixels: dashes that lie elsewhere are left out.
void AddStroke(ContourWriter& writer, Path const& path, Matrix const& matrix, LineStyle const& line,
               LineFitting const& fitting, Box const& visible);
