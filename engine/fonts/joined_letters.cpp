/*
 * Tells which letters a ligature joins by comparing small pictures of it and of the font's single
 * letters. The constructor draws the letters, makes some that are lacking out of others and
 * settles how much likeness is enough. In draws the glyph and has Likeness lay the letters of each
 * known combination side by side over it, where FitOf shifts each to the place at which it fits
 * best; the combination with the highest likeness wins. The letters stay as they are after
 * construction, and what is remembered between combinations lasts for one glyph only.
 */
#include "engine/fonts/joined_letters.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace {

constexpr int kRows = JoinedLetters::kRows;
// 64 rows of 0.01875 em reach from -0.25 to 0.95 em. What lies above or below is not drawn.
constexpr double kBottom = -0.25, kRowHeight = 1.2 / kRows;  // in ems
// So x = 0 is at column 26 and x = 0.5 at 90. The margin leaves room for parts that stick out to
// the left and for shifts.
constexpr double kColumnsPerEm = 128, kLeft = 26;            // columns before the origin

// (256 - 52) / 128, which is about 1.59 em, so that the same margin is left on the right.
constexpr double kWidest = (JoinedLetters::kColumns - 2 * kLeft) / kColumnsPerEm;  // of glyphs

// Those that fonts join. Some have an "f" or "t" of another shape beside certain letters.
constexpr std::u16string_view kJoined[] = {u"ff",  u"fi",  u"fl", u"ffi", u"ffl", u"ft",  u"fft", u"tt",  u"ti",
                                           u"tf",  u"tti", u"fj", u"ffj", u"fb",  u"ffb", u"fh",  u"ffh", u"fk",
                                           u"ffk", u"ct",  u"st", u"Th",  u"th",  u"ch",  u"ck",  u"f",   u"t"};

// Where the outline crosses the middle of each row, and whether it goes up there.
struct Crossings {
  // Filling treats each contour as closed. One left open would lack a crossing in some rows, and
  // these would be filled wrongly from there on.
  void Move(Point p) {
    Close();
    start = last = p;
  }
  void Line(Point p) {
    // Takes the rows whose middle is at or above the lower end and below the upper one. A corner
    // right on a middle is thus counted once for two lines that go on in the same direction, and a
    // level line has no rows, so the division below never has a zero.
    for (int row = RowAbove(std::min(last.y, p.y)), end = RowAbove(std::max(last.y, p.y)); row < end; row++) {
      double const y = kBottom + (row + 0.5) * kRowHeight;
      rows[row].emplace_back(last.x + (y - last.y) * (p.x - last.x) / (p.y - last.y), last.y < p.y ? 1 : -1);
    }
    last = p;
  }
  void Curve(Point p, Point q, Point end) {
    constexpr int kPieces = 6;
    // Line changes last with each piece, but all pieces are reckoned from where the curve began.
    Point const begin = last;
    for (int i = 1; i <= kPieces; i++) {
      double const t = double(i) / kPieces, u = 1 - t;
      Line(begin * (u * u * u) + p * (3 * u * u * t) + q * (3 * u * t * t) + end * (t * t * t));
    }
  }
  void Close() { Line(start); }

  // The first one whose middle is not below.
  static int RowAbove(double y) {
    // fmax gives 0 for a y that is not a number, so the cast always gets something from 0 to
    // kRows.
    return static_cast<int>(std::fmin(std::fmax(std::ceil((y - kBottom) / kRowHeight - 0.5), 0), kRows));
  }

  Point start, last;
  std::array<std::vector<std::pair<double, int>>, kRows> rows;
};

}  // namespace

JoinedLetters::Cells::Cells(Shape const& shape) : width(shape.width * kColumnsPerEm) {
  Crossings crossings;
  ForEachSegment(*shape.outline, {}, crossings);
  // No Move follows the last contour to close it.
  crossings.Close();
  auto const columnOf = [](double x) {
    // Held within 0 and 256, so that set() below stays inside the row.
    return static_cast<int>(std::fmin(std::fmax(std::round(x * kColumnsPerEm + kLeft), 0), kColumns));
  };
  for (int row = 0; row < kRows; row++) {
    auto& places = crossings.rows[row];
    std::sort(places.begin(), places.end());
    int winding = 0;
    for (size_t i = 0; i + 1 < places.size(); i++) {
      winding += places[i].second;
      // Filled wherever the winding is not zero. A ring crossed with +1, -1, +1, -1 gets its first
      // and third stretch and keeps its hole; two overlapping shapes with +1, +1, -1, -1 are
      // filled throughout.
      for (int x = columnOf(places[i].first), end = columnOf(places[i + 1].first); winding && x < end; x++) {
        rows[row].set(x);
      }
    }
  }
  Count();
}

// To be called after rows change, since FitOf and Likeness divide by the count or compare it.
void JoinedLetters::Cells::Count() {
  count = 0;
  for (auto const& row : rows) count += static_cast<int>(row.count());
}

