// The words of a page in reading order, each with its text, the place of every character, its styles and what follows.
//
//   PageWords const page = FindWords(document, pageObject, options);
//   for (Word const& word : page.words) out += Utf16ToUtf8(page.TextOf(word)) + ' ';
//
// The steps stand in files of their own: glyphs, lines, reading_order, and then words in them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/words/glyphs.h"

// Its corners, on the page before that is turned.
struct Quad {
  Point topLeft, topRight, bottomLeft, bottomRight;
};

struct Word {
  uint32_t begin, end;  // in PageWords::text
  bool hasSpaceAfter = false, isLastOnLine = false, isLastInRegion = false;
};

class PageWords {
 public:
  std::vector<Word> words;

  std::u16string_view TextOf(Word const& word) const {
    return std::u16string_view(text).substr(word.begin, word.end - word.begin);
  }
  WordAttributes AttributesOf(Word const& word) const;

  // Gives the area of each UTF-16 unit of its text.
  Quad QuadOf(Word const& word, uint32_t unit) const;
  // One for each line on which it stands, or more where other words stand between its parts, or below them: in text
  // from right to left, the bracket of "(John" in "(John Smith)" is on the far side of "Smith"; and an initial is
  // higher than the rest.
  std::vector<Quad> QuadsOf(Word const& word) const;

  // A place where its text begins to look otherwise, the first at 0.
  struct Style {
    uint32_t unit;
    GlyphLook const* look;
  };
  std::vector<Style> StylesOf(Word const& word) const;

  PageGlyphs page;
  std::u16string text;
  struct Share {
    uint32_t glyph;
    uint16_t part, parts;  // of its width, from the left
  };
  std::vector<Share> places;         // of each unit of the text
  std::vector<uint32_t> lineStarts;  // of words that go on in the next line: the first unit there
  std::vector<uint32_t> jumps;       // where words go on beyond others of their line: the first unit there
  struct Hyphen {
    uint32_t unit;  // behind it
    Share place;
  };
  std::vector<Hyphen> hyphens;  // that the text of such words leaves out
  WordOptions options;

 private:
  GlyphLook const& LookAt(uint32_t unit) const { return page.looks[page.glyphs[places[unit].glyph].look]; }
  bool IsSeen(uint32_t begin, uint32_t end) const;
  void AddQuads(uint32_t begin, uint32_t end, Share const* hyphen, std::vector<Quad>& quads) const;
  static constexpr Limits kNoLimits{-HUGE_VAL, HUGE_VAL};
  Quad Around(uint32_t begin, uint32_t end, Share const* hyphen = nullptr, Limits const& limits = kNoLimits) const;
};

PageWords FindWords(Document& document, QorObj page, WordOptions const& options);

// Also those outside what viewers show of the page, as far as they lie in a box.
PageWords FindWords(Document& document, QorObj page, WordOptions const& options, Box const& within);
