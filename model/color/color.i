%{
#include "color/calibrated_spaces.h"
#include "color/color.h"
#include "color/color_value_converter.h"
#include "color/extended_graphic_state.h"
#include "color/ink.h"
#include "color/pattern.h"
#include "color/special_spaces.h"
using HXUns8 = uint8_t;  // as callers know it from messages
%}
typedef uint8_t HXUns8;

// ---- Functions ------------------------------------------------------------------------------------------------------

/// A PDF function: so many numbers go in, so many come out. Tints of spot colors, gradients and transfer functions are
/// made of them. A function that you make belongs to no document; those that use it get a copy of it as it is then.
EXPORT(Function)
class CFunction {
 public:
  virtual ~CFunction();
  /// The outputs for as many inputs as the function takes. Values outside `Domain` and `Range` are clipped.
  std::vector<double> Apply(std::vector<double> const& inputs) const;
  /// The lowest and the highest value of each input. Their number cannot change.
  PROPERTY(std::vector<double>, Domain)
  /// The lowest and the highest value of each output; null for no limits.
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Range)
  /// How many numbers go in.
  READ_ONLY(int32_t, NInputs)
  /// How many numbers come out.
  READ_ONLY(int32_t, NOutputs)
  WString ToString() const;

 private:
  CFunction();
};
POINTER_VECTOR(Function, CFunction)

/// Goes from the values `C0` to the values `C1` while its one input goes from 0 to 1.
EXPORT(ExponentialFunction)
class CExponentialFunction : public CFunction {
 public:
  /// `domain` has the lowest and the highest input, `c0` and `c1` a value for each of the outputs. An `exponent` of 1
  /// gives a straight line.
  CExponentialFunction(std::vector<double> const& domain, int32_t outputCount, std::vector<double> const& c0,
                       std::vector<double> const& c1, double exponent);
  ~CExponentialFunction();
  /// The outputs for an input of 0.
  PROPERTY(std::vector<double>, C0)
  /// The outputs for an input of 1.
  PROPERTY(std::vector<double>, C1)
  /// The exponent.
  PROPERTY(double, N)
  WString ToString() const;
};

/// Computes its outputs by a small program, such as `{1 exch sub}`.
EXPORT(PostScriptCalculatorFunction)
class CPostScriptCalculatorFunction : public CFunction {
 public:
  /// `domain` and `range` have the lowest and the highest value of each input and output. The program is checked when
  /// the function is first applied.
  CPostScriptCalculatorFunction(std::vector<double> const& domain, std::vector<double> const& range,
                                WString const& code);
  ~CPostScriptCalculatorFunction();
  /// The program.
  READ_ONLY(WString, Code)
  /// The function as an object of the file.
  READ_ONLY(CPDFStream, Stream)
  WString ToString() const;
};

/// Stands for a function by its name alone: "Identity", or "Default" for whatever the device does. Extended graphic
/// states take them; where a real function is needed they are refused.
EXPORT(NamedFunction)
class CNamedFunction : public CFunction {
 public:
  /// Takes "Identity" or "Default".
  CNamedFunction(WString const& name);
  ~CNamedFunction();
  /// What the device does by itself.
  static CNamedFunction MakeDefault();
  /// Changes nothing.
  static CNamedFunction MakeIdentity();
  /// "Identity" or "Default".
  READ_ONLY(WString, Name)
  /// The inputs as they are, of the identity. Throws for others.
  std::vector<double> Apply(std::vector<double> const& inputs) const;
  EQUALITY(CNamedFunction, Name.GetHashCode())
  WString ToString() const;
};

// ---- Color spaces --------------------------------------------------------------------------------------------------

/// What the components of a color mean. A space that you make belongs to no document and can be used in all.
EXPORT(ColorSpace)
class CColorSpace {
 public:
  virtual ~CColorSpace();
  /// Of its family: "DeviceRGB", "ICCBased", "Separation".
  READ_ONLY(WString, Name)
  /// How many components a color has.
  READ_ONLY(int32_t, NumComponents)
  /// The space as an object of the file: a name or an array.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  %csmethodmodifiers SameTypeEquals "private";
  bool SameTypeEquals(CColorSpace const& other) const;
  EQUAL_BY(CColorSpace, PDFObject)
  WString ToString() const;

 private:
  CColorSpace();
};

