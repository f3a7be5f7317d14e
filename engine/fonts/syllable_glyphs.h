// What the glyphs of Indian letters stand for, told by the rules with which their font makes them of characters.
// Programs that embed whole rules often mix up the characters of a syllable, since its first letter may be drawn
// second.
//
//   SyllableGlyphs& glyphs = font.Program()->Syllables();
//   std::u16string const text = glyphs.TextOf(glyph, said);
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/fonts/font_program.h"

// From Devanagari to Malayalam: nine scripts with 128 characters each, in the same order.
constexpr char16_t kFirstIndian = 0x900, kLastIndian = 0xD7F;
constexpr bool IsIndian(char32_t character) { return character >= kFirstIndian && character <= kLastIndian; }
constexpr bool IsIndianConsonant(char32_t character) {
  return IsIndian(character) && (character & 0x7F) >= 0x15 && (character & 0x7F) <= 0x39;
}
// The character with the place that one has in Devanagari.
constexpr char16_t InScriptOf(char16_t letter, char16_t hindi) {
  return static_cast<char16_t>((letter & ~0x7F) | (hindi & 0x7F));
}

class SyllableGlyphs {
 public:
  explicit SyllableGlyphs(FontProgram const& program);  // which must live as long

  // What a document says that a glyph stands for, or the truth where that can't be.
  std::u16string TextOf(uint32_t glyph, std::u16string_view said);

 private:
  // What rules make of a letter and the sign that takes its vowel: one that stands before others, or behind or below
  // them.
  enum class Makes : uint8_t { Others, Halves, Rests };
  struct Rule {
    std::vector<uint32_t> parts;
    Makes kind;
  };

  void TakeSteps(size_t count);  // raises for files that would take for ever
  void Read(std::string_view table);
  void ReadLookup(std::string_view lookup, Makes kind);
  void ReadRules(std::string_view rules, uint32_t type, Makes kind);
  void Add(uint32_t glyph, Rule rule);
  // Whether it is the sign for letters without a vowel, which most subsets do not know.
  bool IsVirama(uint32_t glyph) const { return mayBeViramas_.count(glyph) && !rules_.count(glyph); }
  char16_t LetterBetweenOthers(uint32_t glyph) const;
  bool IsFormOfOne(uint32_t glyph) const;  // and joins no others
  std::u16string TextOf(Rule const& rule, int depth);
  std::u16string const& Find(uint32_t glyph, int depth);

  FontProgram const& program_;
  std::unordered_map<uint32_t, std::vector<Rule>> rules_;  // by the glyph that takes the place of others
  std::unordered_set<uint32_t> mayBeViramas_;
  std::unordered_map<uint32_t, std::u16string> known_;
  size_t steps_ = 0;
};
