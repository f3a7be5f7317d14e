// Brushes: what shapes, lines and letters are painted with.
//
//   XpsBrush const brush(conversion, path.Property("Fill"));
//   brush.Fill(content, geometry.fill, geometry.isEvenOdd, opacity);
#pragma once

#include "engine/xps/conversion.h"

// A brush as the color of letters and lines.
struct XpsInk {
  std::string fill, stroke;  // operators that set it
  double opacity = 1;
  QorObj mask = {};  // an extended graphic state with a soft mask; null: none
};

// Paints content so while it lives.
class XpsInkInUse {
 public:
  XpsInkInUse(XpsContent& content, XpsInk const& ink, double opacity);
  ~XpsInkInUse() {
    if (isSaved_) content_.Restore();
  }
  XpsInkInUse(XpsInkInUse const&) = delete;
  XpsInkInUse& operator=(XpsInkInUse const&) = delete;

 private:
  XpsContent& content_;
  bool const isSaved_;
};

class XpsBrush {
 public:
  XpsBrush(XpsConversion& conversion, XpsValue const& value) : conversion_(conversion), value_(value) {}

  void Fill(XpsContent& content, Path const& path, bool isEvenOdd, double opacity) const;
  XpsInk InkFor(XpsContent& content, Box const& area) const;  // of what lies in the area

  // Its opacity in the area, as an extended graphic state.
  QorObj Mask(XpsContent& content, Box const& area) const;

 private:
  bool IsTile() const { return value_.node.Name() == "ImageBrush" || value_.node.Name() == "VisualBrush"; }
  XpsColor PlainColor() const;

  XpsConversion& conversion_;
  XpsValue const value_;
};

// A soft mask for what is painted from then on, by the light of a form or by its opacity.
QorObj NewXpsMask(Document& document, QorObj form, bool isByLight);