LIMITED_TEXT(ColorSpace, name)
/// Colors of a device, such as DeviceCMYK. Any thread may use it.
EXPORT(NamedColorSpace)
class CNamedColorSpace : public CColorSpace {
 public:
  /// DeviceGray, DeviceRGB or DeviceCMYK; for images also DeviceRGBA, Lab and LabA.
  CNamedColorSpace(WString const& name);
  %csmethodmodifiers CNamedColorSpace(WString const& name, bool unused) "internal";
  CNamedColorSpace(WString const& name, bool unused);
  ~CNamedColorSpace();
  /// One component, from 0 (black) to 1 (white).
  static CNamedColorSpace MakeDeviceGray();
  /// Red, green and blue, from 0 to 1.
  static CNamedColorSpace MakeDeviceRGB();
  /// Cyan, magenta, yellow and black, from 0 (no ink) to 1.
  static CNamedColorSpace MakeDeviceCMYK();
  /// Red, green, blue and opacity; for images only.
  static CNamedColorSpace MakeDeviceRGBA();
  EQUALITY(CNamedColorSpace, Name.GetHashCode())
};
%clear WString name, WString const& name;

%define WHITE_AND_BLACK_POINT
  /// X, Y and Z of the lightest color; Y is 1.
  READ_ONLY(std::vector<double>, WhitePoint)
  /// X, Y and Z of the darkest color.
  READ_ONLY(std::vector<double>, BlackPoint)
%enddef

/// Gray that looks the same on every device. One component, from 0 to 1.
EXPORT(CalGrayColorSpace)
class CCalGrayColorSpace : public CColorSpace {
 public:
  /// `whitePoint` and `blackPoint` are X, Y and Z of the lightest and the darkest gray; the Y of the white one is 1.
  CCalGrayColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint, double gamma);
  /// With a black point of 0 and a gamma of 1.
  CCalGrayColorSpace(std::vector<double> const& whitePoint);
  ~CCalGrayColorSpace();
  WHITE_AND_BLACK_POINT
  /// The exponent from a component to its lightness.
  READ_ONLY(double, Gamma)
};

/// Red, green and blue that look the same on every device, from 0 to 1.
EXPORT(CalRGBColorSpace)
class CCalRGBColorSpace : public CColorSpace {
 public:
  /// `whitePoint` and `blackPoint` are X, Y and Z of the lightest and the darkest color; the Y of the white one is 1.
  /// There is a `gamma` for each component. The `matrix` has X, Y and Z of full red, then of green and of blue.
  CCalRGBColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                    std::vector<double> const& gamma, std::vector<double> const& matrix);
  /// With a black point of 0 and components that are X, Y and Z themselves.
  CCalRGBColorSpace(std::vector<double> const& whitePoint);
  ~CCalRGBColorSpace();
  WHITE_AND_BLACK_POINT
  /// One for each component.
  READ_ONLY(std::vector<double>, Gamma)
  /// X, Y and Z of full red, then of green and of blue.
  READ_ONLY(std::vector<double>, Matrix)
};

/// Colors by how people see them: lightness from 0 to 100, then a* (green to red) and b* (blue to yellow).
EXPORT(LabColorSpace)
class CLabColorSpace : public CColorSpace {
 public:
  /// `whitePoint` and `blackPoint` are X, Y and Z of the lightest and the darkest color; the Y of the white one is 1.
  /// The `range` has the lowest and the highest a*, then those of b*.
  CLabColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                 std::vector<double> const& range);
  /// With a black point of 0, and a* and b* from -100 to 100.
  CLabColorSpace(std::vector<double> const& whitePoint);
  ~CLabColorSpace();
  WHITE_AND_BLACK_POINT
  /// The lowest and the highest a*, then those of b*.
  READ_ONLY(std::vector<double>, Range)
};

/// Colors that an ICC profile describes.
EXPORT(ICCBasedColorSpace)
class CICCBasedColorSpace : public CColorSpace {
 public:
  /// The space keeps a copy of the profile, which must have 1, 3 or 4 components.
  CICCBasedColorSpace(CPDFStream const& profile, int32_t componentCount);
  /// With as many components as the profile says.
  CICCBasedColorSpace(CPDFStream const& profile);
  ~CICCBasedColorSpace();
  /// A space with as many components for programs that cannot use the profile; null for none.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace *, Alternate)
  /// The lowest and the highest value of each component.
  PROPERTY(std::vector<double>, Range)
  /// The profile.
  READ_ONLY(CPDFStream, Stream)
};

/// A palette. A color is its number, from 0 to `HiVal`.
EXPORT(IndexedColorSpace)
class CIndexedColorSpace : public CColorSpace {
 public:
  /// The `palette` has a number from 0 to 255 for each component of `baseSpace`, for the colors from 0 to `highest`.
  CIndexedColorSpace(CColorSpace const& baseSpace, int32_t highest, std::vector<int32_t> const palette);
  ~CIndexedColorSpace();
  /// The space of the colors in the palette.
  READ_ONLY(std::unique_ptr<CColorSpace>, Base)
  /// The number of the last color, at most 255.
  READ_ONLY(int32_t, HiVal)
  /// A number from 0 to 255 for each component of `Base`, one color after the other.
  READ_ONLY(std::vector<int32_t>, Lookup)
};

