// Marks and accents, and the letters that they belong to.
#pragma once

#include <vector>

#include "engine/words/glyphs.h"

// Finds for each glyph the one that it stands over, under or within, or itself. Empty for pages without marks. Letters
// that take no room of their own, such as alef within lam, become marks.
std::vector<uint32_t> FindLetters(PageGlyphs& page);

// Letters take the accents that were drawn over them, and the marks behind them. The line goes from left to right.
void JoinAccents(PageGlyphs& page, std::vector<uint32_t> const& letters, uint32_t const* line, size_t count);
