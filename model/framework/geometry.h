// Matrices, points, rectangles, quads and page ranges as callers see them: plain values, in points, h to the right and
// v upwards. Only the conversions from and to the engine's records need a started library.
#pragma once

#include <cstdint>

#include "engine/api/codes_documents.h"
#include "framework/strings.h"

struct FixedMatrix;
struct FixedPoint;
struct FixedQuad;
struct FixedRect;
struct FloatMatrix;
struct FloatRect;

// Equal within 6.1035e-05, absolutely or in proportion. NaN equals nothing.
bool FuzzyEqual(double a, double b);

// h' = h·A + v·C + H and v' = h·B + v·D + V.
struct CMatrix {
  double A = 1, B = 0, C = 0, D = 1, H = 0, V = 0;

  CMatrix() = default;
  CMatrix(double a, double b, double c, double d, double h, double v) : A(a), B(b), C(c), D(d), H(h), V(v) {}
  explicit CMatrix(FixedMatrix const& matrix);

  static CMatrix Multiply(CMatrix const& first, CMatrix const& second);  // applies `first`, then `second`
  CMatrix Invert() const;  // throws std::runtime_error when the determinant is below 1e-07

  // What is given here is applied before the matrix.
  CMatrix Concat(CMatrix const& matrix) const { return Multiply(matrix, *this); }
  CMatrix Rotate(double degrees) const;
  CMatrix Scale(double h, double v) const { return Concat({h, 0, 0, v, 0, 0}); }
  CMatrix Translate(double h, double v) const { return Concat({1, 0, 0, 1, h, v}); }

  bool SameTypeEquals(CMatrix const& other) const;
  WString ToString() const;

  FixedMatrix ToCoreMatrix() const;  // clamped to -32768 … 32767, as are points and rectangles
  FloatMatrix ToCoreRealMatrix() const;
};

struct CPoint {
  double H = 0, V = 0;

  CPoint() = default;
  CPoint(double h, double v) : H(h), V(v) {}
  explicit CPoint(FixedPoint const& point);

  CPoint Transform(CMatrix const& matrix) const;
  CPoint DistanceTransform(CMatrix const& matrix) const;  // without the translation

  bool SameTypeEquals(CPoint const& other) const;
  WString ToString() const;

  FixedPoint ToCorePoint() const;
};

struct CRect {
  double LLx = 0, LLy = 0, URx = 0, URy = 0;

  CRect() = default;
  CRect(double x1, double y1, double x2, double y2);  // any two opposite corners
  explicit CRect(FixedRect const& rect);

  double GetLeft() const { return LLx; }
  double GetBottom() const { return LLy; }
  double GetRight() const { return URx; }
  double GetTop() const { return URy; }
  void SetLeft(double left) { LLx = left; }
  void SetBottom(double bottom) { LLy = bottom; }
  void SetRight(double right) { URx = right; }
  void SetTop(double top) { URy = top; }

  double GetWidth() const { return URx - LLx; }
  double GetHeight() const { return URy - LLy; }
  int32_t GetRoundedWidth() const;   // between the edges, each rounded to the nearest
  int32_t GetRoundedHeight() const;  // between the edges, each rounded outwards

  // Shared edges count as inside and as overlapping.
  bool InRect(CRect const& other) const;
  bool Overlaps(CRect const& other) const;
  bool IsEmpty() const { return LLx == URx || LLy == URy; }

  CRect Intersect(CRect const& other) const;     // the gap between them where they do not overlap
  CRect Transform(CMatrix const& matrix) const;  // spanned by the two corners alone, also when rotated

  bool SameTypeEquals(CRect const& other) const;
  WString ToString() const;

  FixedRect ToCoreRect() const;
  FloatRect ToCoreRealRect() const;
};

struct CQuad {
  CPoint TopLeft, TopRight, BottomLeft, BottomRight;

  CQuad() = default;
  CQuad(CPoint const& topLeft, CPoint const& topRight, CPoint const& bottomLeft, CPoint const& bottomRight)
      : TopLeft(topLeft), TopRight(topRight), BottomLeft(bottomLeft), BottomRight(bottomRight) {}
  explicit CQuad(FixedQuad const& quad);

  CRect ToRect() const { return {BottomLeft.H, BottomLeft.V, TopRight.H, TopRight.V}; }
  CQuad Transform(CMatrix const& matrix) const;

  bool SameTypeEquals(CQuad const& other) const;
  WString ToString() const;

  FixedQuad ToCoreQuad() const;
};

// Laid out as the engine's CorePageRangeRecord.
struct PDPageRange {
  int32_t StartPage = 0;
  int32_t EndPage = 0;
  ::PageSpec PageSpec = ::PageSpec::AllPages;
  uint16_t PagePaperSource = 0;
  uint16_t reserved = 0;

  PDPageRange() = default;
  PDPageRange(int32_t start, int32_t end, ::PageSpec spec, uint16_t paperSource = 0)
      : StartPage(start), EndPage(end), PageSpec(spec), PagePaperSource(paperSource) {}
};
static_assert(sizeof(PDPageRange) == 16, "see CorePageRangeRecord");
