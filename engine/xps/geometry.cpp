#include "engine/xps/geometry.h"

#include <charconv>

#include "engine/base/error.h"

namespace {

[[noreturn]] void RefuseText(std::string_view text) {
  Fail(EngineError::Damaged, "\"" + std::string(text.substr(0, 60)) + "\" is no number or shape that XPS knows.");
}

constexpr double kPi = 3.14159265358979323846;

// Puts segments into a path.
class Pen {
 public:
  explicit Pen(Path& path) : path_(path) {}

  Point Place() const { return place_; }

  void Move(Point p) {
    path_.MoveTo(p);
    start_ = place_ = p;
    isOpen_ = true;
  }
  void Line(Point p) {
    Open();
    path_.LineTo(place_ = p);
  }
  void Curve(Point p, Point q, Point end) {
    Open();
    path_.CurveTo(p, q, place_ = end);
  }
  void Quadratic(Point p, Point end) { Curve(place_ + (p - place_) * (2 / 3.0), end + (p - end) * (2 / 3.0), end); }
  void Arc(Point radii, double degrees, bool isLarge, bool isClockwise, Point end);
  void Close() {
    if (!isOpen_) return;
    path_.Close();
    place_ = start_;
    isOpen_ = false;
  }

 private:
  void Open() {
    if (!isOpen_) Move(place_);
  }

  Path& path_;
  Point start_, place_;
  bool isOpen_ = false;
};

// Along an ellipse through both points, in pieces of a quarter at most.
void Pen::Arc(Point radii, double degrees, bool isLarge, bool isClockwise, Point end) {
  double const angle = degrees * kPi / 180;
  Matrix turned{std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0};
  Matrix toPage = Matrix::Scale(std::abs(radii.x), std::abs(radii.y)) * turned;
  std::optional<Matrix> const toCircle = toPage.Inverse();
  if (!toCircle || place_ == end) return Line(end);

  // On a circle of radius 1, or a larger one where that does not reach.
  Point const from = (*toCircle)(place_), to = (*toCircle)(end), way = to - from;
  double const half = std::hypot(way.x, way.y) / 2, radius = std::max(1.0, half);
  double const aside = std::sqrt(std::max(0.0, radius * radius - half * half)) / (2 * half);
  double const side = isLarge == isClockwise ? 1 : -1;
  Point const center = (from + to) * 0.5 + Point{way.y, -way.x} * (aside * side);
  double const first = std::atan2(from.y - center.y, from.x - center.x);
  double sweep = std::atan2(to.y - center.y, to.x - center.x) - first;
  if (isClockwise && sweep < 0) sweep += 2 * kPi;
  if (!isClockwise && sweep > 0) sweep -= 2 * kPi;

  int const pieces = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / (kPi / 2) - 1e-9)));
  double const step = sweep / pieces, reach = 4 / 3.0 * std::tan(step / 4) * radius;
  for (int i = 0; i < pieces; i++) {
    double const a = first + i * step, b = a + step;
    Point const p = center + Point{std::cos(a), std::sin(a)} * radius,
                q = center + Point{std::cos(b), std::sin(b)} * radius;
    Curve(toPage(p + Point{-std::sin(a), std::cos(a)} * reach), toPage(q - Point{-std::sin(b), std::cos(b)} * reach),
          i + 1 < pieces ? toPage(q) : end);
  }
}

// One letter with its numbers. `control` is the last control point of a curve before, for smooth ones.
void ReadSegment(char letter, XpsNumbers& numbers, Pen& pen, Point& control) {
  bool const isRelative = letter >= 'a';
  Point const from = pen.Place();
  auto const point = [&] { return numbers.NeedPoint() + (isRelative ? from : Point()); };
  char const kind = isRelative ? static_cast<char>(letter - 32) : letter;
  Point next;
  bool isCurve = false;
  switch (kind) {
    case 'M':
      pen.Move(point());
      break;
    case 'L':
      pen.Line(point());
      break;
    case 'H':
      pen.Line({numbers.Need() + (isRelative ? from.x : 0), from.y});
      break;
    case 'V':
      pen.Line({from.x, numbers.Need() + (isRelative ? from.y : 0)});
      break;
    case 'C':
    case 'S': {
      Point const first = kind == 'C' ? point() : from * 2 - control;
      next = point();
      isCurve = true;
      pen.Curve(first, next, point());
      break;
    }
    case 'Q': {
      Point const middle = point();
      pen.Quadratic(middle, point());
      break;
    }
    case 'A': {
      Point const radii = numbers.NeedPoint();
      double const angle = numbers.Need();
      bool const isLarge = numbers.Need() != 0, isClockwise = numbers.Need() != 0;
      pen.Arc(radii, angle, isLarge, isClockwise, point());
      break;
    }
  }
  control = isCurve ? next : pen.Place();
}

