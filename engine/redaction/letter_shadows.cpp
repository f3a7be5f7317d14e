/*
 * Finds where a picture repeats letters that lie in a redacted area, by sliding the shape of the
 * letters over the picture's sample values. SeenLettersIn runs the page once and gathers, for each
 * part of the area, the letters that lie mostly in it. ShadowsOf then sets up a search for each
 * part whose letters overlap the picture, reads the rows from the top and hands each one to every
 * search, which averages it into coarse cells. Find compares these averages, so it has to wait
 * until the rows are through. Results keep the order of the parts.
 */
#include "engine/redaction/letter_shadows.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "engine/base/cancel.h"
#include "engine/content/interpreter.h"
#include "engine/images/remade_image.h"
#include "engine/render/glyphs.h"

namespace {

// Gathers letters while the interpreter runs a page. found has one entry for each of area.Parts(),
// at the same index.
struct LettersInParts : Sink {
  explicit LettersInParts(RedactedArea const& area) : area(area), found(area.Parts().size()) {}

  unsigned Wishes() const override { return kText; }
  void TakeText(ShownText const& text) override {
    if (text.state.text.mode == TextRenderMode::Invisible) return;
    Ref<Font> const& font = text.state.text.font;
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      Matrix toPage = glyph;
      Path const* const outline = OutlineOf(*font, code, toPage);
      if (!outline || outline->IsEmpty()) return;
      Polygon const drawn = PolygonAround(Bounds(*outline), toPage);
      for (ConvexPart const* const part : area.PartsIn(BoundsOf(drawn))) {
        // A letter that the part covers by half or less is left out. The index is a difference of
        // pointers, so PartsIn has to hand out pointers into the very storage of Parts().
        if (part->ShareOf(drawn) > 0.5) Add(found[part - area.Parts().data()], {font, code, glyph}, drawn);
      }
    });
  }
  // Keeps at most 30 letters to draw, but the corners of all of them, since the final place has to
  // surround the whole text. The height is the side from corner 1 to corner 2, which relies on the
  // order PolygonAround lists them in.
  static void Add(SeenLetters& letters, SeenLetters::Letter letter, Polygon const& drawn) {
    constexpr size_t kEnough = 30;
    if (letters.first.size() < kEnough) letters.first.push_back(std::move(letter));
    letters.corners.insert(letters.corners.end(), drawn.begin(), drawn.end());
    Point const up = drawn[2] - drawn[1];
    letters.height = std::max(letters.height, std::hypot(up.x, up.y));
  }

  RedactedArea const& area;
  std::vector<SeenLetters> found;
};

// Compares the letters of one part with what a picture shows around them, in cells that are small beside them.
class ShadowSearch {
 public:
  // Lays out the grid and draws the letters into it. After an early return seenCells_ stays empty,
  // so End is 0, Take ignores the rows and Find returns nothing. The letters are kept by reference
  // and must outlive the search.
  ShadowSearch(SeenLetters const& letters, Matrix const& toSamples) : letters_(letters), toSamples_(toSamples) {
    // With letters 24 high and 2 samples to a unit of the page, a cell is 2 units or 4 samples
    // wide. It never gets smaller than one sample, or some cells would receive none.
    double const cell = letters.height / kCellsPerLetter;
    cellWidth_ = std::max(1.0, cell * std::hypot(toSamples.a, toSamples.c));
    cellHeight_ = std::max(1.0, cell * std::hypot(toSamples.b, toSamples.d));
    Matrix const toCells = toSamples * Matrix::Scale(1 / cellWidth_, 1 / cellHeight_);
    constexpr int kFar = 1 << 16;
    Box const around = BoundsOf(letters.corners).Transformed(toCells);
    // Turns down places too far off and grids of more than about a million cells. The negated
    // comparison turns down NaN as well.
    if (!Box{-kFar, -kFar, kFar, kFar}.Contains({around.left, around.bottom}) ||
        !(around.Height() * around.Width() < kMostCells))
      return;
    GlyphDrawer drawer;
    std::vector<std::unique_ptr<GlyphMask const>> masks;
    for (auto const& [font, code, glyph] : letters.first) {
      std::unique_ptr<GlyphMask const> mask =
          drawer.Draw(ShapeOf(*font, code, glyph * toCells), 0, 0, {-kFar, -kFar, kFar, kFar}, GlyphEdges::Smooth);
      if (!mask) continue;
      box_.Add({mask->left, mask->top, mask->left + mask->width, mask->top + mask->height});
      masks.push_back(std::move(mask));
    }
    if (box_.IsEmpty()) return;
    letterCells_.resize(size_t(box_.Width()) * box_.Height());
    for (auto const& mask : masks) {
      for (int i = 0; i < mask->width * mask->height; i++) {
        int const x = mask->left + i % mask->width - box_.left, y = mask->top + i / mask->width - box_.top;
        uint8_t& cell = letterCells_[size_t(y) * box_.Width() + x];
        cell = std::max(cell, mask->coverage[i]);
      }
    }
    // The margin lets WayTo shift the letters by up to kReach cells each way without leaving
    // seenCells_.
    seen_ = {box_.left - kReach, box_.top - kReach, box_.right + kReach, box_.bottom + kReach};
    seenCells_.resize(size_t(seen_.Width()) * seen_.Height());
  }

