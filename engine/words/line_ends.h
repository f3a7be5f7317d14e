// Tells whether the last word of a line may go on in the next one, by where they stand.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/words/reading_order.h"

constexpr char16_t kSoftHyphen = 0xAD;

// Addresses have hyphens of their own, and get none at the ends of lines.
bool IsAddress(std::u16string_view text);

class LineEnds {
 public:
  LineEnds(PageGlyphs const& page, Lines const& lines) : page_(page), lines_(lines) { NoteBlanksAtEnds(); }

  // A word that is broken at the end of a column goes on in the next one, or below a table, before headers, footnotes
  // and captions that stand between them.
  void PutBrokenWordsTogether(std::vector<ReadLine>& order) const;
  // The numbers that an office puts beside lines stand before all that broken words join.
  void PutLineNumbersFirst(std::vector<ReadLine>& order) const;
  void PutCurvesTogether(std::vector<ReadLine>& order) const;

  // Along a curve, as on seals and maps, each letter is a line of its own. Whether the next one begins where this one
  // ends.
  bool Bends(Line const& line, Line const& next) const;

  std::u16string FirstWordOf(Line const& line) const;

  // Lines with a larger word among the others are of its size.
  bool MeetInOneSize(Line const& line, Line const& next) const;

  // Whether a word without a hyphen, the last one of its line, goes on since there was no room for its next letter.
  bool IsBrokenForRoom(Line const& line, Line const& next, std::u16string_view lastWord) const;

  // Whether the next line may have the rest of a word that ends with a hyphen. Unless small letters stand behind it, it
  // may also be the minus sign of an amount, a mark such as "B-", or that of years until now.
  bool MayHaveRest(std::vector<ReadLine> const& order, size_t place, bool isWithinWord) const;

  // Whether another line near it ends at the very same edge, as where programs stretch lines and break words.
  bool IsStretched(std::vector<ReadLine> const& order, size_t place) const;

 private:
  uint32_t EndOfFirstWord(Line const& line) const;
  void NoteBlanksAtEnds();
  bool IsDrawnBelow(Line const& next, Line const& line) const;
  bool EndsWithBlank(Line const* line) const;
  bool IsFull(std::vector<ReadLine> const& order, size_t place) const;
  bool EndsWithCell(std::vector<ReadLine> const& order, size_t place) const;
  bool IsValue(Line const& line) const;
  bool AreInColumnOfValues(std::vector<ReadLine> const& order, size_t place) const;
  bool EndsParagraph(std::vector<ReadLine> const& order, size_t place) const;
  bool EndsWithHyphen(Line const& line) const;
  bool MayGoOnFrom(Line const& line, Line const& next) const;

  PageGlyphs const& page_;
  Lines const& lines_;
  float linesWithoutBlank_ = 1;  // at their ends, of all that have several words
};
