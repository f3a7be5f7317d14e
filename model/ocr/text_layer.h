// Recognised words as text that nobody sees, but that can be found and marked where the letters are.
#pragma once

#include "content/text.h"
#include "ocr/plugin.h"
#include "ocr/visible_area.h"

// The fonts that such text is set in.
class TextLayerFonts {
 public:
  // The first one that has all of the text, of those that the machine has; null for none.
  CFont const* FontFor(WString const& text);

 private:
  std::vector<std::optional<CFont>> fonts_;
  bool areFound_ = false;
};

// Makes text of the words, without those that no font can show, and without those whose middle nobody sees. The matrix
// leads from the pixels of the picture to the content.
CText MakeTextLayer(OCRResult const& words, CMatrix const& toContent, VisibleArea const& area, TextLayerFonts& fonts);
