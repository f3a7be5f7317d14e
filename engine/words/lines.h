// Joins glyphs to lines: glyphs that stand behind each other without a large gap, in whatever order they were drawn.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/words/glyphs.h"

constexpr float kWordGap = 0.13F;  // ems, between words whose letters are not spaced

struct Line {
  uint32_t begin, end;  // in Lines::glyphs, from left to right
  float left, right;    // along the text, without blanks at the ends
  float base, size;     // of most of it
  uint32_t drawn;       // its first glyph in the order of drawing
  uint16_t direction;
  uint32_t owner;  // PageGlyphs::owned
};

// Of Chinese, Japanese and Korean.
inline bool IsUpright(Glyph const& glyph) {
  if (!glyph.length || *glyph.text < 0x2E80) return false;
  constexpr char16_t kSurrogates = 0xD800, kIdeographs = 0xD840, kOthers = 0xD880, kBehindPrivate = 0xF900;
  char16_t const first = *glyph.text;  // icons and bullets are none
  return first < kSurrogates || (first >= kIdeographs && first < kOthers) || first >= kBehindPrivate;
}

// The letters of some fonts stand higher over their base than others, and programs that know it draw them lower.
// Whether that is why the bases of two texts, each with a size, an ascent and a descent, are at two heights.
template <class Text, class Other>
bool AreLevelInTwoFonts(Text const& a, float baseOfA, Other const& b, float baseOfB) {
  constexpr float kNearest = 0.15F, kFarthest = 0.4F, kSameMiddle = 0.12F, kSameSize = 0.9F;  // ems, but for the last
  float const size = std::max(a.size, b.size), step = std::abs(baseOfA - baseOfB);
  if (step <= kNearest * size || step > kFarthest * size || std::min(a.size, b.size) < kSameSize * size) return false;
  float const middles = baseOfA - baseOfB + (a.ascent + a.descent - b.ascent - b.descent) / 2;
  return std::abs(middles) < std::min(kSameMiddle * size, step / 2);
}

// Browsers draw such text that runs down letter by letter: each is a line of its own. Whether the second one follows.
bool RunsDown(Glyph const& above, Glyph const& below);

struct Lines {
  std::vector<uint32_t> glyphs;  // their numbers
  std::vector<Line> lines;       // in the order of drawing
};

// Makes recognised text no higher than there is room between its lines: its fonts may be of any height, and redacting a
// word would take what the next line shows.
void FitBetweenLines(PageGlyphs& page, Lines const& lines);

// Marks glyphs that are drawn twice by taking their text.
Lines FindLines(PageGlyphs& page, WordOptions const& options);
