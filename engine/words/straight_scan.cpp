#include "engine/words/straight_scan.h"

#include <algorithm>
#include <cmath>

namespace {

struct ScannedWord {
  uint32_t begin, end;  // with the blanks behind it
  uint16_t direction;
  Point middle;  // along the text and up from it
};

std::vector<ScannedWord> FindScannedWords(PageGlyphs const& page) {
  constexpr float kLevel = 0.01F;  // ems
  std::vector<ScannedWord> words;
  for (uint32_t i = 0; i < page.glyphs.size(); i++) {
    Glyph const& glyph = page.glyphs[i];
    GlyphLook const& look = page.looks[glyph.look];
    if (!look.isInvisible) continue;
    if (!words.empty() && words.back().end == i && words.back().direction == look.direction) {
      Glyph const& last = page.glyphs[i - 1];
      bool const isNext = last.kind == CharacterKind::Blank && glyph.kind != CharacterKind::Blank;
      if (!isNext && std::abs(glyph.base - last.base) < kLevel * look.size) {
        words.back().end++;
        continue;
      }
    }
    words.push_back({i, i + 1, look.direction, {}});
  }
  for (ScannedWord& word : words) {
    Glyph const &first = page.glyphs[word.begin], &last = page.glyphs[word.end - 1];
    word.middle = {(first.start + last.end) / 2, first.base};
  }
  return words;
}

// How far lines rise on their way, if most words say the same; else 0.
double SlopeOf(std::vector<ScannedWord> const& words) {
  constexpr double kSteepest = 0.2, kLeast = 0.005;  // what is less harms no line
  constexpr size_t kFewest = 8;
  std::vector<double> slopes;  // from one word of a line to the next
  for (size_t i = 1; i < words.size(); i++) {
    Point const step = words[i].middle - words[i - 1].middle;
    bool const isOnLine = words[i].direction == words[i - 1].direction && std::abs(step.y) < kSteepest * step.x;
    if (isOnLine) slopes.push_back(step.y / step.x);
  }
  if (slopes.size() < kFewest) return 0;
  auto const middle = slopes.begin() + static_cast<ptrdiff_t>(slopes.size() / 2);
  std::nth_element(slopes.begin(), middle, slopes.end());
  double const slope = *middle;
  auto const isLikeIt = [slope](double other) { return std::abs(other - slope) < std::abs(slope) / 2; };
  auto const alike = static_cast<size_t>(std::count_if(slopes.begin(), slopes.end(), isLikeIt));
  return std::abs(slope) > kLeast && alike * 2 > slopes.size() ? slope : 0;
}

}  // namespace

StraightScan::StraightScan(PageGlyphs& page) : page_(page) {
  std::vector<ScannedWord> const words = FindScannedWords(page);
  double const slope = SlopeOf(words);
  if (slope == 0) return;
  places_.reserve(page.glyphs.size());
  for (Glyph const& glyph : page.glyphs) places_.push_back({glyph.start, glyph.end, glyph.next, glyph.base});

  // Turned around their middle, they stay near other text of the page.
  Box all = Box::Empty();
  for (ScannedWord const& word : words) all.Add(page.directions[word.direction].At(word.middle.x, word.middle.y));
  Point const middle{(all.left + all.right) / 2, (all.bottom + all.top) / 2};
  double const cosine = 1 / std::hypot(1, slope), sine = slope * cosine;
  for (ScannedWord const& word : words) {
    Direction const& direction = page.directions[word.direction];
    Point const place = word.middle - Point{direction.Along(middle), direction.Up(middle)};
    auto const along = static_cast<float>(place.x * cosine + place.y * sine - place.x),
               up = static_cast<float>(place.y * cosine - place.x * sine - place.y);
    for (uint32_t i = word.begin; i < word.end; i++) {
      Glyph& glyph = page.glyphs[i];
      glyph.start += along;
      glyph.end += along;
      glyph.next += along;
      glyph.base += up;
    }
  }
}

StraightScan::~StraightScan() {
  for (size_t i = 0; i < places_.size(); i++) {
    Glyph& glyph = page_.glyphs[i];
    Place const& place = places_[i];
    glyph.start = place.start;
    glyph.end = place.end;
    glyph.next = place.next;
    glyph.base = place.base;
  }
}
