// The "ActualText" of marked content: what its glyphs stand for, such as one letter that is drawn in two strokes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/content/sink.h"
#include "engine/words/glyphs.h"

std::optional<std::u16string> ActualTextOf(MarkedContent const& marked);

// Gives the room of the last glyphs, from one on, to a text that went through CleanText. Glyphs that the text repeats
// at its start and end stay as they are.
void ReplaceGlyphs(PageGlyphs& page, size_t from, std::u16string_view text);