int JoinedLetters::Cells::Bottom() const {
  // kRows when nothing is drawn, where Top gives 0. For a letter in rows 13 to 40 the two are 13
  // and 41.
  return static_cast<int>(std::find_if(rows.begin(), rows.end(), [](auto& row) { return row.any(); }) - rows.begin());
}

int JoinedLetters::Cells::Top() const {
  return static_cast<int>(rows.rend() - std::find_if(rows.rbegin(), rows.rend(), [](auto& row) { return row.any(); }));
}

JoinedLetters::Cells JoinedLetters::Cells::MovedBy(int columns) const {
  Cells moved = *this;
  // A higher bit is further to the right. What is shifted past an edge is lost, and count stays
  // that of the unmoved letter.
  for (auto& row : moved.rows) row = columns < 0 ? row >> -columns : row << columns;
  return moved;
}

int JoinedLetters::Cells::CommonWith(Cells const& other, int columns) const {
  size_t common = 0;
  for (int row = 0; row < kRows; row++) {
    if (rows[row].none() || other.rows[row].none()) continue;
    // The same as moving the other one with MovedBy first, but without a copy for each of the many
    // places that FitOf tries.
    common += (rows[row] & (columns < 0 ? other.rows[row] >> -columns : other.rows[row] << columns)).count();
  }
  return static_cast<int>(common);
}

// Headings often lack single letters that their ligatures have. What tells "fi" from "fl" is the gap below the dot, so
// that each of these letters can be made of the other one. An "f" is much like a "t" with its hook at the top.
std::unique_ptr<JoinedLetters::Cells const> JoinedLetters::Cells::WithoutDot(int top) const {
  auto stem = std::make_unique<Cells>(*this);
  // A row a third of the way up shows the bare stem. For an "i" in rows 13 to 49 it is row 25,
  // which is repeated up to the top and so covers both gap and dot.
  int const bottom = Bottom(), middle = bottom + (Top() - bottom) / 3;
  for (int row = middle; row < top; row++) stem->rows[row] = rows[middle];
  stem->Count();
  return stem;
}

std::unique_ptr<JoinedLetters::Cells const> JoinedLetters::Cells::WithDot(int xHeight) const {
  auto dotted = std::make_unique<Cells>(*this);
  // An "l" that ends below row 50, with an x-height of 38, loses rows 38 to 41; what remains above
  // them is the dot.
  int const gap = std::max(2, (Top() - xHeight) / 3);
  for (int row = xHeight; row < std::min(xHeight + gap, kRows); row++) dotted->rows[row].reset();
  dotted->Count();
  return dotted;
}

std::unique_ptr<JoinedLetters::Cells const> JoinedLetters::Cells::HookedAtTop(Cells const& high, int xHeight) const {
  auto hooked = std::make_unique<Cells>(*this);
  // With a bottom of 13, an x-height of 38 and high letters that end below row 51, the hook has 8
  // rows. Rows 43 to 50 then mirror rows 20 to 13 of the "t", rows 30 to 38 keep its bar, and the
  // others repeat row 25, the plain stem.
  int const bottom = Bottom(), top = high.Top() - 1, hook = (xHeight - 1 - bottom) / 3;
  for (int row = 0; row < kRows; row++) {
    bool const isCrossed = row >= xHeight - hook && row <= xHeight, isHook = row <= top && row > top - hook;
    hooked->rows[row] = rows[isHook ? bottom + top - row : isCrossed ? row : (bottom + xHeight - 1) / 2];
    if (row < high.Bottom() || row > top) hooked->rows[row].reset();
  }
  hooked->Count();
  return hooked;
}

JoinedLetters::JoinedLetters(std::function<Shape(char)> const& shapeOf) {
  auto const read = [&](char16_t letter) {
    // The combinations share their letters, so one that is there already is not asked for again.
    Shape const shape = letters_[letter] ? Shape() : shapeOf(static_cast<char>(letter));
    bool const isUsual = shape.outline && shape.width > 0 && shape.width < kWidest;
    if (isUsual) letters_[letter] = std::make_unique<Cells const>(shape);
    return bool(letters_[letter]);
  };
  for (std::u16string_view const joined : kJoined) std::for_each(joined.begin(), joined.end(), read);
  constexpr std::u16string_view kLow = u"xzvnrueoacs", kHigh = u"lbdhk";
  // The searches read as they go and stop at the first letter that the font has, which then gives
  // the x-height or the height of tall letters.
  auto const low = std::find_if(kLow.begin(), kLow.end(), read), high = std::find_if(kHigh.begin(), kHigh.end(), read);
  // Noted before an "f" may be made below, since a made one calls for more likeness.
  bool const hasF = bool(letters_['f']);
  if (low != kLow.end()) {
    int const xHeight = letters_[*low]->Top();
    if (!hasF && letters_['t'] && high != kHigh.end()) {
      letters_['f'] = letters_['t']->HookedAtTop(*letters_[*high], xHeight);
    }
    if (letters_['l'] && !letters_['i']) letters_['i'] = letters_['l']->WithDot(xHeight);
  }
  // After the "f", whose height it needs and which may itself be made. An "i" made above came from
  // an "l", so it never gets here.
  if (letters_['i'] && !letters_['l'] && letters_['f']) letters_['l'] = letters_['i']->WithoutDot(letters_['f']->Top());
  // What looks much like "fi" may be "ti" where the font has no "f" to compare with.
  constexpr double kLeast = 0.62, kLeastOfMade = 0.8, kLeastOfFew = 0.93;
  bool const hasAll = letters_['f'] && letters_['i'] && letters_['l'] && letters_['t'];
  // Only the "f" matters here: a made "i" or "l" does not raise what is needed.
  least_ = !hasAll ? kLeastOfFew : hasF ? kLeast : kLeastOfMade;
}