void ReadFigures(std::string_view data, XpsGeometry& geometry) {
  Pen pen(geometry.fill);
  XpsNumbers numbers(data);
  Point control;
  char letter = 0;
  while (!numbers.AtEnd()) {
    char const next = numbers.NextLetter();
    if (next == 'F') {
      geometry.isEvenOdd = numbers.Need() == 0;
      continue;
    }
    if (next == 'Z' || next == 'z') {
      pen.Close();
      control = pen.Place();
      letter = 0;
      continue;
    }
    // More numbers repeat what stood before; behind a move they are lines.
    letter = next ? next : letter == 'M' ? 'L' : letter == 'm' ? 'l' : letter;
    if (!letter || std::string_view("MmLlHhVvCcSsQqAa").find(letter) == std::string_view::npos) RefuseText(data);
    ReadSegment(letter, numbers, pen, control);
  }
  geometry.stroke = geometry.fill;
}

bool Says(XpsElement element, char const* name, bool otherwise) {
  std::string_view const text = AttributeOf(element, name);
  return text.empty() ? otherwise : text == "true" || text == "1";
}

void DrawSegment(XpsElement segment, Pen& pen) {
  std::string_view const name = NameOf(segment);
  if (name == "ArcSegment") {
    pen.Arc(XpsPoint(AttributeOf(segment, "Size")), XpsNumber(AttributeOf(segment, "RotationAngle"), 0),
            Says(segment, "IsLargeArc", false), AttributeOf(segment, "SweepDirection") == "Clockwise",
            XpsPoint(AttributeOf(segment, "Point")));
    return;
  }
  XpsNumbers points(AttributeOf(segment, "Points"));
  while (!points.AtEnd()) {
    Point const p = points.NeedPoint();
    if (name == "PolyLineSegment") {
      pen.Line(p);
    } else if (name == "PolyQuadraticBezierSegment") {
      pen.Quadratic(p, points.NeedPoint());
    } else if (name == "PolyBezierSegment") {
      Point const q = points.NeedPoint();
      pen.Curve(p, q, points.NeedPoint());
    } else {
      RefuseText(name);
    }
  }
}

void ReadFigure(XpsElement figure, XpsGeometry& geometry) {
  Path unused;
  Pen fill(Says(figure, "IsFilled", true) ? geometry.fill : unused), stroke(geometry.stroke);
  Point const start = XpsPoint(AttributeOf(figure, "StartPoint"));
  fill.Move(start);
  stroke.Move(start);
  bool isWhole = true;
  for (XpsElement const segment : XpsChildren(figure)) {
    DrawSegment(segment, fill);
    if (Says(segment, "IsStroked", true)) {
      DrawSegment(segment, stroke);
    } else {
      stroke.Move(fill.Place());
      isWhole = false;
    }
  }
  if (!Says(figure, "IsClosed", false)) return;
  fill.Close();
  isWhole ? stroke.Close() : stroke.Line(start);
}

}  // namespace

void XpsNumbers::SkipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n,"), rest_.size())); }

bool XpsNumbers::AtEnd() {
  SkipBlanks();
  return rest_.empty();
}

std::optional<double> XpsNumbers::Next() {
  SkipBlanks();
  std::string_view text = rest_;
  if (!text.empty() && text[0] == '+') text.remove_prefix(1);
  double number = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error == std::errc::invalid_argument) return std::nullopt;
  rest_.remove_prefix(end - rest_.data());
  constexpr double kLargest = 1e9;  // more than any page can use
  return std::isfinite(number) ? std::clamp(number, -kLargest, kLargest) : 0;
}

double XpsNumbers::Need() {
  std::optional<double> const number = Next();
  if (!number) RefuseText(rest_);
  return *number;
}

char XpsNumbers::NextLetter() {
  SkipBlanks();
  if (rest_.empty()) return 0;
  char const letter = rest_[0];
  if ((letter < 'A' || letter > 'Z') && (letter < 'a' || letter > 'z')) return 0;
  rest_.remove_prefix(1);
  return letter;
}

double XpsNumber(std::string_view text, double otherwise) { return text.empty() ? otherwise : XpsNumbers(text).Need(); }

Point XpsPoint(std::string_view text) { return XpsNumbers(text).NeedPoint(); }

Matrix XpsMatrix(std::string_view text) {
  if (text.empty()) return {};
  XpsNumbers numbers(text);
  Point const x = numbers.NeedPoint(), y = numbers.NeedPoint(), origin = numbers.NeedPoint();
  return {x.x, x.y, y.x, y.y, origin.x, origin.y};
}

Box XpsBox(std::string_view text) {
  XpsNumbers numbers(text);
  Point const corner = numbers.NeedPoint();
  return Box::Between(corner, corner + numbers.NeedPoint());
}

XpsGeometry ReadXpsGeometry(std::string_view data) {
  XpsGeometry geometry;
  ReadFigures(data, geometry);
  return geometry;
}

XpsGeometry ReadXpsGeometry(XpsElement element) {
  XpsGeometry geometry;
  ReadFigures(AttributeOf(element, "Figures"), geometry);
  if (AttributeOf(element, "FillRule") == "NonZero") geometry.isEvenOdd = false;
  for (XpsElement const figure : XpsChildren(element)) {
    if (NameOf(figure) == "PathFigure") ReadFigure(figure, geometry);
  }
  return geometry;
}
