/*
 * Shortens stroked lines where a redacted area covers them, and splits dashed lines into single
 * dashes. ShortenLines rules out styles and matrices it cannot handle, collects the corners of the
 * path and lets a Shortener go through its sides. Cuts are measured on the page, as fractions of a
 * side, while the rest is written in the path's own space, so that it can be drawn with the same
 * matrix. One corner or side that cannot be cut cleanly gives up the whole path.
 */
#include "engine/redaction/line_cutting.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "engine/base/cancel.h"

namespace {

constexpr double kSame = 0.01;  // points
constexpr double kFine = 1;     // of lines as wide as that, nobody sees the shape of the ends

struct Section {
  double begin, end;      // of a side, from 0 to 1
  bool isPartly = false;  // it goes as a whole, or else a part of its width
};

// Receives the segments from ForEachSegment. Side i runs from points[i] to points[i + 1], and
// curves is keyed by the same i. Another Move would drop the points before it, so the path must be
// of one piece.
struct Corners {
  std::vector<Point> points;  // a closed path ends where it began
  bool isClosed = false;
  std::map<size_t, std::array<Point, 2>> curves;  // the sides that are curves, with what bends these

  void Move(Point p) {
    points = {p};
    curves.clear();
  }
  void Line(Point p) { points.push_back(p); }
  void Curve(Point p, Point q, Point end) {
    curves[points.size() - 1] = {p, q};
    points.push_back(end);
  }
  void Close() {
    isClosed = true;
    if (points.front().x != points.back().x || points.front().y != points.back().y) points.push_back(points.front());
  }
};

class Shortener {
 public:
  Shortener(Corners const& corners, Matrix const& matrix, LineStyle const& style, double half, RedactedArea const& area)
      : corners_(corners.points),
        curves_(corners.curves),
        isClosed_(corners.isClosed),
        matrix_(matrix),
        style_(style),
        half_(half),
        cap_(style.cap == LineCap::Butt ? 0 : half),
        isFine_(half * 2 <= kFine * area.Inch72()),
        area_(area) {
    for (Point const corner : corners_) places_.push_back(matrix(corner));
  }

  // Corners are checked before any side is cut, since shorter sides cannot express a corner that
  // is covered in part. Ends of an open path without caps, or of a fine line, are left to CutsOf.
  std::optional<ShortenedLines> Run() {
    for (size_t i = 0; i < places_.size(); i++) {
      bool const isEnd = !isClosed_ && (i == 0 || i + 1 == places_.size());
      if (!(isEnd && (cap_ == 0 || isFine_)) && !IsWhole(i)) return {};
    }
    ShortenedLines result;
    size_t const count = places_.size() - 1;
    size_t firstCut = count;
    std::vector<std::vector<Section>> rests;
    for (size_t i = 0; i < count; i++) {
      std::optional<std::vector<Section>> const cuts = CutsOf(i);
      if (!cuts) return {};
      if (!cuts->empty()) firstCut = std::min(firstCut, i);
      rests.push_back(RestOf(*cuts));
      for (Section const& cut : *cuts) {
        if (cut.isPartly) Add(i, cut, result.cutAlong);
        isAtCorner_ = false;
      }
    }
    result.isCut = firstCut < count;
    if (!result.isCut) return result;
    // A closed path begins behind the cut, so that its first corner stays one.
    size_t const first = isClosed_ ? firstCut : 0;
    // With a cut from 0.4 to 0.6 in side 1 of a square, the path runs from 0.6 through sides 2, 3
    // and 0 and ends with 0 to 0.4 of side 1, all in one piece.
    auto const isBefore = [&](Section const& rest) { return isClosed_ && rest.begin == 0; };
    for (size_t i = 0; i < count; i++) {
      size_t const side = (first + i) % count;
      for (Section const& rest : rests[side]) {
        if (i > 0 || !isBefore(rest)) Add(side, rest, result.lines);
      }
    }
    for (Section const& rest : rests[first]) {
      if (isBefore(rest)) Add(first, rest, result.lines);
    }
    return result;
  }

 private:
  // Whether the area takes all that is drawn around a corner, or nothing.
  bool IsWhole(size_t index) const {
    Point const corner = places_[index];
    size_t const last = places_.size() - 1;
    bool const isEnd = !isClosed_ && (index == 0 || index == last);
    // The miter of a right angle reaches 1.41 half widths, within the 1.5 taken here. Sharper
    // turns, where the product of both directions is negative, and corners at curves may reach as
    // far as the miter limit.
    double reach = half_ * 1.5;
    if (!isEnd) {
      Point const before = corner - places_[index ? index - 1 : last - 1],
                  after = places_[index < last ? index + 1 : 1] - corner;
      bool const isSharp = before.x * after.x + before.y * after.y < -kSame * kSame ||
                           curves_.count(index ? index - 1 : last - 1) || curves_.count(index < last ? index : 0);
      if (isSharp && style_.join == LineJoin::Miter) reach = half_ * std::max(1.5, style_.miterLimit);
    }
    Polygon const around = PolygonAround(Box{corner.x, corner.y, corner.x, corner.y}.Grown(reach));
    std::vector<ConvexPart const*> const parts = area_.PartsIn(BoundsOf(around));
    return std::all_of(parts.begin(), parts.end(), [&](ConvexPart const* part) {
      return !part->Touches(around) ||
             std::all_of(around.begin(), around.end(), [&](Point point) { return part->Contains(point); });
    });
  }

