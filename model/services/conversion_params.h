// Settings of the conversions that work on whole documents.
#pragma once

#include <string>
#include <vector>

#include "engine/api/codes_color.h"
#include "engine/api/codes_services.h"
#include "framework/exceptions.h"
#include "framework/strings.h"

// How what is transparent becomes opaque. Values out of range are refused, and the old ones stay.
struct CFlattenTransparencyParams {
  CFlattenTransparencyParams() = default;
  CFlattenTransparencyParams(bool useTextOutlines, bool convertStrokesToOutlines, bool clipComplexRegions,
                             int32_t internalDPI, int32_t externalDPI, bool preserveOverprint, int32_t quality)
      : UseTextOutlines(useTextOutlines),
        ConvertStrokesToOutlines(convertStrokesToOutlines),
        ClipComplexRegions(clipComplexRegions),
        PreserveOverprint(preserveOverprint) {
    SetInternalDPI(internalDPI);
    SetExternalDPI(externalDPI);
    SetQuality(quality);
  }

  bool UseTextOutlines = true;           // no effect: text stays text
  bool ConvertStrokesToOutlines = true;  // nor this: lines stay lines
  bool ClipComplexRegions = true;        // pictures have the shape of what was transparent
  bool PreserveOverprint = true;
  WString ProfileDescription;         // of the colors in which things are mixed; empty: the document's own
  int32_t MaxPageFlatteningTime = 0;  // seconds, then the page becomes one picture; 0: no limit

#define CHECKED(TYPE, NAME, LEAST, MOST, MESSAGE)                  \
  TYPE Get##NAME() const { return NAME##_; }                       \
  void Set##NAME(TYPE value) {                                     \
    Require(value >= TYPE(LEAST) && value <= TYPE(MOST), MESSAGE); \
    NAME##_ = value;                                               \
  }
  CHECKED(int32_t, InternalDPI, 1, 9600, "InternalDPI must be in the range 1 to 9600, inclusive.")
  CHECKED(int32_t, ExternalDPI, 1, 1200, "ExternalDPI must be in the range 1 to 1200, inclusive.")
  CHECKED(int32_t, Quality, 0, 100, "Quality must be in the range 0 to 100, inclusive.")
  CHECKED(::ColorCompressionScheme, ColorCompressionScheme, 0, 2,
          "Color Compression Scheme must be JPEGCompression, ZIPCompression or JPEG2000Compression\n")
  CHECKED(::ColorCompressionScheme, GrayCompressionScheme, 0, 2,
          "Gray Compression Scheme must be GrayJPEGCompression, GrayZIPCompression or GrayJPEG2000Compression\n")
  CHECKED(::MonoCompressionScheme, MonoCompressionScheme, 0, 3,
          "Mono Compression Scheme must be MonoCCITTGroup3Compression, MonoCCITTGroup4Compression, "
          "MonoRunLengthCompression or MonoZIPCompression\n")
  CHECKED(ImageQuality, ColorImageQuality, 0, 5,
          "ColorImageQuality must be Minimum, Low, Medium, High, Maximum or JPEG2000Lossless\n")
  CHECKED(ImageQuality, GrayImageQuality, 0, 5,
          "GrayImageQuality must be Minimum, Low, Medium, High, Maximum or JPEG2000Lossless\n")
#undef CHECKED

 private:
  int32_t InternalDPI_ = 150, ExternalDPI_ = 300;  // pixels per inch, of pictures and of text and lines that join them
  int32_t Quality_ = 100;                          // 0: each page becomes one picture
  ::ColorCompressionScheme ColorCompressionScheme_ = ::ColorCompressionScheme::JPEGCompression;
  ::ColorCompressionScheme GrayCompressionScheme_ = ::ColorCompressionScheme::JPEGCompression;
  ::MonoCompressionScheme MonoCompressionScheme_ = ::MonoCompressionScheme::MonoCCITTGroup4Compression;
  ImageQuality ColorImageQuality_ = ImageQuality::High, GrayImageQuality_ = ImageQuality::High;
};

