#include "engine/redaction/printed_words.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <set>

#include "engine/base/cancel.h"
#include "engine/content/interpreter.h"
#include "engine/content/paint_place.h"
#include "engine/document/visible_box.h"
#include "engine/redaction/ink_around.h"
#include "engine/render/page_drawing.h"

namespace {

int FloorOf(double place) { return static_cast<int>(std::floor(place)); }
int CeilingOf(double place) { return static_cast<int>(std::ceil(place)); }

Box BoxOf(PixelBox const& pixels) {
  return {double(pixels.left), double(pixels.top), double(pixels.right), double(pixels.bottom)};
}

// ---- What the pictures show -----------------------------------------------------------------------------------------

// With those of the forms around them.
struct PlacesOfPictures : Sink {
  unsigned Wishes() const override { return kImages; }
  bool BeginForm(PlacedForm const& form) override {
    forms.push_back(place.Of(form.range));
    place.Enter(form.range);
    return true;
  }
  void EndForm(PlacedForm const&) override {
    place.Leave();
    forms.pop_back();
  }
  void TakeImage(ShownImage const& image) override {
    found.insert(place.Of(image.range));
    found.insert(forms.begin(), forms.end());
  }

  PaintPlaces place;
  std::vector<PaintPlace> forms;
  std::set<PaintPlace> found;
};

// All pictures in a part of a page, as people see them together.
class ShownPictures {
 public:
  ShownPictures(Document& document, QorObj page, Box const& part, double inch72) {
    constexpr double kPerPoint = 4, kMostPixels = 1 << 25;
    perUnit_ = std::min(kPerPoint / inch72, std::sqrt(kMostPixels / (part.Width() * part.Height())));
    width_ = CeilingOf(part.Width() * perUnit_);
    height_ = CeilingOf(part.Height() * perUnit_);
    toPixels_ = Matrix::Move(-part.left, -part.top) * Matrix::Scale(perUnit_, -perUnit_);
    PlacesOfPictures pictures;
    Interpreter(document, pictures).RunPage(page);
    if (pictures.found.empty()) return;
    pixels_.resize(size_t(width_) * height_ * kChannels);
    PageDrawing drawing;
    drawing.bitmap = {PageBitmap::Rgb, width_, height_, size_t(width_) * kChannels, pixels_.data()};
    drawing.matrix = toPixels_;
    drawing.flags = DrawFlags::ClearToPaper | DrawFlags::HideAnnotations;
    drawing.draws = [&](PaintPlace const& place) { return pictures.found.count(place) > 0; };
    DrawPage(document, page, drawing);
  }

  bool AreNone() const { return pixels_.empty(); }
  double PerUnit() const { return perUnit_; }

  // What is there, as the matrix leads from the page to pixels of the same size.
  Box Seen(Matrix const& toOthers) const {
    return Box{0, 0, double(width_), double(height_)}.Transformed(FromPixels() * toOthers);
  }

  // Ink is what differs from the paper around it, whatever color that has.
  InkAround InkIn(PixelBox const& place, PixelBox const& window, int reach, int height, Matrix const& toOthers) const {
    constexpr int kDark = 64;
    EndIfCancelled(int64_t{window.Width()} * window.Height());
    Matrix const back = toOthers.Inverse().value_or(Matrix()) * toPixels_;
    auto const forEach = [&](int step, auto&& take) {
      for (int y = window.top; y < window.bottom; y += step) {
        Point at = back({window.left + 0.5, y + 0.5});
        for (int x = window.left; x < window.right; x++, at.x += back.a, at.y += back.b) {
          if (!(at.x >= 0 && at.x < width_ && at.y >= 0 && at.y < height_)) continue;
          take(x, y, &pixels_[(size_t(at.y) * width_ + size_t(at.x)) * kChannels]);
        }
      }
    };
    std::array<std::array<int, 256>, kChannels> counts{};
    forEach(4, [&](int, int, uint8_t const* pixel) {  // some rows tell enough
      for (int i = 0; i < kChannels; i++) counts[i][pixel[i]]++;
    });
    std::array<int, kChannels> paper{};
    for (int i = 0; i < kChannels; i++) {
      int const half = std::accumulate(counts[i].begin(), counts[i].end(), 0) / 2;
      for (int sum = counts[i][0]; sum <= half && paper[i] < 255;) sum += counts[i][++paper[i]];
    }
    InkAround ink(place, window, reach, height);
    forEach(1, [&](int x, int y, uint8_t const* pixel) {
      bool isInk = false;
      for (int i = 0; i < kChannels; i++) isInk = isInk || std::abs(pixel[i] - paper[i]) > kDark;
      if (isInk) ink.Add(x, y);
    });
    return ink;
  }

