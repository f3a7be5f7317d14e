// A piece of content that is stored on its own and can be drawn in many places.
//
//   CForm stamp(content, &document);
//   stamp.Translate(72, 72);
//   page.GetContent().AddElement(stamp);
#pragma once

#include "content/content.h"
#include "content/graphic_state.h"
#include "pdfobjects/stream.h"

class CForm : public ElementKind<CForm, LayeredElement> {
 public:
  using ElementKind::ElementKind;

  // A copy of the content as it is now. Null is the library's temporary document; a form can be used in any.
  explicit CForm(CContent const& content, CDocument const* document = nullptr)
      : CForm(content, document, content.GetBoundingBox()) {}
  CForm(CContent const& content, CDocument const* document, CRect const& box);  // shows nothing outside it

  // Changes in it change the form, wherever it is drawn.
  std::unique_ptr<CContent> GetContent() const;
  void SetContent(CContent const* content);

  std::unique_ptr<CGraphicState> GetGraphicState() const { return GraphicStateOf(GetPDEElement()); }
  void SetGraphicState(CGraphicState const* state) { SetGraphicStateOf(GetPDEElement(), state); }

  CPDFStream GetStream() const;

  std::unique_ptr<CForm> Clone() const;  // with a stream of its own
};
