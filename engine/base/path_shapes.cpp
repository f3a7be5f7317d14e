/*
 * Follows a path through a matrix, segment by segment, and either builds the transformed path or
 * tells whether it draws a single upright rectangle. Both functions hand ForEachSegment a local
 * object that takes the segments, and read their result from it afterwards.
 */
#include "engine/base/path_shapes.h"

Path Transformed(Path const& path, Matrix const& matrix) {
  struct Pen {
    Path path;
    void Move(Point to) { path.MoveTo(to); }
    void Line(Point to) { path.LineTo(to); }
    void Curve(Point first, Point second, Point end) { path.CurveTo(first, second, end); }
    void Close() { path.Close(); }
  } pen;
  ForEachSegment(path, matrix, pen);
  return std::move(pen.path);
}

std::optional<Box> RectangleOf(Path const& path, Matrix const& matrix) {
  // Enough for a move, four lines, a close and a stray move at the end.
  if (path.operators.size() > 7) return {};
  struct Corners {
    Point points[6];
    int count = 0, moves = 0;
    bool isStraight = true, endsWithMove = false;
    void Move(Point p) {
      moves++;
      Line(p);
      // Set after Line, which clears it.
      endsWithMove = true;
    }
    void Line(Point p) {
      endsWithMove = false;
      if (count < 6) points[count] = p;
      count++;
    }
    void Curve(Point, Point, Point) { isStraight = false; }
    void Close() {}
  } corners;
  ForEachSegment(path, matrix, corners);
  if (corners.endsWithMove) corners.count--, corners.moves--;  // which draws nothing
  Point const* const p = corners.points;
  constexpr double kHair = 1.0 / 256;
  auto const isSame = [](double a, double b) { return std::abs(a - b) <= kHair; };
  // A fifth point on the first only closes the outline: (0,0), (10,0), (10,5), (0,5), (0,0) has
  // four corners.
  if (corners.count == 5 && isSame(p[4].x, p[0].x) && isSame(p[4].y, p[0].y)) corners.count = 4;
  // Past this check, p[0] to p[3] are all set.
  if (!corners.isStraight || corners.moves != 1 || corners.count != 4) return {};
  bool const beginsLevel =
      isSame(p[0].y, p[1].y) && isSame(p[1].x, p[2].x) && isSame(p[2].y, p[3].y) && isSame(p[3].x, p[0].x);
  bool const beginsUpright =
      isSame(p[0].x, p[1].x) && isSame(p[1].y, p[2].y) && isSame(p[2].x, p[3].x) && isSame(p[3].y, p[0].y);
  if (!beginsLevel && !beginsUpright) return {};
  return Box::Between(p[0], p[2]);
}
