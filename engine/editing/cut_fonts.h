// Cuts the fonts that a document embeds to the glyphs that its text shows. Codes, widths and places stay, and so does
// whatever finds the glyphs by their codes.
//
//   RemoveText(document);
//   CutFonts(document, GlyphLists::Dropped, [](int32_t page) {});  // so that no letter of it is left in a font
//
// Fonts of form fields stay whole, since more may be typed.
#pragma once

#include <functional>

#include "engine/document/document.h"

// Lists of the glyphs left in a font. PDF/A-1 wants one for each that was cut. Nobody else needs them, and later
// standards count glyphs there that nothing shows.
enum class GlyphLists : bool { Dropped, Added };

// Answers whether all fonts could be looked at: where content is damaged, nobody knows what it shows, and nothing is
// changed. Programs that cannot be cut for certain stay as they are.
bool CutFonts(Document& document, GlyphLists lists, std::function<void(int32_t page)> const& progress);

QorObj EmbeddedProgramOf(QorObj font);  // the stream; null when there is none
