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

/// A PDF function, which turns numbers into others. Tints of spot colors, gradients and transfer functions are made of
/// them. A function that you make belongs to no document. Whatever is made with it shares it, and documents get a copy
/// when the content that needs it is written.
EXPORT(Function)
class CFunction {
 public:
  virtual ~CFunction();
  /// Computes the outputs. Inputs outside `Domain` and outputs outside `Range` are clipped.
  std::vector<double> Apply(std::vector<double> const& inputs) const;
  /// The lowest and the highest value of each input. The number of inputs cannot change.
  PROPERTY(std::vector<double>, Domain)
  /// The lowest and the highest value of each output; null for no limits.
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Range)
  /// The number of inputs.
  READ_ONLY(int32_t, NInputs)
  /// The number of outputs.
  READ_ONLY(int32_t, NOutputs)
  WString ToString() const;

 private:
  CFunction();
};
POINTER_VECTOR(Function, CFunction)

/// A function that goes from the values `C0` to the values `C1` while its one input goes from 0 to 1.
EXPORT(ExponentialFunction)
class CExponentialFunction : public CFunction {
 public:
  /// Creates a function of one input.
  CExponentialFunction(std::vector<double> const& domain, int32_t outputCount, std::vector<double> const& c0,
                       std::vector<double> const& c1, double exponent);
  ~CExponentialFunction();
  /// The outputs for an input of 0.
  PROPERTY(std::vector<double>, C0)
  /// The outputs for an input of 1.
  PROPERTY(std::vector<double>, C1)
  /// The exponent; 1 gives a straight line.
  PROPERTY(double, N)
  WString ToString() const;
};

/// A function that a small program computes, such as `{1 exch sub}`.
EXPORT(PostScriptCalculatorFunction)
class CPostScriptCalculatorFunction : public CFunction {
 public:
  /// Creates a function from a program, which is checked when the function is first applied.
  CPostScriptCalculatorFunction(std::vector<double> const& domain, std::vector<double> const& range,
                                WString const& code);
  ~CPostScriptCalculatorFunction();
  /// The program.
  READ_ONLY(WString, Code)
  /// The function as an object of the file.
  READ_ONLY(CPDFStream, Stream)
  WString ToString() const;
};

LIMITED_TEXT(Function, name)
/// A function that is known by its name alone: "Identity", or "Default" for whatever the device does. Extended graphic
/// states accept it; whatever needs a real function refuses it.
EXPORT(NamedFunction)
class CNamedFunction : public CFunction {
 public:
  /// Creates a function by its name.
  CNamedFunction(WString const& name);
  ~CNamedFunction();
  /// Creates the function "Default", which leaves everything to the device.
  static CNamedFunction MakeDefault();
  /// Creates the function "Identity", which changes nothing.
  static CNamedFunction MakeIdentity();
  /// The name: "Identity" or "Default".
  READ_ONLY(WString, Name)
  /// The inputs as they are. Throws for "Default".
  std::vector<double> Apply(std::vector<double> const& inputs) const;
  EQUALITY(CNamedFunction, Name.GetHashCode())
  WString ToString() const;
};

// ---- Color spaces --------------------------------------------------------------------------------------------------

/// The meaning of a color's components. A space that you make belongs to no document and can be used in all.
EXPORT(ColorSpace)
class CColorSpace {
 public:
  virtual ~CColorSpace();
  /// The family of the space: "DeviceRGB", "ICCBased", "Separation".
  READ_ONLY(WString, Name)
  /// The number of components that a color has.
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
/// The colors of a device, such as DeviceCMYK. Any thread may use it.
EXPORT(NamedColorSpace)
class CNamedColorSpace : public CColorSpace {
 public:
  /// Creates a color space by its name.
  CNamedColorSpace(WString const& name);
  %csmethodmodifiers CNamedColorSpace(WString const& name, bool unused) "internal";
  CNamedColorSpace(WString const& name, bool unused);
  ~CNamedColorSpace();
  /// Creates the space DeviceGray: one component, from 0 (black) to 1 (white).
  static CNamedColorSpace MakeDeviceGray();
  /// Creates the space DeviceRGB: red, green and blue, from 0 to 1.
  static CNamedColorSpace MakeDeviceRGB();
  /// Creates the space DeviceCMYK: cyan, magenta, yellow and black, from 0 (no ink) to 1.
  static CNamedColorSpace MakeDeviceCMYK();
  /// Creates the space DeviceRGBA: red, green, blue and opacity; for images only.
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
  /// Creates a space of calibrated grays; without other values, its black point is 0 and its gamma 1.
  CCalGrayColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint, double gamma);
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
  /// Creates a space of calibrated colors.
  CCalRGBColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                    std::vector<double> const& gamma, std::vector<double> const& matrix);
  /// Creates a space whose components are X, Y and Z themselves, with a black point of 0.
  CCalRGBColorSpace(std::vector<double> const& whitePoint);
  ~CCalRGBColorSpace();
  WHITE_AND_BLACK_POINT
  /// The exponent for each component.
  READ_ONLY(std::vector<double>, Gamma)
  /// X, Y and Z of full red, then of green and of blue.
  READ_ONLY(std::vector<double>, Matrix)
};

