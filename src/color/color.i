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

EXPORT(Function)
class CFunction {
 public:
  virtual ~CFunction();
  virtual std::vector<double> Apply(std::vector<double> const& inputs) const;
  PROPERTY(std::vector<double>, Domain)
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Range)
  READ_ONLY(int32_t, NInputs)
  READ_ONLY(int32_t, NOutputs)
  WString ToString() const;

 private:
  CFunction();
};
POINTER_VECTOR(Function, CFunction)

EXPORT(ExponentialFunction)
class CExponentialFunction : public CFunction {
 public:
  CExponentialFunction(std::vector<double> const& domain, int32_t outputCount, std::vector<double> const& c0,
                       std::vector<double> const& c1, double n);
  ~CExponentialFunction();
  PROPERTY(std::vector<double>, C0)
  PROPERTY(std::vector<double>, C1)
  PROPERTY(double, N)
  WString ToString() const;
};

EXPORT(PostScriptCalculatorFunction)
class CPostScriptCalculatorFunction : public CFunction {
 public:
  CPostScriptCalculatorFunction(std::vector<double> const& domain, std::vector<double> const& range,
                                WString const& code);
  ~CPostScriptCalculatorFunction();
  READ_ONLY(WString, Code)
  READ_ONLY(CPDFStream, Stream)
  WString ToString() const;
};

EXPORT(NamedFunction)
class CNamedFunction : public CFunction {
 public:
  CNamedFunction(WString const& name);
  ~CNamedFunction();
  static CNamedFunction MakeDefault();
  static CNamedFunction MakeIdentity();
  READ_ONLY(WString, Name)
  std::vector<double> Apply(std::vector<double> const& inputs) const;
  EQUALITY(CNamedFunction, Name.GetHashCode())
  WString ToString() const;
};

// ---- Colour spaces --------------------------------------------------------------------------------------------------

EXPORT(ColorSpace)
class CColorSpace {
 public:
  virtual ~CColorSpace();
  READ_ONLY(WString, Name)
  READ_ONLY(int32_t, NumComponents)
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  bool SameTypeEquals(CColorSpace const& other) const;
  WString ToString() const;

 private:
  CColorSpace();
};

EXPORT(NamedColorSpace)
class CNamedColorSpace : public CColorSpace {
 public:
  CNamedColorSpace(WString const& name);
  CNamedColorSpace(WString const& name, bool unused);
  ~CNamedColorSpace();
  static CNamedColorSpace MakeDeviceGray();
  static CNamedColorSpace MakeDeviceRGB();
  static CNamedColorSpace MakeDeviceCMYK();
  static CNamedColorSpace MakeDeviceRGBA();
  EQUALITY(CNamedColorSpace, Name.GetHashCode())
};

EXPORT(CalGrayColorSpace)
class CCalGrayColorSpace : public CColorSpace {
 public:
  CCalGrayColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint, double gamma);
  CCalGrayColorSpace(std::vector<double> const& whitePoint);
  ~CCalGrayColorSpace();
  READ_ONLY(std::vector<double>, WhitePoint)
  READ_ONLY(std::vector<double>, BlackPoint)
  READ_ONLY(double, Gamma)
};

EXPORT(CalRGBColorSpace)
class CCalRGBColorSpace : public CColorSpace {
 public:
  CCalRGBColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                    std::vector<double> const& gamma, std::vector<double> const& matrix);
  CCalRGBColorSpace(std::vector<double> const& whitePoint);
  ~CCalRGBColorSpace();
  READ_ONLY(std::vector<double>, WhitePoint)
  READ_ONLY(std::vector<double>, BlackPoint)
  READ_ONLY(std::vector<double>, Gamma)
  READ_ONLY(std::vector<double>, Matrix)
};

EXPORT(LabColorSpace)
class CLabColorSpace : public CColorSpace {
 public:
  CLabColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint,
                 std::vector<double> const& range);
  CLabColorSpace(std::vector<double> const& whitePoint);
  ~CLabColorSpace();
  READ_ONLY(std::vector<double>, WhitePoint)
  READ_ONLY(std::vector<double>, BlackPoint)
  READ_ONLY(std::vector<double>, Range)
};

EXPORT(ICCBasedColorSpace)
class CICCBasedColorSpace : public CColorSpace {
 public:
  CICCBasedColorSpace(CPDFStream const& profile, int32_t componentCount);
  CICCBasedColorSpace(CPDFStream const& profile);
  ~CICCBasedColorSpace();
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace *, Alternate)
  PROPERTY(std::vector<double>, Range)
  READ_ONLY(CPDFStream, Stream)
};

EXPORT(IndexedColorSpace)
class CIndexedColorSpace : public CColorSpace {
 public:
  CIndexedColorSpace(CColorSpace const& base, int32_t highest, std::vector<int32_t> const palette);
  ~CIndexedColorSpace();
  READ_ONLY(std::unique_ptr<CColorSpace>, Base)
  READ_ONLY(int32_t, HiVal)
  READ_ONLY(std::vector<int32_t>, Lookup)
};

