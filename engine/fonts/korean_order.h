// Korean syllables by their places in most fonts, which have the 2,350 usual ones side by side.
//
// Some offices wrote PDF files that number the syllables between them, too: where a font has the glyphs of "가", "각"
// and "간" in a row, they call the third one "갂", which follows in Unicode.
#pragma once

#include <string>
#include <unordered_map>

#include "engine/fonts/character_map.h"

// The texts of codes that a map has miscounted; nothing for a font in another order.
std::unordered_map<uint32_t, std::u16string> FindMiscountedSyllables(CharacterMap const& toUnicode);
