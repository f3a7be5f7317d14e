%{
#include "services/conversion_params.h"
%}

/// How what is transparent becomes opaque. Text and lines stay what they are wherever they can.
EXPORT(FlattenTransparencyParams)
struct CFlattenTransparencyParams {
  /// For pages that are printed: pictures of 150 pixels per inch, lines of 300.
  CFlattenTransparencyParams();
  /// With values of your own for the most important settings.
  CFlattenTransparencyParams(bool useTextOutlines, bool convertStrokesToOutlines, bool clipComplexRegions,
                             int32_t internalDPI, int32_t externalDPI, bool preserveOverprint, int32_t quality);
  ~CFlattenTransparencyParams();
  /// Has no effect: text stays text, so that it can be found and copied.
  FIELD(bool, UseTextOutlines)
  /// Has no effect: lines stay lines.
  FIELD(bool, ConvertStrokesToOutlines)
  /// Gives new pictures the shape of what was transparent, else they are rectangles.
  FIELD(bool, ClipComplexRegions)
  /// Pixels per inch of new pictures, from 1 to 9600. Text and lines get the higher of this and `ExternalDPI`, all else
  /// the lower.
  PROPERTY(int32_t, InternalDPI)
  /// Pixels per inch of new pictures, from 1 to 1200: see `InternalDPI`.
  PROPERTY(int32_t, ExternalDPI)
  /// Keeps inks that are printed over others.
  FIELD(bool, PreserveOverprint)
  /// From 0, which makes one picture of each page, to 100, which keeps all that can stay.
  PROPERTY(int32_t, Quality)
  /// The description of the color profile in which things are mixed. Empty for the document's own.
  FIELD(WString, ProfileDescription)
  /// How new pictures in color are compressed.
  PROPERTY(ColorCompressionScheme, ColorCompressionScheme)
  /// How new pictures in gray are compressed.
  PROPERTY(ColorCompressionScheme, GrayCompressionScheme)
  /// How new pictures in black and white are compressed.
  PROPERTY(MonoCompressionScheme, MonoCompressionScheme)
  /// How well new pictures in color are kept.
  PROPERTY(ImageQuality, ColorImageQuality)
  /// How well new pictures in gray are kept.
  PROPERTY(ImageQuality, GrayImageQuality)
  /// A page that takes longer becomes one picture. In seconds; 0 for no limit.
  FIELD(int32_t, MaxPageFlatteningTime)
};

/// How a document becomes one for archives, PDF/A.
EXPORT(PDFAConvertParams)
struct CPDFAConvertParams {
  /// Keeps all that the standard allows.
  CPDFAConvertParams();
  /// With values of your own for the most important settings.
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent);
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent,
                     bool noValidationErrors, uint16_t rasterizationResolution);
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent,
                     bool noValidationErrors, uint16_t rasterizationResolution,
                     bool validateImplementationLimitsOfDocument);
  ~CPDFAConvertParams();
  /// Leaves out all annotations, links and form fields included.
  FIELD(bool, RemoveAllAnnotations)
  /// Lets other fonts take the place of those that cannot be embedded. Else the conversion ends there, with null.
  FIELD(bool, IgnoreFontErrors)
  /// Ends the conversion of documents with an XFA form, with null. Else they lose it.
  FIELD(bool, AbortIfXFAIsPresent)
  /// Gives out what was converted without checking whether it complies.
  FIELD(bool, NoValidationErrors)
  /// Pixels per inch of what has to become a picture. Text and lines get 300 at least.
  FIELD(uint16_t, RasterizationResolution)
  /// The description of the color profile for which the new document is meant. Empty for the document's own, or sRGB.
  FIELD(WString, ProfileDesc)
  /// Has no effect: the limits of the standard always count.
  FIELD(bool, ValidateImplementationLimitsOfDocument)
};

/// How a document becomes one for print shops, PDF/X.
EXPORT(PDFXConvertParams)
struct CPDFXConvertParams {
  /// Keeps all that the standard allows.
  CPDFXConvertParams();
  /// With values of your own for the most important settings.
  CPDFXConvertParams(bool removeAllAnnotations, bool abortIfXFAIsPresent);
  ~CPDFXConvertParams();
  /// Leaves out all annotations, links and form fields included.
  FIELD(bool, RemoveAllAnnotations)
  /// Ends the conversion of documents with an XFA form, with null. Else they lose it.
  FIELD(bool, AbortIfXFAIsPresent)
  /// The description of the color profile of the printing press. Empty for the document's own, or the one delivered.
  FIELD(WString, ProfileDesc)
};

