%{
#include "services/watermark_params.h"
%}

class CColor;

/// Where pages are stamped, and which ones. All of it counts for the page as it is shown, however it is turned.
EXPORT(WatermarkParams)
struct CWatermarkParams {
  /// In the middle of every page, above what it has, half as large as it is.
  CWatermarkParams();
  ~CWatermarkParams();
  %csmethodmodifiers TargetRange_get "private";
  %feature("action") TargetRange_get "result = &arg1->TargetRange;";
  PDPageRange *TargetRange_get();
  /// Prints it in the same place and size on every paper. It is a note above the page then, whatever `ZOrderTop` says.
  FIELD(bool, FixedPrint)
  /// Above what the page has, else below.
  FIELD(bool, ZOrderTop)
  /// Shows it on screens.
  FIELD(bool, ShowOnScreen)
  /// Shows it on paper. Printing asks for that only with `ApplyOCGPrintOverrides`, which is off unless it is set: else
  /// paper gets what screens show.
  FIELD(bool, ShowOnPrint)
  /// The side of the page from which `HorizValue` counts.
  FIELD(HorizAlign, HorizAlign)
  /// The end of the page from which `VertValue` counts.
  FIELD(VertAlign, VertAlign)
  /// How far it is from that side; from the middle, to the right.
  FIELD(float, HorizValue)
  /// How far it is from that end; from the middle, up.
  FIELD(float, VertValue)
  /// Makes `HorizValue` and `VertValue` percent of the page; else they are points.
  FIELD(bool, PercentageVals)
  /// How large it is, as a factor; at first 0.5.
  FIELD(float, Scale)
  /// How far it is turned, in degrees, against the clock.
  FIELD(float, Rotation)
  /// From 0, which shows nothing, to 1, which hides what lies below.
  LIMITED(Share, FIELD, float, Opacity)
};

/// Text to stamp pages with.
EXPORT(WatermarkTextParams)
class CWatermarkTextParams {
 public:
  /// No text yet, in Courier, 24 points, black.
  CWatermarkTextParams();
  ~CWatermarkTextParams();
  /// The text, with line ends for several lines.
  FIELD(WString, Text)
  /// A font of the machine. It is embedded.
  PROPERTY(CFont, Font)
  /// The size of letters in points, before `WatermarkParams.Scale`.
  LIMITED(Positive, FIELD, float, FontSize)
  /// The color of letters: gray, RGB or CMYK.
  PROPERTY(CColor, Color)
  /// Where the lines of a text of several lines stand.
  FIELD(TextAlign, TextAlign)
};
