/*
 * Finds letters that stand one below another though their text direction runs across the page, and
 * rewrites their positions as if the text ran down. Glyphs are first grouped into parts, then one
 * direction of upright letters is chosen with the direction of its columns, and em sizes are
 * measured. Only then are the parts that lie in columns picked and turned, and at last overlapping
 * signs are shortened. The steps share the page, the parts and the measured sizes, so their order
 * is fixed; when no direction is mostly columns, the page stays as it was.
 */
#include "engine/words/upright_columns.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "engine/words/lines.h"

namespace {

// Glyphs that were drawn beside each other at one height, or one alone.
struct Part {
  // Indices of the page's glyphs, without the one at end. Parts follow each other without holes
  // and are never empty.
  uint32_t begin, end;
};

class UprightColumns {
 public:
  explicit UprightColumns(PageGlyphs& page) : page_(page) {}

  void Turn() {
    FindParts();
    if (!FindDirections()) return;
    Measure();
    // All parts are chosen before the first is turned. IsInColumn looks at the neighbours, and a
    // turned one would have another direction and a look that sizes_ has no entry for.
    std::vector<Part> columns;
    for (size_t i = 0; i < parts_.size(); i++) {
      if (IsInColumn(i)) columns.push_back(parts_[i]);
    }
    for (Part const& part : columns) Turn(part);
    NarrowSigns();
  }

 private:
  uint16_t DirectionOf(Part const& part) const { return page_.LookOf(page_.At(part.begin)).direction; }
  bool IsAlone(Part const& part) const { return part.end == part.begin + 1; }
  void FindParts();
  size_t Find(Direction const& direction) const;  // or how many there are
  bool FindDirections();
  void Measure();
  float SizeOf(Part const& part) const;
  Box CellOf(Part const& part) const;
  bool IsInColumn(size_t number) const;
  void Turn(Part const& part);
  void NarrowSigns();
  uint32_t TurnedLook(uint32_t look, float size);