%define TINT
  /// The space of the colors that stand for the inks where there are none.
  READ_ONLY(std::unique_ptr<CColorSpace>, Alternate)
  /// From the amounts of ink to colors of `Alternate`.
  READ_ONLY(std::unique_ptr<CFunction>, Function)
%enddef

/// A spot color: one component, from 0 (no ink) to 1.
EXPORT(SeparationColorSpace)
class CSeparationColorSpace : public CColorSpace {
 public:
  /// `tintTransform` leads from the amount of ink to a color of `alternate`, for devices without that ink.
  CSeparationColorSpace(WString name, CColorSpace const& alternate, CFunction const& tintTransform);
  /// The space that the page has for the ink, or else a new one that looks as the ink says.
  CSeparationColorSpace(CPage& page, CInk const& ink);
  ~CSeparationColorSpace();
  /// The name of the ink.
  READ_ONLY(WString, SeparationName)
  TINT
};
POINTER_VECTOR(SeparationColorSpace, CSeparationColorSpace)

/// Several inks at once, each from 0 (none) to 1.
EXPORT(DeviceNColorSpace)
class CDeviceNColorSpace : public CColorSpace {
 public:
  /// `tintTransform` leads from the amounts of the inks to a color of `alternate`, for devices without them.
  CDeviceNColorSpace(std::vector<WString> const& names, CColorSpace const& alternate, CFunction const& tintTransform);
  ~CDeviceNColorSpace();
  /// The names of the inks.
  READ_ONLY(std::vector<WString>, Names)
  TINT
  /// What else the file says of the inks. When that is nothing, an empty dictionary is put there.
  READ_ONLY(CPDFDict, Attributes)
};

/// A printing ink, as `Page.ListInks` returns them. Change what is said of it, and hand it to whatever takes inks.
EXPORT(Ink)
struct CInk {
  ~CInk();
  /// As the document names it, such as "Cyan".
  FIELD(WString, ColorantName)
  /// Another name for the same ink; empty for none.
  FIELD(WString, Alias)
  /// Whether it is cyan, magenta, yellow or black.
  FIELD(bool, IsProcessColor)
  /// Lines per inch of the halftone screen.
  FIELD(double, Frequency)
  /// Degrees by which the halftone screen is turned.
  FIELD(double, Angle)
  /// How much light it absorbs, as printers measure it.
  FIELD(double, Density)
  /// How it covers other inks.
  FIELD(InkType, InkType)
  /// How a preview shows it.
  FIELD(PreviewOption, PreviewOption)
  /// How much red the full ink has on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Red)
  /// How much green the full ink has on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Green)
  /// How much blue the full ink has on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Blue)
  /// How much cyan it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Cyan)
  /// How much magenta it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Magenta)
  /// How much yellow it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Yellow)
  /// How much black it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Black)

 private:
  CInk();
};
VECTOR(Ink, CInk)

// ---- Patterns and colors -------------------------------------------------------------------------------------------

/// What fills an area in place of one color.
EXPORT(Pattern)
class CPattern {
 public:
  virtual ~CPattern();
  /// The pattern as an object of the file.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  EQUAL_BY(CPattern, PDFObject)
  WString ToString() const;

 private:
  CPattern();
};

/// A gradient of any kind.
EXPORT(ShadingPattern)
class CShadingPattern : public CPattern {
 public:
  ~CShadingPattern();
  /// Whether its edges are smoothed.
  PROPERTY(bool, AntiAlias)
  /// What covers the area that the gradient leaves; null for nothing. Must be in the gradient's color space.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, BackgroundColor)
  /// Outside of it nothing is painted; null for no limit.
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, BoundingBox)
  /// The space of its colors.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace const&, ColorSpace)
  WString ToString() const;

 private:
  CShadingPattern();
};

/// A gradient whose colors change along a line.
EXPORT(AxialShadingPattern)
class CAxialShadingPattern : public CShadingPattern {
 public:
  /// `coordinates` are the two ends of the line. `functions` are one that gives all components, or one for each.
  CAxialShadingPattern(CColorSpace const& colorSpace, std::vector<CPoint> const& coordinates,
                       std::vector<boost::shared_ptr<CFunction>> const& functions);
  ~CAxialShadingPattern();
  /// The two ends of the line.
  PROPERTY(std::vector<CPoint>, Coords)
  /// The functions' inputs at both ends; null for 0 and 1.
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Domain)
  /// Whether the colors of the first and the last point go on beyond them; null for neither.
  PROPERTY_OF(std::unique_ptr<std::vector<bool>>, std::vector<bool> const *, Extend)
  /// One function that gives all components, or one for each.
  PROPERTY(std::vector<boost::shared_ptr<CFunction>>, Function)
  WString ToString() const;
};