EXPORT(SeparationColorSpace)
class CSeparationColorSpace : public CColorSpace {
 public:
  CSeparationColorSpace(WString name, CColorSpace const& alternate, CFunction const& tintTransform);
  CSeparationColorSpace(CPage& page, CInk const& ink);
  ~CSeparationColorSpace();
  READ_ONLY(WString, SeparationName)
  READ_ONLY(std::unique_ptr<CColorSpace>, Alternate)
  READ_ONLY(std::unique_ptr<CFunction>, Function)
};
POINTER_VECTOR(SeparationColorSpace, CSeparationColorSpace)

EXPORT(DeviceNColorSpace)
class CDeviceNColorSpace : public CColorSpace {
 public:
  CDeviceNColorSpace(std::vector<WString> const& names, CColorSpace const& alternate, CFunction const& tintTransform);
  ~CDeviceNColorSpace();
  READ_ONLY(std::vector<WString>, Names)
  READ_ONLY(std::unique_ptr<CColorSpace>, Alternate)
  READ_ONLY(std::unique_ptr<CFunction>, Function)
  READ_ONLY(CPDFDict, Attributes)
};

EXPORT(Ink)
struct CInk {
  ~CInk();
  FIELD(WString, ColorantName)
  FIELD(WString, Alias)
  FIELD(bool, IsProcessColor)
  FIELD(double, Frequency)
  FIELD(double, Angle)
  FIELD(double, Density)
  FIELD(InkType, InkType)
  FIELD(PreviewOption, PreviewOption)
  READ_ONLY_FIELD(int32_t, Red)
  READ_ONLY_FIELD(int32_t, Green)
  READ_ONLY_FIELD(int32_t, Blue)
  READ_ONLY_FIELD(double, Cyan)
  READ_ONLY_FIELD(double, Magenta)
  READ_ONLY_FIELD(double, Yellow)
  READ_ONLY_FIELD(double, Black)

 private:
  CInk();
};
VECTOR(Ink, CInk)

// ---- Patterns and colours -------------------------------------------------------------------------------------------

EXPORT(Pattern)
class CPattern {
 public:
  virtual ~CPattern();
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  WString ToString() const;

 private:
  CPattern();
};

EXPORT(ShadingPattern)
class CShadingPattern : public CPattern {
 public:
  ~CShadingPattern();
  PROPERTY(bool, AntiAlias)
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, BackgroundColor)
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, BoundingBox)
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace const&, ColorSpace)
  WString ToString() const;

 private:
  CShadingPattern();
};

EXPORT(AxialShadingPattern)
class CAxialShadingPattern : public CShadingPattern {
 public:
  CAxialShadingPattern(CColorSpace const& space, std::vector<CPoint> const& coordinates,
                       std::vector<boost::shared_ptr<CFunction>> const& functions);
  ~CAxialShadingPattern();
  PROPERTY(std::vector<CPoint>, Coords)
  PROPERTY_OF(std::unique_ptr<std::vector<double>>, std::vector<double> const *, Domain)
  PROPERTY_OF(std::unique_ptr<std::vector<bool>>, std::vector<bool> const *, Extend)
  PROPERTY(std::vector<boost::shared_ptr<CFunction>>, Function)
  WString ToString() const;
};

EXPORT(Color)
class CColor {
 public:
  CColor(double gray);
  CColor(double red, double green, double blue);
  CColor(double cyan, double magenta, double yellow, double black);
  CColor(CColorSpace *space, std::vector<double> const& values);
  CColor(CPattern const& pattern);
  ~CColor();
  READ_ONLY(std::vector<double>, Value)
  READ_ONLY(std::unique_ptr<CColorSpace>, Space)
  READ_ONLY(std::unique_ptr<CPattern>, Pattern)
  bool SameTypeEquals(CColor const& other) const;
  WString ToString() const;
};

EXPORT(ColorValueConverter)
class CColorValueConverter {
 public:
  CColorValueConverter();
  ~CColorValueConverter();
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

EXPORT(ExtendedGraphicState)
class CExtendedGraphicState {
 public:
  CExtendedGraphicState();
  virtual ~CExtendedGraphicState();
  PROPERTY(BlendMode, BlendMode)
  PROPERTY(double, OpacityForOtherThanStroking)
  PROPERTY(double, OpacityForStroking)
  PROPERTY(bool, AlphaIsShape)
  PROPERTY(bool, TextKnockout)
  PROPERTY(bool, ApplyOverprintForOtherThanStroking)
  PROPERTY(bool, ApplyOverprintForStroking)
  PROPERTY(int32_t, OverprintMode)
  PROPERTY(bool, ApplyAutoStroke)
  PROPERTY(double, SmoothnessTolerance)
  PROPERTY_OF(std::unique_ptr<std::vector<boost::shared_ptr<CFunction>>>,
              std::vector<boost::shared_ptr<CFunction>> const *, TransferFunction)
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, BlackGeneration)
  PROPERTY_OF(std::unique_ptr<CFunction>, CFunction const *, UndercolorRemoval)
  READ_ONLY(CPDFDict, PDFDict)
};
