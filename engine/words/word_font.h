// What finding words asks of a font, again and again: kept for the next page.
//
//   WordFont& font = document.Part<WordFonts>().Of(state.text.font, options);
//   WordFont::Character const& character = font.CharacterOf(code);
#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <memory>
#include <string>

#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/words/options.h"

// What a character is, as far as finding words depends on it.
enum class CharacterKind : uint8_t {
  Other,
  Blank,
  RightToLeft,
  Combining,  // belongs to the letter before, mostly over or under it
  Accent,     // looks like such a mark when it stands over a letter
  Double,     // shows once more what another glyph shows in the same place
};
CharacterKind KindOf(char32_t character);
CharacterKind KindOf(std::u16string_view text);  // of what one glyph shows

// Those that say whether letters join, and draw nothing.
inline bool IsJoiner(char32_t character) { return character == 0x200C || character == 0x200D; }

// The letter with a mark or accent over or under it; 0 when there is none.
char32_t Accented(char32_t letter, char32_t mark);

// Removes control characters, and puts in the letters that ligatures and other forms of fonts stand for.
std::u16string CleanText(std::u16string_view text, bool keepsLigatures);

// How far the letters of vertical writing reach over what is the base of Latin ones that run down beside them, in ems.
constexpr float kHighestInColumn = 0.88F, kLowestInColumn = kHighestInColumn - 1;

class WordFont {
 public:
  WordFont(Ref<Font> font, WordOptions const& options);

  struct Character {
    char16_t const* text = nullptr;  // as long as the font; without control characters
    uint16_t length = 0;             // 0: nothing tells what it is
    CharacterKind kind = CharacterKind::Other;
    bool isKnown = false;
    float room = 0;  // in ems: what its width has beyond what is seen
  };
  Character const& CharacterOf(FontCode code) {
    Row& row = rows_[code.size < 2 ? 0 : code.value >> 8 & 0xFF];
    if (!row || code.size > 2) return Find(code);
    Character const& character = (*row)[code.value & 0xFF];
    return character.isKnown ? character : Find(code);
  }

  // Measures at size 1: what text of this font takes for an em, and how far letters reach, such as "d" and "p".
  double em = 1, ascent = 0.7, descent = -0.2;
  // Recognised text, which nobody sees, has its letters in a picture, and they may be in any font.
  double AscentIn(bool isInvisible) const {
    constexpr double kHighest = 0.9;
    return isInvisible && !isVertical ? std::max(ascent, kHighest * em) : ascent;
  }
  bool isVertical = false;   // letters of some vertical fonts have no advance: others place them side by side
  bool isShapeless = false;  // all letters are alike, as in recognised text, which is seen in a picture

 private:
  using Row = std::unique_ptr<std::array<Character, 256>>;

  Character const& Find(FontCode code);
  void Measure();

  Ref<Font> const font_;
  bool const keepsLigatures_, leavesGuessesOut_, readsStandard_;
  std::array<Row, 256> rows_;                // of codes of two bytes, by the first one
  std::map<uint32_t, Character> longCodes_;  // of more bytes
  std::deque<std::u16string> texts_;         // that the font spells otherwise
};

class WordFonts : public DocumentPart {
 public:
  explicit WordFonts(Document&) {}
  WordFont& Of(Ref<Font> const& font, WordOptions const& options);

  size_t usualGlyphs = 0;  // of a page, as far as the last one tells

 private:
  std::map<std::pair<Font*, int>, std::unique_ptr<WordFont>> fonts_;  // and the options that matter
};
