// Finds where the words of a line end: at blanks, and at gaps that are wider than those between letters.
#pragma once

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/words/lines.h"
#include "engine/words/logical_order.h"

class WordGaps {
 public:
  WordGaps(PageGlyphs const& page, Lines const& lines, WordOptions const& options)
      : page_(page), lines_(lines), options_(options) {}

  // Fills a row with the glyphs of a line and kGap between its words.
  void Find(Line const& line, std::vector<uint32_t>& row);

 private:
  struct SpacedPart {
    uint32_t begin, end;  // in Lines::glyphs
    float leastGap;
    float cell = 0;  // of each letter, in code that stands in columns
  };
  std::vector<SpacedPart> SpacedParts(Line const& line, float letterGap);
  std::vector<SpacedPart> SpelledParts(Line const& line) const;
  struct EvenWord {
    uint32_t begin, letters;  // in Lines::glyphs
    float gap, cell, step;    // between its letters; of each of them; from the middle of one to that of the next
  };
  template <class Take>
  void ForEachEvenWord(Line const& line, Take take) const;
  void FindCells();
  bool AreSpacedAlike(Line const& line) const;
  float CellOf(Line const& line);
  float LeastGap(Line const& line, uint32_t begin, uint32_t end, size_t fewest, float letterGap);
  float LeastGapOf(Line const& line);
  bool AreWords(Line const& line, uint32_t next);
  bool IsRestOfInitial(Line const& line, Glyph const& last, uint32_t next);
  bool IsOfWord(Glyph const& glyph) const;
  bool MayBeginWord(Glyph const& glyph) const;
  bool LeansToNext(Glyph const& last, Glyph const& next, float gap) const;
  bool AreAlike(Glyph const& last, Glyph const& next) const;
  float GapBetween(Line const& line, uint32_t place, uint32_t next);
  float SpacingBehind(Line const& line, uint32_t place);
  bool IsClosed(Glyph const& before, Glyph const& blank, Glyph const& next) const;
  bool ClosesBlanks();
  bool IsSpacedBack(Line const& line, uint32_t blank) const;
  bool IsTakenBack(Line const& line, uint32_t blank);
  bool IsUnderline(Line const& line, uint32_t blank) const;
  bool AreInTwoCells(uint32_t before, uint32_t next) const;
  bool AreOfTwoTexts(uint32_t last, uint32_t next) const;
  bool IsUnknown(Glyph const& glyph, Glyph const& last) const;
  bool AreOfTwoNumbers(Glyph const& last, Glyph const& next) const;
  bool IsStepBetweenNumbers(Line const& line, uint32_t next) const;
  bool IsStepBetweenFonts(Line const& line, uint32_t next) const;

  PageGlyphs const& page_;
  Lines const& lines_;
  WordOptions const& options_;
  struct Spacing {
    uint32_t begin, end;  // in Lines::glyphs
    float added;          // behind each of their letters
  };
  std::optional<bool> closesBlanks_;          // once somebody has asked
  bool hasCells_ = false;                     // whether the next one has been filled
  std::vector<float> cells_;                  // of letters, in ems, where the page has code that stands in columns
  Spacing spacing_{};                         // around the last gap
  std::unordered_set<std::u16string> words_;  // of the page, where blanks and signs part them; empty until needed
};