  std::optional<std::vector<Section>> CutsOf(size_t side) const {
    Point const a = places_[side], b = places_[side + 1];
    if (auto const curve = curves_.find(side); curve != curves_.end()) {  // only as a whole
      Polygon const hull = {a, b, matrix_(curve->second[0]), matrix_(curve->second[1])};
      // A curve stays within the bounds of its ends and control points, so these tell whether the
      // area may touch it.
      if (area_.Touches(PolygonAround(BoundsOf(hull).Grown(half_ * 1.5)))) return {};
      return std::vector<Section>();
    }
    double const length = std::hypot(b.x - a.x, b.y - a.y);
    if (!(length > 0)) return {};
    Point const along = (b - a) * (1 / length), across = Point{-along.y, along.x} * half_;
    Point const first = !isClosed_ && side == 0 ? a - along * cap_ : a,
                last = !isClosed_ && side + 2 == places_.size() ? b + along * cap_ : b;
    Polygon const strip = {first - across, last - across, last + across, first + across};
    std::vector<Section> cuts;
    for (ConvexPart const* const found : area_.PartsIn(BoundsOf(strip))) {
      ConvexPart const& part = *found;
      if (!part.Touches(strip)) continue;
      Section cut{1, 0};
      for (Point const corner : part.Inside(strip)) {
        double const place = ((corner.x - a.x) * along.x + (corner.y - a.y) * along.y) / length;
        cut = {std::min(cut.begin, place), std::max(cut.end, place)};
      }
      cut.isPartly = !IsAcross(part, a, b, across, cut);
      if (cut.isPartly && cap_ > 0 && !isFine_) return {};
      // In a side of 100 with a cap of 2, a part from 40 to 60 cuts from 0.38 to 0.62, so that the
      // new caps end at 40 and 60 instead of reaching into the area.
      double const cap = cap_ / length;  // which the new ends have, too
      cuts.push_back({cut.begin - cap, cut.end + cap, cut.isPartly});
    }
    return Joined(std::move(cuts), length);
  }

  // Whether the part takes the whole width of a line there, but for what nobody sees.
  bool IsAcross(ConvexPart const& part, Point a, Point b, Point across, Section const& cut) const {
    double const most = (isFine_ ? kFine * area_.Inch72() : kSame) / std::hypot(b.x - a.x, b.y - a.y);
    for (double const side : {-1.0, 0.0, 1.0}) {
      auto const [begin, end] = part.PartOf(a + across * side, b + across * side);
      if (begin >= end || begin - cut.begin > most || cut.end - end > most) return false;
    }
    return true;
  }

  // Merges cuts that overlap or meet: 0.2 to 0.5 and 0.4 to 0.7 become 0.2 to 0.7, partial if
  // either was. Ends close to a corner or beyond it become exactly 0 or 1, since Run and Add
  // compare with these for equality.
  static std::vector<Section> Joined(std::vector<Section> cuts, double length) {
    std::sort(cuts.begin(), cuts.end(), [](Section const& x, Section const& y) { return x.begin < y.begin; });
    std::vector<Section> joined;
    for (Section cut : cuts) {
      if (cut.begin * length < kSame) cut.begin = 0;
      if ((1 - cut.end) * length < kSame) cut.end = 1;
      if (joined.empty() || joined.back().end < cut.begin) {
        joined.push_back(cut);
      } else {
        Section& last = joined.back();
        last = {last.begin, std::max(last.end, cut.end), last.isPartly || cut.isPartly};
      }
    }
    return joined;
  }

  // What lies between the cuts, which must be sorted: 0.2 to 0.4 and 0.6 to 1 leave 0 to 0.2 and
  // 0.4 to 0.6.
  static std::vector<Section> RestOf(std::vector<Section> const& cuts) {
    constexpr double kShort = 1e-6;
    std::vector<Section> rest;
    double begin = 0;
    for (Section const& cut : cuts) {
      if (cut.begin > begin + kShort) rest.push_back({begin, cut.begin});
      begin = std::max(begin, cut.end);
    }
    if (begin < 1) rest.push_back({begin, 1});
    return rest;
  }

