// What the codes of simple fonts mean in the encodings that PDF knows, and what the names of glyphs mean.
//
//   std::string_view const name = EncodingOf(GlyphEncoding::WinAnsi)[0x80];    // "Euro"
//   std::u16string const text = TextOfGlyphName("f_i");                   // "fi"
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "engine/api/types.h"

enum class GlyphEncoding : uint8_t {
  MacRoman,
  MacExpert,
  WinAnsi,
  Standard,
  PdfDoc,
  Symbol,
  ZapfDingbats,
  Wingdings,
  Wingdings2,
  Wingdings3,
  Webdings
};

// Names of glyphs by their codes; empty for none.
using GlyphNames = std::array<std::string_view, 256>;
GlyphNames const& EncodingOf(GlyphEncoding encoding);

std::optional<GlyphEncoding> FindEncoding(Atom name);  // of those that a file may name

// Finds text by the lists of glyph names, and by the names that spell what they mean: "uni0416", "u1F600", "f_i",
// "A.alt". Empty when the name tells nothing, as "g123" does. ZapfDingbats has names of its own.
enum class NamesOf : uint8_t { AllFonts, ZapfDingbats };
std::u16string TextOfGlyphName(std::string_view name, NamesOf names = NamesOf::AllFonts);
// The usual one for a character that the lists keep for private use, such as that of a small capital.
char16_t UsualCharacter(char16_t listed);
bool IsListedGlyphName(std::string_view name);  // not one that spells what it means

// Characters that are one glyph for several letters.
struct Ligature {
  char16_t character;
  std::u16string_view letters;
};
inline constexpr Ligature kLigatures[] = {{0xFB00, u"ff"},  {0xFB01, u"fi"},  {0xFB02, u"fl"},
                                          {0xFB03, u"ffi"}, {0xFB04, u"ffl"}, {0xFB06, u"st"}};
// What people look for: the letters of a ligature, and any other text as it is.
std::u16string_view LettersOf(std::u16string_view text);

// Another character that fonts show with the same glyph, such as the Greek letter for the sign of Ohm; 0 for none.
char32_t TwinOf(char32_t character);

// Signs for the parts of ideographs, which many fonts draw with the glyphs of the ideographs that look the same.
constexpr bool IsRadical(char32_t character) { return character >= 0x2E80 && character < 0x2FE0; }

// Blanks, and signs that only tell how to set others.
bool IsInvisible(char32_t character);
