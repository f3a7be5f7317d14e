// Makes the text in pictures searchable.
//
//   COCREngine const engine;
//   content.AddElement(engine.PlaceTextUnder(image, document), index);
//   content.RemoveElement(index);
#pragma once

#include "content/form.h"
#include "image/image.h"
#include "ocr/text_layer.h"

class COCREngineImpl : public Disposable {
 public:
  COCREngineImpl(Container const& library, COCRParams const& parameters);

  CForm PlaceTextUnder(CImage const& image, CDocument const* document);

 private:
  void Release() override;

  double const resolution_;
  std::unique_ptr<OCREngine> engine_;
  TextLayerFonts fonts_;
};

class COCREngine : public HasImplementation<COCREngineImpl> {
 public:
  // Throws std::runtime_error when that engine does not start.
  explicit COCREngine(COCRParams const& parameters = {}) : HasImplementation(CurrentLibrary(), parameters) {}

  // What looks like the image where that is, with its text underneath. It is stored in the document, else in the
  // library's temporary one.
  CForm PlaceTextUnder(CImage const& image) const { return implementation_->PlaceTextUnder(image, nullptr); }
  CForm PlaceTextUnder(CImage const& image, CDocument const& document) const {
    return implementation_->PlaceTextUnder(image, &document);
  }
};
