// Callers register their factories for all classes at start, also for those that are not exported yet. What EXPORT
// makes for a class takes the place of its line here, which can go then.
#include "interop/boundary.h"

#define LATER(NAME) \
  extern "C"        \
      __attribute__((visibility("default"), weak)) void SWIGRegister##NAME##ObjectFactoryCallback_VXKL(Factory) {}

// clang-format off
LATER(Annotation) LATER(AxialShadingPattern) LATER(CalGrayColorSpace) LATER(CalRGBColorSpace) LATER(CircleAnnotation)
LATER(Clip) LATER(ClosePath) LATER(Color) LATER(ColorConvertActions) LATER(ColorConvertParams) LATER(ColorSpace)
LATER(ColorValueConverter) LATER(Container) LATER(Content) LATER(CurveTo) LATER(CurveToV) LATER(CurveToY)
LATER(DeviceNColorSpace) LATER(DrawParams) LATER(Element) LATER(EncodingInfo) LATER(ExponentialFunction)
LATER(ExtendedGraphicState) LATER(FlattenTransparencyParams) LATER(Font) LATER(Form) LATER(FreeTextAnnotation)
LATER(Function) LATER(GraphicState) LATER(Group) LATER(HighlightAnnotation) LATER(ICCBasedColorSpace) LATER(Image)
LATER(ImageCollection) LATER(ImageSaveParams) LATER(IndexedColorSpace) LATER(Ink) LATER(InkAnnotation)
LATER(LabColorSpace) LATER(LanguageSetting) LATER(LineAnnotation) LATER(LineTo) LATER(LinkAnnotation) LATER(MoveTo)
LATER(NamedColorSpace) LATER(NamedFunction) LATER(OCREngine) LATER(OCRParams) LATER(PDFAConvertParams)
LATER(PDFOptimizer) LATER(PDFXConvertParams) LATER(PageImageParams) LATER(PaperSource) LATER(Path) LATER(Pattern)
LATER(PolyLineAnnotation) LATER(PolygonAnnotation) LATER(PostScript) LATER(PostScriptCalculatorFunction)
LATER(PrintParams) LATER(PrintUserParams) LATER(RectSegment) LATER(Redaction) LATER(Segment) LATER(SeparationColorSpace)
LATER(SeparationParams) LATER(SeparationPlate) LATER(Shading) LATER(ShadingPattern) LATER(SquareAnnotation) LATER(Style)
LATER(StyleTransition) LATER(Text) LATER(TextMarkupAnnotation) LATER(TextRun) LATER(TextState)
LATER(UnderlineAnnotation) LATER(WatermarkParams) LATER(WatermarkTextParams) LATER(Word) LATER(WordFinder)
LATER(WordFinderConfig) LATER(WordProc)
    // clang-format on