  // The rows of the picture that tell something.
  double Begin() const { return seen_.top * cellHeight_; }
  double End() const { return seenCells_.empty() ? 0 : seen_.bottom * cellHeight_; }

  void Take(std::vector<uint16_t> const& row, int64_t number) {
    if (number < Begin() || number >= End()) return;
    int const y = static_cast<int>(number / cellHeight_) - seen_.top;
    auto const end = static_cast<int64_t>(std::min(seen_.right * cellWidth_, double(row.size())));
    for (auto column = static_cast<int64_t>(std::max(0.0, seen_.left * cellWidth_)); column < end; column++) {
      int const x = static_cast<int>(column / cellWidth_) - seen_.left;
      if (x < 0 || x >= seen_.Width() || y < 0 || y >= seen_.Height()) continue;
      Cell& cell = seenCells_[size_t(y) * seen_.Width() + x];
      cell.sum += row[column];
      cell.count++;
    }
  }

  std::optional<Polygon> Find() const;

 private:
  std::optional<Point> WayTo(std::vector<uint8_t> const& letterCells) const;  // in samples
  bool AreAcrossSamples() const;
  bool ChangesAlongLetters(std::vector<uint8_t> const& letterCells, int right, int down) const;
  bool IsSameAlongLetters() const;
  static constexpr int kCellsPerLetter = 12, kReach = 18;  // shadows lie up to one and a half heights away
  static constexpr size_t kMostCells = 1 << 20;
  struct Cell {
    double sum = 0;
    int count = 0;
  };

  SeenLetters const& letters_;
  Matrix const toSamples_;
  double cellWidth_, cellHeight_;     // in samples
  PixelBox box_, seen_;               // in cells
  std::vector<uint8_t> letterCells_;  // how much of each they cover
  std::vector<Cell> seenCells_;
};

// How alike two rows of numbers are, whatever their units: 1 or -1 where the one tells the other, 0 where it does not.
class Likeness {
 public:
  void Add(double a, double b) {
    count_++;
    a_ += a, b_ += b, aa_ += a * a, bb_ += b * b, ab_ += a * b;
  }
  int Count() const { return static_cast<int>(count_); }
  // The correlation coefficient, from running sums. The pairs (0, 10) and (255, 20) give 2 * 5100
  // - 255 * 30 = 2550 over the root of 65025 * 100, also 2550, so 1. A constant row has no spread
  // and gives 0.
  double Value() const {
    double const spread = (count_ * aa_ - a_ * a_) * (count_ * bb_ - b_ * b_);
    return spread > 1e-6 ? (count_ * ab_ - a_ * b_) / std::sqrt(spread) : 0;
  }

 private:
  double count_ = 0, a_ = 0, b_ = 0, aa_ = 0, bb_ = 0, ab_ = 0;
};

// The same letters a little out of focus.
std::vector<uint8_t> Softened(std::vector<uint8_t> const& cells, int width) {
  auto const size = static_cast<int>(cells.size());
  std::vector<uint8_t> soft(cells.size());
  for (int i = 0; i < size; i++) {
    int sum = 0;
    for (int const down : {-width, 0, width}) {
      for (int const right : {-1, 0, 1}) {
        bool const isIn = i % width + right >= 0 && i % width + right < width && i + down >= 0 && i + down < size;
        if (isIn) sum += cells[i + down + right];
      }
    }
    soft[i] = static_cast<uint8_t>(sum / 9);
  }
  return soft;
}

