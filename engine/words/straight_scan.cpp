/*
 * Moves the invisible words of a page so that lines which lie askew run level for as long as the
 * object lives. The constructor gathers the words, brings those that run nearly in the main
 * direction into it, then measures the slope that is left and turns the words back by it. This
 * order matters, as a slope is only taken between words of one direction. A word moves as a whole,
 * so its letters keep their distances. The destructor writes back what was kept before the first
 * move.
 */
#include "engine/words/straight_scan.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kLevel = 0.01F;  // ems

}  // namespace

// A word ends where a letter follows a blank, where a visible glyph comes between, where the
// direction changes, or where the base differs by 1% of the size or more. Each invisible glyph
// gets into exactly one word, on which JoinDirections relies when it changes whole looks.
std::vector<StraightScan::Word> StraightScan::FindWords() const {
  std::vector<Word> words;
  for (uint32_t i = 0; i < page_.glyphs.size(); i++) {
    Glyph const& glyph = page_.glyphs[i];
    GlyphLook const& look = page_.looks[glyph.look];
    if (!look.isInvisible) continue;
    if (!words.empty() && words.back().end == i && words.back().direction == look.direction) {
      Glyph const& last = page_.glyphs[i - 1];
      bool const isNext = last.kind == CharacterKind::Blank && glyph.kind != CharacterKind::Blank;
      if (!isNext && std::abs(glyph.base - last.base) < kLevel * look.size) {
        words.back().end++;
        continue;
      }
    }
    words.push_back({i, i + 1, look.direction, {}});
  }
  for (Word& word : words) {
    Glyph const &first = page_.glyphs[word.begin], &last = page_.glyphs[word.end - 1];
    word.middle = {(first.start + last.end) / 2, first.base};
  }
  return words;
}

// How far lines rise on their way, if most words say the same; else 0.
double StraightScan::SlopeOf(std::vector<Word> const& words) const {
  constexpr double kSteepest = 0.2, kLeast = 0.005;  // what is less harms no line
  constexpr size_t kFewest = 8;
  std::vector<double> slopes;  // from one word of a line to the next
  for (size_t i = 1; i < words.size(); i++) {
    Point const step = words[i].middle - words[i - 1].middle;
    // Holds only where step.x is above 0, so jumps back to the start of a line drop out and the
    // division below is never by zero.
    bool const isOnLine = words[i].direction == words[i - 1].direction && std::abs(step.y) < kSteepest * step.x;
    if (isOnLine) slopes.push_back(step.y / step.x);
  }
  if (slopes.size() < kFewest) return 0;
  auto const middle = slopes.begin() + static_cast<ptrdiff_t>(slopes.size() / 2);
  std::nth_element(slopes.begin(), middle, slopes.end());
  double const slope = *middle;
  // With a median of 0.02, slopes between 0.01 and 0.03 are like it, and of 9 slopes 5 must be. A
  // median of 0 has none like it and so gives 0.
  auto const isLikeIt = [slope](double other) { return std::abs(other - slope) < std::abs(slope) / 2; };
  auto const alike = static_cast<size_t>(std::count_if(slopes.begin(), slopes.end(), isLikeIt));
  return std::abs(slope) > kLeast && alike * 2 > slopes.size() ? slope : 0;
}

void StraightScan::KeepPlaces() {
  // The constructor may call this again after JoinDirections; a second copy would take moved
  // places for the old ones.
  if (!places_.empty()) return;
  places_.reserve(page_.glyphs.size());
  for (Glyph const& glyph : page_.glyphs) {
    places_.push_back({glyph.start, glyph.end, glyph.next, glyph.base, page_.looks[glyph.look].direction});
  }
}

void StraightScan::Move(Word& word, Point step) {
  auto const along = static_cast<float>(step.x), up = static_cast<float>(step.y);
  for (uint32_t i = word.begin; i < word.end; i++) {
    Glyph& glyph = page_.glyphs[i];
    glyph.start += along;
    glyph.end += along;
    glyph.next += along;
    glyph.base += up;
  }
  word.middle = word.middle + step;
}

