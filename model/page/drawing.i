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

/// How a page is drawn: where to, in which colors, and what of it. Set `DestRect`, and `Matrix` to
/// `new Matrix(1, 0, 0, -1, 0, height)`, or the page is upside down.
EXPORT(DrawParams)
struct CDrawParams {
  /// RGB, without smooth edges. Drawing into bytes needs a `DestRect`, too.
  CDrawParams();
  CDrawParams(CDrawParams const& copied);
  virtual ~CDrawParams();
  /// From the space of the page, before its rotation, to the pixels. Their rows run downwards.
  FIELD(CMatrix, Matrix)
  /// The pixels, which begin at its lower left corner as numbers go.
  FIELD(CRect, DestRect)
  /// The part of the page that is drawn; empty for all of it.
  FIELD(CRect, UpdateRect)
  /// What is drawn, and how.
  FIELD(DrawFlags, Flags)
  /// What is drawn with smooth edges.
  FIELD(SmoothFlags, SmoothFlags)
  /// How colors are converted that the pixels cannot have.
  FIELD(RenderIntent, RenderIntent)
  /// Draws the page although its document forbids copying.
  FIELD(bool, BypassCopyPerm)
  /// Makes the darkest color of the page the darkest that the pixels can have. Without a profile, black ink is so on
  /// screens anyway.
  FIELD(bool, EnableBlackPointCompensation)
  /// Keeps thin lines visible and of even width.
  FIELD(bool, EnableThinLineHeuristics)
  /// Asked again and again whether to stop; null for nobody.
  PROCEDURE_FIELD(CCancelProc, CancelProc)
  /// Told how far the drawing is; null for nobody.
  PROCEDURE_FIELD(CRenderProgressProc, ProgressProc)
  /// The colors of the pixels: DeviceGray, DeviceRGB, DeviceRGBA, DeviceCMYK, or a space with an ICC profile. Bitmaps
  /// have colors of their own.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace const *, ColorSpace)
  /// The layers to show; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext const *, OptionalContentContext)
};

/// How a part of a page becomes an image.
EXPORT(PageImageParams)
class CPageImageParams {
 public:
  /// RGB at 300 pixels per inch, without smooth edges.
  CPageImageParams();
  /// With either the size in pixels or the pixels per inch; the other two are 0.
  CPageImageParams(CColorSpace *colorSpace, SmoothFlags smoothing, int32_t pixelWidth, int32_t pixelHeight,
                   double horizontalResolution, double verticalResolution, DrawFlags pageDrawFlags);
  ~CPageImageParams();
  /// The colors of the image: DeviceGray, DeviceRGB, DeviceRGBA, DeviceCMYK, or a space with an ICC profile. For example
  /// `NamedColorSpace.MakeDeviceGray()`.
  PROPERTY_OF(std::unique_ptr<CColorSpace>, CColorSpace *, ImageColorSpace)
  /// Pixels per inch from left to right. Set `VerticalResolution`, too, or the picture is distorted.
  PROPERTY(double, HorizontalResolution)
  /// Pixels per inch from top to bottom. Set `HorizontalResolution`, too, or the picture is distorted.
  PROPERTY(double, VerticalResolution)
  /// The width in pixels; 0 to go by the resolution, or by the height.
  FIELD(int32_t, PixelWidth)
  /// The height in pixels; 0 to go by the resolution, or by the width.
  FIELD(int32_t, PixelHeight)
  /// What is drawn, and how.
  FIELD(DrawFlags, PageDrawFlags)
  /// How colors are converted that the image cannot have.
  FIELD(RenderIntent, RenderIntent)
  /// What is drawn with smooth edges.
  FIELD(SmoothFlags, Smoothing)
  /// Makes the darkest color of the page the darkest that the image can have. Without a profile, black ink is so on
  /// screens anyway.
  FIELD(bool, BlackPointCompensation)
  /// Keeps thin lines visible and of even width.
  FIELD(bool, ThinLineHeuristics)
  /// Draws the page although its document forbids copying.
  FIELD(bool, BypassCopyPerm)
  /// Takes colors without a profile for calibrated ones. It counts with `DrawFlags.ApplyCalibration`.
  FIELD(bool, CalibrateDeviceSpacesWhenPrinting)
};

/// One ink of a separation: how its dots are placed, and where its PostScript file goes.
EXPORT(SeparationPlate)
struct CSeparationPlate {
  /// For an ink that a page lists.
  CSeparationPlate(CInk ink);
  ~CSeparationPlate();
  /// The name of the ink.
  FIELD(WString, ColorantName)
  /// Another name that the ink goes by. It has no effect on the plate.
  FIELD(WString, Alias)
  /// Lines of dots per inch.
  FIELD(double, Frequency)
  /// By how many degrees the lines of dots are turned.
  FIELD(double, Angle)
  /// How much light the ink absorbs, as printers measure it. It has no effect on the plate.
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

/// How a page is separated into one PostScript file for each ink.
EXPORT(SeparationParams)
struct CSeparationParams {
  /// With these plates.
  CSeparationParams(std::vector<CSeparationPlate> plates);
  ~CSeparationParams();
  /// The version of PostScript that is written, 2 or 3.
  FIELD(int32_t, PostScriptLevel)
  /// Writes pictures as any bytes. Otherwise the files are text, which takes more room, but arrives everywhere.
  FIELD(bool, BinaryChannelAvailable)
  /// Whether annotations are printed. Off at first: plates then lack form fields, too.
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
  /// Writes TrueType fonts as they are, with what makes them clear on coarse printers.
  FIELD(bool, ConvertTrueTypeToType42)
  /// Has no effect: the fonts that are used are always written.
  FIELD(bool, PrinterHasFarEastFonts)
  /// At 0, a page with transparency becomes one picture; otherwise only what is transparent does.
  FIELD(int32_t, TransparencyLevel)
  /// Takes the working space for the colors of the press, and not the profile.
  FIELD(bool, UseCMYKWorkingColorSpace)
  /// The name of the press's profile.
  FIELD(WString, DestinationProfileString)
  /// Prints spot colors with the four process inks, as they look over each other. Their own plates stay empty.
  FIELD(bool, ConvertToProcessUsingOPP)
  FIELD_ACCESS(std::vector<CSeparationPlate>, Plates)
  /// The layers to print; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext *, OCContext)
  /// Lets layers say whether they are printed.
  FIELD(bool, ApplyOCGPrintOverrides)
  /// Exchanges what is printed and what is not.
  FIELD(bool, InvertPlates)
  /// Whether the plates are printed as in a mirror.
  FIELD(MirrorPrint, MirrorPrint)
  /// What is printed beside the page.
  FIELD(PageMarks, PageMarksToEmit)
  /// Draws the marks of `PageMarksToEmit` as printers in the West do.
  FIELD(bool, UseWesternStylePageMarks)
};
