/*
 * Translates line endings between the names in "LE" and LineEndingStyle, whose values are indexes
 * into kLineEndings, and draws them. Reading and drawing share that table, so its order must match
 * the enumeration. Drawing takes its size from the line width in the Appearance and hands the
 * finished path to Add, which decides what is painted.
 */
#include "annotations/line_endings.h"

#include <cmath>

#include "engine/api/line_endings.h"

namespace {

constexpr int32_t kCount = static_cast<int32_t>(std::size(kLineEndings));

// A style may lack a second name; the null check makes that a mismatch.
bool Is(Atom name, char const* text) { return text && name == Core::MakeAtom(text); }

}  // namespace

LineEndingStyle ReadLineEnding(QorObj annotation, int32_t end) {
  QorObj const names = Qor::GetByKey(annotation, "LE");
  // Free text has but one line.
  QorObj const name = Qor::TypeOf(names) == ObjectType::Name && end == 0 ? names : Qor::GetItem(names, end);
  if (Qor::TypeOf(name) != ObjectType::Name) return LineEndingStyle::None;
  for (int32_t i = 0; i < kCount; i++) {
    if (Is(Qor::GetNameAtom(name), kLineEndings[i].name) || Is(Qor::GetNameAtom(name), kLineEndings[i].otherName)) {
      return LineEndingStyle(i);
    }
  }
  return LineEndingStyle::None;
}

void WriteLineEnding(QorObj annotation, int32_t end, LineEndingStyle style) {
  QorDoc const store = Qor::GetStore(annotation);
  QorObj const names = NeedOwnEntry(annotation, "LE", ObjectType::Array);
  // Both ends need an entry before one is replaced: setting end 1 in an empty array leaves "None"
  // at 0.
  while (Qor::CountItems(names) < 2) {
    Qor::InsertItem(names, Qor::CountItems(names), Qor::NewName(store, false, "None"));
  }
  int32_t const index = static_cast<int32_t>(style);
  bool const isKnown = index >= 0 && index < kCount;
  Qor::PutItem(names, end, Qor::NewName(store, false, isKnown ? kLineEndings[index].name : "None"));
}

void AddLineEnding(Appearance& appearance, LineEndingStyle style, CPoint const& from, CPoint const& at) {
  int32_t const index = static_cast<int32_t>(style);
  if (index < 0 || index >= kCount) return;
  LineEnding const& ending = kLineEndings[index];
  double const width = appearance.LineWidth();
  CPath path;
  if (style == LineEndingStyle::Circle) {
    double const r = 3 * width;
    AddEllipse(path, {at.H - r, at.V - r, at.H + r, at.V + r}, 5.0 / 9);
  } else {
    // The lower bound avoids dividing by zero when both points coincide; the shape then shrinks to
    // a dot at the end.
    double const dh = from.H - at.H, dv = from.V - at.V, length = std::max(std::hypot(dh, dv), 1e-10);
    double const size = ending.isSquared ? width * width : width, h = dh / length * size, v = dv / length * size;
    for (int i = 0; i < ending.count; i++) {
      auto const& [along, aside] = ending.points[i];
      // `along` runs from the end back into the line, `aside` to the left of that. With the end at
      // (0, 0), the line coming from (10, 0) and size 2, the point {3, 1} lands on (6, 2).
      CPoint const point(at.H + along * h - aside * v, at.V + along * v + aside * h);
      i ? path.AddLine(point) : path.MoveTo(point);
    }
    if (ending.isClosed) path.ClosePath();
  }
  appearance.Add(path, ending.isClosed ? PaintOp::Fill | PaintOp::Stroke : PaintOp::Stroke);
}
