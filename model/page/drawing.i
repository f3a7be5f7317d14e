%{
#include "color/special_spaces.h"
#include "image/collection.h"
#include "optionalcontent/context.h"
#include "page/draw_params.h"
#include "page/separation_params.h"
%}

// What copies share with the one that callers gave is kept alive in C#: see the class's other half in managed/classes.
%typemap(cstype) CDrawParams const &copied "NativeObject"
%typemap(csin) CDrawParams const &copied "NativeObject.Handle(copied)"
%csmethodmodifiers CDrawParams::CDrawParams(CDrawParams const &copied) "internal";

/// Settings for drawing a page: the target, the colors, and what is drawn. Set `DestRect`, and `Matrix` to `new
/// Matrix(1, 0, 0, -1, 0, height)`, or the page is upside down.
EXPORT(DrawParams)
struct CDrawParams {
  /// Creates settings for RGB, without smooth edges. Drawing into bytes needs a `DestRect`, too.
  CDrawParams();
  CDrawParams(CDrawParams const& copied);
  virtual ~CDrawParams();
  /// The matrix from the space of the page, before its rotation, to the pixels. Their rows run downwards.
  FIELD(CMatrix, Matrix)
  /// The area of the pixels, whose first row lies at its `Bottom`.
  FIELD(CRect, DestRect)
  /// The part of the page that is drawn; empty for all of it.
  FIELD(CRect, UpdateRect)
  /// What is drawn, and how.
  FIELD(DrawFlags, Flags)
  /// What is drawn with smooth edges.
  FIELD(SmoothFlags, SmoothFlags)
  /// How colors are converted that the pixels cannot have.
  FIELD(RenderIntent, RenderIntent)
  /// Whether the page is drawn although its document forbids copying.
  FIELD(bool, BypassCopyPerm)
  /// Whether the darkest color of the page becomes the darkest that the pixels can have. Without a profile, black ink
  /// does so on screens anyway.
  FIELD(bool, EnableBlackPointCompensation)
  /// Whether thin lines stay visible and of even width.
  FIELD(bool, EnableThinLineHeuristics)
  /// A procedure that can stop the drawing; null for none.
  PROCEDURE_FIELD(CCancelProc, CancelProc)
  /// A procedure that follows the progress; null for none.
  PROCEDURE_FIELD(CRenderProgressProc, ProgressProc)
  /// The colors of the pixels: DeviceGray, DeviceRGB, DeviceRGBA, DeviceCMYK, or a space with an ICC profile. Bitmaps
  /// have colors of their own.
  NEEDED(PROPERTY_OF, std::unique_ptr<CColorSpace>, CColorSpace const *, ColorSpace)
  /// The layers to show; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext const *, OptionalContentContext)
};

/// Settings for turning a part of a page into an image.
EXPORT(PageImageParams)
class CPageImageParams {
 public:
  /// Creates settings for RGB at 300 pixels per inch, without smooth edges.
  CPageImageParams();
  /// Creates settings with either the size in pixels or the pixels per inch; the other two are 0.
  CPageImageParams(CColorSpace *colorSpace, SmoothFlags smoothing, int32_t pixelWidth, int32_t pixelHeight,
                   double horizontalResolution, double verticalResolution, DrawFlags pageDrawFlags);
  ~CPageImageParams();
  /// The colors of the image: DeviceGray, DeviceRGB, DeviceRGBA, DeviceCMYK, or a space with an ICC profile; for
  /// example `NamedColorSpace.MakeDeviceGray()`.
  NEEDED(PROPERTY_OF, std::unique_ptr<CColorSpace>, CColorSpace *, ImageColorSpace)
  /// The pixels per inch from left to right. Set `VerticalResolution`, too, or the image is distorted.
  PROPERTY(double, HorizontalResolution)
  /// The pixels per inch from top to bottom. Set `HorizontalResolution`, too, or the image is distorted.
  PROPERTY(double, VerticalResolution)
  /// The width in pixels; 0 to use the resolution, or the height.
  FIELD(int32_t, PixelWidth)
  /// The height in pixels; 0 to use the resolution, or the width.
  FIELD(int32_t, PixelHeight)
  /// What is drawn, and how.
  FIELD(DrawFlags, PageDrawFlags)
  /// How colors are converted that the image cannot have.
  FIELD(RenderIntent, RenderIntent)
  /// What is drawn with smooth edges.
  FIELD(SmoothFlags, Smoothing)
  /// Whether the darkest color of the page becomes the darkest that the image can have. Without a profile, black ink
  /// does so on screens anyway.
  FIELD(bool, BlackPointCompensation)
  /// Whether thin lines stay visible and of even width.
  FIELD(bool, ThinLineHeuristics)
  /// Whether the page is drawn although its document forbids copying.
  FIELD(bool, BypassCopyPerm)
  /// Has no effect: colors without a profile always mean those of the working spaces.
  FIELD(bool, CalibrateDeviceSpacesWhenPrinting)
};

