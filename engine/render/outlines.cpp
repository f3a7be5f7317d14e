#include "engine/render/outlines.h"

#include <agg2/agg_math_stroke.h>

#include <utility>

#include "engine/base/cancel.h"

namespace {

constexpr double kFlatness = 0.1;  // pixels
constexpr int kMostSteps = 250;    // of a curve

// How many lines stand for a curve, by how much it bends.
int StepsOf(Point a, Point b, Point c, Point d) {
  Point const first = a - b * 2 + c, second = b - c * 2 + d;
  auto const square = [](Point p) { return p.x * p.x + p.y * p.y; };
  double const bend = std::sqrt(std::max(square(first), square(second)));
  double const steps = std::ceil(std::sqrt(bend * 0.75 / kFlatness));
  return steps < kMostSteps ? std::max(1, static_cast<int>(steps)) : kMostSteps;
}

template <class Take>
void Flatten(Point a, Point b, Point c, Point d, Take&& take) {
  int const steps = StepsOf(a, b, c, d);
  for (int i = 1; i < steps; i++) {
    double const t = double(i) / steps, u = 1 - t;
    take(a * (u * u * u) + b * (3 * u * u * t) + c * (3 * u * t * t) + d * (t * t * t));
  }
  take(d);
}

constexpr double kFar = Cells::kFarthest;

bool IsFar(Point p) { return !(std::abs(p.x) < kFar && std::abs(p.y) < kFar); }

Point Near(Point p) { return {std::clamp(p.x, -kFar, kFar), std::clamp(p.y, -kFar, kFar)}; }

}  // namespace

// ---- Contours -------------------------------------------------------------------------------------------------------

void ContourWriter::Move(Point p) {
  EndContour();
  start_ = here_ = p;
  isFar_ = IsFar(p);
  Add(Near(p));
}

void ContourWriter::Line(Point p) {
  if (list_.points.size() == list_.ContourBegin(static_cast<uint32_t>(list_.contourEnds.size()))) Move(here_);
  if (!(std::isfinite(p.x) && std::isfinite(p.y))) return;
  bool const isFar = IsFar(p);
  if (isFar || isFar_) {
    // Its corners where it crosses the limits, so that what remains runs along them.
    double places[4];
    int count = 0;
    Point const way = p - here_;
    for (double const limit : {-kFar, kFar}) {
      places[count++] = (limit - here_.x) / way.x;
      places[count++] = (limit - here_.y) / way.y;
    }
    std::sort(places, places + count, [](double a, double b) { return a < b; });
    for (double const place : places) {
      if (place > 0 && place < 1) Add(Near(here_ + way * place));
    }
  }
  Add(Near(p));
  here_ = p;
  isFar_ = isFar;
}

void ContourWriter::Curve(Point p, Point q, Point end) {
  Flatten(here_, p, q, end, [&](Point point) { Line(point); });
}

// What follows without a move begins where this one did.
void ContourWriter::Close() {
  EndContour();
  here_ = start_;
  isFar_ = IsFar(start_);
}

void ContourWriter::Add(Point p) {
  if (std::isnan(p.x) || std::isnan(p.y)) return;
  bounds_.Add(p);
  list_.points.push_back({static_cast<float>(p.x), static_cast<float>(p.y)});
  constexpr size_t kBetweenChecks = 1 << 10;
  if (list_.points.size() % kBetweenChecks) return;
  constexpr int64_t kWorkForPoint = 20;
  EndIfCancelled(kBetweenChecks * kWorkForPoint);
  list_.CheckSize();
}

void ContourWriter::EndContour() {
  uint32_t const begin = list_.ContourBegin(static_cast<uint32_t>(list_.contourEnds.size()));
  auto const end = static_cast<uint32_t>(list_.points.size());
  if (end > begin + 1) {
    list_.contourEnds.push_back(end);
  } else {
    list_.points.resize(begin);
  }
}

DisplayList::Contours ContourWriter::Finish() {
  EndContour();
  return {first_, static_cast<uint32_t>(list_.contourEnds.size()) - first_};
}

// ---- Lines ----------------------------------------------------------------------------------------------------------

