%{
#include "services/conversion_params.h"
%}

/// Settings for making transparent things opaque. Text and lines stay text and lines wherever possible.
EXPORT(FlattenTransparencyParams)
struct CFlattenTransparencyParams {
  /// Creates settings for pages that are printed: images of 150 pixels per inch, lines of 300.
  CFlattenTransparencyParams();
  /// Creates settings with values of your own for the most important ones.
  CFlattenTransparencyParams(bool useTextOutlines, bool convertStrokesToOutlines, bool clipComplexRegions,
                             int32_t internalDPI, int32_t externalDPI, bool preserveOverprint, int32_t quality);
  ~CFlattenTransparencyParams();
  /// Has no effect: text stays text, so that it can be found and copied.
  FIELD(bool, UseTextOutlines)
  /// Has no effect: lines stay lines.
  FIELD(bool, ConvertStrokesToOutlines)
  /// Whether new images get the shape of what was transparent. Otherwise they are rectangles.
  FIELD(bool, ClipComplexRegions)
  /// The pixels per inch of new images, from 1 to 9600. Text and lines get the higher of this and `ExternalDPI`, all
  /// else the lower.
  PROPERTY(int32_t, InternalDPI)
  /// The pixels per inch of new images, from 1 to 1200: see `InternalDPI`.
  PROPERTY(int32_t, ExternalDPI)
  /// Whether inks that are printed over others stay so.
  FIELD(bool, PreserveOverprint)
  /// At 0, a page with transparency becomes one image; otherwise all that can stay text and lines does.
  PROPERTY(int32_t, Quality)
  /// The description of the color profile in which things are mixed; empty for the document's own.
  FIELD(WString, ProfileDescription)
  /// How new images in color are compressed.
  PROPERTY(ColorCompressionScheme, ColorCompressionScheme)
  /// How new images in gray are compressed.
  PROPERTY(ColorCompressionScheme, GrayCompressionScheme)
  /// How new images in black and white are compressed.
  PROPERTY(MonoCompressionScheme, MonoCompressionScheme)
  /// The quality of new images in color.
  PROPERTY(ImageQuality, ColorImageQuality)
  /// The quality of new images in gray.
  PROPERTY(ImageQuality, GrayImageQuality)
  /// The longest time for a page, in seconds; 0 for no limit. A page that takes longer becomes one image.
  FIELD(int32_t, MaxPageFlatteningTime)
};

/// Settings for making a copy for archives, PDF/A.
EXPORT(PDFAConvertParams)
struct CPDFAConvertParams {
  /// Creates settings that keep everything the standard allows.
  CPDFAConvertParams();
  /// Creates settings with values of your own for the most important ones.
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent);
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent,
                     bool noValidationErrors, uint16_t rasterizationResolution);
  CPDFAConvertParams(bool removeAllAnnotations, bool ignoreFontErrors, bool abortIfXFAIsPresent,
                     bool noValidationErrors, uint16_t rasterizationResolution,
                     bool validateImplementationLimitsOfDocument);
  ~CPDFAConvertParams();
  /// Whether all annotations are left out, links and form fields included.
  FIELD(bool, RemoveAllAnnotations)
  /// Whether other fonts replace those that cannot be embedded. Otherwise the conversion ends there, with null.
  FIELD(bool, IgnoreFontErrors)
  /// Whether the conversion of documents with an XFA form ends with null. Otherwise they lose the form.
  FIELD(bool, AbortIfXFAIsPresent)
  /// Whether the copy is returned without checking that it complies.
  FIELD(bool, NoValidationErrors)
  /// The pixels per inch of what has to become an image. Text and lines get at least 300, all else 150.
  FIELD(uint16_t, RasterizationResolution)
  /// The description of the color profile for which the new document is meant; empty for the document's own, or sRGB.
  FIELD(WString, ProfileDesc)
  /// Has no effect: the limits of the standard always apply.
  FIELD(bool, ValidateImplementationLimitsOfDocument)
};

/// Settings for making a copy for print shops, PDF/X.
EXPORT(PDFXConvertParams)
struct CPDFXConvertParams {
  /// Creates settings that keep everything the standard allows.
  CPDFXConvertParams();
  /// Creates settings with values of your own for the most important ones.
  CPDFXConvertParams(bool removeAllAnnotations, bool abortIfXFAIsPresent);
  ~CPDFXConvertParams();
  /// Whether all annotations are left out, links and form fields included.
  FIELD(bool, RemoveAllAnnotations)
  /// Whether the conversion of documents with an XFA form ends with null. Otherwise they lose the form.
  FIELD(bool, AbortIfXFAIsPresent)
  /// The description of the color profile of the printing press; empty for the document's own, or the one that came
  /// with the library.
  FIELD(WString, ProfileDesc)
};

