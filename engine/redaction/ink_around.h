// Where there is ink in a place and around it, and how far that goes on beyond the sides of the place.
//
//   InkAround ink(place, window, reach, height);
//   ink.Add(x, y);  // each sample that has some. Rows are counted from the top
//   PixelBox const all = ink.WithRests();
#pragma once

#include <vector>

#include "engine/base/geometry.h"
#include "engine/render/pixels.h"

class InkAround {
 public:
  // Nothing outside of the window is known. Rests that are as long as `reach` belong to something else. The place may
  // have several lines, each of which has this height.
  InkAround(PixelBox const& place, PixelBox const& window, int reach, int height);

  PixelBox const& Place() const { return place_; }
  PixelBox const& Window() const { return window_; }
  int LineHeight() const { return height_; }

  void Add(int x, int y) { ink_[IndexOf(x, y)] = true; }  // in the window
  void Remove(int x, int y) { ink_[IndexOf(x, y)] = false; }
  bool IsAt(int x, int y) const { return ink_[IndexOf(x, y)]; }

  // How many samples each column or row of the window has, from one place across it to another.
  std::vector<int> InColumns(int top, int bottom) const;
  std::vector<int> InRows(int left, int right) const;

  // Whether each row has more than so many in the place. Not those that are dark all along it, as the darker half of a
  // button is.
  std::vector<bool> RowsOfLetters(int least) const;

  // How far something goes on from the first row or column outside, up or left for -1, unless most of it lies there and
  // less than `least` inside.
  int RestOfRows(std::vector<bool> const& rows, int step, int least) const;
  int RestOfColumns(std::vector<bool> const& columns, int step, int least) const;

  PixelBox WithRests() const;  // the place with all that goes on beyond its sides

 private:
  struct Span {
    int begin, end;
  };
  size_t IndexOf(int x, int y) const { return size_t(y - window_.top) * window_.Width() + (x - window_.left); }
  int RestOf(std::vector<bool> const& ink, Span place, int step, int least) const;
  bool IsBackground(int left, int right) const;

  PixelBox const place_, window_;
  int const reach_, height_;
  std::vector<bool> ink_;
};

// All that a box touches, whose lowest y is the top.
PixelBox PixelsAround(Box const& box);

std::vector<bool> MoreThan(int least, std::vector<int> const& counts);
