// What a page shows as text, glyph by glyph in the order of drawing: the first step of finding words.
//
//   PageGlyphs const page = CollectGlyphs(document, pageObject, options, VisibleBox(document, pageObject));
//   for (Glyph const& glyph : page.glyphs) Take(glyph.Text(), page.looks[glyph.look]);
//
// Places are measured along the text and up from it, so that all steps after this one read from left to right and from
// top to bottom, however the text is turned.
#pragma once

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/color/color.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/words/options.h"
#include "engine/words/word_font.h"

// Two directions on the page, each 1 long and at right angles.
struct Direction {
  Point along{1, 0};  // as the text runs; down in vertical writing
  Point up{0, 1};     // towards the lines before; to the right in vertical writing

  double Along(Point p) const { return p.x * along.x + p.y * along.y; }
  double Up(Point p) const { return p.x * up.x + p.y * up.y; }
  Point At(double placeAlong, double placeUp) const { return along * placeAlong + up * placeUp; }

  // Programs that recognise text draw Arabic and Hebrew so: mirrored, and one letter after the other as they are read.
  bool IsMirrored() const { return along.x * up.y < along.y * up.x; }

  Matrix ToLine() const { return {along.x, up.x, along.y, up.y, 0, 0}; }  // from the page to (Along, Up)
};

// How text looks, from one glyph on to the next with another look. All lengths are those seen on the page.
struct GlyphLook {
  Ref<Font> font;
  Color fill;
  float size = 0;                 // of an em
  float ascent = 0, descent = 0;  // how far its letters reach, such as "d" and "p"; the second one is negative
  uint16_t direction = 0;         // in PageGlyphs::directions
  bool isInvisible = false;
};

struct Glyph {
  float start, end;  // along the text, without added spacing
  float next;        // where the text's own spacing lets the next one begin
  float base;        // up from it
  char16_t const* text;
  uint32_t look;
  uint16_t length;
  CharacterKind kind;
  bool isReplaced : 1;                    // its font's text gave way to an "ActualText"
  bool isCutOff : 1;                      // a clip hides it, as cells of tables do with the ends of long words
  bool isCutBefore : 1, isCutBehind : 1;  // the same for a part of it
  bool goesOn : 1;                        // the next one stands in the next cell of a field, with no blank between them

  std::u16string_view Text() const { return {text, length}; }
};

// Whether less than a fifth of a letter lies in a window, along the text or up from it.
inline bool IsCutOff(Box const& letter, Box const& window) {
  auto const isLittle = [](double start, double end, double first, double last) {
    return std::min(end, last) - std::max(start, first) < (end - start) / 5;
  };
  return isLittle(letter.left, letter.right, window.left, window.right) ||
         isLittle(letter.bottom, letter.top, window.bottom, window.top);
}

struct PageGlyphs {
  std::vector<Glyph> glyphs;
  std::vector<GlyphLook> looks;
  std::vector<Direction> directions;
  uint32_t kinds = 0;  // of the glyphs, a bit for each

  Glyph const& At(uint32_t number) const { return glyphs[number]; }
  GlyphLook const& LookOf(Glyph const& glyph) const { return looks[glyph.look]; }

  void Note(CharacterKind kind) { kinds |= 1U << static_cast<int>(kind); }
  bool Has(CharacterKind kind) const { return kinds >> static_cast<int>(kind) & 1; }

  std::deque<std::u16string> texts;  // that no font has: "ActualText"

  // Whose text it is, from a glyph on: 0 for the page itself, else a number for each annotation, and for the value of
  // each field that has become content. Theirs is never a part of words beside it.
  struct Owned {
    uint32_t glyph, owner;
  };
  std::vector<Owned> owned;
  uint32_t owners = 0;
  void BeginOwner() { owned.push_back({static_cast<uint32_t>(glyphs.size()), ++owners}); }
  void EndOwner() { owned.push_back({static_cast<uint32_t>(glyphs.size()), 0}); }

  // The place of content in a tagged document, from a glyph on: a number that grows as it is read; 0: nowhere.
  struct Tagged {
    uint32_t glyph;
    uint32_t number;
  };
  std::vector<Tagged> tagged;

  // What text is seen through from a glyph on, such as a cell of a table, measured along the text and up from it.
  struct Window {
    uint32_t glyph;
    Box box;
  };
  std::vector<Window> windows;  // the first one has the first glyph
  Window const& WindowOf(uint32_t glyph) const {
    auto const isBefore = [](uint32_t number, Window const& window) { return number < window.glyph; };
    return *--std::upper_bound(windows.begin(), windows.end(), glyph, isBefore);
  }

  struct Double {
    uint32_t glyph, same;  // the second one shows the same letter, or the rest of it, and has kept its text
  };
  std::vector<Double> doubles;  // as FindLines finds them

  // Strings of recognised text that were drawn wider than there is room before the next word: where they begin on the
  // page, and how wide they are here, in parts of what was drawn.
  struct Narrowed {
    Point start, along;  // the second one is 1 long
    double width;
  };
  std::vector<Narrowed> narrowed;

  std::vector<Box> inks;  // with preciseQuad only: around what each glyph draws, measured along the text and up from it
};

PageGlyphs CollectGlyphs(Document& document, QorObj page, WordOptions const& options, Box const& within);
