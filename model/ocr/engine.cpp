#include "ocr/engine.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "document/document.h"
#include "framework/library.h"
#include "image/export.h"
#include "ocr/loader.h"
#include "ocr/visible_area.h"

namespace {

using Element = CoreReference<CoreElement>;

// With as many pixels as can be read in the memory that machines have. Letters keep more than enough of them.
Element Shrunk(CImage const& image) {
  constexpr double kMostPixels = 1 << 28;
  double const step = std::sqrt(double(image.GetWidth()) * image.GetHeight() / kMostPixels);
  if (step <= 1) return AddCoreReference(image.GetPDEElement());
  CoreFilterListRecord const unpacked;
  return Element(KXExtras::RemakeImage(image.GetPDEElement(), step, step, &unpacked));
}

// As it looks on white paper, with 8 bits for gray, or for red, green and blue.
Picture PixelsOf(CImage const& image, int orientation) {
  PictureNeeds needs;
  needs.takesAlpha = true;
  Picture picture = PictureOf(Shrunk(image).Get(), needs, orientation);
  PutOnPaper(picture);
  ExpandPalette(picture);
  ChangeBits(picture, 8);
  return picture;
}

void Give(Picture const& picture, OCREngine& engine) {
  PixelView const pixels = {picture.width, picture.height, picture.samples.data(), int64_t(picture.RowBytes())};
  if (picture.components == 1) {
    engine.SetImage(GrayView{pixels});
  } else {
    engine.SetImage(ColorView{pixels});
  }
}

// They are embedded into the document with its next save, into the temporary one at once.
void EmbedFontsOf(CText const& text, CDocument const* document) {
  std::set<CoreFont> fonts;
  for (int32_t i = 0; i < text.GetNumberOfRuns(); i++) {
    fonts.insert(ZURIdidRead::GetTextFont(text.GetPDEElement(), TextSelector::Run, i));
  }
  for (CoreFont const font : fonts) {
    if (document) {
      document->AddOCRFont(font);
    } else {
      ZURIdidWrite::EmbedFont(font, GetLibraryTempStore());
    }
  }
}

// Whole points around it, so that its edge cuts nothing.
CRect Around(CRect const& box) {
  return {std::floor(box.LLx) - 1, std::floor(box.LLy) - 1, std::ceil(box.URx) + 1, std::ceil(box.URy) + 1};
}

}  // namespace

COCREngineImpl::COCREngineImpl(Container const& library, COCRParams const& parameters)
    : Disposable(library), resolution_(parameters.Resolution), engine_(LoadOCREngine(parameters)) {}

void COCREngineImpl::Release() {
  engine_ = {};
  fonts_ = {};
}

CForm COCREngineImpl::PlaceTextUnder(CImage const& image, CDocument const* document) {
  // Where the picture is mirrored on its page, its pixels are, too.
  CMatrix const matrix = image.GetMatrix();
  bool const isMirrored = matrix.A * matrix.D < matrix.B * matrix.C;
  constexpr int kStands = 1, kIsMirrored = 4;  // as Exif counts
  Picture picture = PixelsOf(image, isMirrored ? kIsMirrored : kStands);
  double const width = picture.width, height = picture.height;
  Give(picture, *engine_);
  picture = {};  // the engine has its own
  engine_->SetResolution(resolution_);
  engine_->Recognize();

  double const up = isMirrored ? 1 : -1;
  CMatrix const toContent = matrix.Concat({1 / width, 0, 0, up / height, 0, isMirrored ? 0. : 1.});
  CText const text = MakeTextLayer(engine_->GetResult(), toContent, VisibleArea(image.GetClip().get()), fonts_);
  CContent content(text);
  content.AddElement(*image.Clone());
  CForm const form(content, document, Around(image.GetBoundingBox()));
  EmbedFontsOf(text, document);
  return form;
}
