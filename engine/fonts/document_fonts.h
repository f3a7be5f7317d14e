// The fonts that a document has, as callers see them.
#pragma once

#include <functional>

#include "engine/api/content_records.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"

bool IsFontDictionary(QorObj object);

// Looks for fonts in the resources of pages, and in those of their forms, patterns, glyphs, soft masks and annotations.
struct FontSearch {
  std::function<bool(QorObj font)> take;                              // each dictionary once; false stops
  std::function<void(QorObj stream, QorObj resources)> content = {};  // each piece but those of the pages themselves
  std::function<void(int32_t page)> reach = {};                       // before each page

  bool Run(Document& document, int32_t first, int32_t last) const;  // whether it came to the end
};

CoreFontRecord Describe(Font const& font);
CoreFontRecord Describe(SystemFont const& font);
// The font that it was made from, else the installed one of its name; null when there is none.
Ref<SystemFont> FindInstalled(Font const& font);
