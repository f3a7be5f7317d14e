#include "engine/xps/gradients.h"

#include <algorithm>
#include <cmath>

#include "engine/content/spelling.h"
#include "engine/xps/geometry.h"

namespace {

struct Stop {
  double offset;
  XpsColor color;
};

double ToLinear(double level) { return level <= 0.04045 ? level / 12.92 : std::pow((level + 0.055) / 1.055, 2.4); }
double FromLinear(double light) {
  return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}

XpsColor Between(XpsColor const& a, XpsColor const& b, double part, bool isLinear) {
  XpsColor color;
  color.opacity = a.opacity + (b.opacity - a.opacity) * part;
  for (int i = 0; i < 3; i++) {
    if (isLinear) {
      double const from = ToLinear(a.rgb[i]), to = ToLinear(b.rgb[i]);
      color.rgb[i] = FromLinear(from + (to - from) * part);
    } else {
      color.rgb[i] = a.rgb[i] + (b.rgb[i] - a.rgb[i]) * part;
    }
  }
  return color;
}

// Two or more, from 0 to 1.
std::vector<Stop> ReadStops(XpsConversion& conversion, XpsNode const& brush) {
  std::vector<Stop> given;
  std::string const list = std::string(brush.Name()) + ".GradientStops";
  for (XpsElement const child : XpsChildren(brush.element)) {
    if (NameOf(child) != list) continue;
    for (XpsElement const stop : XpsChildren(child)) {
      given.push_back(
          {XpsNumber(AttributeOf(stop, "Offset"), 0), conversion.colors.Read(AttributeOf(stop, "Color"), brush)});
    }
  }
  if (given.empty()) brush.Refuse("a gradient has no colors");
  std::stable_sort(given.begin(), given.end(), [](Stop const& a, Stop const& b) { return a.offset < b.offset; });

  bool const isLinear = brush.Attribute("ColorInterpolationMode") == "ScRgbLinearInterpolation";
  std::vector<Stop> stops;
  auto const at = [&](double offset) {
    auto const next = std::find_if(given.begin(), given.end(), [&](Stop const& stop) { return stop.offset > offset; });
    if (next == given.begin()) return next->color;
    if (next == given.end()) return given.back().color;
    Stop const& before = next[-1];
    return Between(before.color, next->color, (offset - before.offset) / (next->offset - before.offset), isLinear);
  };
  stops.push_back({0, at(0)});
  for (size_t i = 0; i < given.size(); i++) {
    if (given[i].offset > 0 && given[i].offset < 1) stops.push_back(given[i]);
  }
  auto const end = std::find_if(given.begin(), given.end(), [](Stop const& stop) { return stop.offset >= 1; });
  stops.push_back({1, end != given.end() && end->offset == 1 ? end->color : at(1)});
  if (!isLinear) return stops;

  // Curves become lines of this many pieces.
  constexpr int kPieces = 8;
  std::vector<Stop> fine{stops[0]};
  for (size_t i = 1; i < stops.size(); i++) {
    Stop const &from = stops[i - 1], &to = stops[i];
    for (int piece = 1; piece <= kPieces && to.offset > from.offset; piece++) {
      double const part = double(piece) / kPieces;
      fine.push_back({from.offset + (to.offset - from.offset) * part, Between(from.color, to.color, part, true)});
    }
    if (to.offset == from.offset) fine.push_back(to);
  }
  return fine;
}

std::string SpellLevels(XpsColor const& color, bool isOpacity) {
  if (isOpacity) return '[' + SpellNumber(color.opacity, 4) + ']';
  std::string text = "[";
  for (double const level : color.rgb) text += SpellNumber(level, 4) + ' ';
  return text + ']';
}

std::string SpellSegment(Stop const& from, Stop const& to, bool isOpacity) {
  return "<</FunctionType 2/N 1/Domain[0 1]/C0" + SpellLevels(from.color, isOpacity) + "/C1" +
         SpellLevels(to.color, isOpacity) + ">>";
}

// The stops again and again, from one whole number to another.
std::string SpellFunction(std::vector<Stop> const& stops, int first, int last, bool isReflected, bool isOpacity) {
  if (stops.size() == 2 && first == 0 && last == 1) return SpellSegment(stops[0], stops[1], isOpacity);
  std::string functions, bounds, encode;
  for (int period = first; period < last; period++) {
    bool const isBackwards = isReflected && period % 2;
    for (size_t i = 1; i < stops.size(); i++) {
      Stop const& from = isBackwards ? stops[stops.size() - i] : stops[i - 1];
      Stop const& to = isBackwards ? stops[stops.size() - i - 1] : stops[i];
      functions += SpellSegment(from, to, isOpacity);
      encode += "0 1 ";
      bool const isLast = period + 1 == last && i + 1 == stops.size();
      if (!isLast) bounds += SpellNumber(period + (isBackwards ? 1 - to.offset : to.offset)) + ' ';
    }
  }
  return "<</FunctionType 3/Domain[" + std::to_string(first) + ' ' + std::to_string(last) + "]/Bounds[" + bounds +
         "]/Encode[" + encode + "]/Functions[" + functions + "]>>";
}

// How the gradient lies: a line or circles, along which a number runs from 0 to 1 once.
struct Course {
  bool isRadial = false, isPoint = false;
  Point from, to;  // of circles, the place where they begin; their end is the circle around (0, 0) with radius 1
  Matrix matrix;   // to the brush