/// A rule for converting colors: which ones it is for, and what becomes of them.
EXPORT(ColorConvertActions)
class CColorConvertActions {
 public:
  /// For all colors, which it keeps.
  CColorConvertActions();
  ~CColorConvertActions();
  /// It is for what is all of this. Setting adds to what was set before; for fewer, make a new rule.
  PROPERTY(ObjectAttrs, MustMatchAllAttrs)
  /// It is for what is any of this; `None` for everything. Setting adds to what was set before.
  PROPERTY(ObjectAttrs, MustMatchAnyAttrs)
  /// It is for color spaces that are all of this. Setting adds to what was set before.
  PROPERTY(ColorSpaceAttrs, MustMatchAllCSAttrs)
  /// It is for color spaces that are any of this; `None` for all. Setting adds to what was set before.
  PROPERTY(ColorSpaceAttrs, MustMatchAnyCSAttrs)
  /// It is for what has this rendering intent; `Perceptual` and `UseProfileIntent` for all.
  FIELD(RenderIntent, IntentToMatch)
  /// It leaves out smaller text, in points. What is no text still matches.
  FIELD(double, MinFontSizeMatch)
  /// It leaves out larger text, in points; 0 for none. What is no text still matches.
  FIELD(double, MaxFontSizeMatch)
  /// What becomes of the colors.
  FIELD(ConvertAction, Action)
  /// The rendering intent of the conversion.
  FIELD(RenderIntent, ConvertIntent)
  /// The profile to convert to. Not needed for rules that keep colors, nor where `ConvertProfilePath` names one.
  FIELD(ColorProfile, ConvertProfile)
  /// A file with an ICC profile to convert to.
  FIELD(WString, ConvertProfilePath)
  /// Stores the profile with the new colors. Else they are device colors.
  FIELD(bool, EmbedColorProfile)
  /// Keeps black text and lines pure black in CMYK, instead of a mixture of all inks.
  FIELD(bool, PreserveBlack)
  /// Makes black ink of calibrated gray, too, instead of a mixture of all inks. Plain gray becomes black ink in any
  /// case.
  FIELD(bool, PromoteGrayToCMYK)
  /// Makes the darkest color of the old profile that of the new one.
  FIELD(bool, UseBlackPointCompensation)
  /// The ink that a rule for inks is for.
  FIELD(std::string, ColorantName)
  /// The new name of that ink, where the action is `Decalibrate`.
  FIELD(std::string, InkAlias)
  /// Has no effect: an ink named Cyan is printed as cyan in any case.
  FIELD(bool, IsProcessColor)
  /// Keeps pure cyan, magenta, yellow and black when CMYK becomes other CMYK.
  FIELD(bool, PreserveCMYKPrimaries)
  /// Makes this a rule for the ink named by `ColorantName`.
  FIELD(bool, IsInkAction)
};
VECTOR(ColorConvertActions, CColorConvertActions)

/// How colors are converted.
EXPORT(ColorConvertParams)
struct CColorConvertParams {
  /// By the first rule that fits; those for inks come before others.
  explicit CColorConvertParams(std::vector<CColorConvertActions> actions);
  ~CColorConvertParams();
  /// The rules. What they are is copied here: set a changed one again.
  PROPERTY(std::vector<CColorConvertActions>, ColorConvActions)
  /// Has no effect: pictures keep their kind of compression.
  FIELD(bool, AllowLossyCompression)
  /// What the document's CMYK is, where it has no profile of its own. 0 for the working space.
  FIELD(ColorProfile, DefaultCMYK)
  /// What the document's gray is, where it has no profile of its own. 0 for the working space.
  FIELD(ColorProfile, DefaultGray)
  /// What the document's RGB is, where it has no profile of its own. 0 for the working space.
  FIELD(ColorProfile, DefaultRGB)
  /// The rendering intent for CMYK, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentCMYK)
  /// The rendering intent for gray, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentGray)
  /// The rendering intent for RGB, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentRGB)
};
