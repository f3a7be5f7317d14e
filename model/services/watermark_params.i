%{
#include "services/watermark_params.h"
%}

class CColor;

/// The place of a stamp, and the pages that get it. Everything counts for the page as it is shown, however it is
/// turned.
EXPORT(WatermarkParams)
struct CWatermarkParams {
  /// Creates settings for a stamp in the middle of every page, above its content, at half the size.
  CWatermarkParams();
  ~CWatermarkParams();
  %csmethodmodifiers TargetRange_get "private";
  %feature("action") TargetRange_get "result = &arg1->TargetRange;";
  PDPageRange *TargetRange_get();
  /// Whether the stamp is printed in the same place and size on every paper. It is then a note above the page, whatever
  /// `ZOrderTop` says.
  FIELD(bool, FixedPrint)
  /// Whether the stamp lies above the content of the page. Otherwise it lies below.
  FIELD(bool, ZOrderTop)
  /// Whether screens show the stamp.
  FIELD(bool, ShowOnScreen)
  /// Whether paper shows the stamp. Printing respects this only with `PrintParams.ApplyOCGPrintOverrides`, which is off
  /// unless it is set: otherwise paper gets what screens show.
  FIELD(bool, ShowOnPrint)
  /// The side of the page from which `HorizValue` counts.
  FIELD(HorizAlign, HorizAlign)
  /// The end of the page from which `VertValue` counts.
  FIELD(VertAlign, VertAlign)
  /// The distance from the side that `HorizAlign` names; from the middle, to the right.
  FIELD(float, HorizValue)
  /// The distance from the end that `VertAlign` names; from the middle, upwards.
  FIELD(float, VertValue)
  /// Whether `HorizValue` and `VertValue` are percentages of the page. Otherwise they are points.
  FIELD(bool, PercentageVals)
  /// The size, as a factor; at first 0.5.
  FIELD(float, Scale)
  /// The angle, in degrees counterclockwise.
  FIELD(float, Rotation)
  /// The opacity, from 0 (invisible) to 1.
  LIMITED(Share, FIELD, float, Opacity)
};

/// Text to stamp pages with.
EXPORT(WatermarkTextParams)
class CWatermarkTextParams {
 public:
  /// Creates an empty text in Courier, 24 points, black.
  CWatermarkTextParams();
  ~CWatermarkTextParams();
  /// The text. Line ends separate several lines.
  FIELD(WString, Text)
  /// An installed font. It is embedded.
  PROPERTY(CFont, Font)
  /// The size of letters in points, before `WatermarkParams.Scale`.
  LIMITED(Positive, FIELD, float, FontSize)
  /// The color of letters: gray, RGB or CMYK.
  PROPERTY(CColor, Color)
  /// The alignment of several lines.
  FIELD(TextAlign, TextAlign)
};
