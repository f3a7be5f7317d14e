// What is asked of words that were found.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/api/utf.h"
#include "engine/base/letters.h"
#include "engine/words/words.h"

// Answers what callers ask of a word once its units have been laid out: its attributes, the quads
// that enclose it or one of its units, and the styles it runs through. A word is a half-open range
// of units, and `places` leads from each unit to its glyph, or to its part of one. Quads are made
// by cutting the range at `lineStarts`, then at `jumps`, and by measuring each piece along its own
// direction of writing before it is turned into page coordinates. The searches by halves need
// `lineStarts`, `jumps` and `hyphens` to be in ascending order.
constexpr std::array<WordAttributes, 128> kAscii = [] {
  std::array<WordAttributes, 128> kinds{};
  for (int c = '!'; c < 0x7F; c++) {
    bool const isCapital = c >= 'A' && c <= 'Z', isDigit = c >= '0' && c <= '9', isSmall = c >= 'a' && c <= 'z';
    // These fall through to None; control characters, the space and 0x7F are not visited by the
    // loop and keep their initial value.
    constexpr std::string_view kSigns = "$+<=>^`|~";  // that are no punctuation
    kinds[c] = isCapital                                          ? WordAttributes::Letters | WordAttributes::Capitals
               : isSmall                                          ? WordAttributes::Letters
               : isDigit                                          ? WordAttributes::Digits
               : kSigns.find(static_cast<char>(c)) == kSigns.npos ? WordAttributes::Punctuation
                                                                  : WordAttributes::None;
  }
  return kinds;
}();

// Flags are gathered over all characters, so "a1" has both Letters and Digits.
WordAttributes PageWords::AttributesOf(Word const& word) const {
  WordAttributes attributes = WordAttributes::None;
  std::u16string_view const units = TextOf(word);
  for (size_t i = 0; i < units.size(); i++) {
    char32_t const character = CharacterAt(units, i);
    // Such a character takes two UTF-16 units, so the second one is skipped.
    if (character >= 0x10000) i++;
    if (character < 0x80) {
      attributes |= kAscii[character];
      continue;
    }
    utf8proc_category_t const category = CategoryOf(character);
    if (IsLetter(character)) attributes |= WordAttributes::Letters;
    if (category == UTF8PROC_CATEGORY_LU || category == UTF8PROC_CATEGORY_LT) attributes |= WordAttributes::Capitals;
    if (category == UTF8PROC_CATEGORY_ND) attributes |= WordAttributes::Digits;
    if (category >= UTF8PROC_CATEGORY_PC && category <= UTF8PROC_CATEGORY_PO) attributes |= WordAttributes::Punctuation;
    if (KindOf(character) == CharacterKind::RightToLeft) attributes |= WordAttributes::RightToLeft;
  }
  // The first line start strictly behind the word's beginning: with lines from 10 and 14, a word
  // of units 10 to 16 is broken at 14, while one that merely begins at 14 is not.
  auto const lineStart = std::upper_bound(lineStarts.begin(), lineStarts.end(), word.begin);
  bool const isBroken = lineStart != lineStarts.end() && *lineStart < word.end;
  bool const isScanned = LookAt(word.begin).isInvisible;  // whose lines may lie a little askew to each other
  if (isBroken && (isScanned || LookAt(*lineStart).direction == LookAt(word.begin).direction)) {
    attributes |= WordAttributes::Hyphenated;
  }
  if (word.begin < word.end) {
    GlyphLook const& look = LookAt(word.begin);
    Direction const& direction = page.directions[look.direction];
    // The second test is for text that is upside down, where `along.y` is near zero again.
    if (std::abs(direction.along.y) > 0.01 || direction.along.x < 0) attributes |= WordAttributes::Rotated;
    if (look.isInvisible) attributes |= WordAttributes::Invisible;
  }
  if (word.hasSpaceAfter) attributes |= WordAttributes::SpaceAfter;
  if (word.isLastOnLine) attributes |= WordAttributes::LastOnLine;
  return attributes;
}