 private:
  static constexpr int kChannels = 3;
  Matrix FromPixels() const { return toPixels_.Inverse().value_or(Matrix()); }

  double perUnit_;
  int width_, height_;
  Matrix toPixels_;
  std::vector<uint8_t> pixels_;
};

// ---- The words of one part ------------------------------------------------------------------------------------------

// Where a word ends, along its line (see WordEnd).
struct EndInPixels {
  double from, begin, end, to, next, digits;
  int Step() const { return to > from ? 1 : -1; }
};

struct Span {
  int begin, end;
};

// What is printed in a part and around it. Letters stand upright in these pixels.
class PrintedLetters {
 public:
  PrintedLetters(InkAround ink, Limits const& near, TextInPart const& text, std::vector<EndInPixels> ends)
      : ink_(std::move(ink)), place_(ink_.Place()), window_(ink_.Window()), text_(text), ends_(std::move(ends)) {
    if (!ends_.empty()) DropRules(near);
  }

  // Whether letters go on beyond an edge of the part, farther than they are recognised beside what is printed, or
  // beyond both.
  bool GoOnBeside() const {
    std::vector<bool> const rows = ink_.RowsOfLetters(0);
    auto const goesOn = [&](int outside, int inside) {
      return outside >= window_.top && outside < window_.bottom && rows[outside - window_.top] &&
             rows[inside - window_.top];
    };
    bool const above = goesOn(place_.top - 1, place_.top), below = goesOn(place_.bottom, place_.bottom - 1);
    return (above && below) || (above && !ink_.RestOfRows(rows, -1, place_.Height())) ||
           (below && !ink_.RestOfRows(rows, 1, place_.Height()));
  }

  // With what goes on beyond the sides of the part.
  PixelBox WithRests() const {
    PixelBox const around = ink_.WithRests();
    return WithEnds(around, {place_.top, place_.bottom}, place_.Height() / 5);  // other lines reach into the part
  }

  // With the line that lies there, which may reach far beyond the part. Nothing where it has no more than the edges of
  // lines.
  std::optional<PixelBox> WithLine() const {
    int const tip = place_.Height() / kTip;
    std::vector<bool> const rows = ink_.RowsOfLetters(place_.Width() / kSpecks);
    std::optional<Span> line = PrintedLine();
    if (!line && !IsBetweenLines()) return {};
    if (!line) line = {place_.top - ink_.RestOfRows(rows, -1, tip), place_.bottom + ink_.RestOfRows(rows, 1, tip)};
    PixelBox around = ink_.WithRests();
    around.top = std::min(place_.top, line->begin - TipsBeyond(line->begin - 1, -1));
    around.bottom = std::max(place_.bottom, line->end + TipsBeyond(line->end, 1));
    return WithEnds(around, *line, 0);
  }

