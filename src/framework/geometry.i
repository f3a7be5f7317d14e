%{
#include "framework/geometry.h"
%}

EXPORT(Matrix)
struct CMatrix {
  CMatrix();
  CMatrix(double a, double b, double c, double d, double h, double v);
  FIELD(double, A)
  FIELD(double, B)
  FIELD(double, C)
  FIELD(double, D)
  FIELD(double, H)
  FIELD(double, V)
  static CMatrix Multiply(CMatrix const& first, CMatrix const& second);
  CMatrix Invert();
  CMatrix Concat(CMatrix const& matrix);
  CMatrix Rotate(double degrees);
  CMatrix Scale(double h, double v);
  CMatrix Translate(double h, double v);
  EQUALITY(CMatrix, 0)  // differences may be tiny
  WString ToString();
};

EXPORT(Point)
struct CPoint {
  CPoint();
  CPoint(double h, double v);
  FIELD(double, H)
  FIELD(double, V)
  CPoint Transform(CMatrix const& matrix);
  CPoint DistanceTransform(CMatrix const& matrix);
  EQUALITY(CPoint, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Point, CPoint)

EXPORT(Rect)
struct CRect {
  CRect();
  CRect(double x1, double y1, double x2, double y2);
  FIELD(double, LLx)
  FIELD(double, LLy)
  FIELD(double, URx)
  FIELD(double, URy)
  PROPERTY(double, Left)
  PROPERTY(double, Bottom)
  PROPERTY(double, Right)
  PROPERTY(double, Top)
  READ_ONLY(double, Width)
  READ_ONLY(double, Height)
  READ_ONLY(int32_t, RoundedWidth)
  READ_ONLY(int32_t, RoundedHeight)
  bool InRect(CRect const& other);
  bool Overlaps(CRect const& other);
  bool IsEmpty();
  CRect Intersect(CRect const& other);
  CRect Transform(CMatrix const& matrix);
  EQUALITY(CRect, 0)  // differences may be tiny
  WString ToString();
};

EXPORT(Quad)
struct CQuad {
  CQuad();
  CQuad(CPoint const& topLeft, CPoint const& topRight, CPoint const& bottomLeft, CPoint const& bottomRight);
  PART(CPoint, TopLeft)
  PART(CPoint, TopRight)
  PART(CPoint, BottomLeft)
  PART(CPoint, BottomRight)
  CRect ToRect();
  CQuad Transform(CMatrix const& matrix);
  EQUALITY(CQuad, 0)  // differences may be tiny
  WString ToString();
};
VECTOR(Quad, CQuad)

EXPORT_AS(PageRange, PDPageRange)
struct PDPageRange {
  PDPageRange();
  PDPageRange(int32_t start, int32_t end, PageSpec spec);
  PDPageRange(int32_t start, int32_t end, PageSpec spec, uint16_t paperSource);
  FIELD(int32_t, StartPage)
  FIELD(int32_t, EndPage)
  FIELD(PageSpec, PageSpec)
  FIELD(uint16_t, PagePaperSource)
};
VECTOR(PageRange, PDPageRange)
