#include "engine/xps/strokes.h"

#include <algorithm>
#include <cmath>

#include "engine/content/spelling.h"
#include "engine/xps/geometry.h"

namespace {

// A line without curves.
struct PlainLine {
  std::vector<Point> points;
  bool isClosed = false;
};

struct Flattener {
  std::vector<PlainLine> lines = {};

  void Move(Point p) { lines.push_back({{p}}); }
  void Line(Point p) { lines.back().points.push_back(p); }
  void Curve(Point p, Point q, Point end) {
    constexpr int kPieces = 32;
    Point const from = lines.back().points.back();
    for (int i = 1; i <= kPieces; i++) {
      double const t = double(i) / kPieces, u = 1 - t;
      Line(from * (u * u * u) + p * (3 * u * u * t) + q * (3 * u * t * t) + end * (t * t * t));
    }
  }
  void Close() {
    Line(lines.back().points.front());
    lines.back().isClosed = true;
  }
};

// The pieces of lines that dashes leave.
std::vector<PlainLine> Cut(PlainLine const& line, std::vector<double> const& lengths, double offset) {
  constexpr size_t kMostPieces = 100000;
  std::vector<PlainLine> pieces;
  size_t index = 0;
  double left = lengths[0] - offset;
  while (left <= 0) left += lengths[++index % lengths.size()];
  bool isOn = index % 2 == 0;
  if (isOn) pieces.push_back({{line.points[0]}});
  for (size_t i = 1; i < line.points.size(); i++) {
    Point from = line.points[i - 1];
    Point const to = line.points[i];
    double length = std::hypot(to.x - from.x, to.y - from.y);
    while (length > left && pieces.size() < kMostPieces) {
      from = from + (to - from) * (left / length);
      length -= left;
      if (isOn) pieces.back().points.push_back(from);
      isOn = !isOn;
      if (isOn) pieces.push_back({{from}});
      left = lengths[++index % lengths.size()];
    }
    left -= length;
    if (isOn) pieces.back().points.push_back(to);
  }
  return pieces;
}

// The direction in which a line leaves its end; none for a point.
Point DirectionAt(std::vector<Point> const& points, bool atStart) {
  Point const end = atStart ? points.front() : points.back();
  for (size_t i = 1; i < points.size(); i++) {
    Point const way = end - (atStart ? points[i] : points[points.size() - 1 - i]);
    double const length = std::hypot(way.x, way.y);
    if (length > 0) return way * (1 / length);
  }
  return {atStart ? -1.0 : 1.0, 0};
}

}  // namespace

XpsStroke::Cap XpsStroke::CapOf(std::string_view name) {
  return name == "Square" ? Cap::Square : name == "Round" ? Cap::Round : name == "Triangle" ? Cap::Triangle : Cap::Flat;
}

XpsStroke::XpsStroke(XpsNode const& path)
    : thickness_(std::max(0.0, XpsNumber(path.Attribute("StrokeThickness"), 1))),
      miterLimit_(std::max(1.0, XpsNumber(path.Attribute("StrokeMiterLimit"), 10))),
      dashOffset_(XpsNumber(path.Attribute("StrokeDashOffset"), 0)),
      join_(path.Attribute("StrokeLineJoin")),
      start_(CapOf(path.Attribute("StrokeStartLineCap"))),
      end_(CapOf(path.Attribute("StrokeEndLineCap"))),
      dash_(CapOf(path.Attribute("StrokeDashCap"))) {
  XpsNumbers numbers(path.Attribute("StrokeDashArray"));
  double sum = 0;
  while (!numbers.AtEnd()) sum += dashes_.emplace_back(std::max(0.0, numbers.Need()));
  if (dashes_.size() % 2) dashes_.insert(dashes_.end(), dashes_.begin(), dashes_.end());
  constexpr double kLeast = 1e-3;  // finer dashes are a line
  if (sum < kLeast || sum * thickness_ < kLeast) {
    dashes_.clear();
    return;
  }
  dashOffset_ = std::fmod(dashOffset_, sum * 2);
  if (dashOffset_ < 0) dashOffset_ += sum * 2;
}