  // A stretch that begins at the corner where the last one ended goes on without MoveTo, which
  // keeps the join between them. Curves come here whole, as CutsOf never cuts them.
  void Add(size_t side, Section const& rest, Path& path) {
    Point const a = corners_[side], b = corners_[side + 1];
    if (!(rest.begin == 0 && isAtCorner_)) path.MoveTo(a + (b - a) * rest.begin);
    auto const curve = curves_.find(side);
    if (curve != curves_.end()) {
      path.CurveTo(curve->second[0], curve->second[1], b);
    } else {
      path.LineTo(rest.end == 1 ? b : a + (b - a) * rest.end);
    }
    isAtCorner_ = rest.end == 1;
  }

  std::vector<Point> const& corners_;
  std::map<size_t, std::array<Point, 2>> const& curves_;
  bool const isClosed_;
  Matrix const& matrix_;
  LineStyle const& style_;
  double const half_;  // of its width, on the page
  double const cap_;   // how far it goes on behind its ends
  bool const isFine_;
  RedactedArea const& area_;
  std::vector<Point> places_;  // of the corners, on the page
  bool isAtCorner_ = false;    // the path ends there
};

}  // namespace

std::vector<Path> DashesOf(Path const& piece, LineStyle const& style) {
  constexpr size_t kMost = 10000;
  Corners corners;
  ForEachSegment(piece, Matrix(), corners);
  std::vector<double> lengths = *style.dashes;  // of dashes and gaps in turn
  // An odd pattern swaps dashes and gaps at each repetition. Doubled, 1 2 3 becomes 1 2 3 1 2 3,
  // and even indices are dashes throughout.
  if (lengths.size() % 2) lengths.insert(lengths.end(), style.dashes->begin(), style.dashes->end());
  double period = 0;
  for (size_t i = 0; i < lengths.size(); i++) {
    if (i % 2 == 0 && !(lengths[i] > 0)) return {};
    period += lengths[i];
  }
  if (!corners.curves.empty() || corners.points.size() < 2 || !std::isfinite(period) || period == 0) return {};
  // With a dash of 3, a gap of 2 and a phase of 4, the path begins in the gap with 1 left of it. A
  // phase of -1 gives the same.
  double place = std::fmod(style.dashPhase, period);
  if (place < 0) place += period;
  size_t index = 0;
  while (place >= lengths[index]) {
    place -= lengths[index];
    index = (index + 1) % lengths.size();
  }
  double rest = lengths[index] - place;  // of the dash or gap
  std::vector<Path> dashes;
  if (index % 2 == 0) dashes.emplace_back().MoveTo(corners.points[0]);
  for (size_t i = 1; i < corners.points.size(); i++) {
    Point const start = corners.points[i - 1], way = corners.points[i] - start;
    double const length = std::hypot(way.x, way.y);
    double done = 0;
    // What is left of a dash or gap carries over to the next side, so dashes bend around corners.
    // The strict comparison keeps a gap that ends with the path from starting an empty dash: 3 and
    // 2 on a length of 5 give one dash, 0 to 3.
    while (rest < length - done) {
      done += rest;
      Point const end = start + way * (done / length);
      index % 2 == 0 ? dashes.back().LineTo(end) : dashes.emplace_back().MoveTo(end);
      if (dashes.size() > kMost) return {};
      index = (index + 1) % lengths.size();
      rest = lengths[index];
    }
    rest -= length - done;
    if (index % 2 == 0) dashes.back().LineTo(corners.points[i]);
  }
  return dashes;
}

std::optional<ShortenedLines> ShortenLines(Path const& piece, Matrix const& matrix, LineStyle const& style,
                                           RedactedArea const& area) {
  double const scale = matrix.MeanScale(), half = style.width * scale / 2;
  double const across = std::hypot(matrix.a, matrix.b), up = std::hypot(matrix.c, matrix.d);
  // Unless both axes are scaled alike, here within a thousandth, the width on the page depends on
  // the direction of the line, and a single half width cannot describe it. A scale of 0 fails,
  // too.
  bool const isEven = std::abs(across - scale) < scale * 1e-3 && std::abs(up - scale) < scale * 1e-3;
  bool const isDashed = style.dashes && !style.dashes->empty();
  // A dash pattern would start anew behind each cut, and wide lines with round caps would get
  // round ends there.
  if (!isEven || isDashed || (style.cap == LineCap::Round && half * 2 > kFine * area.Inch72())) return {};
  Corners corners;
  ForEachSegment(piece, Matrix(), corners);
  if (corners.points.size() < 2) return {};
  EndIfCancelled(int64_t(corners.points.size() * area.Parts().size()));
  return Shortener(corners, matrix, style, half, area).Run();
}