struct CPDFAConvertParams {
  CPDFAConvertParams() = default;
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent,
                     bool noValidationErrors = false, uint16_t rasterizationResolution = 72,
                     bool validateImplementationLimitsOfDocument = true)
      : RemoveAllAnnotations(removeAllAnnotations),
        IgnoreFontErrors(ignoreFontErrors),
        AbortIfXFAIsPresent(abortIfXFAIsPresent),
        NoValidationErrors(noValidationErrors),
        RasterizationResolution(rasterizationResolution),
        ValidateImplementationLimitsOfDocument(validateImplementationLimitsOfDocument) {}

  bool RemoveAllAnnotations = false;
  bool IgnoreFontErrors = true;
  bool AbortIfXFAIsPresent = false;
  bool NoValidationErrors = false;                     // gives out what was converted without checking it
  uint16_t RasterizationResolution = 72;               // pixels per inch, of what must become a picture
  WString ProfileDesc;                                 // of the output; empty: the document's own
  bool ValidateImplementationLimitsOfDocument = true;  // no effect
};

struct CPDFXConvertParams {
  CPDFXConvertParams() = default;
  CPDFXConvertParams(bool removeAllAnnotations, bool abortIfXFAIsPresent)
      : RemoveAllAnnotations(removeAllAnnotations), AbortIfXFAIsPresent(abortIfXFAIsPresent) {}

  bool RemoveAllAnnotations = false;
  bool AbortIfXFAIsPresent = false;
  WString ProfileDesc;  // of the output; empty: the document's own
};

// A rule: which colors it is for, and what becomes of them.
class CColorConvertActions {
 public:
#define GROWING(TYPE, NAME)                  \
  TYPE Get##NAME() const { return NAME##_; } \
  void Set##NAME(TYPE bits) { NAME##_ = TYPE(uint32_t(NAME##_) | uint32_t(bits)); }
  // Setting adds bits to those that are there, and removes none.
  GROWING(ObjectAttrs, MustMatchAllAttrs)
  GROWING(ObjectAttrs, MustMatchAnyAttrs)
  GROWING(ColorSpaceAttrs, MustMatchAllCSAttrs)
  GROWING(ColorSpaceAttrs, MustMatchAnyCSAttrs)
#undef GROWING

  RenderIntent IntentToMatch = {};                    // Perceptual and UseProfileIntent match all
  double MinFontSizeMatch = 0, MaxFontSizeMatch = 0;  // points; a highest size of 0 is no limit
  ConvertAction Action = {};
  RenderIntent ConvertIntent = {};
  ColorProfile ConvertProfile = {};  // none
  WString ConvertProfilePath;        // where there is no ConvertProfile
  bool EmbedColorProfile = false;
  bool PreserveBlack = false;
  bool PromoteGrayToCMYK = false;
  bool UseBlackPointCompensation = false;
  std::string ColorantName, InkAlias;  // of rules for inks
  bool IsProcessColor = false;         // no effect
  bool PreserveCMYKPrimaries = false;
  bool IsInkAction = false;

 private:
  ObjectAttrs MustMatchAllAttrs_ = {}, MustMatchAnyAttrs_ = {};
  ColorSpaceAttrs MustMatchAllCSAttrs_ = {}, MustMatchAnyCSAttrs_ = {};
};

struct CColorConvertParams {
  explicit CColorConvertParams(std::vector<CColorConvertActions> actions) : ColorConvActions(std::move(actions)) {}

  std::vector<CColorConvertActions> const& GetColorConvActions() const { return ColorConvActions; }
  void SetColorConvActions(std::vector<CColorConvertActions> const& actions) { ColorConvActions = actions; }

  std::vector<CColorConvertActions> ColorConvActions;  // the first that matches decides
  bool AllowLossyCompression = false;                  // no effect
  // What the document's device colors mean; none: the working spaces.
  ColorProfile DefaultCMYK = {}, DefaultGray = {}, DefaultRGB = {};
  RenderIntent IntentCMYK = {}, IntentGray = {}, IntentRGB = {};
};