/// Colors by how people see them: lightness from 0 to 100, then a* (from green to red) and b* (from blue to yellow).
EXPORT(LabColorSpace)
class CLabColorSpace : public CColorSpace {
 public:
  /// Creates a space; without other values, its black point is 0, and a* and b* go from -100 to 100.
  CLabColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                 std::vector<double> const& range);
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
  /// Creates a space from an ICC profile, of which it keeps a copy.
  CICCBasedColorSpace(CPDFStream const& profile, int32_t componentCount);
  CICCBasedColorSpace(CPDFStream const& profile);
  ~CICCBasedColorSpace();
  /// A space with as many components, for programs that cannot use the profile; null for none.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace *, Alternate)
  /// The lowest and the highest value of each component.
  PROPERTY(std::vector<double>, Range)
  /// The ICC profile.
  READ_ONLY(CPDFStream, Stream)
};

/// A palette of colors. Each is known by its number, from 0 to `HiVal`.
EXPORT(IndexedColorSpace)
class CIndexedColorSpace : public CColorSpace {
 public:
  /// Creates a palette.
  CIndexedColorSpace(CColorSpace const& baseSpace, int32_t highest, std::vector<int32_t> const palette);
  ~CIndexedColorSpace();
  /// The space of the colors in the palette.
  READ_ONLY(std::unique_ptr<CColorSpace>, Base)
  /// The number of the last color, at most 255.
  READ_ONLY(int32_t, HiVal)
  /// The palette: a number from 0 to 255 for each component of `Base`, one color after the other.
  READ_ONLY(std::vector<int32_t>, Lookup)
};

%define TINT
  /// The space of the colors that replace the inks on devices without them.
  READ_ONLY(std::unique_ptr<CColorSpace>, Alternate)
  /// The function from the amounts of ink to colors of `Alternate`.
  READ_ONLY(std::unique_ptr<CFunction>, Function)
%enddef

/// A spot color: one component, from 0 (no ink) to 1.
EXPORT(SeparationColorSpace)
class CSeparationColorSpace : public CColorSpace {
 public:
  /// Creates a space for an ink.
  CSeparationColorSpace(WString name, CColorSpace const& alternate, CFunction const& tintTransform);
  /// Creates a space for an ink of a page: the one that the page has, or else a new one that looks as the ink says.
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
  /// Creates a space for several inks.
  CDeviceNColorSpace(std::vector<WString> const& names, CColorSpace const& alternate, CFunction const& tintTransform);
  ~CDeviceNColorSpace();
  /// The names of the inks.
  READ_ONLY(std::vector<WString>, Names)
  TINT
  /// What else the file says of the inks. When that is nothing, an empty dictionary is added.
  READ_ONLY(CPDFDict, Attributes)
};

/// A printing ink, as `Page.ListInks` returns them. Change its settings, and pass it to whatever takes inks.
EXPORT(Ink)
struct CInk {
  ~CInk();
  /// The name of the ink in the document, such as "Cyan".
  FIELD(WString, ColorantName)
  /// Another name for the same ink; empty for none.
  FIELD(WString, Alias)
  /// Whether it is cyan, magenta, yellow or black.
  FIELD(bool, IsProcessColor)
  /// The lines of the halftone screen per inch.
  FIELD(double, Frequency)
  /// The angle of the halftone screen, in degrees.
  FIELD(double, Angle)
  /// The amount of light that the ink absorbs, as printers measure it.
  FIELD(double, Density)
  /// How the ink covers others.
  FIELD(InkType, InkType)
  /// How a preview shows the ink.
  FIELD(PreviewOption, PreviewOption)
  /// The red of the full ink on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Red)
  /// The green of the full ink on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Green)
  /// The blue of the full ink on a screen, from 0 to 255.
  READ_ONLY_FIELD(int32_t, Blue)
  /// The cyan that it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Cyan)
  /// The magenta that it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Magenta)
  /// The yellow that it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Yellow)
  /// The black that it takes to look like the full ink, from 0 to 1.
  READ_ONLY_FIELD(double, Black)

 private:
  CInk();
};
VECTOR(Ink, CInk)

// ---- Patterns and colors -------------------------------------------------------------------------------------------

/// A pattern that fills an area in place of a single color.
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