namespace {

constexpr double kShortest = 1.0 / 1024;   // pixels; shorter lines have no direction
constexpr double kFinestDashes = 1.0 / 8;  // pixels; finer ones are drawn as a solid line

struct Polyline {
  std::vector<Point> points;
  bool isClosed = false;
  bool hasLength = false;  // a path that only moves draws nothing, not even a dot
};

// Points of the path in the space of the pen.
struct Collector {
  std::vector<Polyline> lines;

  void Move(Point p) { lines.push_back({{p}}); }
  void Line(Point p) {
    Open();
    lines.back().hasLength = true;
    Add(p);
  }
  void Curve(Point p, Point q, Point end) {
    Open();
    lines.back().hasLength = true;
    Flatten(lines.back().points.back(), p, q, end, [&](Point point) { Add(point); });
  }
  void Close() {
    if (lines.empty()) return;
    lines.back().isClosed = lines.back().hasLength = true;
  }
  void Open() {  // after a closed part goes on where that began
    if (lines.back().isClosed) Move(Point(lines.back().points.front()));
  }
  void Add(Point p) {
    if (std::isfinite(p.x) && std::isfinite(p.y)) lines.back().points.push_back(p);
  }
};

// Writes outlines, from the pen's space to pixels.
class Pen {
 public:
  Pen(ContourWriter& writer, Matrix const& toPixels, LineStyle const& style, double width, double miterLimit)
      : writer_(writer), toPixels_(toPixels), style_(style), width_(width) {
    constexpr agg::line_cap_e kCaps[] = {agg::butt_cap, agg::round_cap, agg::square_cap};
    constexpr agg::line_join_e kJoins[] = {agg::miter_join_revert, agg::round_join, agg::bevel_join};
    stroke_.width(width);
    stroke_.line_cap(kCaps[static_cast<int>(style.cap)]);
    stroke_.line_join(kJoins[static_cast<int>(style.join)]);
    stroke_.inner_join(agg::inner_round);
    stroke_.miter_limit(miterLimit);
    // Of round ends and joins. Those that are larger than any page need no more points than a page shows.
    constexpr double kLargest = 1 << 12;
    stroke_.approximation_scale(0.125 / kFlatness * 3 * std::min(1.0, kLargest / width));
  }

  void Draw(Polyline const& line) {
    vertices_.clear();
    for (Point const p : line.points) Add(p);
    bool isClosed = line.isClosed;
    if (isClosed) {
      while (vertices_.size() > 1 && Distance(vertices_.back(), vertices_.front()) < kShortest) vertices_.pop_back();
    }
    size_t const count = vertices_.size();
    if (!count) return;
    if (count == 1) return Dot(line.points.front());
    for (size_t i = 0; i < count; i++) vertices_[i].dist = Distance(vertices_[i], vertices_[(i + 1) % count]);
    if (isClosed && count == 2) {  // there and back: its ends are joins
      stroke_.line_cap(style_.join == LineJoin::Round ? agg::round_cap : agg::butt_cap);
      isClosed = false;
    }
    isNew_ = true;
    if (isClosed) {
      for (size_t i = 0; i < count; i++) Join((i + count - 1) % count, i, (i + 1) % count);
      isNew_ = true;
      for (size_t i = count; i-- > 0;) Join((i + 1) % count, i, (i + count - 1) % count);
      return;
    }
    stroke_.calc_cap(*this, vertices_[0], vertices_[1], vertices_[0].dist);
    for (size_t i = 1; i + 1 < count; i++) Join(i - 1, i, i + 1);
    stroke_.calc_cap(*this, vertices_[count - 1], vertices_[count - 2], vertices_[count - 2].dist);
    for (size_t i = count - 1; i-- > 1;) Join(i + 1, i, i - 1);
  }

  // For the library: each point of an outline, as it comes.
  struct value_type {
    value_type(double x, double y) : point{x, y} {}
    Point point;
  };
  void add(value_type const& value) {
    Point const p = toPixels_(value.point);
    isNew_ ? writer_.Move(p) : writer_.Line(p);
    isNew_ = false;
  }
  void remove_all() {}