/// A color in any color space, or a pattern. Never changes.
EXPORT(Color)
class CColor {
 public:
  /// DeviceGray, from 0 (black) to 1 (white).
  CColor(double gray);
  /// DeviceRGB, from 0 to 1.
  CColor(double red, double green, double blue);
  /// DeviceCMYK, from 0 (no ink) to 1.
  CColor(double cyan, double magenta, double yellow, double black);
  /// In any space, with a value for each of its components.
  CColor(CColorSpace *space, std::vector<double> const& values);
  /// A gradient. Other patterns are refused.
  CColor(CPattern const& pattern);
  ~CColor();
  /// The components; none for a pattern.
  READ_ONLY(std::vector<double>, Value)
  /// What the components mean.
  READ_ONLY(std::unique_ptr<CColorSpace>, Space)
  /// The pattern; null when it is none.
  READ_ONLY(std::unique_ptr<CPattern>, Pattern)
  %csmethodmodifiers SameTypeEquals "private";
  bool SameTypeEquals(CColor const& other) const;
  WString ToString() const;
};

/// Converts colors from one profile to another.
EXPORT(ColorValueConverter)
class CColorValueConverter {
 public:
  /// One for any number of conversions.
  CColorValueConverter();
  ~CColorValueConverter();
  /// Converts `count` colors with a byte for each component, one behind the other. A profile is built in or an ICC
  /// file, for gray, RGB, CMYK (0 is no ink) or Lab.
  std::vector<uint8_t> ConvertValues(ColorProfile source, ColorProfile destination, RenderIntent intent, uint32_t count,
                                     std::vector<HXUns8> const& values);
  std::vector<uint8_t> ConvertValues(WString const& sourcePath, ColorProfile destination, RenderIntent intent,
                                     uint32_t count, std::vector<HXUns8> const& values);
  std::vector<uint8_t> ConvertValues(ColorProfile source, WString const& destinationPath, RenderIntent intent,
                                     uint32_t count, std::vector<HXUns8> const& values);
  std::vector<uint8_t> ConvertValues(WString const& sourcePath, WString const& destinationPath, RenderIntent intent,
                                     uint32_t count, std::vector<HXUns8> const& values);
};

// ---- Extended graphic states ----------------------------------------------------------------------------------------

/// What content may set besides colors and lines: transparency, overprint, transfer functions. What it does not set
/// reads as the default.
EXPORT(ExtendedGraphicState)
class CExtendedGraphicState {
 public:
  /// Sets nothing yet.
  CExtendedGraphicState();
  virtual ~CExtendedGraphicState();
  /// How colors mix with what is beneath them.
  PROPERTY(BlendMode, BlendMode)
  /// Of fills, images and gradients, from 0 (invisible) to 1.
  PROPERTY(double, OpacityForOtherThanStroking)
  /// Of lines, from 0 (invisible) to 1.
  PROPERTY(double, OpacityForStroking)
  /// Whether opacity and soft masks count as shape, which matters within knockout groups.
  PROPERTY(bool, AlphaIsShape)
  /// Whether the letters of a text cover each other instead of adding up.
  PROPERTY(bool, TextKnockout)
  /// Whether fills leave the other inks beneath them on the paper.
  PROPERTY(bool, ApplyOverprintForOtherThanStroking)
  /// Whether lines leave the other inks beneath them on the paper.
  PROPERTY(bool, ApplyOverprintForStroking)
  /// With 1, a DeviceCMYK component of 0 counts as an ink that is not used; with 0, as one of which there is none.
  PROPERTY(int32_t, OverprintMode)
  /// Whether thin lines are moved to whole pixels, so that all look equally wide.
  PROPERTY(bool, ApplyAutoStroke)
  /// How far the colors of gradients may be off, from 0 to 1.
  PROPERTY(double, SmoothnessTolerance)
  /// What adjusts the components for the device: one function for all, or one for each. Null for none.
  PROPERTY_OF(std::unique_ptr<std::vector<boost::shared_ptr<CFunction>>>,
              std::vector<boost::shared_ptr<CFunction>> const *, TransferFunction)
  /// From RGB colors to the amount of black ink; null for none.
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, BlackGeneration)
  /// How much cyan, magenta and yellow that black replaces; null for none.
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, UndercolorRemoval)
  /// The state as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUAL_BY(CExtendedGraphicState, PDFDict)
};