/// A rule for converting colors: which ones it is for, and what becomes of them.
EXPORT(ColorConvertActions)
class CColorConvertActions {
 public:
  /// Creates a rule for all colors, which keeps them.
  CColorConvertActions();
  ~CColorConvertActions();
  /// The rule is for objects that have all of these attributes. Setting it adds to what was set before; for fewer, make
  /// a new rule.
  PROPERTY(ObjectAttrs, MustMatchAllAttrs)
  /// The rule is for objects that have any of these attributes; `None` for everything. Setting it adds to what was set
  /// before.
  PROPERTY(ObjectAttrs, MustMatchAnyAttrs)
  /// The rule is for color spaces that have all of these attributes. Setting it adds to what was set before.
  PROPERTY(ColorSpaceAttrs, MustMatchAllCSAttrs)
  /// The rule is for color spaces that have any of these attributes; `None` for all. Setting it adds to what was set
  /// before.
  PROPERTY(ColorSpaceAttrs, MustMatchAnyCSAttrs)
  /// The rule is for things with this rendering intent; `Perceptual` and `UseProfileIntent` for all.
  FIELD(RenderIntent, IntentToMatch)
  /// The smallest text that the rule is for, in points. Anything but text matches, too.
  FIELD(double, MinFontSizeMatch)
  /// The largest text that the rule is for, in points; 0 for no limit. Anything but text matches, too.
  FIELD(double, MaxFontSizeMatch)
  /// What becomes of the colors.
  FIELD(ConvertAction, Action)
  /// The rendering intent of the conversion.
  FIELD(RenderIntent, ConvertIntent)
  /// The profile to convert to. Rules that keep colors do not need it, nor do those with a `ConvertProfilePath`.
  FIELD(ColorProfile, ConvertProfile)
  /// The path of an ICC profile to convert to.
  FIELD(WString, ConvertProfilePath)
  /// Whether the profile is stored with the new colors. Otherwise they are device colors.
  FIELD(bool, EmbedColorProfile)
  /// Whether black text and lines stay pure black, instead of a mixture of all inks or a dark gray.
  FIELD(bool, PreserveBlack)
  /// Whether calibrated gray becomes black ink, too, instead of a mixture of all inks. Plain gray always does.
  FIELD(bool, PromoteGrayToCMYK)
  /// Whether the darkest color of the old profile becomes that of the new one.
  FIELD(bool, UseBlackPointCompensation)
  /// The ink that a rule for inks is for.
  FIELD(std::string, ColorantName)
  /// The new name of that ink, where the action is `Decalibrate`. Inks that are mixed with each other cannot get the same
  /// name: the conversion throws.
  FIELD(std::string, InkAlias)
  /// Has no effect: an ink named Cyan is always printed as cyan.
  FIELD(bool, IsProcessColor)
  /// Whether pure cyan, magenta, yellow and black stay pure when CMYK becomes other CMYK.
  FIELD(bool, PreserveCMYKPrimaries)
  /// Whether this is a rule for the ink named by `ColorantName`. Colors of several inks are converted together, as soon
  /// as a rule converts one of them, unless an earlier one keeps another.
  FIELD(bool, IsInkAction)
};
VECTOR(ColorConvertActions, CColorConvertActions)

/// Settings for converting colors.
EXPORT(ColorConvertParams)
struct CColorConvertParams {
  /// Creates settings with these rules. Those for inks come before others.
  explicit CColorConvertParams(std::vector<CColorConvertActions> actions);
  ~CColorConvertParams();
  /// The rules. The list is a copy: set a changed one again.
  PROPERTY(std::vector<CColorConvertActions>, ColorConvActions)
  /// Has no effect: images keep their kind of compression.
  FIELD(bool, AllowLossyCompression)
  /// The profile of the document's CMYK, where it has none of its own; 0 for the working space.
  FIELD(ColorProfile, DefaultCMYK)
  /// The profile of the document's gray, where it has none of its own; 0 for the working space.
  FIELD(ColorProfile, DefaultGray)
  /// The profile of the document's RGB, where it has none of its own; 0 for the working space.
  FIELD(ColorProfile, DefaultRGB)
  /// The rendering intent for CMYK, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentCMYK)
  /// The rendering intent for gray, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentGray)
  /// The rendering intent for RGB, where a rule leaves it to the profile.
  FIELD(RenderIntent, IntentRGB)
};