std::u16string_view JoinedLetters::In(Shape const& shape) const {
  constexpr double kLeastOfOne = 0.75;
  // Written so that a width that is not a number fails as well.
  if (!shape.outline || !(shape.width > 0 && shape.width < kWidest)) return {};
  Cells const glyph(shape);
  // Most combinations begin with "f" or "t", whose best place in this glyph is then sought only
  // once.
  Firsts firsts;
  double best = 0;
  std::u16string_view found;
  for (std::u16string_view const joined : kJoined) {
    double const least = joined.size() == 1 ? std::max(least_, kLeastOfOne) : least_;
    // Passing the best so far lets Likeness give up as soon as a combination cannot beat it. Of
    // two that are alike, the earlier one stays.
    double const likeness = Likeness(glyph, joined, std::max(best, least), firsts);
    if (likeness <= std::max(best, least)) continue;
    best = likeness;
    found = joined;
  }
  return found;
}

// Where the glyph has most of a letter, near a place.
JoinedLetters::Fit JoinedLetters::FitOf(Cells const& glyph, Cells const& letter, int place) {
  constexpr int kFarthest = 12;
  constexpr double kFartherIsWorse = 0.0015;
  Fit best;
  double most = -1;
  for (int step = -kFarthest; step <= kFarthest; step++) {
    double const share = double(glyph.CommonWith(letter, place + step)) / std::max(letter.count, 1);
    // Each column away costs 0.0015, so 0.90 at the expected place beats 0.91 ten columns off,
    // which counts as 0.895. The share that is returned is without this cost.
    if (share - std::abs(step) * kFartherIsWorse <= most) continue;
    most = share - std::abs(step) * kFartherIsWorse;
    best = {share, place + step};
  }
  return best;
}

// The share of what the glyph and the letters cover that both do, less for letters of which the glyph lacks a part. 0
// when it is not above the least.
double JoinedLetters::Likeness(Cells const& glyph, std::u16string_view letters, double least, Firsts& firsts) const {
  constexpr double kLeast = 0.75, kMost = 1.15;  // beside the letters, which fonts join more or less closely
  double width = 0;
  int count = 0;
  for (char16_t const letter : letters) {
    if (!letters_[letter]) return 0;
    width += letters_[letter]->width;
    count += letters_[letter]->count;
  }
  double const closeness = glyph.width / width;
  // Letters with too few cells cannot win however they lie: with a glyph of 1000 cells and a least
  // of 0.62, 600 cells could never cover more than 0.6 of the whole.
  if (!(closeness > kLeast && closeness < kMost) || count <= least * glyph.count) return 0;
  std::array<std::bitset<kColumns>, kRows> all;
  double before = 0, likeness = 1;
  for (size_t i = 0; i < letters.size(); i++) {
    Cells const& letter = *letters_[letters[i]];
    bool const isLast = i > 0 && i + 1 == letters.size();
    // The last letter is set from the right edge, those between by the widths before them,
    // stretched or squeezed like the whole glyph.
    auto const place = static_cast<int>(std::lround(isLast ? glyph.width - letter.width : before * closeness));
    Fit& first = firsts[letters[0]];
    if (i == 0 && first.share < 0) first = FitOf(glyph, letter, 0);
    Fit const fit = i == 0 ? first : FitOf(glyph, letter, place);
    // The letter that fits worst sets the limit, so that a good "f" cannot make up for an "i" that
    // is not there.
    likeness = std::min(likeness, fit.share);
    if (likeness <= least) return 0;
    Cells const moved = letter.MovedBy(fit.place);
    for (int row = 0; row < kRows; row++) all[row] |= moved.rows[row];
    before += letter.width;
  }
  size_t common = 0, either = 0;
  for (int row = 0; row < kRows; row++) {
    common += (all[row] & glyph.rows[row]).count();
    either += (all[row] | glyph.rows[row]).count();
  }
  // If the worst letter has 0.9 and 800 of 1000 covered cells are common to both, this is 0.72.
  return likeness * double(common) / double(std::max<size_t>(either, 1));
}