  // Numbers in columns of a table may have been recognised as one word, whose letters then end in the blank between two
  // of them. Where the others are printed, up to the next word. Of other words nobody can tell: their letters may be
  // narrower than they were recognised, and beside them stand answers written by hand.
  std::vector<PixelBox> ColumnsBehind() const {
    constexpr double kWide = 0.8, kLowest = 0.25;  // of the height: the blank, and letters
    int const edge = place_.Height() / 5;          // where lines of the table may lie
    std::vector<int> const ink = ink_.InColumns(place_.top + edge, place_.bottom - edge);
    std::vector<bool> const letters = MoreThan(place_.Height() / 32, ink);
    std::vector<PixelBox> found;
    for (EndInPixels const& end : ends_) {
      int const begin = std::clamp(FloorOf(end.begin), place_.left, place_.right),
                last = std::min(FloorOf(end.next), window_.right);
      int blank = 0;
      while (begin - blank > place_.left && !IsInk(letters, begin - blank - 1)) blank++;
      if (end.Step() < 0 || blank < kWide * place_.Height() || begin - blank == place_.left) continue;
      double missing = end.digits - LettersIn(letters, place_.left, begin);
      for (int first = begin; first < last && missing >= 1; first++) {
        if (!IsInk(letters, first)) continue;
        int const behind = EndOfWord(letters, first, last, 1);
        int const highest =
            *std::max_element(ink.begin() + (first - window_.left), ink.begin() + (behind - window_.left));
        if (highest > kLowest * place_.Height()) {
          missing -= LettersIn(letters, first, behind);
          if (missing < -1) break;  // something else
          found.push_back({first, place_.top, behind, place_.bottom});
        }
        first = behind;
      }
    }
    return found;
  }

 private:
  // About so many, as some touch each other.
  double LettersIn(std::vector<bool> const& columns, int left, int right) const {
    constexpr double kWidth = 0.5;  // of the height
    double count = 0;
    for (int begin = left, end = 0; begin < right; begin = end + 1) {
      for (end = begin; end < right && IsInk(columns, end);) end++;
      if (end > begin) count += std::max(1.0, std::round((end - begin) / (kWidth * place_.Height())));
    }
    return count;
  }

  bool IsInk(std::vector<bool> const& columns, int x) const {
    return x >= window_.left && x < window_.right && columns[x - window_.left];
  }

  // `around` has the rests of letters, and the ends of words are looked for in the line without its edges.
  PixelBox WithEnds(PixelBox around, Span line, int edge) const {
    if (text_.hasSignsAbove) around.top = WithSignsAbove(around.top);
    if (text_.hasCells) {
      around.left = WithWholeCell(-1, around.left);
      around.right = WithWholeCell(1, around.right);
      return around;
    }
    std::vector<bool> const letters =
        MoreThan(place_.Height() / 32, ink_.InColumns(line.begin + edge, line.end - edge));
    for (EndInPixels const& end : ends_) {
      int& side = end.Step() > 0 ? around.right : around.left;
      int const whole = WithWholeWord(letters, end, BlankAt(letters, end).value_or(side));
      side = end.Step() > 0 ? std::max(whole, place_.right) : std::min(whole, place_.left);
    }
    return around;
  }

  // How far a few letters go on beyond a line: their ends may look like one of their own.
  int TipsBeyond(int y, int step) const {
    std::vector<int> const ink = ink_.InRows(place_.left, place_.right);
    int const most = place_.Height() / 4;
    int count = 0;
    for (; count <= most && y >= window_.top && y < window_.bottom && ink[y - window_.top]; y += step) count++;
    return count > most ? 0 : count;
  }

  // Whether the part has the edges of lines, and none of which it has the most.
  bool IsBetweenLines() const {
    constexpr double kMost = 0.6, kFar = 0.35;  // of the part
    std::vector<bool> const rows = ink_.RowsOfLetters(0);
    int const height = place_.Height();
    bool hasEdges = false;
    for (int begin = window_.top, end = 0; begin < window_.bottom; begin = end + 1) {
      for (end = begin; end < window_.bottom && rows[end - window_.top];) end++;
      int const inside = std::min(end, place_.bottom) - std::max(begin, place_.top);
      if (inside < std::max(height / kTip, 1)) continue;
      hasEdges = true;
      bool const goesFar = std::max(place_.top - begin, end - place_.bottom) >= kFar * height;
      if ((!goesFar && 2 * inside > end - begin) || inside > kMost * height) return false;
    }
    return hasEdges;
  }

