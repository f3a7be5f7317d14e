// Embeds the fonts that documents only name, as far as their text needs them.
#pragma once

#include <vector>

#include "engine/api/kx_extras.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"

// Embeds those of these font dictionaries, or of all in the document (null), that are not embedded. What cannot be
// embedded is reported, and so are characters that the installed font lacks. Raises Cancelled, with nothing changed.
void EmbedFonts(Document& document, std::vector<QorObj> const* fonts, EmbedFlags flags,
                CoreEmbedFontsRecord const* record);

// One font, which may have been made for new text. Raises CannotEmbed. Answers whether the document uses the font.
bool EmbedFont(Font const& font, QorDoc store);
