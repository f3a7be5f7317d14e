// Embeds the fonts that files only name. Their texts keep their codes, widths and places.
#pragma once

#include <vector>

#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font.h"

// Puts the installed font of that name into a font dictionary that has no program, with the glyphs of these codes.
// Raises CannotEmbed when there is none, when its licence forbids it, or when it cannot show them.
void EmbedInstalledFont(QorObj dictionary, std::vector<FontCode> const& codes, EmbeddedPart part);