  // That of which the part has the most, or two of which it has about as much. Nothing where no line is plain to see.
  std::optional<Span> PrintedLine() const {
    constexpr double kPlain = 0.8, kAlike = 0.7, kLowest = 0.3, kHighest = 1.1;  // the last two of the height
    std::vector<int> const ink = ink_.InRows(place_.left, place_.right);
    struct Line {
      std::optional<Span> rows;
      double share;   // that the part has
      double weight;  // a rest of a rule has little
    };
    std::vector<Line> lines;
    Line best{};
    for (auto [begin, end] : LinesAround()) {
      bool const goesOn = (begin == 0 && ink.front()) || (end == int(ink.size()) && ink.back());
      while (begin < end && !ink[begin]) begin++;
      while (begin < end && !ink[end - 1]) end--;
      auto const at = [&, first = begin, last = end](int y) {
        return ink.begin() + std::clamp(y - window_.top, first, last);
      };
      double const all = std::accumulate(ink.begin() + begin, ink.begin() + end, 0.0),
                   inside = std::accumulate(at(place_.top), at(place_.bottom), 0.0);
      if (inside == 0) continue;
      double const height = double(end - begin) / place_.Height();
      Line& line = lines.emplace_back(Line{{}, inside / all, inside * inside / all});
      if (!goesOn && height > kLowest && height < kHighest) line.rows = {begin + window_.top, end + window_.top};
      if (line.weight > best.weight) best = line;
    }
    std::optional<Span> found = best.rows;
    for (Line const& line : lines) {
      bool const isAlike = best.share < kPlain && line.share > kAlike * best.share;
      if (!found || !line.rows || !isAlike) continue;
      found = {std::min(found->begin, line.rows->begin), std::max(found->end, line.rows->end)};
    }
    return found;
  }

  // Lines are parted by the rows that have the least ink between them. Counted from the top of the window. Words beside
  // a short one tell more: "it" alone has more ink at its top and bottom than between them.
  std::vector<Span> LinesAround() const {
    constexpr int kWide = 4;  // heights
    int const beside = std::max(0, (kWide * place_.Height() - place_.Width()) / 2);
    std::vector<int> const ink = ink_.InRows(place_.left - beside, place_.right + beside);
    int const size = window_.Height(), around = place_.Height() / 12,
              specks = (place_.Width() + 2 * beside) * (2 * around + 1) / kSpecks;
    std::vector<Span> lines{{0, size}};
    int most = 0, least = 0, leastAt = 0;  // since the last one
    for (int y = 0; y < size; y++) {
      int const sum =
          std::accumulate(ink.begin() + std::max(y - around, 0), ink.begin() + std::min(y + around + 1, size), 0);
      if (sum < least) {
        least = sum;
        leastAt = y;
      }
      bool const isNext = std::min(sum, most) > std::max(2 * least, specks);
      if (isNext) {
        lines.back().end = leastAt;
        lines.push_back({leastAt, size});
      }
      if (isNext || sum > most) most = least = sum;
    }
    return lines;
  }

  // Those of the line above lie farther away.
  int WithSignsAbove(int top) const {
    constexpr double kHighest = 0.3;  // of the height
    std::vector<bool> const rows = ink_.RowsOfLetters(0);
    auto const isInk = [&](int y) { return y >= window_.top && y < window_.bottom && rows[y - window_.top]; };
    int const highest = std::max(window_.top, top - static_cast<int>(kHighest * ink_.LineHeight()));
    int y = top;
    while (y > highest && !isInk(y - 1)) y--;
    while (y > highest && isInk(y - 1)) y--;
    return y > highest ? y : top;
  }

