// What the clip of a picture leaves to see of it.
//
//   VisibleArea const area(image.GetClip().get());
//   if (area.Has({100, 200})) …
#pragma once

#include <vector>

#include "content/clip.h"

class VisibleArea {
 public:
  VisibleArea() = default;  // everything
  explicit VisibleArea(CClip const* clip);

  bool Has(CPoint const& point) const;

 private:
  using Outline = std::vector<CPoint>;  // closed
  struct Part {
    std::vector<Outline> outlines;
    bool isEvenOdd;
  };
  std::vector<Part> parts_;  // all of them cover what is visible; texts by their boxes
};