// Lines that run nearly as most do are turned around their middle, and then run as these. So do Latin names in Hebrew
// and Arabic lines, which are mirrored.
void StraightScan::JoinDirections(std::vector<Word>& words) {
  constexpr double kMostTurn = 0.1;  // radians
  std::vector<size_t> letters(page_.directions.size());
  for (Word const& word : words) letters[word.direction] += word.end - word.begin;
  auto const most = static_cast<uint16_t>(std::max_element(letters.begin(), letters.end()) - letters.begin());
  Direction const& main = page_.directions[most];
  std::vector<bool> isNear(letters.size());
  for (size_t i = 0; i < letters.size(); i++) {
    Direction const& direction = page_.directions[i];
    // Latin text runs against a mirrored line, so its direction is compared with the reverse of
    // the main one.
    bool const isLatin = main.IsMirrored() && !direction.IsMirrored();
    Point const turn = direction.along - main.along * (isLatin ? -1 : 1);
    isNear[i] = letters[i] && i != most && std::hypot(turn.x, turn.y) < kMostTurn && main.Up(direction.up) > 0;
  }
  if (std::find(isNear.begin(), isNear.end(), true) == isNear.end()) return;
  KeepPlaces();
  // Words on one level get the same step, that of their common middle. Moved one by one, each
  // would land at the height of its own middle, and the line would become stairs.
  for (size_t begin = 0, end; begin < words.size(); begin = end) {
    Word const first = words[begin];
    float const base = page_.glyphs[first.begin].base, size = page_.looks[page_.glyphs[first.begin].look].size,
                same = kLevel * size, cell = 1.5F * size;
    end = begin + 1;
    while (end < words.size() && words[end].direction == first.direction && words[end].begin == words[end - 1].end &&
           words[end].middle.x > words[end - 1].middle.x && std::abs(words[end].middle.y - base) < same) {
      bool const isNextCell = page_.glyphs[words[end].begin].start - page_.glyphs[words[end].begin - 1].end > cell;
      // Words moved together keep their order from left to right, which suits a Latin name but not
      // the cells of a mirrored line. So a gap above 1.5 ems ends the run, such as 15 at a size of
      // 10.
      if (isNextCell && main.IsMirrored() && !page_.directions[first.direction].IsMirrored()) break;
      end++;
    }
    if (!isNear[first.direction]) continue;
    // Blanks at the end would push the middle aside, and with it the height at which the line
    // lands.
    uint32_t last = words[end - 1].end - 1;
    while (last > first.begin && page_.glyphs[last].kind == CharacterKind::Blank) last--;
    Point const middle{(page_.glyphs[first.begin].start + page_.glyphs[last].end) / 2, base},
        place = page_.directions[first.direction].At(middle.x, middle.y),
        step = Point{main.Along(place), main.Up(place)} - middle;
    for (size_t i = begin; i < end; i++) {
      Move(words[i], step);
      words[i].direction = most;
    }
  }
  // The glyphs now have places in the main direction, so their looks must name it as well.
  for (GlyphLook& look : page_.looks) {
    if (look.isInvisible && isNear[look.direction]) look.direction = most;
  }
}

StraightScan::StraightScan(PageGlyphs& page) : page_(page) {
  std::vector<Word> words = FindWords();
  if (words.empty()) return;
  JoinDirections(words);
  double const slope = SlopeOf(words);
  if (slope == 0) return;
  KeepPlaces();

  // Turned around their middle, they stay near other text of the page.
  Box all = Box::Empty();
  for (Word const& word : words) all.Add(page.directions[word.direction].At(word.middle.x, word.middle.y));
  Point const middle{(all.left + all.right) / 2, (all.bottom + all.top) / 2};
  double const cosine = 1 / std::hypot(1, slope), sine = slope * cosine;
  for (Word& word : words) {
    Direction const& direction = page.directions[word.direction];
    // With a slope of 0.02, a word 300 to the right of the middle and 6 above it comes to about
    // 300.06 and 0.
    Point const place = word.middle - Point{direction.Along(middle), direction.Up(middle)};
    Move(word, Point{place.x * cosine + place.y * sine, place.y * cosine - place.x * sine} - place);
  }
}

// Goes by index: until here the page must live on, and its glyphs must keep their order and looks.
StraightScan::~StraightScan() {
  for (size_t i = 0; i < places_.size(); i++) {
    Glyph& glyph = page_.glyphs[i];
    Place const& place = places_[i];
    glyph.start = place.start;
    glyph.end = place.end;
    glyph.next = place.next;
    glyph.base = place.base;
    page_.looks[glyph.look].direction = place.direction;
  }
}
