// What pages are stamped with, and where.
#pragma once

#include "color/color.h"
#include "content/font.h"
#include "engine/api/raruziv_annotations.h"
#include "framework/geometry.h"
#include "framework/strings.h"

struct CWatermarkParams {
  PDPageRange TargetRange{0, PagePosition::ToEnd, PageSpec::AllPages};
  bool FixedPrint = false;
  bool ZOrderTop = true;
  bool ShowOnScreen = true, ShowOnPrint = true;
  ::HorizAlign HorizAlign = ::HorizAlign::Center;
  ::VertAlign VertAlign = ::VertAlign::Middle;
  float HorizValue = 0, VertValue = 0;
  bool PercentageVals = false;
  float Scale = .5;
  float Rotation = 0;
  float Opacity = 1;

  CoreWatermarkRecord ToCoreRecord() const;
};

class CWatermarkTextParams {
 public:
  WString Text;
  float FontSize = 24;
  ::TextAlign TextAlign = ::TextAlign::Left;

  CFont GetFont() const { return font_; }
  void SetFont(CFont const& font) { font_ = font; }
  CColor GetColor() const { return CColor(color_); }
  void SetColor(CColor const& color) { color_ = color.GetCoreColorValue(); }

 private:
  CFont font_{u"Courier"};
  CoreColorValueRecord color_;  // black
};