// One unit that is not cut off is enough; an empty range counts as unseen.
bool PageWords::IsSeen(uint32_t begin, uint32_t end) const {
  auto const isCutOff = [this](Share const& share) { return page.glyphs[share.glyph].isCutOff; };
  return !std::all_of(places.begin() + begin, places.begin() + end, isCutOff);
}

// Around units of one line, as far as they are seen, and the hyphen behind them. Nothing beyond the limits along it.
Quad PageWords::Around(uint32_t begin, uint32_t end, Share const* hyphen, Limits const& limits) const {
  // Inside out at first, so that the first glyph replaces all four.
  float left = HUGE_VALF, right = -HUGE_VALF, top = -HUGE_VALF, bottom = HUGE_VALF;
  bool const isSeen = IsSeen(begin, end);
  // With a hyphen there is one more round, in which `i` equals `end`.
  for (uint32_t i = begin; i < end + (hyphen != nullptr); i++) {
    Share const& share = i < end ? places[i] : *hyphen;
    Glyph const& glyph = page.glyphs[share.glyph];
    // If nothing is seen, no glyph is left out, so that the quad still has an extent.
    if (isSeen && glyph.isCutOff) continue;
    GlyphLook const& look = page.looks[glyph.look];
    // From here on, `end` is the right edge of the glyph and hides the parameter until the round
    // is over.
    auto start = glyph.start, end = glyph.end, highest = glyph.base + look.ascent, lowest = glyph.base + look.descent;
    if (options.preciseQuad) {
      Box const& ink = page.inks[share.glyph];
      start = static_cast<float>(ink.left), end = static_cast<float>(ink.right);
      highest = static_cast<float>(ink.top), lowest = static_cast<float>(ink.bottom);
    }
    if (isSeen && (glyph.isCutBefore || glyph.isCutBehind)) {
      Box const& window = page.WindowOf(share.glyph).box;
      start = std::max(start, static_cast<float>(window.left));
      end = std::min(end, static_cast<float>(window.right));
    }
    // Units that share a glyph get equal slices of it. For three units on a glyph from 10 to 16,
    // part 0 is 10 to 12, or 14 to 16 where letters run from right to left.
    float const width = (end - start) / static_cast<float>(share.parts);
    float part = share.part;
    if (glyph.kind == CharacterKind::RightToLeft) part = static_cast<float>(share.parts - 1) - part;
    left = std::min(left, start + width * part);
    right = std::max(right, start + width * (part + 1));
    top = std::max(top, highest);
    bottom = std::min(bottom, lowest);
  }
  left = std::max(left, static_cast<float>(limits.low));
  right = std::min(right, static_cast<float>(limits.high));
  // The first unit's direction serves for all, so callers must not pass units of several lines.
  Direction const& direction = page.directions[LookAt(begin).direction];
  Quad quad{direction.At(left, top), direction.At(right, top), direction.At(left, bottom), direction.At(right, bottom)};
  if (!options.noSkewedQuads) return quad;
  // Two opposite corners do not bound slanted text, so the other two are added as well.
  Box box = Box::Between(quad.topLeft, quad.bottomRight);
  box.Add(quad.topRight);
  box.Add(quad.bottomLeft);
  return {{box.left, box.top}, {box.right, box.top}, {box.left, box.bottom}, {box.right, box.bottom}};
}

