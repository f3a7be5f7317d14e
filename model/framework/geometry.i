%{
#include "framework/geometry.h"
%}

/// Turns points into others: h' = h * A + v * C + H and v' = h * B + v * D + V. Never changes: its methods answer new ones.
EXPORT(Matrix)
struct CMatrix {
  /// One that changes nothing.
  CMatrix();
  /// One with these numbers.
  CMatrix(double a, double b, double c, double d, double h, double v);
  /// Stretches horizontally.
  VALUE_FIELD(double, A)
  /// How much of the way to the right becomes one upwards; 0 unless something is turned.
  VALUE_FIELD(double, B)
  /// How much of the way upwards becomes one to the right; 0 unless something is turned.
  VALUE_FIELD(double, C)
  /// Stretches vertically.
  VALUE_FIELD(double, D)
  /// Moves to the right.
  VALUE_FIELD(double, H)
  /// Moves upwards.
  VALUE_FIELD(double, V)
  /// One that does what the first does, then what the second does.
  static CMatrix Multiply(CMatrix const& first, CMatrix const& second);
  /// One that undoes this one. Throws for a matrix that makes everything flat.
  CMatrix Invert();
  /// One that does what the given one does, then what this one does.
  CMatrix Concat(CMatrix const& matrix);
  /// One that first rotates counter-clockwise, then does what this one does.
  CMatrix Rotate(double degrees);
  /// One that first stretches, then does what this one does.
  CMatrix Scale(double h, double v);
  /// One that first moves, then does what this one does.
  CMatrix Translate(double h, double v);
  EQUALITY(CMatrix, 0)  // differences may be tiny
  WString ToString();
};

/// A place on a page, in points (1/72 inch): H to the right, V upwards. Never changes: make a new one.
EXPORT(Point)
struct CPoint {
  /// The point at 0, 0.
  CPoint();
  /// The point at this place.
  CPoint(double h, double v);
  /// How far to the right it lies.
  VALUE_FIELD(double, H)
  /// How far up it lies.
  VALUE_FIELD(double, V)
  /// Where the matrix takes it.
  CPoint Transform(CMatrix const& matrix);
  /// Where the matrix leads it as a distance, which is turned and stretched, but not moved.
  CPoint DistanceTransform(CMatrix const& matrix);
  EQUALITY(CPoint, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Point, CPoint)

/// A rectangle on a page, in points (1/72 inch), to the right and upwards. Never changes: to crop a page by 10 points on
/// its left, write `page.CropBox = new Rect(box.Left + 10, box.Bottom, box.Right, box.Top)`.
EXPORT(Rect)
struct CRect {
  /// An empty one at 0, 0.
  CRect();
  /// From any two opposite corners.
  CRect(double x1, double y1, double x2, double y2);
  /// The left edge, as Left.
  VALUE_FIELD(double, LLx)
  /// The lower edge, as Bottom.
  VALUE_FIELD(double, LLy)
  /// The right edge, as Right.
  VALUE_FIELD(double, URx)
  /// The upper edge, as Top.
  VALUE_FIELD(double, URy)
  /// The left edge.
  VALUE_PROPERTY(double, Left)
  /// The lower edge.
  VALUE_PROPERTY(double, Bottom)
  /// The right edge.
  VALUE_PROPERTY(double, Right)
  /// The upper edge.
  VALUE_PROPERTY(double, Top)
  /// From the left to the right edge.
  READ_ONLY(double, Width)
  /// From the lower to the upper edge.
  READ_ONLY(double, Height)
  /// The width between its edges when each is rounded to the nearest whole point.
  READ_ONLY(int32_t, RoundedWidth)
  /// The height between its edges when each is rounded outwards.
  READ_ONLY(int32_t, RoundedHeight)
  /// Whether this one lies inside the other. Shared edges count as inside.
  bool InRect(CRect const& other);
  /// Whether they have a point in common, also if only on an edge.
  bool Overlaps(CRect const& other);
  /// Whether it has no area.
  bool IsEmpty();
  /// What both cover; where they do not overlap, the gap between them.
  CRect Intersect(CRect const& other);
  /// Spanned by where the matrix takes two opposite corners.
  CRect Transform(CMatrix const& matrix);
  EQUALITY(CRect, 0)  // differences may be tiny
  WString ToString();
};

/// Four points around something that may stand at an angle, such as a word. Never changes: make a new one.
EXPORT(Quad)
struct CQuad {
  /// Four times the point at 0, 0.
  CQuad();
  /// One with these corners.
  CQuad(CPoint const& topLeft, CPoint const& topRight, CPoint const& bottomLeft, CPoint const& bottomRight);
  /// The upper left corner, as seen in the direction of reading.
  PART(CPoint, TopLeft)
  /// The upper right corner.
  PART(CPoint, TopRight)
  /// The lower left corner.
  PART(CPoint, BottomLeft)
  /// The lower right corner.
  PART(CPoint, BottomRight)
  /// The rectangle between its lower left and upper right corner.
  CRect ToRect();
  /// Where the matrix takes its corners.
  CQuad Transform(CMatrix const& matrix);
  EQUALITY(CQuad, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Quad, CQuad)

%typemap(csin) int32_t start "Limits.FirstPage($csinput)"
%typemap(csin) int32_t end "Limits.LastPage(start, $csinput)"
/// Pages that something is done with. Never changes: make a new one.
EXPORT_AS(PageRange, PDPageRange)
struct PDPageRange {
  /// The first page alone.
  PDPageRange();
  /// From one page to another, both included and counted from 0. All of them, or every second.
  PDPageRange(int32_t start, int32_t end, PageSpec spec);
  /// Pages to print from a certain tray.
  PDPageRange(int32_t start, int32_t end, PageSpec spec, uint16_t paperSource);
  /// The first page, counted from 0.
  VALUE_FIELD(int32_t, StartPage)
  /// The last page, counted from 0, or `PagePosition.ToEnd`.
  VALUE_FIELD(int32_t, EndPage)
  /// All of these pages, or every second.
  VALUE_FIELD(PageSpec, PageSpec)
  /// The printer's number of the tray that the paper comes from.
  VALUE_FIELD(uint16_t, PagePaperSource)
};
%clear int32_t start, int32_t end;
VECTOR(PageRange, PDPageRange)