  // The side of the widest blank around the one that was recognised, which may lie inside.
  std::optional<int> BlankAt(std::vector<bool> const& columns, EndInPixels const& end) const {
    constexpr double kFartherIsWorse = 0.1, kLeast = 0.05, kWide = 0.3;  // of the height
    int const step = end.Step(), last = FloorOf(end.to);
    double best = kLeast * place_.Height();
    std::optional<int> found;
    for (int x = FloorOf(end.from); (last - x) * step > 0; x += step) {
      if (IsInk(columns, x)) continue;
      int const begin = x;
      while ((last - x) * step > 0 && !IsInk(columns, x)) x += step;
      double const before = (end.begin - x) * step, behind = (begin - end.end) * step,
                   width = std::min<double>(std::abs(x - begin), kWide * place_.Height()) -
                           kFartherIsWorse * std::max({before, behind, 0.0});
      if (width <= best) continue;
      best = width;
      found = step > 0 ? begin : begin + 1;
    }
    return found;
  }

  // With what goes on behind that side, letter by letter, up to a blank as between words.
  int WithWholeWord(std::vector<bool> const& columns, EndInPixels const& end, int side) const {
    int const step = end.Step(), last = FloorOf(end.next);
    int first = step > 0 ? side : side - 1;
    while (IsBlank(columns, first - step)) first -= step;
    int const behind = EndOfWord(columns, first, last, step);
    if (behind == last) return side;
    return step > 0 ? std::max(side, behind) : std::min(side, behind + 1);
  }

  bool IsBlank(std::vector<bool> const& columns, int x) const {
    return x >= window_.left && x < window_.right && !columns[x - window_.left];
  }

  // The first column of the blank behind it, or the last one that is looked at.
  int EndOfWord(std::vector<bool> const& columns, int first, int last, int step) const {
    constexpr double kBlank = 0.14;  // of the height
    int blank = 0;
    for (int x = first; (last - x) * step > 0; x += step) {
      blank = IsBlank(columns, x) ? blank + 1 : 0;
      if (blank >= kBlank * place_.Height()) return x + step * (1 - blank);
    }
    return last;
  }

  // With all of the letter that the side cuts, unless most of it lies behind that: some have a blank in the middle.
  // Their places are those between which there is the least ink.
  int WithWholeCell(int out, int side) const {
    constexpr double kNarrowest = 0.55, kWidest = 1.05;  // of the height
    constexpr double kMost = 0.55, kBetween = 0.05;      // of the width of a letter
    constexpr int kLetters = 5, kSteps = 25;
    std::vector<int> const ink = ink_.InColumns(place_.top, place_.bottom);
    double least = HUGE_VAL, beyond = 0;
    for (double part = kNarrowest; part < kWidest; part += 0.01) {
      double const width = part * ink_.LineHeight();
      int const between = FloorOf(kBetween * width);
      for (int step = 0; step < kSteps; step++) {
        double const first = width * step / kSteps;
        int64_t sum = 0, count = 0;
        for (int i = -kLetters; i <= kLetters; i++) {
          int const x = FloorOf(side + out * (first + i * width)) - window_.left;
          if (x < between || x + between >= window_.Width()) continue;
          sum += *std::min_element(ink.begin() + x - between, ink.begin() + x + between + 1);
          count++;
        }
        if (!count || double(sum) / double(count) >= least) continue;
        least = double(sum) / double(count);
        beyond = first / width < kMost ? first : 0;
      }
    }
    return side + out * static_cast<int>(beyond);
  }

