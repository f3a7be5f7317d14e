/*
 * Inverts matrices, carries boxes through them, measures paths and converts to and from
 * fixed-point numbers. To measure a path, ForEachSegment breaks it down into moves, lines and
 * curves whose points are already transformed, and Measure gathers these in one growing box. That
 * box starts as Box::Empty, whose infinite sides give way to the first point added.
 */
#include "engine/base/geometry.h"

#include "engine/base/error.h"
#include "engine/base/number.h"

std::optional<Matrix> Matrix::Inverse() const {
  double const determinant = Determinant();
  // Turns away zero, numbers too small for full precision, infinity and NaN. The quotients may
  // still overflow, hence the loop below.
  if (!std::isnormal(determinant)) return {};
  Matrix const inverse{d / determinant,
                       -b / determinant,
                       -c / determinant,
                       a / determinant,
                       (c * f - d * e) / determinant,
                       (b * e - a * f) / determinant};
  for (double const number : {inverse.a, inverse.b, inverse.c, inverse.d, inverse.e, inverse.f}) {
    if (!std::isfinite(number)) return {};
  }
  return inverse;
}

Box Box::Transformed(Matrix const& matrix) const {
  Box box = Empty();
  // Infinite sides times a factor of 0 would give NaN.
  if (IsEmpty()) return box;
  for (Point const corner : {Point{left, bottom}, {right, bottom}, {left, top}, {right, top}}) box.Add(matrix(corner));
  return box;
}

namespace {

struct Measure {
  Box box = Box::Empty();
  Point last;
  bool hasMoved = false;

  void Move(Point p) { last = p, hasMoved = true; }  // one that draws nothing has no extent
  void Line(Point p) {
    box.Add(last);
    box.Add(p);
    last = p;
  }
  void Curve(Point p, Point q, Point end) {
    box.Add(last);
    box.Add(end);
    // A curve stays within the hull of its four points, so it can leave the box only if p or q
    // does.
    if (!box.Contains(p) || !box.Contains(q)) {
      AddExtremes({last.x, p.x, q.x, end.x}, last, p, q, end);
      AddExtremes({last.y, p.y, q.y, end.y}, last, p, q, end);
    }
    last = end;
  }
  void Close() {  // also of a point alone, which is a dot where lines have round ends
    if (hasMoved) box.Add(last);
  }

  struct Coordinates {
    double a, b, c, d;
  };

  // Where the curve turns back in one direction.
  void AddExtremes(Coordinates const& n, Point p0, Point p1, Point p2, Point p3) {
    // A third of the derivative, as a·t² + b·t + c. For 0, 1, 1, 0 this gives a = 0, b = -2, c =
    // 1, so the curve turns at t = 0.5, where it reaches 0.75.
    double const a = n.d - 3 * n.c + 3 * n.b - n.a, b = 2 * (n.c - 2 * n.b + n.a), c = n.b - n.a;
    double times[2] = {-1, -1};
    // Nearly no square term: dividing by it would be useless, so the rest is solved as a line.
    if (std::abs(a) < 1e-12 * (std::abs(b) + std::abs(c))) {
      if (b != 0) times[0] = -c / b;
    } else if (double const root = b * b - 4 * a * c; root >= 0) {
      times[0] = (-b + std::sqrt(root)) / (2 * a);
      times[1] = (-b - std::sqrt(root)) / (2 * a);
    }
    for (double const t : times) {
      // Put this way round, it skips NaN too. The ends are in the box already.
      if (!(t > 0 && t < 1)) continue;
      double const u = 1 - t;
      box.Add(p0 * (u * u * u) + p1 * (3 * u * u * t) + p2 * (3 * u * t * t) + p3 * (t * t * t));
    }
  }
};

}  // namespace

Box Bounds(Path const& path, Matrix const& matrix) {
  Measure measure;
  ForEachSegment(path, matrix, measure);
  return measure.box;
}

Point FromFixed(FixedPoint const& point) { return {FromFixed(point.h), FromFixed(point.v)}; }

Box FromFixed(FixedRect const& rect) {
  // Between sorts the sides, should they be exchanged.
  return Box::Between({FromFixed(rect.left), FromFixed(rect.bottom)}, {FromFixed(rect.right), FromFixed(rect.top)});
}

Matrix FromFixed(FixedMatrix const& m) {
  return {FromFixed(m.a), FromFixed(m.b), FromFixed(m.c), FromFixed(m.d), FromFixed(m.h), FromFixed(m.v)};
}

Matrix FromDoubles(DoubleMatrix const& m) {
  for (double const number : {m.a, m.b, m.c, m.d, m.h, m.v}) {
    if (!std::isfinite(number)) Fail(EngineError::BadArgument, "A matrix needs finite numbers.");
  }
  return {m.a, m.b, m.c, m.d, m.h, m.v};
}

FixedPoint ToFixed(Point const& point) { return {ToFixed(point.x), ToFixed(point.y)}; }

FixedRect ToFixed(Box const& box) {
  if (box.IsEmpty()) return FixedRect::Empty();
  return {ToFixed(box.left), ToFixed(box.top), ToFixed(box.right), ToFixed(box.bottom)};
}

FixedMatrix ToFixed(Matrix const& m) {
  return {ToFixed(m.a), ToFixed(m.b), ToFixed(m.c), ToFixed(m.d), ToFixed(m.e), ToFixed(m.f)};
}