// Judged by the baseline of the first letter, so there must be one; a filled seenCells_ implies
// it.
bool ShadowSearch::AreAcrossSamples() const {
  Matrix const& glyph = letters_.first[0].glyph;
  Point const line = toSamples_.Direction({glyph.a, glyph.b});
  return std::abs(line.x) > std::abs(line.y);
}

// Any band across a background looks like a line of letters, until one compares what changes along these.
bool ShadowSearch::ChangesAlongLetters(std::vector<uint8_t> const& letterCells, int right, int down) const {
  constexpr double kLeast = 0.4;
  bool const isAcross = AreAcrossSamples();
  int const length = isAcross ? box_.Width() : box_.Height(), height = isAcross ? box_.Height() : box_.Width();
  Likeness changes;
  for (int up = 0; up < height; up++) {
    std::vector<std::pair<double, double>> line;
    double letterSum = 0, seenSum = 0;
    for (int along = 0; along < length; along++) {
      int const x = isAcross ? along : up, y = isAcross ? up : along;
      Cell const& cell = seenCells_[size_t(y + kReach + down) * seen_.Width() + x + kReach + right];
      if (!cell.count) continue;
      line.emplace_back(letterCells[size_t(y) * box_.Width() + x], cell.sum / cell.count);
      letterSum += line.back().first;
      seenSum += line.back().second;
    }
    // Taking its own mean from each line leaves only what varies along the text. An even band
    // behind a whole line becomes zeros and adds nothing to the likeness.
    for (auto const& [letter, seen] : line) changes.Add(letter - letterSum / line.size(), seen - seenSum / line.size());
  }
  return std::abs(changes.Value()) > kLeast;
}

// Tries each shift by whole cells up to kReach, including none at all, and returns the best that
// passes the tests. The sign of the likeness is dropped, since letters may show lighter or darker
// than their surroundings.
std::optional<Point> ShadowSearch::WayTo(std::vector<uint8_t> const& letterCells) const {
  constexpr size_t kEnough = 800;  // cells
  constexpr double kLeast = 0.65, kLeastOfOne = 0.9, kFartherIsWorse = 0.1, kSeen = 0.8;
  size_t const width = box_.Width();
  // About 800 cells are compared at each shift. A step that shares a divisor with the width would
  // skip some columns altogether: for 100 columns and 80 rows it starts at 10 and moves on to 11.
  size_t step = std::max<size_t>(letterCells.size() / kEnough, 1);
  while (std::gcd(step, width) > 1) step++;                        // so that all columns have some
  double best = letters_.first.size() > 1 ? kLeast : kLeastOfOne;  // much of a photograph looks like an "i"
  std::optional<Point> way;
  for (int down = -kReach; down <= kReach; down++) {
    EndIfCancelled(int64_t{kReach} * 2 * kEnough);
    for (int right = -kReach; right <= kReach; right++) {
      Likeness likeness;
      for (size_t i = 0; i < letterCells.size(); i += step) {
        size_t const x = i % width + kReach + right, y = i / width + kReach + down;
        Cell const& cell = seenCells_[y * seen_.Width() + x];
        if (cell.count) likeness.Add(letterCells[i], cell.sum / cell.count);
      }
      // About 80% of the letters' cells must have samples, lest a few at the edge of the picture
      // agree by chance.
      if (likeness.Count() * step < kSeen * letterCells.size()) continue;
      // A shift of 18 cells straight to one side costs 0.1, so the nearer of two similar matches
      // wins. ChangesAlongLetters visits all cells and therefore runs only for a new best.
      double const value = std::abs(likeness.Value()) - kFartherIsWorse * std::hypot(right, down) / kReach;
      if (value <= best || !ChangesAlongLetters(letterCells, right, down)) continue;
      best = value;
      way = {right * cellWidth_, down * cellHeight_};
    }
  }
  return way;
}

// Blurred letters, too, fade away at the ends of a word.
bool ShadowSearch::IsSameAlongLetters() const {
  constexpr double kSame = 0.25;  // of the highest value
  bool const isAcross = AreAcrossSamples();
  int const length = isAcross ? box_.Width() : box_.Height(), height = isAcross ? box_.Height() : box_.Width();
  if (length < height) return false;  // single letters may be as even as a box
  double highest = 0, change = 0;
  for (int up = 0; up < height; up++) {
    Limits values{std::numeric_limits<double>::max(), 0};
    for (int along = 0; along < length; along++) {
      int const x = kReach + (isAcross ? along : up), y = kReach + (isAcross ? up : along);
      Cell const& cell = seenCells_[size_t(y) * seen_.Width() + x];
      double const value = cell.count ? cell.sum / cell.count : 0;
      values = {std::min(values.low, value), std::max(values.high, value)};
    }
    highest = std::max(highest, values.high);
    change = std::max(change, values.high - values.low);
  }
  return change < kSame * highest;
}