  // Lines beneath words and around cells of tables, which go on beside them.
  void DropRules(Limits const& near) {
    constexpr double kAcross = 0.75;  // of all that is looked at
    std::vector<bool> isRule(window_.Width());
    for (int x = window_.left; x < window_.right; x++) {
      int count = 0, first = window_.bottom, last = window_.top;
      for (int y = window_.top; y < window_.bottom; y++) {
        if (!ink_.IsAt(x, y)) continue;
        count++;
        first = std::min(first, y);
        last = y;
      }
      if (count < kAcross * window_.Height() || first > window_.top + 1 || last < window_.bottom - 2) continue;
      for (int i = std::max(x - 1, window_.left); i <= std::min(x + 1, window_.right - 1); i++) {
        isRule[i - window_.left] = true;
      }
    }
    // Those along the text may go down a little, row by row.
    struct Run {
      int y, begin, end;
    };
    struct Line {
      int begin, end;
      std::vector<Run> runs;
    };
    std::vector<Line> lines;
    for (int y = window_.top; y < window_.bottom; y++) {
      for (int begin = window_.left, end = 0; begin < window_.right; begin = end + 1) {
        for (end = begin; end < window_.right && ink_.IsAt(end, y);) end++;
        if (end - begin < place_.Height()) continue;
        auto const goesOn = [&](Line const& line) {
          Run const& last = line.runs.back();
          return y - last.y <= 1 && begin <= last.end + 1 && end + 1 >= last.begin;
        };
        auto line = std::find_if(lines.begin(), lines.end(), goesOn);
        if (line == lines.end()) line = lines.insert(line, {begin, end, {}});
        line->begin = std::min(line->begin, begin);
        line->end = std::max(line->end, end);
        line->runs.push_back({y, begin, end});
      }
    }
    for (Line const& line : lines) {
      bool const goesBeyond = line.begin <= std::max<double>(near.low, window_.left) + 1 ||
                              line.end >= std::min<double>(near.high, window_.right) - 1;
      if (!goesBeyond || line.end - line.begin < 2 * place_.Height()) continue;
      for (auto const& [row, begin, end] : line.runs) {
        for (int y = std::max(row - 1, window_.top); y <= std::min(row + 1, window_.bottom - 1); y++) {
          for (int x = begin; x < end; x++) ink_.Remove(x, y);
        }
      }
    }
    for (int y = window_.top; y < window_.bottom; y++) {
      for (int x = window_.left; x < window_.right; x++) {
        if (isRule[x - window_.left]) ink_.Remove(x, y);
      }
    }
  }

  static constexpr int kSpecks = 20, kTip = 10;  // parts of a word's width and height that tell nothing

