// A gradient that content paints over all of its clip.
#pragma once

#include "content/element.h"
#include "content/graphic_state.h"

class CShading : public CElement {
 public:
  using CElement::CElement;

  std::unique_ptr<CColorSpace> GetColorSpace() const;
  std::unique_ptr<CGraphicState> GetGraphicState() const { return GraphicStateOf(GetPDEElement()); }
};