// Tries the sharp letters first, then softened ones for a blurred shadow. Evenness comes last, as
// its answer is that nothing is shown, which must not win over a shadow that can be found.
std::optional<Polygon> ShadowSearch::Find() const {
  if (seenCells_.empty()) return {};
  std::optional<Matrix> const toPage = toSamples_.Inverse();
  std::optional<Point> way = WayTo(letterCells_);
  if (!way) way = WayTo(Softened(letterCells_, box_.Width()));
  if (!way && IsSameAlongLetters()) return Polygon();
  if (!way || !toPage) return {};
  Matrix const& glyph = letters_.first[0].glyph;
  double const size = std::hypot(glyph.a, glyph.b);
  // Turns the baseline level, so that the box around the shifted corners follows turned text
  // instead of standing upright around it. It grows by a twelfth of the height, since shifts are
  // only known to whole cells.
  Matrix const toLine{glyph.a / size, -glyph.b / size, glyph.b / size, glyph.a / size, 0, 0};
  Box around = Box::Empty();
  for (Point const corner : letters_.corners) around.Add(toLine(corner + toPage->Direction(*way)));
  return PolygonAround(around.Grown(letters_.height / kCellsPerLetter), toLine.Inverse().value_or(Matrix()));
}

}  // namespace

std::optional<Matrix> ToSamples(Matrix const& place, PictureShape const& shape) {
  std::optional<Matrix> const back = place.Inverse();
  if (!back) return {};
  // The place maps a unit square with y growing upwards, but rows count from the top: with 100
  // rows, y = 1 becomes 0 and y = 0 becomes 100.
  return *back * Matrix{double(shape.width), 0, 0, -double(shape.height), 0, double(shape.height)};
}

std::vector<SeenLetters> SeenLettersIn(Document& document, QorObj page, RedactedArea const& area) {
  LettersInParts letters(area);
  Interpreter(document, letters).RunPage(page);
  return std::move(letters.found);
}

std::vector<std::optional<Polygon>> ShadowsOf(std::vector<SeenLetters> const& letters, Image const& image,
                                              Matrix const& place) {
  std::vector<std::optional<Polygon>> shadows(letters.size());
  std::unique_ptr<RowReader> const rows = WidenRows(image);
  PictureShape const& shape = rows->Shape();
  std::optional<Matrix> const toSamples = ToSamples(place, shape);
  if (!toSamples) return shadows;
  Box const picture{0, 0, double(shape.width), double(shape.height)};
  std::vector<std::pair<size_t, ShadowSearch>> searches;
  double end = 0;
  for (size_t i = 0; i < letters.size(); i++) {
    Box const around = BoundsOf(letters[i].corners);
    if (around.IsEmpty() || around.Transformed(*toSamples).Intersection(picture).IsEmpty()) continue;
    searches.emplace_back(i, ShadowSearch(letters[i], *toSamples));
    end = std::max(end, searches.back().second.End());
  }
  std::vector<uint8_t> samples(shape.RowBytes());
  std::vector<uint16_t> row(shape.width);
  bool const isInverted = image.decode[0].low > image.decode[0].high;
  for (int64_t number = 0; number < end && rows->Next(samples.data()); number++) {
    EndIfCancelled(static_cast<int64_t>(samples.size()));
    for (uint32_t x = 0; x < shape.width; x++) {
      uint8_t const* const sample = &samples[size_t{x} * shape.components];
      int const sum = std::accumulate(sample, sample + shape.components, 0);
      // Inverted samples are turned back, a sum of 60 in three components into 765 - 60 = 705. The
      // likeness would not mind, but IsSameAlongLetters measures changes against the highest
      // value.
      row[x] = static_cast<uint16_t>(isInverted ? 255 * shape.components - sum : sum);
    }
    for (auto& [part, search] : searches) search.Take(row, number);
  }
  for (auto const& [part, search] : searches) shadows[part] = search.Find();
  return shadows;
}
