// Reads the syllables of Indian scripts, in which vowels may stand before their letter, and "r" above the next one.
#pragma once

#include "engine/words/glyphs.h"

// Gives letters that programs have drawn and described from left to right the text that is typed for them. The first
// glyph of a syllable takes the place of all: returns the numbers that the others had.
std::vector<uint32_t> PutSyllablesInOrder(PageGlyphs& page);
