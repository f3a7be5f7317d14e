// Points, boxes, matrices and paths, in doubles. x runs right, y runs up.
//
//   Matrix const toPage = form.matrix * state.matrix;  // first the form's, then the state's
//   Box const box = Bounds(path).Transformed(toPage);
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "engine/api/codes_content.h"
#include "engine/api/types.h"

struct Point {
  double x = 0, y = 0;

  friend bool operator==(Point a, Point b) { return a.x == b.x && a.y == b.y; }
  friend bool operator!=(Point a, Point b) { return !(a == b); }
  friend Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
  friend Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
  friend Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
};

// x' = a·x + c·y + e, y' = b·x + d·y + f, as PDF writes its six numbers.
struct Matrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

  static Matrix Move(double x, double y) { return {1, 0, 0, 1, x, y}; }
  static Matrix Scale(double x, double y) { return {x, 0, 0, y, 0, 0}; }

  Point operator()(Point p) const { return {a * p.x + c * p.y + e, b * p.x + d * p.y + f}; }
  Point Direction(Point p) const { return {a * p.x + c * p.y, b * p.x + d * p.y}; }  // a distance, not a place
  double Determinant() const { return a * d - b * c; }
  double MeanScale() const { return std::sqrt(std::abs(Determinant())); }  // of lengths
  std::optional<Matrix> Inverse() const;                                   // none when it flattens or is not finite

  // What happens first stands first.
  friend Matrix operator*(Matrix const& first, Matrix const& then) {
    return {first.a * then.a + first.b * then.c,          first.a * then.b + first.b * then.d,
            first.c * then.a + first.d * then.c,          first.c * then.b + first.d * then.d,
            first.e * then.a + first.f * then.c + then.e, first.e * then.b + first.f * then.d + then.f};
  }
  friend bool operator==(Matrix const& m, Matrix const& n) {
    return m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d && m.e == n.e && m.f == n.f;
  }
  friend bool operator!=(Matrix const& m, Matrix const& n) { return !(m == n); }
};

// Left <= right and bottom <= top, but for the empty box, which holds not even a point.
struct Box {
  double left = 0, bottom = 0, right = 0, top = 0;

  static Box Empty() {
    constexpr double kFar = std::numeric_limits<double>::infinity();
    return {kFar, kFar, -kFar, -kFar};
  }
  static Box Between(Point a, Point b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
  }

  bool IsEmpty() const { return !(left <= right && bottom <= top); }
  double Width() const { return right - left; }
  double Height() const { return top - bottom; }
  bool Contains(Point p) const { return p.x >= left && p.x <= right && p.y >= bottom && p.y <= top; }

  void Add(Point p) {
    left = std::min(left, p.x), right = std::max(right, p.x);
    bottom = std::min(bottom, p.y), top = std::max(top, p.y);
  }
  void Add(Box const& other) {
    left = std::min(left, other.left), right = std::max(right, other.right);
    bottom = std::min(bottom, other.bottom), top = std::max(top, other.top);
  }
  Box Grown(double by) const { return {left - by, bottom - by, right + by, top + by}; }
  Box Intersection(Box const& other) const {  // may be empty
    return {std::max(left, other.left), std::max(bottom, other.bottom), std::min(right, other.right),
            std::min(top, other.top)};
  }
  Box Transformed(Matrix const& matrix) const;  // the upright box around the turned one

  friend bool operator==(Box const& a, Box const& b) {
    return a.left == b.left && a.bottom == b.bottom && a.right == b.right && a.top == b.top;
  }
  friend bool operator!=(Box const& a, Box const& b) { return !(a == b); }
};

// A path as content spells it: each operator with its numbers, in the order of the PDF operands (codes_content.h,
// PathOperator). ForEachSegment brings all of them down to lines and curves.
struct Path {
  std::vector<PathOperator> operators;
  std::vector<double> numbers;

  bool IsEmpty() const { return operators.empty(); }
  void Clear() {
    operators.clear();
    numbers.clear();
  }

  void MoveTo(Point p) { Add(PathOperator::MoveTo, {p.x, p.y}); }
  void LineTo(Point p) { Add(PathOperator::LineTo, {p.x, p.y}); }
  void CurveTo(Point p, Point q, Point end) { Add(PathOperator::CurveTo, {p.x, p.y, q.x, q.y, end.x, end.y}); }
  void Rectangle(double x, double y, double width, double height) { Add(PathOperator::Rect, {x, y, width, height}); }
  void Close() { Add(PathOperator::ClosePath, {}); }

  void Add(PathOperator kind, std::initializer_list<double> values) {
    operators.push_back(kind);
    numbers.insert(numbers.end(), values);
  }
};

constexpr int NumbersOf(PathOperator kind) {
  switch (kind) {
    case PathOperator::MoveTo:
    case PathOperator::LineTo:
      return 2;
    case PathOperator::CurveTo:
      return 6;
    case PathOperator::CurveToV:
    case PathOperator::CurveToY:
    case PathOperator::Rect:
      return 4;
    case PathOperator::ClosePath:
      break;
  }
  return 0;
}

// Calls pen.Move(p), pen.Line(p), pen.Curve(p, q, end) and pen.Close(), with every point transformed.
template <class Pen>
void ForEachSegment(Path const& path, Matrix const& matrix, Pen&& pen) {
  double const* n = path.numbers.data();
  Point current;  // not transformed
  Point start;
  for (PathOperator const kind : path.operators) {
    switch (kind) {
      case PathOperator::MoveTo:
        start = current = {n[0], n[1]};
        pen.Move(matrix(current));
        break;
      case PathOperator::LineTo:
        current = {n[0], n[1]};
        pen.Line(matrix(current));
        break;
      case PathOperator::CurveTo:
        current = {n[4], n[5]};
        pen.Curve(matrix({n[0], n[1]}), matrix({n[2], n[3]}), matrix(current));
        break;
      case PathOperator::CurveToV: {
        Point const first = current;
        current = {n[2], n[3]};
        pen.Curve(matrix(first), matrix({n[0], n[1]}), matrix(current));
        break;
      }
      case PathOperator::CurveToY:
        current = {n[2], n[3]};
        pen.Curve(matrix({n[0], n[1]}), matrix(current), matrix(current));
        break;
      case PathOperator::Rect:
        start = current = {n[0], n[1]};
        pen.Move(matrix(current));
        pen.Line(matrix({n[0] + n[2], n[1]}));
        pen.Line(matrix({n[0] + n[2], n[1] + n[3]}));
        pen.Line(matrix({n[0], n[1] + n[3]}));
        pen.Close();
        break;
      case PathOperator::ClosePath:
        current = start;
        pen.Close();
        break;
    }
    n += NumbersOf(kind);
  }
}

// Around all that the path draws when it is filled; curves are measured, not their control points.
Box Bounds(Path const& path, Matrix const& matrix = {});

// The slots' numbers, which saturate.
Point FromFixed(FixedPoint const& point);
Box FromFixed(FixedRect const& rect);  // its sides may be exchanged
Matrix FromFixed(FixedMatrix const& matrix);
FixedPoint ToFixed(Point const& point);
FixedRect ToFixed(Box const& box);  // an empty one gives FixedRect::Empty
FixedMatrix ToFixed(Matrix const& matrix);
Matrix FromDoubles(DoubleMatrix const& matrix);  // raises BadArgument for infinite numbers, and for what is none
inline DoubleMatrix ToDoubles(Matrix const& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }
