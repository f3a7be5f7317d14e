#include "engine/redaction/blanked_image.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/images/remade_image.h"
#include "engine/objects/object.h"

namespace {

std::vector<ConvexPart> InSamples(std::vector<Polygon> const& area, Matrix const& place, PictureShape const& shape) {
  std::vector<ConvexPart> parts;
  std::optional<Matrix> const toSamples = ToSamples(place, shape);
  if (!toSamples) return parts;
  for (Polygon const& part : area) {
    Polygon corners;
    for (Point const corner : part) corners.push_back((*toSamples)(corner));
    parts.emplace_back(corners);
  }
  return parts;
}

// One sample of a row with so many bits.
uint32_t SampleIn(uint8_t const* row, uint64_t index, int bits) {
  if (bits == 16) return row[2 * index] << 8 | row[2 * index + 1];
  uint64_t const bit = index * bits;
  return row[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
}

void PutSample(uint8_t* row, uint64_t index, int bits, uint32_t value) {
  if (bits == 16) {
    row[2 * index] = static_cast<uint8_t>(value >> 8);
    row[2 * index + 1] = static_cast<uint8_t>(value);
    return;
  }
  uint64_t const bit = index * bits, shift = 8 - bits - bit % 8;
  uint32_t const mask = ((1 << bits) - 1) << shift;
  row[bit / 8] = static_cast<uint8_t>((row[bit / 8] & ~mask) | (value << shift & mask));
}

// Samples that are large on the page become several: else more would go than the area covers.
class FinerRows : public RowReader {
 public:
  FinerRows(std::unique_ptr<RowReader> rows, Matrix const& place) : RowReader(rows->Shape()), rows_(std::move(rows)) {
    PictureShape const& old = rows_->Shape();
    across_ = TimesFor(std::hypot(place.a, place.b), old.width);
    down_ = TimesFor(std::hypot(place.c, place.d), old.height);
    shape_.width *= across_;
    shape_.height *= down_;
    row_.resize(old.RowBytes());
  }

  bool Next(uint8_t* row) override {
    if (across_ == 1 && down_ == 1) return rows_->Next(row);
    if (next_ == shape_.height) return false;  // however often somebody asks
    if (next_++ % down_ == 0 && !rows_->Next(row_.data())) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    for (uint32_t column = 0; column < shape_.width; column++) {
      for (uint32_t i = 0; i < shape_.components; i++) {
        uint32_t const sample = SampleIn(row_.data(), uint64_t{column / across_} * shape_.components + i, shape_.bits);
        PutSample(row, uint64_t{column} * shape_.components + i, shape_.bits, sample);
      }
    }
    return true;
  }

 private:
  static uint32_t TimesFor(double length, uint32_t samples) {
    constexpr double kLarge = 2, kFine = 1, kMost = 4096;  // points, and samples that there are then
    if (!(length / samples > kLarge) || samples > kMost) return 1;
    return static_cast<uint32_t>(std::max(1.0, std::min(std::ceil(length / samples / kFine), kMost / samples)));
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
  uint32_t across_, down_, next_ = 0;
};

class BlankedRows : public RowReader {
 public:
  // `blank` has a sample for each component. The samples that are left are noted where somebody asks for them.
  BlankedRows(std::unique_ptr<RowReader> rows, std::vector<ConvexPart> parts, std::vector<uint32_t> blank,
              std::vector<bool>* left = nullptr)
      : RowReader(rows->Shape()),
        rows_(std::move(rows)),
        parts_(std::move(parts)),
        blank_(std::move(blank)),
        left_(left) {}

  bool Next(uint8_t* row) override {
    constexpr int64_t kPerByte = 20;
    EndIfCancelled(int64_t(shape_.RowBytes()) * kPerByte);
    if (!rows_->Next(row)) return false;
    std::vector<std::pair<uint32_t, uint32_t>> gone;
    for (ConvexPart const& part : parts_) gone.push_back(ColumnsOf(part, next_));
    if (left_) NoteLeft(row, gone);
    for (auto const& [first, end] : gone) {
      for (uint32_t column = first; column < end; column++) {
        for (uint32_t i = 0; i < shape_.components; i++) {
          uint64_t const index = uint64_t{column} * shape_.components + i;
          hasChanged_ = hasChanged_ || SampleIn(row, index, shape_.bits) != blank_[i];
          PutSample(row, index, shape_.bits, blank_[i]);
        }
      }
    }
    next_++;
    return true;
  }

  bool HasChanged() const { return hasChanged_; }  // any sample of the rows up to here

 private:
  // All that the part touches in the row.
  std::pair<uint32_t, uint32_t> ColumnsOf(ConvexPart const& part, uint32_t row) const {
    constexpr double kEdge = 1e-6;  // what is nearer only looks touched
    double const top = row + kEdge, bottom = row + 1 - kEdge;
    double low = shape_.width, high = 0;
    Polygon const& corners = part.Corners();
    for (size_t i = 0; i < corners.size(); i++) {
      Point a = corners[i], b = corners[(i + 1) % corners.size()];
      if (a.y > b.y) std::swap(a, b);
      if (b.y < top || a.y > bottom) continue;
      auto const at = [&](double y) { return b.y > a.y ? a.x + (b.x - a.x) * ((y - a.y) / (b.y - a.y)) : a.x; };
      for (double const x : {a.y >= top ? a.x : at(top), b.y <= bottom ? b.x : at(bottom)}) {
        low = std::min(low, x);
        high = std::max(high, x);
      }
    }
    auto const column = [this](double x) { return static_cast<uint32_t>(std::clamp(x, 0.0, double(shape_.width))); };
    return {column(std::floor(low + kEdge)), column(std::ceil(high - kEdge))};
  }

  void NoteLeft(uint8_t const* row, std::vector<std::pair<uint32_t, uint32_t>> gone) {
    std::sort(gone.begin(), gone.end());
    gone.emplace_back(shape_.width, shape_.width);
    uint32_t column = 0;
    for (auto const& [first, end] : gone) {
      for (; column < first; column++) (*left_)[SampleIn(row, column, shape_.bits)] = true;
      column = std::max(column, end);
    }
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<ConvexPart> const parts_;
  std::vector<uint32_t> const blank_;
  std::vector<bool>* const left_;
  uint32_t next_ = 0;
  bool hasChanged_ = false;
};

bool IsInk(ColorSpace const& space) {
  return space.Components() == 4 || space.Family() == Names::Separation || space.Family() == Names::DeviceN;
}

// What a component of paper is: no ink, or the lightest color.
double PaperOf(ColorSpace const& space, int component) {
  Limits const limits = space.ComponentLimits()[component];
  if (IsInk(space)) return limits.low;
  return space.Family() == Names::Lab && component > 0 ? limits.Clip(0) : limits.high;
}

uint32_t HighestSample(Image const& image) { return (1u << image.shape.bits) - 1; }

// Paper, and nothing of masks.
std::vector<uint32_t> BlankOf(Image const& image, bool isOpacity) {
  std::vector<uint32_t> blank;
  for (int i = 0; i < image.shape.components; i++) {
    auto const [low, high] = image.decode[i];
    double const black = image.space && IsInk(*image.space) ? 1 : 0;
    double const paper = image.space ? PaperOf(*image.space, i) : 1;
    double const wanted = isOpacity ? black : paper;
    double const part = high == low ? 0 : Limits().Clip((wanted - low) / (high - low));
    blank.push_back(static_cast<uint32_t>(std::lround(part * HighestSample(image))));
  }
  return blank;
}

struct Palette {
  std::string colors;
  uint32_t paper = 0;  // a sample
};

// Paper, as palettes with such colors have it.
std::string WhiteOf(ColorSpace const& base) {
  std::string white;
  for (int i = 0; i < base.Components(); i++) {
    Limits const limits = base.ComponentLimits()[i];
    double const part = (PaperOf(base, i) - limits.low) / (limits.high - limits.low);
    white += static_cast<char>(std::lround(part * 255));
  }
  return white;
}

// The color that each sample has.
std::vector<size_t> IndexesOf(Image const& image) {
  auto const [low, high] = image.decode[0];
  size_t const samples = size_t{1} << image.shape.bits, colors = image.space->Palette().size();
  Limits const indexes{0, double(colors / image.space->Base()->Components()) - 1};
  std::vector<size_t> all;
  for (size_t i = 0; i < samples; i++) {
    all.push_back(static_cast<size_t>(indexes.Clip(low + i * ((high - low) / (samples - 1))) + 0.5));
  }
  return all;
}

// The colors that these samples have, and paper in the place of all others. Where there is no place for it, the
// lightest color stands for paper.
Palette PaletteWithout(Image const& image, std::vector<bool> const& samples) {
  std::vector<uint8_t> const& old = image.space->Palette();
  ColorSpace const& base = *image.space->Base();
  size_t const components = base.Components(), count = old.size() / components;
  std::string const white = WhiteOf(base);
  auto const [low, high] = image.decode[0];
  double const step = (high - low) / (samples.size() - 1);
  std::vector<size_t> const indexOf = IndexesOf(image);
  std::vector<bool> isLeft(count);
  for (size_t i = 0; i < samples.size(); i++) {
    if (samples[i]) isLeft[indexOf[i]] = true;
  }
  Palette palette;
  std::vector<int> darkness;
  for (size_t i = 0; i < count; i++) {
    std::string const color = isLeft[i] ? std::string(&old[i * components], &old[i * components] + components) : white;
    palette.colors += color;
    int& sum = darkness.emplace_back();
    for (size_t k = 0; k < components; k++) sum += std::abs(uint8_t(color[k]) - uint8_t(white[k]));
  }
  for (uint32_t i = 0; i < samples.size(); i++) {
    if (darkness[indexOf[i]] < darkness[indexOf[palette.paper]]) palette.paper = i;
  }
  bool const hasRoom =
      low == 0 && step == 1 &&
      std::find(samples.begin() + std::min(count, samples.size()), samples.end(), true) == samples.end();
  if (hasRoom && count < samples.size() && darkness[indexOf[palette.paper]] > 0) {
    palette.paper = static_cast<uint32_t>(count);
    palette.colors += white;
  }
  return palette;
}

QorObj SpaceWith(Palette const& palette, ColorSpace const& old, QorDoc store) {
  QorObj const space = Copy(old.Object(), store, Indirect::No);
  PutItem(space, 2, NewInteger({}, static_cast<int32_t>(palette.colors.size() / old.Base()->Components()) - 1));
  PutItem(space, 3, NewString({}, palette.colors));
  return space;
}

// ---- Letters that an area cuts off ----------------------------------------------------------------------------------

constexpr int kDark = 4, kPale = 32;  // parts

// Tells ink from paper.
class Ink {
 public:
  // What differs from blank by one part of so many of what it may.
  Ink(Image const& image, std::vector<uint32_t> const& blank, int parts) : parts_(parts), blank_(blank) {
    if (!image.space || !image.space->IsIndexed()) return;
    std::vector<uint8_t> const& colors = image.space->Palette();
    std::string const white = WhiteOf(*image.space->Base());
    for (size_t const index : IndexesOf(image)) {
      bool isDark = false;
      for (size_t i = 0; i < white.size(); i++) {
        isDark = isDark || std::abs(colors[index * white.size() + i] - uint8_t(white[i])) > 255 / parts_;
      }
      isDark_.push_back(isDark);
    }
  }

  bool IsAt(uint8_t const* row, int64_t column, PictureShape const& shape) const {
    if (!isDark_.empty()) return isDark_[SampleIn(row, column, shape.bits)];
    uint32_t const highest = (uint64_t{1} << shape.bits) - 1;
    for (uint32_t i = 0; i < shape.components; i++) {
      uint32_t const sample = SampleIn(row, column * shape.components + i, shape.bits);
      if (std::max(sample, blank_[i]) - std::min(sample, blank_[i]) > highest / parts_) return true;
    }
    return false;
  }

 private:
  int const parts_;
  std::vector<uint32_t> const& blank_;
  std::vector<bool> isDark_;  // samples that are indexes
};

// What a picture shows in a part and around it. All places are counted in samples along the text and across it.
class LettersAround {
 public:
  // A word that was recognised up to half a line above or below the printed one is looked for farther around.
  enum class Print : uint8_t { Inside, Beside };
  LettersAround(Box const& part, double reach, TextInPart const& text, Matrix const& toSamples,
                PictureShape const& shape, Print print)
      : print_(print),
        hasCells_(text.hasCells),
        hasSignsAbove_(text.hasSignsAbove),
        isTurned_(!text.ends.empty() && IsAcross(toSamples.Direction(text.ends[0].to - text.ends[0].from))),
        reach_(static_cast<int64_t>(reach)),
        left_(FloorOf(Turned(part).left)),
        right_(CeilingOf(Turned(part).right)),
        top_(FloorOf(Turned(part).bottom)),  // rows are counted from the top
        bottom_(CeilingOf(Turned(part).top)) {
    Box around = Box{double(left_), double(top_), double(right_), double(bottom_)}.Grown(double(reach_));
    if (hasCells_) {
      double const letters = 2 * double(bottom_ - top_);
      around.left -= letters;
      around.right += letters;
    }
    for (WordEnd const& end : text.ends) {
      auto const along = [&](Point point) {
        point = toSamples(point);
        return isTurned_ ? point.y : point.x;
      };
      ends_.push_back({along(end.from), along(end.to), along(end.begin), along(end.end), along(end.next)});
      for (double const place : {ends_.back().from, ends_.back().to}) {
        around.left = std::min(around.left, place);
        around.right = std::max(around.right, place);
      }
    }
    near_ = {around.left, around.right};
    for (Between const& end : ends_) {
      around.left = std::min(around.left, end.next);
      around.right = std::max(around.right, end.next);
    }
    around = around.Intersection(Turned({0, 0, double(shape.width), double(shape.height)}));
    firstAlong_ = FloorOf(around.left);
    firstAcross_ = FloorOf(around.bottom);
    along_ = CeilingOf(around.right) - firstAlong_;
    across_ = CeilingOf(around.top) - firstAcross_;
  }

  int64_t End() const { return isTurned_ ? firstAlong_ + along_ : firstAcross_ + across_; }  // the row behind the last

  void Take(uint8_t const* row, int64_t number, Ink const& ink, PictureShape const& shape) {
    if (number < (isTurned_ ? firstAlong_ : firstAcross_) || number >= End()) return;
    ink_.resize(along_ * across_);
    int64_t const first = isTurned_ ? firstAcross_ : firstAlong_, count = isTurned_ ? across_ : along_;
    for (int64_t i = 0; i < count; i++) {
      if (!ink.IsAt(row, first + i, shape)) continue;
      ink_[isTurned_ ? i * along_ + number - firstAlong_ : (number - firstAcross_) * along_ + i] = true;
    }
    if (number + 1 == End()) FindRests();
  }

  bool LieBeside() { return FoundRests().lieBeside; }
  bool ArePlain() { return FoundRests().arePlain; }  // else the rests are those that were found inside

  // The part with so many times the rests of letters.
  Box WithRests(double times) {
    Rests const& rests = FoundRests();
    return Turned({left_ - times * rests.left, top_ - times * rests.top, right_ + times * rests.right,
                   bottom_ + times * rests.bottom});
  }

 private:
  struct Rests {
    int64_t left = 0, top = 0, right = 0, bottom = 0;
    bool lieBeside = false, arePlain = true;
  };
  struct Between {
    double from, to, begin, end, next;
  };
  struct Run {
    int64_t row, begin, end;
  };
  struct Rows {
    int64_t begin, end;
  };

  static bool IsAcross(Point way) { return std::abs(way.y) > std::abs(way.x); }
  static int64_t FloorOf(double place) { return static_cast<int64_t>(std::floor(place)); }
  static int64_t CeilingOf(double place) { return static_cast<int64_t>(std::ceil(place)); }
  Box Turned(Box const& box) const { return isTurned_ ? Box{box.bottom, box.left, box.top, box.right} : box; }

  Rests const& FoundRests() {
    if (!rests_) FindRests();  // the picture ends early
    return *rests_;
  }

  void FindRests() {
    ink_.resize(along_ * across_);
    if (!ends_.empty()) DropRules();
    int64_t const height = bottom_ - top_;
    bool const isInside = print_ == Print::Inside;
    std::vector<bool> const rows = RowsOfLetters(isInside ? 0 : (right_ - left_) / kSpecks),
                            columns = Filled(true, top_, bottom_, 0);
    auto const restOf = [&](int step, int64_t least) {
      return RestOf(rows, top_ - firstAcross_, bottom_ - firstAcross_, step, least);
    };
    Rests& rests = rests_.emplace();
    Rows line{top_, bottom_};
    if (isInside) {
      rests.top = restOf(-1, reach_);
      rests.bottom = restOf(1, reach_);
      rests.lieBeside = !ends_.empty() && LieBeside(rows, rests);
    } else {
      std::optional<Rows> const found = PrintedLine();
      rests.arePlain = found || IsBetweenLines(RowsOfLetters(0));
      line = found.value_or(Rows{top_ - restOf(-1, height / kTip), bottom_ + restOf(1, height / kTip)});
      rests.top = std::max<int64_t>(top_ - line.begin, 0);
      rests.bottom = std::max<int64_t>(line.end - bottom_, 0);
    }
    if (hasSignsAbove_) rests.top = WithSignsAbove(rows, rests.top);
    rests.left = RestOf(columns, left_ - firstAlong_, right_ - firstAlong_, -1, reach_);
    rests.right = RestOf(columns, left_ - firstAlong_, right_ - firstAlong_, 1, reach_);
    // Where lines lie close, others reach into the part.
    int64_t const edge = isInside ? height / 5 : 0;
    std::vector<bool> const letters =
        ends_.empty() ? columns : Filled(true, line.begin + edge, line.end - edge, height / 32);
    if (hasCells_) {
      rests.left = WithWholeCell(-1, rests.left);
      rests.right = WithWholeCell(1, rests.right);
    }
    for (Between const& end : hasCells_ ? std::vector<Between>() : ends_) {
      bool const isRight = end.to > end.from;
      int64_t& rest = isRight ? rests.right : rests.left;
      rest = std::max<int64_t>(WithWholeWord(letters, end, RestUpToBlank(letters, end).value_or(rest)), 0);
    }
    ink_ = {};
  }

  // Whether each column, or row, has more samples of ink than so many from one place across it to another.
  std::vector<bool> Filled(bool areColumns, int64_t begin, int64_t end, int64_t least) const {
    int64_t const first = areColumns ? firstAcross_ : firstAlong_, size = areColumns ? across_ : along_;
    begin = std::clamp<int64_t>(begin - first, 0, size);
    end = std::clamp<int64_t>(end - first, 0, size);
    std::vector<bool> filled(areColumns ? along_ : across_);
    for (size_t i = 0; i < filled.size(); i++) {
      int64_t count = 0;
      for (int64_t k = begin; k < end && count <= least; k++)
        count += ink_[areColumns ? k * along_ + i : i * along_ + k];
      filled[i] = count > least;
    }
    return filled;
  }

  // Not those that are dark all along a word, as the darker half of a button is.
  std::vector<bool> RowsOfLetters(int64_t least) const {
    constexpr double kAll = 0.97;
    int64_t const width = right_ - left_;
    std::vector<bool> rows = Filled(false, left_, right_, least);
    if (width < bottom_ - top_) return rows;  // a single letter may be so, too
    std::vector<bool> const background = Filled(false, left_, right_, static_cast<int64_t>(kAll * double(width)));
    for (size_t i = 0; i < rows.size(); i++) rows[i] = rows[i] && !background[i];
    return rows;
  }

  // Whether the part has the edges of lines, and none of which it has the most.
  bool IsBetweenLines(std::vector<bool> const& rows) const {
    constexpr double kMost = 0.6, kFar = 0.35;  // of the part
    auto const size = static_cast<int64_t>(rows.size());
    int64_t const top = top_ - firstAcross_, bottom = bottom_ - firstAcross_, height = bottom - top;
    bool hasEdges = false;
    for (int64_t begin = 0, end = 0; begin < size; begin = end + 1) {
      for (end = begin; end < size && rows[end];) end++;
      int64_t const inside = std::min(end, bottom) - std::max(begin, top);
      if (inside < std::max<int64_t>(height / kTip, 1)) continue;
      hasEdges = true;
      bool const goesFar = double(std::max(top - begin, end - bottom)) >= kFar * double(height);
      if ((!goesFar && 2 * inside > end - begin) || double(inside) > kMost * double(height)) return false;
    }
    return hasEdges;
  }

  // Whether letters go on beyond an edge of the part, farther than they are recognised beside what is printed, or
  // beyond both.
  bool LieBeside(std::vector<bool> const& rows, Rests const& rests) const {
    int64_t const top = top_ - firstAcross_, bottom = bottom_ - firstAcross_;
    auto const goesOn = [&](int64_t outside, int64_t inside) {
      return outside >= 0 && outside < across_ && rows[outside] && rows[inside];
    };
    bool const above = goesOn(top - 1, top), below = goesOn(bottom, bottom - 1);
    return (above && below) || (above && !rests.top) || (below && !rests.bottom);
  }

  // That of which the part has the most, or two of which it has about as much. Nothing where no line is plain to see.
  std::optional<Rows> PrintedLine() const {
    constexpr double kPlain = 0.8, kAlike = 0.7, kLowest = 0.3, kHighest = 1.1;  // the last two of the height
    std::vector<int64_t> ink(across_);
    for (int64_t y = 0; y < across_; y++) {
      auto const row = ink_.begin() + y * along_;
      int64_t const begin = std::max(left_ - firstAlong_, int64_t{0}), end = std::min(right_ - firstAlong_, along_);
      if (begin < end) ink[y] = std::count(row + begin, row + end, true);
    }
    struct Line {
      Rows rows;
      double share;   // that the part has
      double weight;  // a rest of a rule has little
    };
    std::vector<Line> lines;
    Line best{};
    for (auto [begin, end] : Parted(ink)) {
      bool const goesOn = (begin == 0 && ink[0]) || (end == across_ && ink[end - 1]);
      while (begin < end && !ink[begin]) begin++;
      while (begin < end && !ink[end - 1]) end--;
      auto const place = [&](int64_t row) { return ink.begin() + std::clamp(row - firstAcross_, begin, end); };
      double const all = std::accumulate(ink.begin() + begin, ink.begin() + end, 0.0),
                   inside = std::accumulate(place(top_), place(bottom_), 0.0);
      if (inside == 0) continue;
      double const height = double(end - begin) / double(bottom_ - top_);
      bool const isPlain = !goesOn && height > kLowest && height < kHighest;
      lines.push_back({isPlain ? Rows{begin, end} : Rows{0, 0}, inside / all, inside * inside / all});
      if (lines.back().weight > best.weight) best = lines.back();
    }
    if (best.rows.end == 0) return {};
    Rows found = best.rows;
    for (Line const& line : lines) {
      bool const isAlike = best.share < kPlain && line.share > kAlike * best.share;
      if (line.rows.end == 0 || !isAlike) continue;
      found = {std::min(found.begin, line.rows.begin), std::max(found.end, line.rows.end)};
    }
    return Rows{found.begin + firstAcross_, found.end + firstAcross_};
  }

  // Lines are parted by the rows that have the least ink between them.
  std::vector<Rows> Parted(std::vector<int64_t> const& ink) const {
    int64_t const around = (bottom_ - top_) / 12, specks = (right_ - left_) * (2 * around + 1) / kSpecks;
    std::vector<Rows> lines{{0, across_}};
    int64_t most = 0, least = 0;  // since the last one
    int64_t leastAt = 0;
    for (int64_t y = 0; y < across_; y++) {
      int64_t const sum = std::accumulate(ink.begin() + std::max(y - around, int64_t{0}),
                                          ink.begin() + std::min(y + around + 1, across_), int64_t{0});
      if (sum < least) {
        least = sum;
        leastAt = y;
      }
      bool const isNext = std::min(sum, most) > std::max(2 * least, specks);
      if (isNext) {
        lines.back().end = leastAt;
        lines.push_back({leastAt, across_});
      }
      if (isNext || sum > most) most = least = sum;
    }
    return lines;
  }

  // How far something goes on from the first place outside, unless most of it lies there, and less than `least` inside.
  int64_t RestOf(std::vector<bool> const& ink, int64_t begin, int64_t end, int step, int64_t least) const {
    auto const isInk = [&](int64_t place) { return place >= 0 && place < int64_t(ink.size()) && ink[place]; };
    int64_t const first = step > 0 ? end : begin - 1;
    int64_t rest = 0, inside = 0;
    while (rest < reach_ && isInk(first + rest * step)) rest++;
    if (rest == reach_) return 0;
    for (int64_t place = first - step; inside < rest && place >= begin && place < end && isInk(place); place -= step) {
      inside++;
    }
    return inside < std::min(rest, least) ? 0 : rest;
  }

  // Those of the line above lie farther away.
  int64_t WithSignsAbove(std::vector<bool> const& rows, int64_t rest) const {
    constexpr double kHighest = 0.3;  // of the height
    auto const isInk = [&](int64_t up) {
      int64_t const row = top_ - firstAcross_ - 1 - up;
      return row >= 0 && row < int64_t(rows.size()) && rows[row];
    };
    int64_t const most = std::min(reach_, static_cast<int64_t>(kHighest * double(bottom_ - top_)) + rest);
    int64_t up = rest;
    while (up < most && !isInk(up)) up++;
    while (up < most && isInk(up)) up++;
    return up < most ? up : rest;
  }

  // Up to the widest blank around the one that was recognised, which may lie inside.
  std::optional<int64_t> RestUpToBlank(std::vector<bool> const& ink, Between const& end) const {
    constexpr double kFartherIsWorse = 0.1, kLeast = 0.05, kWide = 0.3;  // of the height
    double const height = double(bottom_ - top_);
    int const step = end.to > end.from ? 1 : -1;
    auto const isInk = [&](int64_t place) {
      return place >= firstAlong_ && place < firstAlong_ + along_ && ink[place - firstAlong_];
    };
    int64_t const last = FloorOf(end.to);
    double best = kLeast * height;
    std::optional<int64_t> found;
    for (int64_t place = FloorOf(end.from); (last - place) * step > 0; place += step) {
      if (isInk(place)) continue;
      int64_t const begin = place;
      while ((last - place) * step > 0 && !isInk(place)) place += step;
      double const before = (end.begin - place) * step, behind = (begin - end.end) * step,
                   width = std::min(double(std::abs(place - begin)), kWide * height) -
                           kFartherIsWorse * std::max({before, behind, 0.0});
      if (width <= best) continue;
      best = width;
      found = step > 0 ? begin - right_ : left_ - begin - 1;
    }
    return found;
  }

  // With what goes on behind the rest, letter by letter, up to a blank as between words.
  int64_t WithWholeWord(std::vector<bool> const& ink, Between const& end, int64_t rest) const {
    constexpr double kBlank = 0.14;  // of the height
    int const step = end.to > end.from ? 1 : -1;
    int64_t const first = step > 0 ? right_ : left_ - 1, last = FloorOf(end.next);
    auto const isBlank = [&](int64_t place) {
      return place >= firstAlong_ && place < firstAlong_ + along_ && !ink[place - firstAlong_];
    };
    int64_t place = first + rest * step, blank = 0;
    while (isBlank(place - step)) place -= step;
    for (; (last - place) * step > 0; place += step) {
      blank = isBlank(place) ? blank + 1 : 0;
      if (blank >= kBlank * double(bottom_ - top_)) return std::max(rest, (place - first) * step + 1 - blank);
    }
    return rest;
  }

  // With all of the letter that the rest ends in, unless most of it lies behind that: some have a blank in the middle.
  // Their places are those between which there is the least ink.
  int64_t WithWholeCell(int out, int64_t rest) const {
    constexpr double kNarrowest = 0.55, kWidest = 1.05;  // of the height
    constexpr double kMost = 0.55, kBetween = 0.05;      // of the width of a letter
    constexpr int kLetters = 5, kSteps = 25;
    double const height = double(bottom_ - top_), edge = double(out > 0 ? right_ + rest : left_ - rest);
    std::vector<int64_t> ink(along_);
    for (int64_t y = std::max<int64_t>(top_ - firstAcross_, 0); y < std::min(bottom_ - firstAcross_, across_); y++) {
      for (int64_t x = 0; x < along_; x++) ink[x] += ink_[y * along_ + x];
    }
    double least = HUGE_VAL, beyond = 0;
    for (double part = kNarrowest; part < kWidest; part += 0.01) {
      double const width = part * height;
      auto const between = static_cast<int64_t>(kBetween * width);
      for (int step = 0; step < kSteps; step++) {
        double const first = width * step / kSteps;
        int64_t sum = 0, count = 0;
        for (int i = -kLetters; i <= kLetters; i++) {
          int64_t const place = FloorOf(edge + out * (first + i * width)) - firstAlong_;
          if (place < between || place + between >= along_) continue;
          sum += *std::min_element(ink.begin() + place - between, ink.begin() + place + between + 1);
          count++;
        }
        if (!count || double(sum) / double(count) >= least) continue;
        least = double(sum) / double(count);
        beyond = first / width < kMost ? first : 0;
      }
    }
    return rest + static_cast<int64_t>(beyond);
  }

  // Lines beneath words and around cells of tables, which go on beside them.
  void DropRules() {
    constexpr double kAcross = 0.75;  // of all that is looked at
    int64_t const height = bottom_ - top_;
    auto const isInk = [&](int64_t x, int64_t y) { return ink_[y * along_ + x]; };
    std::vector<bool> isRule(along_);
    for (int64_t x = 0; x < along_; x++) {
      int64_t count = 0, first = across_, last = 0;
      for (int64_t y = 0; y < across_; y++) {
        if (!isInk(x, y)) continue;
        count++;
        first = std::min(first, y);
        last = y;
      }
      if (count < kAcross * across_ || first > 1 || last < across_ - 2) continue;
      for (int64_t i = std::max<int64_t>(x - 1, 0); i <= std::min(x + 1, along_ - 1); i++) isRule[i] = true;
    }
    // Those along the text may go down a little, row by row.
    struct Line {
      int64_t begin, end;
      std::vector<Run> runs;
    };
    std::vector<Line> lines;
    for (int64_t y = 0; y < across_; y++) {
      for (int64_t begin = 0, end = 0; begin < along_; begin = end + 1) {
        for (end = begin; end < along_ && isInk(end, y);) end++;
        if (end - begin < height) continue;
        auto const goesOn = [&](Line const& line) {
          Run const& last = line.runs.back();
          return y - last.row <= 1 && begin <= last.end + 1 && end + 1 >= last.begin;
        };
        auto line = std::find_if(lines.begin(), lines.end(), goesOn);
        if (line == lines.end()) line = lines.insert(line, {begin, end, {}});
        line->begin = std::min(line->begin, begin);
        line->end = std::max(line->end, end);
        line->runs.push_back({y, begin, end});
      }
    }
    for (Line const& line : lines) {
      bool const goesBeyond = line.begin + firstAlong_ <= std::max(near_.low, double(firstAlong_)) + 1 ||
                              line.end + firstAlong_ >= std::min(near_.high, double(firstAlong_ + along_)) - 1;
      if (!goesBeyond || line.end - line.begin < 2 * height) continue;
      for (auto const& [row, begin, end] : line.runs) {
        for (int64_t y = std::max<int64_t>(row - 1, 0); y <= std::min(row + 1, across_ - 1); y++) {
          std::fill(ink_.begin() + y * along_ + begin, ink_.begin() + y * along_ + end, false);
        }
      }
    }
    for (int64_t i = 0; i < int64_t(ink_.size()); i++) {
      if (isRule[i % along_]) ink_[i] = false;
    }
  }

  static constexpr int kSpecks = 20, kTip = 10;  // parts of a word's width and height that tell nothing

  Print const print_;
  bool const hasCells_, hasSignsAbove_, isTurned_;
  int64_t const reach_, left_, right_, top_, bottom_;
  std::vector<Between> ends_;
  Limits near_;                                        // around the ends, along the text
  int64_t firstAlong_, firstAcross_, along_, across_;  // of what is looked at
  std::vector<bool> ink_;
  std::optional<Rests> rests_;
};

// Recognised words lie a little beside the letters that they were read from. There is a text for each part, and what
// goes with it.
void FindRestsOfLetters(std::vector<Polygon>& rests, std::vector<ConvexPart> const& parts,
                        std::vector<TextInPart> const& texts, Image const& image, Matrix const& place, bool isOpacity,
                        bool isBlackClear, LettersAround::Print print = LettersAround::Print::Inside) {
  FinerRows rows(image.Rows(), place);
  PictureShape const& shape = rows.Shape();
  std::optional<Matrix> const toSamples = ToSamples(place, shape),
                              toPage = toSamples ? toSamples->Inverse() : toSamples;
  if (!toPage) return;
  constexpr double kBeside = 0.35, kGlow = 0.8, kLine = 1.5;  // of the height of letters
  bool const isInside = print == LettersAround::Print::Inside;
  double const samples = shape.width / std::hypot(place.a, place.b);
  std::vector<uint32_t> const blank = BlankOf(image, isOpacity);
  Ink const ink(image, blank, isOpacity ? kPale : kDark);
  std::vector<LettersAround> all;
  std::vector<size_t> numbers;  // of their parts
  int64_t end = 0;
  Box const picture{0, 0, double(shape.width), double(shape.height)};
  for (size_t i = 0; i < texts.size(); i++) {
    constexpr double kUpright = 0.9;  // of its box
    double const reach = texts[i].height * (!isInside ? kLine : isBlackClear ? kGlow : kBeside) * samples;
    if (reach < 1) continue;
    Box const box = parts[i].Bounds().Intersection(picture);
    if (box.IsEmpty() || parts[i].ShareOf(PolygonAround(box)) < kUpright) continue;
    TextInPart const text = texts[i].isRecognised ? texts[i] : TextInPart();
    all.emplace_back(box, std::min(reach, picture.right), text, *toSamples, shape, print);
    end = std::max(end, all.back().End());
    numbers.push_back(i);
  }
  std::vector<uint8_t> row(shape.RowBytes());
  for (int64_t number = 0; number < end && rows.Next(row.data()); number++) {
    EndIfCancelled(static_cast<int64_t>(row.size()));
    for (LettersAround& letters : all) letters.Take(row.data(), number, ink, shape);
  }
  double const times = isOpacity ? 1.5 : 1;  // shadows fade away
  std::vector<TextInPart> beside(texts.size());
  bool hasSome = false;
  for (size_t i = 0; i < all.size(); i++) {
    if (!all[i].ArePlain()) continue;
    rests[numbers[i]] = PolygonAround(all[i].WithRests(times), *toPage);
    if (!all[i].LieBeside()) continue;
    beside[numbers[i]] = texts[numbers[i]];
    hasSome = true;
  }
  if (hasSome) {
    FindRestsOfLetters(rests, parts, beside, image, place, isOpacity, isBlackClear, LettersAround::Print::Beside);
  }
}

void AddRestsOfLetters(std::vector<Polygon>& area, std::vector<TextInPart> const& texts, Image const& image,
                       Matrix const& place, bool isOpacity, bool isBlackClear) {
  std::vector<Polygon> rests(texts.size());
  FindRestsOfLetters(rests, InSamples(area, place, FinerRows(image.Rows(), place).Shape()), texts, image, place,
                     isOpacity, isBlackClear);
  for (Polygon const& rest : rests) {
    if (!rest.empty()) area.push_back(rest);
  }
}

// ---- A picture, or the mask of one ----------------------------------------------------------------------------------

class Blanking {
 public:
  // `area` is what goes, on the page.
  Blanking(Image const& image, Matrix const& place, std::vector<Polygon> const& area, bool isOpacity)
      : image_(image), place_(place), blank_(BlankOf(image, isOpacity)) {
    parts_ = InSamples(area, place, FinerRowsOf()->Shape());
    if (!image.space || !image.space->IsIndexed()) return;
    std::vector<bool> left(size_t{1} << image.shape.bits);
    blank_ = {0};
    std::unique_ptr<RowReader> const rows = Rows(&left);
    for (std::vector<uint8_t> row(rows->Shape().RowBytes()); rows->Next(row.data());) {
    }
    palette_ = PaletteWithout(image, left);
    blank_ = {palette_->paper};
  }

  bool ChangesAnything() const {
    std::unique_ptr<BlankedRows> const rows = Rows();
    std::vector<uint8_t> row(rows->Shape().RowBytes());
    while (!rows->HasChanged() && rows->Next(row.data())) {
    }
    return rows->HasChanged();
  }

  // As far as anybody sees: shadows fade away, and packing leaves traces around what there was.
  bool IsAllBlank() const {
    std::unique_ptr<BlankedRows> const rows = Rows();
    PictureShape const& shape = rows->Shape();
    Ink const ink(image_, blank_, kPale);
    for (std::vector<uint8_t> row(shape.RowBytes()); rows->Next(row.data());) {
      for (uint32_t column = 0; column < shape.width; column++) {
        if (ink.IsAt(row.data(), column, shape)) return false;
      }
    }
    return true;
  }

  QorObj NewImage(QorDoc store) const {
    Remaking remaking;
    remaking.rows = Rows();
    remaking.removesContent = true;
    QorObj const result = RemakeImage(store, image_, std::move(remaking));
    if (palette_) PutEntry(result, Names::ColorSpace, SpaceWith(*palette_, *image_.space, store));
    return result;
  }

 private:
  std::unique_ptr<RowReader> FinerRowsOf() const { return std::make_unique<FinerRows>(image_.Rows(), place_); }
  std::unique_ptr<BlankedRows> Rows(std::vector<bool>* left = nullptr) const {
    return std::make_unique<BlankedRows>(FinerRowsOf(), parts_, blank_, left);
  }

  Image const image_;
  Matrix const& place_;
  std::vector<uint32_t> blank_;
  std::vector<ConvexPart> parts_;
  std::optional<Palette> palette_;
};

}  // namespace

Touched TouchedOf(Matrix const& place, RedactedArea const& area) {
  Polygon const square = PolygonAround({0, 0, 1, 1}, place);
  if (!area.Touches(square)) return Touched::Nothing;
  bool const isFlat = !place.Inverse();
  bool const isInside = std::any_of(area.Parts().begin(), area.Parts().end(), [&](ConvexPart const& part) {
    return std::all_of(square.begin(), square.end(), [&](Point corner) { return part.Contains(corner); });
  });
  return isFlat || isInside ? Touched::All : Touched::Some;
}

namespace {

// What goes of a picture, and of its masks: on the page, and without regard to what any of them shows there.
std::vector<Polygon> AreaIn(Image const& image, Matrix const& place, MarkedText const& marked, bool isOpacity) {
  std::vector<Polygon> area;
  for (ConvexPart const& part : marked.area.Parts()) area.push_back(part.Corners());
  if (marked.texts) {
    std::vector<TextInPart> texts = *marked.texts;
    Image const shape = image.softMask ? Image::OfMask(image.softMask) : image;
    std::vector<std::optional<Polygon>> const shadows = ShadowsOf(*marked.letters, shape, place);
    for (size_t i = 0; i < shadows.size(); i++) {
      if (!shadows[i] || shadows[i]->empty()) continue;
      area.push_back(*shadows[i]);
      texts.push_back(std::exchange(texts[i], {}));  // the rests of its letters are there
    }
    auto const addRests = [&](Image const& one, bool hasOpacity) {
      AddRestsOfLetters(area, texts, one, place, hasOpacity, marked.isBlackClear);
    };
    if (image.softMask) addRests(image, isOpacity);
    if (image.mask) addRests(Image::OfMask(image.mask), false);
    bool const hasOpacity = image.softMask || isOpacity;
    for (size_t i = 0; i < shadows.size(); i++) {
      if (hasOpacity && shadows[i] && shadows[i]->empty()) texts[i] = {};  // the shadow of a box
    }
    addRests(shape, hasOpacity);
    for (TextInPart const& text : *marked.texts) area.insert(area.end(), text.between.begin(), text.between.end());
  }
  area.insert(area.end(), marked.cropped.begin(), marked.cropped.end());
  return area;
}

}  // namespace

QorObj BlankImage(QorDoc store, Image const& image, Matrix const& place, MarkedText const& marked) {
  bool const isPictureOpacity = marked.isBlackClear && image.space;
  std::vector<Polygon> const area = AreaIn(image, place, marked, isPictureOpacity);
  Blanking const picture(image, place, area, isPictureOpacity);
  auto const hidesNothing = [&](QorObj mask, bool isOpacity) {
    return !mask || !Blanking(Image::OfMask(mask), place, area, isOpacity).ChangesAnything();
  };
  bool const isBlank = TypeOf(image.dictionary) == ObjectType::Stream && !image.softMaskInData &&
                       !picture.ChangesAnything() && hidesNothing(image.mask, false) &&
                       hidesNothing(image.softMask, true);
  if (isBlank) return image.dictionary;
  if (image.softMask && Blanking(Image::OfMask(image.softMask), place, area, true).IsAllBlank()) return {};
  if (isPictureOpacity && marked.isLowest && picture.IsAllBlank()) return {};
  QorObj const blanked = picture.NewImage(store);
  for (Atom const key : {Names::SMask, Names::Mask}) {
    QorObj const mask = GetEntry(blanked, key);
    if (TypeOf(mask) != ObjectType::Stream) continue;
    PutEntry(blanked, key, Blanking(Image::OfMask(mask), place, area, key == Names::SMask).NewImage(store));
  }
  return blanked;
}