std::string XpsStroke::Spell(Cap cap, bool isDashed) const {
  std::string text = SpellNumber(thickness_) + " w " +
                     (cap == Cap::Flat    ? "0"
                      : cap == Cap::Round ? "1"
                                          : "2") +
                     " J " +
                     (join_ == "Round"   ? "1"
                      : join_ == "Bevel" ? "2"
                                         : "0") +
                     " j " + SpellNumber(miterLimit_) + " M [";
  for (size_t i = 0; isDashed && i < dashes_.size(); i++) {
    text += (i ? " " : "") + SpellNumber(dashes_[i] * thickness_);
  }
  return text + "] " + (isDashed ? SpellNumber(dashOffset_ * thickness_) : "0") + " d\n";
}

bool XpsStroke::HasOneCap(Path const& path) const {
  auto const count = [&](PathOperator kind) { return std::count(path.operators.begin(), path.operators.end(), kind); };
  bool const isOpen = count(PathOperator::MoveTo) > count(PathOperator::ClosePath);
  if (isOpen && (start_ != end_ || start_ == Cap::Triangle)) return false;
  return dashes_.empty() || (dash_ != Cap::Triangle && (!isOpen || dash_ == start_));
}

size_t XpsStroke::Paint(XpsContent& content, Path const& path) const {
  if (HasOneCap(path)) {
    content.SetLines(Spell(dashes_.empty() ? start_ : dash_, !dashes_.empty()));
    content.Write(content.Spell(path) + "S\n");
    return path.numbers.size() / 2;
  }
  Flattener flat;
  ForEachSegment(path, {}, flat);
  std::vector<double> lengths;
  for (double const dash : dashes_) lengths.push_back(dash * thickness_);
  Path lines, caps;
  double const half = thickness_ / 2;
  auto const addCap = [&](Cap cap, std::vector<Point> const& points, bool atStart) {
    Point const end = atStart ? points.front() : points.back(), out = DirectionAt(points, atStart) * half,
                side{-out.y, out.x};
    constexpr double kCircle = 0.5523;
    if (cap == Cap::Flat) return;
    caps.MoveTo(end + side);
    if (cap == Cap::Round) {
      caps.CurveTo(end + side + out * kCircle, end + out + side * kCircle, end + out);
      caps.CurveTo(end + out - side * kCircle, end - side + out * kCircle, end - side);
    } else {
      if (cap == Cap::Triangle) caps.LineTo(end + out);
      if (cap == Cap::Square) caps.LineTo(end + side + out), caps.LineTo(end - side + out);
      caps.LineTo(end - side);
    }
    caps.Close();
  };
  for (PlainLine const& line : flat.lines) {
    std::vector<PlainLine> const pieces =
        lengths.empty() ? std::vector<PlainLine>{line} : Cut(line, lengths, dashOffset_ * thickness_);
    for (size_t i = 0; i < pieces.size(); i++) {
      std::vector<Point> const& points = pieces[i].points;
      lines.MoveTo(points[0]);
      for (size_t k = 1; k < points.size(); k++) lines.LineTo(points[k]);
      if (pieces[i].isClosed) {
        lines.Close();
        continue;
      }
      bool const isFirst = !line.isClosed && points.front() == line.points.front();
      bool const isLast = !line.isClosed && points.back() == line.points.back();
      addCap(isFirst ? start_ : dash_, points, true);
      addCap(isLast ? end_ : dash_, points, false);
    }
  }
  content.SetLines(Spell(Cap::Flat, false));
  content.Write(content.Spell(lines) + "S\n");
  if (!caps.IsEmpty()) content.Write(content.Spell(caps) + "f\n");
  return (lines.numbers.size() + caps.numbers.size()) / 2;
}