// Letters that are set closely reach into each other's places, which meet halfway: nobody marks a part of the next one.
Quad PageWords::QuadOf(Word const& word, uint32_t unit) const {
  uint32_t const place = word.begin + unit;
  Glyph const& glyph = page.glyphs[places[place].glyph];
  Limits limits = kNoLimits;
  // For place 0 the subtraction wraps around to the highest number, which the test against
  // `word.end` rejects.
  for (uint32_t const next : {place - 1, place + 1}) {
    if (next < word.begin || next >= word.end || options.preciseQuad) continue;
    Glyph const& other = page.glyphs[places[next].glyph];
    // The later of the two begins a line exactly when they stand on different ones.
    bool const isOnOtherLine = std::binary_search(lineStarts.begin(), lineStarts.end(), std::max(place, next));
    float const both = std::min(glyph.end, other.end) - std::max(glyph.start, other.start),
                narrower = std::min(glyph.end - glyph.start, other.end - other.start);
    // Units of one glyph overlap wholly and are passed over here too; `Around` slices them
    // instead.
    if (isOnOtherLine || !(both > 0 && both < narrower / 2)) continue;  // an accent lies on its letter
    if (other.start < glyph.start) {
      limits.low = glyph.start + both / 2;
    } else {
      // Glyphs from 10 to 20 and from 18 to 28 overlap by 2, so this one ends at 19; asked for the
      // other, the branch above lets it begin at 19.
      limits.high = glyph.end - both / 2;
    }
  }
  return Around(place, place + 1, nullptr, limits);
}

// One for each part of a line's units, where other words stand between them. The widest comes first, since some callers
// take no other: a bracket may be a part.
void PageWords::AddQuads(uint32_t begin, uint32_t end, Share const* hyphen, std::vector<Quad>& quads) const {
  bool const isSeen = IsSeen(begin, end);
  size_t const first = quads.size();
  for (auto jump = std::upper_bound(jumps.begin(), jumps.end(), begin); begin < end;) {
    uint32_t const next = jump == jumps.end() || *jump >= end ? end : *jump++;
    // Pieces that are wholly cut off are dropped if others are seen. The hyphen goes with the last
    // piece only, and is dropped with it.
    if (IsSeen(begin, next) == isSeen) quads.push_back(Around(begin, next, next == end ? hyphen : nullptr));
    begin = next;
  }
  auto const widthOf = [](Quad const& quad) {
    return std::hypot(quad.topRight.x - quad.topLeft.x, quad.topRight.y - quad.topLeft.y);
  };
  // Sorts only what was added here, so quads of earlier lines stay in front; pieces of equal width
  // keep their order.
  std::stable_sort(quads.begin() + first, quads.end(),
                   [&](Quad const& one, Quad const& other) { return widthOf(one) > widthOf(other); });
}

// Each round closes the line before `*start`; what remains behind the last break is added after
// the loop.
std::vector<Quad> PageWords::QuadsOf(Word const& word) const {
  std::vector<Quad> quads;
  uint32_t begin = word.begin;
  auto start = std::upper_bound(lineStarts.begin(), lineStarts.end(), begin);
  for (; start != lineStarts.end() && *start < word.end; ++start) {
    auto const isBefore = [](Hyphen const& hyphen, uint32_t unit) { return hyphen.unit < unit; };
    // A hyphen is filed under the unit that begins the next line, not under the one it follows.
    auto const hyphen = std::lower_bound(hyphens.begin(), hyphens.end(), *start, isBefore);
    bool const hasHyphen = hyphen != hyphens.end() && hyphen->unit == *start;
    AddQuads(begin, *start, hasHyphen ? &hyphen->place : nullptr, quads);
    begin = *start;
  }
  AddQuads(begin, word.end, nullptr, quads);
  return quads;
}

std::vector<PageWords::Style> PageWords::StylesOf(Word const& word) const {
  std::vector<Style> styles;
  if (options.noStyleInfo) return styles;
  for (uint32_t i = word.begin; i < word.end; i++) {
    GlyphLook const& look = LookAt(i);
    // Compared with the look that began the style, not with the previous unit's, so small changes
    // of size cannot add up unnoticed. Sizes 12 and 12.1 count as one, since 0.1 is less than
    // 0.121.
    bool const isSame = !styles.empty() && (styles.back().look == &look ||
                                            (styles.back().look->font == look.font &&
                                             std::abs(styles.back().look->size - look.size) < 0.01F * look.size &&
                                             styles.back().look->fill == look.fill));
    // The offset counts from the word's beginning. The look is pointed to, not copied, so a style
    // must not outlive it.
    if (!isSame) styles.push_back({i - word.begin, &look});
  }
  return styles;
}