 private:
  static double Distance(agg::vertex_dist const& a, agg::vertex_dist const& b) {
    return std::hypot(b.x - a.x, b.y - a.y);
  }
  void Add(Point p) {
    agg::vertex_dist const vertex(p.x, p.y);
    if (vertices_.empty() || Distance(vertices_.back(), vertex) >= kShortest) vertices_.push_back(vertex);
  }
  void Join(size_t before, size_t at, size_t after) {
    auto const length = [&](size_t a, size_t b) {
      return b == (a + 1) % vertices_.size() ? vertices_[a].dist : vertices_[b].dist;
    };
    agg::vertex_dist const &a = vertices_[before], &b = vertices_[at], &c = vertices_[after];
    double const first = length(before, at), second = length(at, after), shorter = std::min(first, second);
    Point const in = Point{b.x - a.x, b.y - a.y} * (1 / first), out = Point{c.x - b.x, c.y - b.y} * (1 / second);
    double const half = width_ / 2, turn = out.x * in.y - out.y * in.x, along = in.x * out.x + in.y * out.y;
    // The library joins the inner edges where they cross, unless that is very far from the point. Beyond the middle of
    // a line, they would cross again at its other end, and leave a hole in small shapes.
    bool const areCrossed = half * half * (2 - 2 * along) < shorter * shorter;
    if (turn > 0 && areCrossed && half * turn > (1 + along) * shorter / 2) {
      add({b.x + half * in.y, b.y - half * in.x});
      add({b.x, b.y});
      add({b.x + half * out.y, b.y - half * out.x});
      return;
    }
    stroke_.calc_join(*this, a, b, c, first, second);
  }
  void Dot(Point middle) {
    if (style_.cap != LineCap::Round) return;  // others have no direction
    double const r = width_ / 2, k = r * 0.5522847498;
    auto const at = [&](double x, double y) { return toPixels_(middle + Point{x, y}); };
    writer_.Move(at(r, 0));
    writer_.Curve(at(r, k), at(k, r), at(0, r));
    writer_.Curve(at(-k, r), at(-r, k), at(-r, 0));
    writer_.Curve(at(-r, -k), at(-k, -r), at(0, -r));
    writer_.Curve(at(k, -r), at(r, -k), at(r, 0));
  }

  ContourWriter& writer_;
  Matrix const toPixels_;
  LineStyle const& style_;
  double const width_;
  agg::math_stroke<Pen> stroke_;
  std::vector<agg::vertex_dist> vertices_;
  bool isNew_ = true;
};

// The part of a line that lies in the box, from 0 to 1.
std::pair<double, double> PartIn(Box const& box, Point a, Point b) {
  double begin = 0, end = 1;
  auto const cut = [&](double from, double way, double low, double high) {
    if (way == 0) {
      if (from < low || from > high) end = -1;
      return;
    }
    double const enter = ((way > 0 ? low : high) - from) / way, leave = ((way > 0 ? high : low) - from) / way;
    begin = std::max(begin, enter);
    end = std::min(end, leave);
  };
  cut(a.x, b.x - a.x, box.left, box.right);
  cut(a.y, b.y - a.y, box.bottom, box.top);
  return {begin, end};
}

// Cuts a line into its dashes.
class Dasher {
 public:
  Dasher(std::vector<double> const& lengths, double phase, double scale, Box const& visible) : visible_(visible) {
    for (int time = 0; time < (lengths.size() % 2 ? 2 : 1); time++) {
      for (double const length : lengths) lengths_.push_back(length * scale);
    }
    for (double const length : lengths_) period_ += length;
    phase_ = std::fmod(phase * scale, period_);
    if (!(phase_ >= 0)) phase_ = std::isfinite(phase_) ? phase_ + period_ : 0;
  }

  // To be told apart, or to be drawn in bounded time.
  bool IsTooFine(std::vector<Polyline> const& lines) const {
    if (!(period_ > kFinestDashes) || !std::isfinite(period_)) return true;
    constexpr double kMostDashes = 1 << 20;
    double const longest = std::hypot(visible_.Width(), visible_.Height());
    double length = 0;
    for (Polyline const& line : lines) {
      for (size_t i = 1; i < line.points.size(); i++) {
        Point const way = line.points[i] - line.points[i - 1];
        length += std::min(std::hypot(way.x, way.y), longest);
      }
    }
    return length / period_ * double(lengths_.size()) > 2 * kMostDashes;
  }

