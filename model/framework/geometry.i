%{
#include "framework/geometry.h"
%}

/// A matrix that turns points into others: h' = h * A + v * C + H and v' = h * B + v * D + V. It never changes: its
/// methods return new ones.
EXPORT(Matrix)
struct CMatrix {
  /// Creates a matrix that changes nothing.
  CMatrix();
  /// Creates a matrix from six numbers.
  CMatrix(double a, double b, double c, double d, double h, double v);
  /// The horizontal scale.
  VALUE_FIELD(double, A)
  /// How far up each point to the right leads; 0 unless something is turned.
  VALUE_FIELD(double, B)
  /// How far to the right each point upwards leads; 0 unless something is turned.
  VALUE_FIELD(double, C)
  /// The vertical scale.
  VALUE_FIELD(double, D)
  /// The distance that points move to the right.
  VALUE_FIELD(double, H)
  /// The distance that points move upwards.
  VALUE_FIELD(double, V)
  /// Creates a matrix that does what the first one does, then what the second one does.
  static CMatrix Multiply(CMatrix const& first, CMatrix const& second);
  /// Creates a matrix that undoes this one. Throws for a matrix that makes everything flat.
  CMatrix Invert();
  /// Creates a matrix that does what the given one does, then what this one does.
  CMatrix Concat(CMatrix const& matrix);
  /// Creates a matrix that first rotates, then does what this one does.
  CMatrix Rotate(double degrees);
  /// Creates a matrix that first scales, then does what this one does.
  CMatrix Scale(double h, double v);
  /// Creates a matrix that first moves, then does what this one does.
  CMatrix Translate(double h, double v);
  EQUALITY(CMatrix, 0)  // differences may be tiny
  WString ToString();
};

/// A place on a page, in points (1/72 inch): H to the right, V upwards. It never changes: make a new one.
EXPORT(Point)
struct CPoint {
  /// Creates the point at 0, 0.
  CPoint();
  /// Creates a point.
  CPoint(double h, double v);
  /// The distance from the left.
  VALUE_FIELD(double, H)
  /// The height.
  VALUE_FIELD(double, V)
  /// Applies a matrix. Returns the new point.
  CPoint Transform(CMatrix const& matrix);
  /// Applies a matrix to the point as a distance, which is turned and scaled, but not moved. Returns the new distance.
  CPoint DistanceTransform(CMatrix const& matrix);
  EQUALITY(CPoint, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Point, CPoint)

/// A rectangle on a page, in points (1/72 inch), to the right and upwards. It never changes: to crop a page by 10
/// points on its left, write `page.CropBox = new Rect(box.Left + 10, box.Bottom, box.Right, box.Top)`.
EXPORT(Rect)
struct CRect {
  /// Creates an empty rectangle at 0, 0.
  CRect();
  /// Creates a rectangle from any two opposite corners.
  CRect(double x1, double y1, double x2, double y2);
  /// The left edge, the same as `Left`.
  VALUE_FIELD(double, LLx)
  /// The lower edge, the same as `Bottom`.
  VALUE_FIELD(double, LLy)
  /// The right edge, the same as `Right`.
  VALUE_FIELD(double, URx)
  /// The upper edge, the same as `Top`.
  VALUE_FIELD(double, URy)
  /// The left edge.
  VALUE_PROPERTY(double, Left)
  /// The lower edge.
  VALUE_PROPERTY(double, Bottom)
  /// The right edge.
  VALUE_PROPERTY(double, Right)
  /// The upper edge.
  VALUE_PROPERTY(double, Top)
  /// The distance from the left to the right edge.
  READ_ONLY(double, Width)
  /// The distance from the lower to the upper edge.
  READ_ONLY(double, Height)
  /// The width between its edges when each is rounded to the nearest whole point.
  READ_ONLY(int32_t, RoundedWidth)
  /// The height between its edges when each is rounded outwards.
  READ_ONLY(int32_t, RoundedHeight)
  /// Whether this rectangle lies inside the other one. Shared edges count as inside.
  bool InRect(CRect const& other);
  /// Whether the two rectangles have a point in common, even if only on an edge.
  bool Overlaps(CRect const& other);
  /// Whether the rectangle has no area.
  bool IsEmpty();
  /// The area that both rectangles cover; where they do not overlap, the gap between them.
  CRect Intersect(CRect const& other);
  /// Applies a matrix to two opposite corners. Returns the rectangle between the new points.
  CRect Transform(CMatrix const& matrix);
  EQUALITY(CRect, 0)  // differences may be tiny
  WString ToString();
};

/// Four points around something that may stand at an angle, such as a word. It never changes: make a new one.
EXPORT(Quad)
struct CQuad {
  /// Creates an area whose corners all lie at 0, 0.
  CQuad();
  /// Creates an area from its corners.
  CQuad(CPoint const& topLeft, CPoint const& topRight, CPoint const& bottomLeft, CPoint const& bottomRight);
  /// The upper left corner, as seen in the direction of reading.
  PART(CPoint, TopLeft)
  /// The upper right corner.
  PART(CPoint, TopRight)
  /// The lower left corner.
  PART(CPoint, BottomLeft)
  /// The lower right corner.
  PART(CPoint, BottomRight)
  /// The rectangle between the lower left and the upper right corner.
  CRect ToRect();
  /// Applies a matrix to the corners. Returns the new area.
  CQuad Transform(CMatrix const& matrix);
  EQUALITY(CQuad, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Quad, CQuad)

%typemap(csin) int32_t start "Limits.FirstPage($csinput)"
%typemap(csin) int32_t end "Limits.LastPage(start, $csinput)"
/// A range of pages. It never changes: make a new one.
EXPORT_AS(PageRange, PDPageRange)
struct PDPageRange {
  /// Creates a range with the first page alone.
  PDPageRange();
  /// Creates a range from one page to another, both included.
  PDPageRange(int32_t start, int32_t end, PageSpec spec);
  /// Creates a range of pages to print on paper from a certain tray.
  PDPageRange(int32_t start, int32_t end, PageSpec spec, uint16_t paperSource);
  /// The first page, counted from 0.
  VALUE_FIELD(int32_t, StartPage)
  /// The last page, counted from 0, or `PagePosition.ToEnd`.
  VALUE_FIELD(int32_t, EndPage)
  /// Whether all of these pages are meant, or every second.
  VALUE_FIELD(PageSpec, PageSpec)
  /// The printer's number of the tray that the paper comes from.
  VALUE_FIELD(uint16_t, PagePaperSource)
};
%clear int32_t start, int32_t end;
VECTOR(PageRange, PDPageRange)
