// Image and visual brushes: a picture or some elements, once or again and again.
#pragma once

#include "engine/xps/conversion.h"

class XpsTile {
 public:
  XpsTile(XpsConversion& conversion, XpsNode const& brush);

  double Opacity() const { return opacity_; }
  bool CoversAtOnce(Box const& area) const;                    // in the element's space, without being repeated
  bool IsFramedBy(Path const& path) const;                     // which cuts off nothing of it
  void Show(XpsContent& content, double opacity) const;        // once, in the element's space
  QorObj Pattern(XpsContent& content, Box const& area) const;  // for what lies in the area

 private:
  void ShowCell(XpsContent& content, double opacity) const;  // in the brush's own space

  XpsConversion& conversion_;
  XpsNode const brush_;
  XpsNode visual_;  // null for a picture
  XpsPicture picture_;
  Box viewport_, viewbox_;
  Matrix transformation_;
  double opacity_;
  bool isRepeated_, isFlippedAcross_, isFlippedDown_;
};
