// A piece of PostScript code that is sent to printers that understand it. Others ignore it.
#pragma once

#include "content/element.h"
#include "pdfobjects/stream.h"

class CPostScript : public CElement {
 public:
  using CElement::CElement;
  explicit CPostScript(BaseInputNozzle* source);  // reads it to its end

  CPDFStream GetStream() const;
};