  InkAround ink_;
  PixelBox const place_, window_;
  TextInPart const& text_;
  std::vector<EndInPixels> const ends_;
};

// The way to what is printed from recognised words, where all around a part lie far beside it: it leads their letters
// to ink, and the blanks between them to none. In the pixels of its line.
Point WayToPrint(Box const& place, std::vector<Box> const& words, ShownPictures const& pictures, Matrix const& toLine) {
  constexpr int kHeight = 12, kNear = 2, kMost = 8, kFarthest = 14;  // pixels
  constexpr int kAcross = 4, kAlong = 14;                            // heights
  constexpr double kPlain = 1.2;                                     // times as much ink as on any other line
  if (place.Height() < kHeight / 2) return {};
  double const scale = kHeight / place.Height();
  Matrix const toSmall = toLine * Matrix::Scale(scale, scale);
  auto const scaled = [&](Box const& box) { return box.Transformed(Matrix::Scale(scale, scale)); };
  Box around = scaled(place);
  around = Box{around.left - kAlong * kHeight, around.bottom - kAcross * kHeight, around.right + kAlong * kHeight,
               around.top + kAcross * kHeight}
               .Intersection(pictures.Seen(toSmall));
  PixelBox const window = PixelsAround(around);
  InkAround const ink = pictures.InkIn(window, window, 0, kHeight, toSmall);
  int const width = window.Width() + 1;
  std::vector<int> sums(size_t(width) * (window.Height() + 1));  // of all that lies left of a pixel and above it
  for (int y = 0; y < window.Height(); y++) {
    int row = 0;
    for (int x = 0; x < window.Width(); x++) {
      row += ink.IsAt(window.left + x, window.top + y);
      sums[size_t(y + 1) * width + x + 1] = sums[size_t(y) * width + x + 1] + row;
    }
  }
  auto const inkIn = [&](PixelBox box) {
    box = box.Intersection(window);
    if (box.IsEmpty()) return 0;
    auto const at = [&](int x, int y) { return sums[size_t(y - window.top) * width + x - window.left]; };
    return at(box.right, box.bottom) - at(box.left, box.bottom) - at(box.right, box.top) + at(box.left, box.top);
  };
  struct Band {
    PixelBox box;
    int weight;
  };
  std::vector<Band> bands;
  Box last{};
  for (Box const& word : words) {
    Box const box = scaled(word);
    double const height = box.Height();
    bool const isBeside = !box.Intersection(around).IsEmpty() && height > kHeight / 2 && height < 2 * kHeight;
    if (isBeside) {
      auto const band = [&](double left, double right) {
        return PixelBox{FloorOf(left + 0.5), FloorOf(box.bottom + 0.4 * height + 0.5), FloorOf(right + 0.5),
                        FloorOf(box.bottom + 0.8 * height + 0.5)};
      };
      bands.push_back({band(box.left, box.right), 1});
      bool const isNext = std::abs(last.bottom - box.bottom) < height / 4 && box.left > last.right + 1 &&
                          box.left - last.right < 2 * height;
      if (isNext) bands.push_back({band(last.right, box.left), -3});
    }
    last = box;
  }
  struct Way {
    int ink, right, down;
  };
  std::vector<Way> ways;
  for (int down = -kFarthest; down <= kFarthest; down++) {
    for (int right = -kFarthest; right <= kFarthest; right++) {
      int ink = 0;
      for (auto const& [box, weight] : bands) {
        ink += weight * inkIn({box.left + right, box.top + down, box.right + right, box.bottom + down});
      }
      ways.push_back({ink, right, down});
    }
  }
  Way const best =
      *std::max_element(ways.begin(), ways.end(), [](Way const& a, Way const& b) { return a.ink < b.ink; });
  bool const isPlain = std::none_of(ways.begin(), ways.end(), [&](Way const& way) {
    return std::abs(way.down - best.down) > kHeight / 2 && kPlain * way.ink >= best.ink;
  });
  bool const isNear = std::abs(best.right) <= kNear && std::abs(best.down) <= kNear;
  bool const isFar = std::abs(best.right) > kMost || std::abs(best.down) > kMost;  // forms have few words, and rules
  return best.ink > 0 && isPlain && !isNear && !isFar ? Point{best.right / scale, best.down / scale} : Point();
}

// First close around the part, and where letters go on beyond that, as far as to the lines beside them.
Polygon PrintedWordsIn(ConvexPart const& part, TextInPart const& text, std::vector<Quad> const& words,
                       ShownPictures const& pictures) {
  constexpr double kUpright = 0.9, kBeside = 0.35, kLine = 1.5;  // of its box, and of the height of letters
  Point const along = text.along * pictures.PerUnit();
  Matrix const toLine{along.x, along.y, along.y, -along.x, 0, 0};
  std::optional<Matrix> const toPage = toLine.Inverse();
  if (!toPage) return {};
  Box const seen = pictures.Seen(toLine);
  Polygon corners;
  for (Point const corner : part.Corners()) corners.push_back(toLine(corner));
  Box const exact = BoundsOf(corners).Intersection(seen);
  if (exact.IsEmpty() || part.ShareOf(PolygonAround(exact, *toPage)) < kUpright) return {};
  auto const boxOf = [&](Quad const& quad) {
    return BoundsOf({toLine(quad.topLeft), toLine(quad.topRight), toLine(quad.bottomLeft), toLine(quad.bottomRight)});
  };
  // As if the part lay so far away.
  auto const lettersAt = [&](Point way, double farthest) {
    PixelBox const place = PixelsAround(exact.Transformed(Matrix::Move(way.x, way.y)));
    int const reach = std::max(1, static_cast<int>(text.height * farthest * pictures.PerUnit())),
              height = std::min(place.Height(), CeilingOf(text.height * pictures.PerUnit()));
    Box around = BoxOf(place).Grown(reach);
    if (text.hasCells) around.left -= 2 * height, around.right += 2 * height;
    std::vector<EndInPixels> ends;
    for (WordEnd const& end : text.ends) {
      auto const at = [&](Point point) { return toLine(point).x + way.x; };
      ends.push_back({at(end.from), at(end.begin), at(end.end), at(end.to), at(end.next), end.digits});
      around.left = std::min({around.left, ends.back().from, ends.back().to});
      around.right = std::max({around.right, ends.back().from, ends.back().to});
    }
    Limits const near{around.left, around.right};
    for (EndInPixels const& end : ends) {
      around.left = std::min(around.left, end.next);
      around.right = std::max(around.right, end.next);
    }
    InkAround ink = pictures.InkIn(place, PixelsAround(around.Intersection(seen)), reach, height, toLine);
    return PrintedLetters(std::move(ink), near, text, std::move(ends));
  };
  PrintedLetters const close = lettersAt({}, kBeside);
  std::optional<PixelBox> found;
  if (!text.ends.empty() && close.GoOnBeside()) {
    std::vector<Box> others;
    for (Quad const& quad : words) others.push_back(boxOf(quad));
    Point const way = WayToPrint(exact, others, pictures, toLine);
    found = way == Point() ? lettersAt(way, kLine).WithLine() : lettersAt(way, kBeside).WithRests();
  }
  if (!found) found = close.WithRests();
  for (PixelBox const& column : close.ColumnsBehind()) {
    bool const isOfOther = std::any_of(words.begin(), words.end(), [&](Quad const& quad) {
      Box const word = boxOf(quad);
      Point const middle{(word.left + word.right) / 2, (word.bottom + word.top) / 2};
      bool const isInLine = middle.y > column.top && middle.y < column.bottom;
      return isInLine && word.left < column.right && word.right > column.left && !exact.Contains(middle);
    });
    if (isOfOther) break;
    found->Add(column);
  }
  // Ink fades away in the pixels beside it.
  constexpr double kFading = 1;
  Box const print = BoxOf(*found).Grown(kFading);
  auto const lower = [](double part, double other) { return other <= part - 2 * kFading ? other : part; };
  Box const whole{lower(exact.left, print.left), lower(exact.bottom, print.bottom), -lower(-exact.right, -print.right),
                  -lower(-exact.top, -print.top)};
  if (whole == exact) return {};
  return PolygonAround(whole, *toPage);
}

}  // namespace

std::vector<Polygon> PrintedWords(Document& document, QorObj page, PageWords const& words, RedactedArea const& area,
                                  std::vector<TextInPart> const& texts) {
  constexpr double kAround = 8;  // heights of letters
  std::vector<Polygon> found(texts.size());
  Box around = Box::Empty();
  for (size_t i = 0; i < texts.size(); i++) {
    if (texts[i].isRecognised) around.Add(area.Parts()[i].Bounds().Grown(kAround * texts[i].height));
  }
  around = around.Intersection(VisibleBox(document, page));
  if (around.IsEmpty()) return found;
  ShownPictures const pictures(document, page, around, area.Inch72());
  std::vector<Quad> places;
  for (Word const& word : words.words) {
    for (Quad const& quad : words.QuadsOf(word)) places.push_back(quad);
  }
  for (size_t i = 0; i < texts.size() && !pictures.AreNone(); i++) {
    if (texts[i].isRecognised) found[i] = PrintedWordsIn(area.Parts()[i], texts[i], places, pictures);
  }
  return found;
}
