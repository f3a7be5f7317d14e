#include "annotations/line_endings.h"

#include <cmath>

namespace {

constexpr double kDiamond = 4.2426406872;

struct Ending {
  char const* name;
  char const* otherName = nullptr;  // in files of some programs
  // Along the line, away from its end, and to the side; in line widths, times the width again where `isSquared`.
  std::vector<CPoint> points = {};
  bool isSquared = false, isClosed = false;
};

// By LineEndingStyle.
Ending const kEndings[] = {
    {"Square", nullptr, {{0, 3}, {0, -3}, {6, -3}, {6, 3}}, true, true},
    {"Circle", nullptr, {}, false, true},
    {"Diamond", nullptr, {{kDiamond, kDiamond}, {0, 0}, {kDiamond, -kDiamond}, {2 * kDiamond, 0}}, true, true},
    {"OpenArrow", nullptr, {{7.79, 4.5}, {0, 0}, {7.79, -4.5}}},
    {"ClosedArrow", nullptr, {{7.79, 4.5}, {0, 0}, {7.79, -4.5}}, false, true},
    {"Butt", nullptr, {{0, 3}, {0, -3}}, true},
    {"ROpenArrow", "ReverseOpenArrow", {{-7.79, 4.5}, {0, 0}, {-7.79, -4.5}}},
    {"RClosedArrow", "ReverseClosedArrow", {{-7.79, 4.5}, {0, 0}, {-7.79, -4.5}}, false, true},
    {"Slash", nullptr, {{1.5, 1.5 * 1.7320508076}, {-1.5, -1.5 * 1.7320508076}}, true},
};
constexpr int32_t kCount = static_cast<int32_t>(std::size(kEndings));

bool Is(Atom name, char const* text) { return text && name == Core::MakeAtom(text); }

}  // namespace

LineEndingStyle ReadLineEnding(QorObj annotation, int32_t end) {
  QorObj const names = Qor::GetByKey(annotation, "LE");
  // Free text has but one line.
  QorObj const name = Qor::TypeOf(names) == ObjectType::Name && end == 0 ? names : Qor::GetItem(names, end);
  if (Qor::TypeOf(name) != ObjectType::Name) return LineEndingStyle::None;
  for (int32_t i = 0; i < kCount; i++) {
    if (Is(Qor::GetNameAtom(name), kEndings[i].name) || Is(Qor::GetNameAtom(name), kEndings[i].otherName)) {
      return LineEndingStyle(i);
    }
  }
  return LineEndingStyle::None;
}

void WriteLineEnding(QorObj annotation, int32_t end, LineEndingStyle style) {
  QorDoc const store = Qor::GetStore(annotation);
  QorObj const names = NeedOwnEntry(annotation, "LE", ObjectType::Array);
  while (Qor::CountItems(names) < 2) {
    Qor::InsertItem(names, Qor::CountItems(names), Qor::NewName(store, false, "None"));
  }
  int32_t const index = static_cast<int32_t>(style);
  bool const isKnown = index >= 0 && index < kCount;
  Qor::PutItem(names, end, Qor::NewName(store, false, isKnown ? kEndings[index].name : "None"));
}

void AddLineEnding(Appearance& appearance, LineEndingStyle style, CPoint const& from, CPoint const& at) {
  int32_t const index = static_cast<int32_t>(style);
  if (index < 0 || index >= kCount) return;
  Ending const& ending = kEndings[index];
  double const width = appearance.LineWidth();
  CPath path;
  if (style == LineEndingStyle::Circle) {
    double const r = 3 * width;
    AddEllipse(path, {at.H - r, at.V - r, at.H + r, at.V + r}, 5.0 / 9);
  } else {
    double const dh = from.H - at.H, dv = from.V - at.V, length = std::max(std::hypot(dh, dv), 1e-10);
    double const size = ending.isSquared ? width * width : width, h = dh / length * size, v = dv / length * size;
    for (CPoint const& p : ending.points) {
      CPoint const point(at.H + p.H * h - p.V * v, at.V + p.H * v + p.V * h);
      &p == &ending.points.front() ? path.MoveTo(point) : path.AddLine(point);
    }
    if (ending.isClosed) path.ClosePath();
  }
  appearance.Add(path, ending.isClosed ? PaintOp::Fill | PaintOp::Stroke : PaintOp::Stroke);
}