  PageGlyphs& page_;
  std::vector<Part> parts_;
  // Indices into the page's directions, which mean something only after FindDirections returned
  // true.
  uint16_t across_ = 0, down_ = 0;                         // the directions of upright letters and of their columns
  // Has entries only for the looks that were there before turning.
  std::vector<float> sizes_;                               // for each look: of an em
  std::map<std::pair<uint32_t, float>, uint32_t> turned_;  // looks and sizes, with their looks in columns
};

void UprightColumns::FindParts() {
  for (uint32_t i = 0; i < page_.glyphs.size(); i++) {
    Glyph const& glyph = page_.At(i);
    if (i) {
      Glyph const& last = page_.At(i - 1);
      float const size = page_.LookOf(glyph).size;
      // At size 10, a glyph joins the part when its base is less than 3 away and it starts more
      // than 2 farther along. One drawn in the same place thus begins a new part.
      bool const isBeside = page_.LookOf(last).direction == page_.LookOf(glyph).direction &&
                            std::abs(glyph.base - last.base) < 0.3F * size && glyph.start > last.start + 0.2F * size;
      if (isBeside) {
        parts_.back().end++;
        continue;
      }
    }
    parts_.push_back({i, i + 1});
  }
}

size_t UprightColumns::Find(Direction const& direction) const {
  constexpr double kSame = 0.003;  // radians
  auto const isSame = [&](Direction const& other) {
    Point const turn = other.along - direction.along;
    // For vectors of length 1, so small a distance is nearly the angle between them.
    return std::hypot(turn.x, turn.y) < kSame && other.Up(direction.up) > 0;
  };
  return std::find_if(page_.directions.begin(), page_.directions.end(), isSame) - page_.directions.begin();
}

// False unless most letters stand in columns, but for those that run down.
bool UprightColumns::FindDirections() {
  size_t const count = page_.directions.size();
  std::vector<uint32_t> letters(count + 1), inColumns(count + 1);  // the last ones for other directions
  std::vector<size_t> acrossOf(count, SIZE_MAX);
  for (size_t i = 0; i < parts_.size(); i++) {
    Part const& part = parts_[i];
    if (page_.LookOf(page_.At(part.begin)).font->IsVertical()) {
      Direction const& direction = page_.directions[DirectionOf(part)];
      size_t& across = acrossOf[DirectionOf(part)];
      // Turns the direction of a vertical font back to that of its upright letters, the reverse of
      // how down is made below. The result is kept, even when it is the spare slot for directions
      // that the page lacks.
      if (across == SIZE_MAX) across = Find({direction.up, direction.along * -1});
      letters[across] += part.end - part.begin;
      inColumns[across] += part.end - part.begin;
      continue;
    }
    letters[DirectionOf(part)] += part.end - part.begin;
    auto const runsDown = [&](size_t above) {
      return above + 1 < parts_.size() && IsAlone(parts_[above]) && IsAlone(parts_[above + 1]) &&
             DirectionOf(parts_[above]) == DirectionOf(parts_[above + 1]) &&
             RunsDown(page_.At(parts_[above].begin), page_.At(parts_[above + 1].begin));
    };
    // Asks for both neighbours, so that the first and the last letter of a column count too; a
    // letter between two others still counts once.
    inColumns[DirectionOf(part)] += runsDown(i) || (i && runsDown(i - 1));
  }
  across_ = static_cast<uint16_t>(std::max_element(inColumns.begin(), inColumns.end() - 1) - inColumns.begin());
  // Half is not enough: of 10 letters, 5 in columns leave the page alone and 6 do not.
  if (inColumns[across_] * 2 <= letters[across_]) return false;
  Direction const across = page_.directions[across_], down{across.up * -1, across.along};
  down_ = static_cast<uint16_t>(Find(down));
  // The new direction gets the index count, which down_ already holds.
  if (down_ == count) page_.directions.push_back(down);
  return true;
}

// Ideographs are as wide as an em, whatever size their font says.
void UprightColumns::Measure() {
  sizes_.resize(page_.looks.size());
  for (Glyph const& glyph : page_.glyphs) {
    if (IsUpright(glyph)) sizes_[glyph.look] = std::max(sizes_[glyph.look], glyph.end - glyph.start);
  }
  for (size_t i = 0; i < sizes_.size(); i++) {
    // Looks without upright glyphs, such as those of digits, keep the size of their font.
    if (sizes_[i] == 0) sizes_[i] = page_.looks[i].size;
  }
}

// Numbers that stand upright take a square.
float UprightColumns::SizeOf(Part const& part) const {
  Glyph const &first = page_.At(part.begin), &last = page_.At(part.end - 1);
  float const size = sizes_[first.look];
  // Two digits that are 11 wide together at size 10 get a square of 11.
  return DirectionOf(part) == across_ ? std::max(size, last.end - first.start) : size;
}

// Along the column and up from it.
Box UprightColumns::CellOf(Part const& part) const {
  Glyph const &first = page_.At(part.begin), &last = page_.At(part.end - 1);
  float const size = SizeOf(part);
  if (DirectionOf(part) == down_) {
    return {first.start, first.base + kLowestInColumn * size, last.end, first.base + kHighestInColumn * size};
  }
  // A quarter turn: what was up is now backwards along the column. With base 100, size 10 and a
  // letter from 50 to 60, the cell goes from -108.8 to -98.8 along the column and from 50 to 60
  // across it.
  return {-first.base - kHighestInColumn * size, first.start, -first.base - kLowestInColumn * size, last.end};
}

bool UprightColumns::IsInColumn(size_t number) const {
  Part const& part = parts_[number];
  if (DirectionOf(part) != across_) return false;
  Glyph const& first = page_.At(part.begin);
  // These need no neighbour. Other parts, such as numbers, must be narrow and have a part close
  // before or behind them in the page's order.
  if (IsAlone(part) && (IsUpright(first) || first.kind == CharacterKind::Blank)) return true;
  constexpr double kWidest = 1.5, kFarthest = 1, kSameMiddle = 0.35;  // ems
  float const size = sizes_[first.look];
  Box const cell = CellOf(part);
  auto const isNear = [&](Part const& other) {
    Box const next = CellOf(other);
    // The larger difference is the distance on whichever side the neighbour lies; it is negative
    // where the cells overlap.
    double const gap = std::max(next.left - cell.right, cell.left - next.right),
                 shift = (next.bottom + next.top - cell.bottom - cell.top) / 2;
    return (DirectionOf(other) == down_ || DirectionOf(other) == across_) && next.Height() < kWidest * size &&
           std::abs(gap) < kFarthest * size && std::abs(shift) < kSameMiddle * size;
  };
  return cell.Height() < kWidest * size &&
         ((number && isNear(parts_[number - 1])) || (number + 1 < parts_.size() && isNear(parts_[number + 1])));
}

uint32_t UprightColumns::TurnedLook(uint32_t number, float size) {
  // The size belongs to the key, since wider numbers of the same look need larger squares. A new
  // entry gets the index that the look added below will have.
  auto const [known, isNew] = turned_.try_emplace({number, size}, static_cast<uint32_t>(page_.looks.size()));
  if (isNew) {
    // A copy, because glyphs outside the columns may still use the old look.
    GlyphLook look = page_.looks[number];
    look.size = size;
    look.ascent = kHighestInColumn * size;
    look.descent = kLowestInColumn * size;
    look.direction = down_;
    page_.looks.push_back(std::move(look));
  }
  return known->second;
}

// Numbers beside each other follow each other down the column, and each has the whole cell when it is marked.
void UprightColumns::Turn(Part const& part) {
  Box const cell = CellOf(part);
  float const size = SizeOf(part);
  // Puts the letter's reach, from 0.12 below the base to 0.88 above it, around the middle of the
  // cell. For a cell from 50 to 60 at size 10, the base is 55 - 3.8 = 51.2.
  auto const top = static_cast<float>(cell.left), step = static_cast<float>(cell.Width()) / (part.end - part.begin),
             base = static_cast<float>((cell.bottom + cell.top) / 2) - (kHighestInColumn + kLowestInColumn) / 2 * size;
  for (uint32_t i = part.begin; i < part.end; i++) {
    Glyph& glyph = page_.glyphs[i];
    glyph.look = TurnedLook(glyph.look, size);
    glyph.start = top + step * static_cast<float>(i - part.begin);
    glyph.end = glyph.next = glyph.start + step;
    glyph.base = base;
    glyph.isCutBefore = glyph.isCutBehind = false;
    if (page_.inks.empty()) continue;
    Box const ink = page_.inks[i];
    // The same quarter turn as in CellOf; top and bottom change places so that left stays the
    // smaller side.
    page_.inks[i] = {-ink.top, ink.left, -ink.bottom, ink.right};
  }
  // Pairs the first glyph with each other one, both ways; a letter alone adds nothing.
  for (uint32_t i = part.begin + 1; i < part.end; i++) page_.doubles.push_back({i, part.begin});
  for (uint32_t i = part.begin + 1; i < part.end; i++) page_.doubles.push_back({part.begin, i});
}

// Of brackets, commas and the like that follow each other, each has half a cell.
void UprightColumns::NarrowSigns() {
  for (size_t i = 1; i < page_.glyphs.size(); i++) {
    Glyph& sign = page_.glyphs[i - 1];
    Glyph const& next = page_.At(i);
    GlyphLook const& look = page_.LookOf(sign);
    bool const isNext = IsUpright(sign) && look.direction == down_ && page_.LookOf(next).direction == down_ &&
                        std::abs(next.base - sign.base) < 0.3F * look.size;
    // At size 10, a sign from 0 to 10 ends at 5 when the next begins there. One that begins at 4
    // or before counts as lying over the sign, which then keeps its length.
    if (isNext && next.start > sign.start + 0.4F * look.size && next.start < sign.end) {
      sign.end = sign.next = next.start;
    }
  }
}

}  // namespace

void TurnColumns(PageGlyphs& page) {
  // Without a single upright glyph nothing is measured, even if Latin letters run down the page.
  if (std::any_of(page.glyphs.begin(), page.glyphs.end(), IsUpright)) UprightColumns(page).Turn();
}