  std::string Coordinates(int first, int last) const {
    std::vector<double> all;
    if (isRadial) {
      Point const end = from * (1 - last);
      all = {from.x, from.y, 0, end.x, end.y, double(last)};
    } else {
      Point const a = from + (to - from) * first, b = from + (to - from) * last;
      all = {a.x, a.y, b.x, b.y};
    }
    std::string text;
    for (double const number : all) text += SpellNumber(number) + ' ';
    return text;
  }

  // Where the numbers in the area begin and end.
  std::pair<double, double> Range(Box const& area) const {
    if (isRadial) {
      double const room = 1 - std::hypot(from.x, from.y), far = std::hypot(std::max(std::abs(area.left), area.right),
                                                                           std::max(std::abs(area.bottom), area.top));
      return {0, room > 1e-3 ? (far + 1) / room : 1e3};
    }
    Point const way = to - from;
    double const square = way.x * way.x + way.y * way.y;
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (Point const corner : {Point{area.left, area.bottom}, Point{area.right, area.bottom},
                               Point{area.left, area.top}, Point{area.right, area.top}}) {
      double const place = ((corner.x - from.x) * way.x + (corner.y - from.y) * way.y) / square;
      low = std::min(low, place), high = std::max(high, place);
    }
    return {low, high};
  }
};

Course CourseOf(XpsNode const& brush) {
  Course course;
  if (brush.Name() == "LinearGradientBrush") {
    course.from = XpsPoint(brush.Attribute("StartPoint"));
    course.to = XpsPoint(brush.Attribute("EndPoint"));
    course.isPoint = course.from == course.to;
    return course;
  }
  Point const center = XpsPoint(brush.Attribute("Center")), origin = XpsPoint(brush.Attribute("GradientOrigin"));
  double const across = XpsNumber(brush.Attribute("RadiusX"), 0), down = XpsNumber(brush.Attribute("RadiusY"), 0);
  course.isRadial = true;
  course.isPoint = !(across > 0) || !(down > 0);
  if (course.isPoint) return course;
  course.from = {(origin.x - center.x) / across, (origin.y - center.y) / down};
  course.matrix = {across, 0, 0, down, center.x, center.y};
  return course;
}

}  // namespace

XpsGradient::XpsGradient(XpsConversion& conversion, XpsNode const& brush, Box const& area) {
  std::vector<Stop> stops = ReadStops(conversion, brush);
  conversion.CountElement(stops.size());
  Course course = CourseOf(brush);
  matrix = course.matrix * brush.Transformation("Transform");
  lastOpacity = stops.back().color.opacity;
  if (course.isPoint) {  // all lies behind its end
    stops.assign(2, stops.back());
    stops[0].offset = 0;
    course = {};
    course.to = {1, 0};
  }

  std::string_view const spread = brush.Attribute("SpreadMethod");
  int first = 0, last = 1;
  std::optional<Matrix> const back = matrix.Inverse();
  if ((spread == "Repeat" || spread == "Reflect") && back && !area.IsEmpty()) {
    constexpr double kMostStops = 4000;  // more are too fine to see
    double const most = std::max(1.0, kMostStops / stops.size() / 2);
    auto const [low, high] = course.Range(area.Transformed(*back));
    first = course.isRadial ? 0 : static_cast<int>(std::floor(std::clamp(low, -most, most - 1)));
    last = std::max(first + 1, static_cast<int>(std::ceil(std::clamp(high, 1 - most, most))));
  }

  auto const spell = [&](bool isOpacity) {
    std::string text = "<</ShadingType " + std::string(course.isRadial ? "3" : "2") + "/ColorSpace/" +
                       (isOpacity ? "DeviceGray" : "DeviceRGB") + "/Extend[true true]/Coords[" +
                       course.Coordinates(first, last) + ']';
    // Circles may not reach everywhere.
    if (course.isRadial) text += "/Background" + SpellLevels(stops.back().color, isOpacity);
    if (first != 0 || last != 1) text += "/Domain[" + std::to_string(first) + ' ' + std::to_string(last) + ']';
    return text + "/Function" + SpellFunction(stops, first, last, spread == "Reflect", isOpacity) + ">>";
  };
  colors = spell(false);
  bool const isEven = std::all_of(stops.begin(), stops.end(),
                                  [&](Stop const& stop) { return stop.color.opacity == stops[0].color.opacity; });
  if (isEven) {
    opacity = stops[0].color.opacity;
  } else {
    opacities = spell(true);
  }
}