/// A gradient.
EXPORT(ShadingPattern)
class CShadingPattern : public CPattern {
 public:
  ~CShadingPattern();
  /// Whether the edges are smoothed.
  PROPERTY(bool, AntiAlias)
  /// The color of what the gradient leaves free; null for none. It must be in the gradient's color space.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, BackgroundColor)
  /// The area that the gradient may paint; null for no limit.
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, BoundingBox)
  /// The space of the gradient's colors.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace const&, ColorSpace)
  WString ToString() const;

 private:
  CShadingPattern();
};

/// A gradient whose colors change along a line.
EXPORT(AxialShadingPattern)
class CAxialShadingPattern : public CShadingPattern {
 public:
  /// Creates a gradient along a line.
  CAxialShadingPattern(CColorSpace const& colorSpace, std::vector<CPoint> const& coordinates,
                       std::vector<boost::shared_ptr<CFunction>> const& functions);
  ~CAxialShadingPattern();
  /// The two ends of the line.
  PROPERTY(std::vector<CPoint>, Coords)
  /// The inputs of the functions at both ends; null for 0 and 1.
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Domain)
  /// Whether the colors of the first and the last point go on beyond them; null for neither.
  PROPERTY_OF(std::unique_ptr<std::vector<bool>>, std::vector<bool> const *, Extend)
  /// One function for all components, or one for each.
  PROPERTY(std::vector<boost::shared_ptr<CFunction>>, Function)
  WString ToString() const;
};

/// A color in any color space, or a pattern. It never changes.
EXPORT(Color)
class CColor {
 public:
  /// Creates a gray.
  CColor(double gray);
  /// Creates an RGB color.
  CColor(double red, double green, double blue);
  /// Creates a CMYK color.
  CColor(double cyan, double magenta, double yellow, double black);
  /// Creates a color in any space.
  CColor(CColorSpace *space, std::vector<double> const& values);
  /// Creates a color from a gradient. Throws for other patterns.
  CColor(CPattern const& pattern);
  ~CColor();
  /// The components; empty for a pattern.
  READ_ONLY(std::vector<double>, Value)
  /// The space that gives the components their meaning.
  READ_ONLY(std::unique_ptr<CColorSpace>, Space)
  /// The pattern; null when it is a plain color.
  READ_ONLY(std::unique_ptr<CPattern>, Pattern)
  %csmethodmodifiers SameTypeEquals "private";
  bool SameTypeEquals(CColor const& other) const;
  WString ToString() const;
};

/// Converts colors from one profile to another.
EXPORT(ColorValueConverter)
class CColorValueConverter {
 public:
  /// Creates a converter for any number of conversions.
  CColorValueConverter();
  ~CColorValueConverter();
  /// Converts colors with a byte for each component. Profiles may be for gray, RGB, CMYK (0 is no ink) or Lab.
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

/// The settings of content besides colors and lines: transparency, overprint, transfer functions. What is not set reads
/// as the default.
EXPORT(ExtendedGraphicState)
class CExtendedGraphicState {
 public:
  /// Creates a state that sets nothing yet.
  CExtendedGraphicState();
  virtual ~CExtendedGraphicState();
  /// How colors mix with what is beneath them.
  LIMITED(Style, PROPERTY, BlendMode, BlendMode)
  /// The opacity of fills, images and gradients, from 0 (invisible) to 1.
  PROPERTY(double, OpacityForOtherThanStroking)
  /// The opacity of lines, from 0 (invisible) to 1.
  PROPERTY(double, OpacityForStroking)
  /// Whether opacity and soft masks count as shape, which matters within knockout groups.
  PROPERTY(bool, AlphaIsShape)
  /// Whether the letters of a text cover each other instead of adding up.
  PROPERTY(bool, TextKnockout)
  /// Whether fills leave the other inks beneath them on the paper.
  PROPERTY(bool, ApplyOverprintForOtherThanStroking)
  /// Whether lines leave the other inks beneath them on the paper.
  PROPERTY(bool, ApplyOverprintForStroking)
  /// With 1, a DeviceCMYK component of 0 leaves that ink as it is; with 0, it removes the ink.
  PROPERTY(int32_t, OverprintMode)
  /// Whether thin lines are moved to whole pixels, so that all look equally wide.
  PROPERTY(bool, ApplyAutoStroke)
  /// The error allowed in the colors of gradients, from 0 to 1.
  PROPERTY(double, SmoothnessTolerance)
  /// The functions that adjust the components for the device: one for all, or one for each. Null for none.
  PROPERTY_OF(std::unique_ptr<std::vector<boost::shared_ptr<CFunction>>>,
              std::vector<boost::shared_ptr<CFunction>> const *, TransferFunction)
  /// The function from RGB colors to the amount of black ink; null for none.
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, BlackGeneration)
  /// The function that tells how much cyan, magenta and yellow the black ink replaces; null for none.
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, UndercolorRemoval)
  /// The state as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUAL_BY(CExtendedGraphicState, PDFDict)
};