/// One ink of a separation: how its dots are placed, and where its PostScript file goes.
EXPORT(SeparationPlate)
struct CSeparationPlate {
  /// Creates a plate for an ink that a page lists.
  CSeparationPlate(CInk ink);
  ~CSeparationPlate();
  /// The name of the ink.
  FIELD(WString, ColorantName)
  /// Another name of the ink. It has no effect on the plate.
  FIELD(WString, Alias)
  /// The lines of dots per inch.
  FIELD(double, Frequency)
  /// The angle of the lines of dots, in degrees.
  FIELD(double, Angle)
  /// The amount of light that the ink absorbs, as printers measure it. It has no effect on the plate.
  FIELD(double, Density)
  /// How the ink covers others. It has no effect on the plate.
  FIELD(InkType, InkType)
  /// How previews show the ink. It has no effect on the plate.
  FIELD(PreviewOption, PreviewOption)
  %csmethodmodifiers AssignNozzleInternal "internal";
  void AssignNozzleInternal(BaseOutputNozzle *nozzle);
};
VECTOR(SeparationPlate, CSeparationPlate)

%typemap(csconstruct) CSeparationParams %{: this(Native.New($imcall), true) { keptPlates = plates; }
%}

/// Settings for separating a page into one PostScript file for each ink.
EXPORT(SeparationParams)
struct CSeparationParams {
  /// Creates settings with these plates.
  CSeparationParams(std::vector<CSeparationPlate> plates);
  ~CSeparationParams();
  /// The version of PostScript that is written, 2 or 3.
  FIELD(int32_t, PostScriptLevel)
  /// Whether images may have any bytes. Otherwise the files are text, which takes more room, but works everywhere.
  FIELD(bool, BinaryChannelAvailable)
  /// Whether annotations are printed. This is off at first: plates then lack form fields, too.
  FIELD(bool, EmitAnnotations)
  /// Whether each plate says how its dots are placed.
  FIELD(bool, EmitHalftones)
  /// Whether the page's own transfer functions change its colors.
  FIELD(bool, EmitTransferFunctions)
  /// Has no effect: all images are separated.
  FIELD(bool, EmitSeparableImagesOnly)
  /// Has no effect: another font takes the place of any that is missing.
  FIELD(bool, SuppressCJKSubstitution)
  /// Has no effect: the fonts that are used are always written.
  FIELD(EmitFontOption, EmitFontOption)
  /// Whether TrueType fonts are written as they are, with the hints that make them clear on coarse printers.
  FIELD(bool, ConvertTrueTypeToType42)
  /// Has no effect: the fonts that are used are always written.
  FIELD(bool, PrinterHasFarEastFonts)
  /// At 0, a page with transparency becomes one image; otherwise only what is transparent does.
  FIELD(int32_t, TransparencyLevel)
  /// Whether the working space describes the colors of the press, and not the profile.
  FIELD(bool, UseCMYKWorkingColorSpace)
  /// The name of the press's profile. What it is at first stands for the press that the document names, or the working
  /// space.
  FIELD(WString, DestinationProfileString)
  /// Whether spot colors are printed with the four process inks, as they look over each other. Their own plates stay
  /// empty.
  FIELD(bool, ConvertToProcessUsingOPP)
  FIELD_ACCESS(std::vector<CSeparationPlate>, Plates)
  /// The layers to print; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext *, OCContext)
  /// Whether layers decide themselves if they are printed.
  FIELD(bool, ApplyOCGPrintOverrides)
  /// Whether the plates are printed as negatives.
  FIELD(bool, InvertPlates)
  /// Whether the plates are mirrored.
  FIELD(MirrorPrint, MirrorPrint)
  /// The marks printed beside the page.
  FIELD(PageMarks, PageMarksToEmit)
  /// Whether the marks of `PageMarksToEmit` look as in the West.
  FIELD(bool, UseWesternStylePageMarks)
};