  void Cut(Polyline const& line, Pen& pen) {
    size_t index;
    double rest;  // of the dash or gap
    Seek(phase_, index, rest);
    double place = phase_;
    Polyline dash;
    size_t const count = line.points.size() + line.isClosed;
    auto const finish = [&] {
      if (dash.points.size() > 1) pen.Draw(dash);
      dash.points.clear();
    };
    if (index % 2 == 0) dash.points.push_back(line.points.front());
    for (size_t i = 1; i < count; i++) {
      Point a = line.points[i - 1];
      Point const b = line.points[i % line.points.size()];
      double length = std::hypot(b.x - a.x, b.y - a.y);
      if (!(length > 0) || !std::isfinite(length)) continue;
      Point const way = (b - a) * (1 / length);
      auto const [visibleFrom, visibleTo] = PartIn(visible_, a, b);
      double done = 0;
      auto const skip = [&](double to) {  // without drawing
        finish();
        place = std::fmod(place + to - done, period_);
        done = to;
        Seek(place, index, rest);
        if (index % 2 == 0) dash.points.push_back(a + way * done);
      };
      if (visibleFrom >= visibleTo) {
        skip(length);
        continue;
      }
      double visibleEnd = length * visibleTo;
      if (visibleFrom * length > period_) {
        skip(visibleFrom * length);
        // Counted from here: beside the length of a line from far away, a dash would be nothing.
        a = a + way * done;
        length -= done, visibleEnd -= done, done = 0;
      }
      double const end = visibleEnd + period_ < length ? visibleEnd : length;
      while (done + rest <= end) {
        done += rest;
        place += rest;
        Point const p = a + way * done;
        if (index % 2 == 0) {
          if (dash.points.size() == 1 && lengths_[index] == 0) dash.points[0] = p - way * (2 * kShortest);
          dash.points.push_back(p);
          finish();
        } else {
          dash.points.push_back(p);
        }
        index = (index + 1) % lengths_.size();
        rest = lengths_[index];
      }
      rest -= end - done;
      place += end - done;
      done = end;
      if (end < length) {
        skip(length);
      } else if (index % 2 == 0) {
        dash.points.push_back(b);
      }
    }
    finish();
  }

 private:
  void Seek(double place, size_t& index, double& rest) const {
    index = 0;
    while (index + 1 < lengths_.size() && place >= lengths_[index] && (place > 0 || lengths_[index] > 0)) {
      place -= lengths_[index++];
    }
    rest = std::max(0.0, lengths_[index] - place);
  }

  std::vector<double> lengths_;
  double period_ = 0, phase_ = 0;
  Box const visible_;
};

// Level and upright lines cover whole pixels from edge to edge. On the edge of the window, one of them lies within it.
void Adjust(Polyline& line, double width, LineFitting const& fitting) {
  double const shift = static_cast<int>(std::lround(width)) % 2 ? 0.5 : 0, half = width / 2;
  auto const snap = [&](double place, double low, double high) {
    constexpr double kHair = 1.0 / 64;
    double const snapped = std::floor(place - shift + 0.5) + shift;
    if (place < low - kHair || place > high + kHair) return snapped;
    if (fitting.isWindowSoft) return std::min(place - low, high - place) < half ? place : snapped;
    return std::max(std::min(snapped, high + half - 1), low - half + 1);
  };
  constexpr double kShort = 0.5;
  size_t const count = line.points.size();
  std::vector<Point> const points = line.points;
  for (double Point::*const along : {&Point::x, &Point::y}) {
    double Point::*const across = along == &Point::x ? &Point::y : &Point::x;
    auto const [low, high] = along == &Point::x ? std::pair(fitting.window.bottom, fitting.window.top)
                                                : std::pair(fitting.window.left, fitting.window.right);
    std::vector<bool> isMoved(count);
    for (size_t i = 0; i + 1 < count + line.isClosed; i++) {
      size_t const next = (i + 1) % count;
      Point const way = points[next] - points[i];
      if (std::abs(way.*across) >= 0.01 || std::abs(way.*along) <= kShort) continue;
      line.points[i].*across = line.points[next].*across = snap(points[i].*across, low, high);
      isMoved[i] = isMoved[next] = true;
    }
    // The shortest pieces go with what they are joined to: as steps to it, they would be as wide as the line.
    auto const follow = [&](size_t i, size_t& leader) {
      if (isMoved[i]) {
        leader = i;
      } else if (leader < count) {
        Point const way = points[i] - points[leader];
        if (std::abs(way.x) + std::abs(way.y) > kShort) {
          leader = count;
        } else {
          line.points[i].*across = points[i].*across + line.points[leader].*across - points[leader].*across;
        }
      }
    };
    size_t leader = count;
    for (size_t i = 0; i < count; i++) follow(i, leader);
    leader = count;
    for (size_t i = count; i-- > 0;) follow(i, leader);
  }
}

}  // namespace

