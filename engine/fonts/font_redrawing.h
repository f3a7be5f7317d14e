// Draws the letters of a font anew, for documents that must not depend on the machine, nor on what readers make of a
// program that is damaged, missing or at odds with the file.
#pragma once

#include <optional>
#include <vector>

#include "engine/fonts/font.h"

// Gives the font a program of its own with the glyphs of these codes. They look as they did, are as wide as the file
// says, and mean the same characters. Not for Type 3 fonts. Raises CannotEmbed when a licence forbids it.
void RedrawFont(QorObj dictionary, std::vector<FontCode> const& codes);

// The same for a font whose program is sound, so that TrueType glyphs stay as they are, with their hints. The measures
// stay those of all letters that it had.
void ReduceFont(QorObj dictionary, std::vector<FontCode> const& codes);

// The same with other codes: of one byte in simple fonts, of one or two in composite ones, where those of two are the
// CIDs, too. Fonts of Type 3 keep their glyphs, by new names, simple ones that are not embedded do without. Raises
// where a letter would be lost.
struct NewCode {
  FontCode old, now;
};
void RecodeFont(QorObj dictionary, std::vector<NewCode> const& codes);

// What to say of a code that means no character: a blank where it only leaves room, or that it is no text at all.
std::u16string_view TextOfNothing(Font const& font, FontCode code);

// Other readers take the size of a Type 3 font from the width of its first glyph. Browsers write large fonts as
// several, each with the same sign for what is missing: without it, words fall apart where they mix such fonts. Nothing
// where the first glyph is a letter.
std::optional<FontCode> MeasureOf(Font const& font);

// Leaves in the font's dictionaries nothing but what these codes need: their widths, names and characters, and the
// glyphs of a Type 3 font. A program stays as it is.
void ForgetOtherCodes(QorObj dictionary, std::vector<FontCode> const& codes);
