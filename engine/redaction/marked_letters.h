// Finds the letters that go with an area, and what they say. Each goes as a whole, or stays.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/redaction/redacted_area.h"
#include "engine/words/words.h"

class MarkedLetters {
 public:
  explicit MarkedLetters(Document& document) : document_(document) {}

  // The matrix as ShownText::ForEachCharacter gives it. Areas around words reach into the lines above and below, where
  // these lie close. So a letter may have up to a quarter of its height there, counted from its top or bottom, as long
  // as that is not much of the area's.
  bool AreIn(RedactedArea const& area, Font const& font, FontCode code, Matrix const& glyph) {
    return AreIn(area, area, font, code, glyph);
  }
  // `lines` has the same parts without what only letters of other lines reach, unless most of them is there.
  bool AreIn(RedactedArea const& area, RedactedArea const& lines, Font const& font, FontCode code, Matrix const& glyph);

  bool IsVisible(Font const& font, FontCode code) { return !InkOf(font, code).IsEmpty(); }

 private:
  Box const& InkOf(Font const& font, FontCode code);

  Document& document_;
  std::map<std::pair<Font const*, uint32_t>, Box> inks_;  // around what each code draws, at size 1
};

// Those of the page itself, also off its edges.
PageWords AllWordsOf(Document& document, QorObj page);

// What is read of a page that has no marks. Nothing where that cannot be done, or takes too much work.
template <class Read>
auto IfReadable(Read&& read) -> std::optional<decltype(read())> {
  try {
    WorkScope const scope;
    return read();
  } catch (CoreError const& error) {
    // The next moment, all else may be readable.
    if (IsPassing(error.Code()) && error.Code() != EngineError::MemoryLimit) throw;
    return {};
  }
}

// The letters that a page has in an area, as people read them: whole words, whatever the order in which they are drawn.
std::u16string TextIn(PageWords const& page, RedactedArea const& area);
// The words of which it has nothing.
std::u16string TextBeside(PageWords const& page, RedactedArea const& area);

// The parts of an area. Those that are the places of words end at their base line: below it, tight lines have high
// letters.
RedactedArea LinesIn(PageWords const& page, RedactedArea const& area);

// Where letters lie that nobody sees, since they are off the page, although the area has what is seen of their words,
// or most of their lines, or of the page.
RedactedArea TextsOffPage(PageWords const& page, Box const& seen, RedactedArea const& area);
// The same for letters that a clip hides, as cells of tables do. What others have there may be seen.
RedactedArea CutOffTexts(PageWords const& page, RedactedArea const& area);

// Where the letters lie of words of which the area has some. Text that was recognised in a scan may lie beside its
// picture, and goes so far. `lines` are those in the area.
RedactedArea WordsAround(PageWords const& page, RedactedArea const& area, RedactedArea const& lines);

// Where outlines may lie of the letters that a page has in an area.
RedactedArea OutlinesOfLetters(PageWords const& page, RedactedArea const& area);

// Where the lines may lie that drawings have for words of the area, which are there once more as text that nobody sees.
// Its letters are less wide, or wider.
RedactedArea PlacesOfDrawnWords(PageWords const& page, RedactedArea const& area);

// The end of a word. Where it was recognised in a scan, the printed one ends a little beside it: before a blank that
// lies around the recognised one, between `from` and `to`. What goes on there without one is the same printed word, up
// to `next`, where another one was recognised.
struct WordEnd {
  Point from, begin, end, to, next;
  double digits;  // of the word in this line, about
};

// What a page has of text in one part of an area.
struct TextInPart {
  double height = 0;             // of the highest letters, in points
  Point along = {};              // its lines, one long
  std::vector<WordEnd> ends;     // which count where the text was recognised
  bool isRecognised = false;     // in a scan
  bool hasCells = false;         // each letter has a place of the same width, as Chinese and Japanese ones do
  bool hasSignsAbove = false;    // with blanks below them, as Thai has, "Ö" and "i"
  std::vector<Polygon> between;  // from recognised letters to the next one that the area has, too
};
std::vector<TextInPart> TextsInParts(PageWords const& page, RedactedArea const& area);

// What letters mean, as far as fonts tell it, with blanks where there is room for one.
class LetterText {
 public:
  // Takes letters as ShownText::ForEachCharacter tells them.
  void Add(Font const& font, FontCode code, Matrix const& glyph, Point advance);
  void Add(std::u16string_view text) { text_.append(u" ").append(text); }

  std::u16string const& All() const { return text_; }

 private:
  std::u16string text_;
  Point end_;  // of the last letter
};