void AddStroke(ContourWriter& writer, Path const& path, Matrix const& matrix, LineStyle const& line,
               LineFitting const& fitting, Box const& visible) {
  double const scale = std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
  if (!(scale > 0) || !std::isfinite(scale)) return;
  // Circles of the pen stay circles where the matrix only turns and scales: then its space is that of the pixels.
  bool const isEven = std::abs(std::abs(matrix.Determinant()) - scale * scale) < 1e-3 * scale * scale;
  Matrix const toPen = isEven ? matrix : Matrix::Scale(scale, scale);
  Matrix const toPixels = isEven ? Matrix() : Matrix::Scale(1 / scale, 1 / scale) * matrix;

  double width = line.width * scale;
  if (!std::isfinite(width)) return;
  bool const isThin = width < 1 && !fitting.isOfLetters;
  bool const isFinest = width == 0 || !fitting.isOfFilled;
  if (fitting.isOfLetters && isFinest) width = std::max(width, (fitting.thinnest + width) / 2);
  if (width == 0) width = 1;
  double const ownWidth = line.width * scale;
  // The finest lines are the details of pictures made small: as dark as others, they would cover its colors.
  if (isThin) width = fitting.isWhole ? 1 : std::max(width, (fitting.thinnest + width) / 2);
  // Logos are made of slivers with the finest outlines. As wide as these are drawn, their points would reach pixels
  // far.
  double miterLimit = std::max(1.0, line.miterLimit);
  constexpr double kRightAngle = 1.5;
  if (isThin && miterLimit > kRightAngle) miterLimit = std::max(kRightAngle, miterLimit * ownWidth / width);
  bool const isAdjusted = isEven && (fitting.isAdjusted || isThin);
  if (fitting.isAdjusted && isEven) width = std::max(1.0, std::round(width));
  // When a part of a page is drawn, most of it lies elsewhere.
  double const reach = 2 + width * std::max(2.0, line.join == LineJoin::Miter ? line.miterLimit : 0);
  if (Bounds(path, matrix).Grown(reach).Intersection(visible).IsEmpty()) return;

  Collector collector;
  ForEachSegment(path, toPen, collector);
  Pen pen(writer, toPixels, line, width, miterLimit);
  std::optional<Dasher> dasher;
  if (line.dashes) {
    Box area = visible;
    if (!isEven) {
      std::optional<Matrix> const back = toPixels.Inverse();
      constexpr double kEverywhere = 1e9;
      area = back ? visible.Transformed(*back) : Box{-kEverywhere, -kEverywhere, kEverywhere, kEverywhere};
    }
    constexpr double kFarthest = 1 << 14;  // beyond the page; dashes there are left out, however wide the line
    dasher.emplace(*line.dashes, line.dashPhase, scale, area.Grown(std::min(width * 2 + 2, kFarthest)));
    if (dasher->IsTooFine(collector.lines)) dasher.reset();
  }
  for (Polyline& part : collector.lines) {
    if (!part.hasLength) continue;
    if (isAdjusted) Adjust(part, width < 1 ? 1 : width, fitting);
    dasher ? dasher->Cut(part, pen) : pen.Draw(part);
  }
}
