/*
 * Does the arithmetic of matrices, points, rectangles and quads in double precision and converts
 * them to and from the engine's fixed and float structures. Points are row vectors multiplied by a
 * matrix from the right, and rectangles and quads are transformed through their points. Equality
 * is tolerant throughout and rests on FuzzyEqual, while the containment and overlap tests compare
 * exactly. Most conversions to fixed numbers clamp what is out of range.
 */
#include "framework/geometry.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>

#include "engine/api/brio_support.h"
#include "framework/exceptions.h"

namespace {

constexpr double kTolerance = 6.1035e-05;

struct NamedNumber {
  char16_t const* name;
  double value;
};

WString Describe(std::initializer_list<NamedNumber> numbers) {
  WString text = u"[ ";
  for (NamedNumber const& number : numbers) {
    // The opening bracket and space are 2 characters, so a longer text already holds a number and
    // needs a comma.
    if (text.size() > 2) text += u", ";
    text += number.name + (u'=' + NumberToWString(number.value));
  }
  return text + u" ]";
}

// Towards zero. What no integer holds becomes the nearest one, NaN 0.
int32_t Truncate(double value) {
  using Limits = std::numeric_limits<int32_t>;
  // NaN has to be caught here, since clamp would pass it on and its conversion to an integer is
  // undefined.
  if (std::isnan(value)) return 0;
  return int32_t(std::clamp(value, double(Limits::min()), double(Limits::max())));
}

double FromFixed(Fixed value) { return BrioSupport::FixedToFloat(value); }
Fixed ToFixed(double value) { return BrioSupport::DoubleToFixed(value); }
// Out-of-range values end at the nearest limit instead of overflowing: 40000 becomes 32767.
Fixed ToFixedClamped(double value) { return ToFixed(std::min(std::max(value, -32768.0), 32767.0)); }

}  // namespace

bool FuzzyEqual(double a, double b) {
  double const difference = std::abs(a - b);
  // The first test serves numbers near zero, the second scales with the larger one: 10000 and
  // 10000.5 are equal, as 0.5 is below about 0.61, but 1 and 1.5 are not. NaN equals nothing.
  // Equality does not carry over along a chain of close values.
  return difference < kTolerance || difference <= std::max(std::abs(a), std::abs(b)) * kTolerance;
}

CMatrix::CMatrix(FixedMatrix const& matrix)
    : CMatrix(FromFixed(matrix.a), FromFixed(matrix.b), FromFixed(matrix.c), FromFixed(matrix.d), FromFixed(matrix.h),
              FromFixed(matrix.v)) {}

CMatrix CMatrix::Multiply(CMatrix const& p, CMatrix const& q) {
  // The result applies p first, then q, so the order matters: a move by 10 followed by a scaling
  // by 2 gives H = 20, the other way round H = 10.
  return {p.A * q.A + p.B * q.C, p.A * q.B + p.B * q.D,       p.C * q.A + p.D * q.C,
          p.C * q.B + p.D * q.D, p.H * q.A + p.V * q.C + q.H, p.H * q.B + p.V * q.D + q.V};
}

CMatrix CMatrix::Invert() const {
  double const determinant = A * D - B * C;
  // Written as a negation so that a NaN determinant is refused too. Scaling both axes by 0.0001
  // gives 1e-08 and is refused as well.
  if (!(std::abs(determinant) >= 1e-07)) throw Refusal("Uninvertable matrix");
  // Undoes the matrix, its move included: for a scaling by 2 with H = 10 the determinant is 4, A
  // becomes 0.5 and H becomes -5, which takes 30 back to 10.
  return {D / determinant,
          -B / determinant,
          -C / determinant,
          A / determinant,
          (V * C - H * D) / determinant,
          (H * B - V * A) / determinant};
}

CMatrix CMatrix::Rotate(double degrees) const {
  // The arctangent of 1 is an eighth of a turn, 45 degrees, so the divisor is the number of
  // degrees in a radian: 90 becomes about 1.5708.
  double const angle = degrees / (45 / std::atan(1.0));
  return Concat({std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0});
}

bool CMatrix::SameTypeEquals(CMatrix const& other) const {
  return FuzzyEqual(A, other.A) && FuzzyEqual(B, other.B) && FuzzyEqual(C, other.C) && FuzzyEqual(D, other.D) &&
         FuzzyEqual(H, other.H) && FuzzyEqual(V, other.V);
}

WString CMatrix::ToString() const {
  return Describe({{u"a", A}, {u"b", B}, {u"c", C}, {u"d", D}, {u"h", H}, {u"v", V}});
}

FixedMatrix CMatrix::ToCoreMatrix() const {
  return {ToFixedClamped(A), ToFixedClamped(B), ToFixedClamped(C),
          ToFixedClamped(D), ToFixedClamped(H), ToFixedClamped(V)};
}

FloatMatrix CMatrix::ToCoreRealMatrix() const { return {float(A), float(B), float(C), float(D), float(H), float(V)}; }

CPoint::CPoint(FixedPoint const& point) : CPoint(FromFixed(point.h), FromFixed(point.v)) {}

CPoint CPoint::Transform(CMatrix const& matrix) const {
  CPoint const point = DistanceTransform(matrix);
  return {point.H + matrix.H, point.V + matrix.V};
}

// Leaves out the matrix's H and V, as a distance has no position: a matrix that only moves things
// returns it unchanged. Transform adds the two afterwards.
CPoint CPoint::DistanceTransform(CMatrix const& matrix) const {
  return {H * matrix.A + V * matrix.C, H * matrix.B + V * matrix.D};
}

bool CPoint::SameTypeEquals(CPoint const& other) const { return FuzzyEqual(H, other.H) && FuzzyEqual(V, other.V); }

WString CPoint::ToString() const { return u"( " + NumberToWString(H) + u',' + NumberToWString(V) + u" )"; }

FixedPoint CPoint::ToCorePoint() const { return {ToFixedClamped(H), ToFixedClamped(V)}; }

// Takes the edges as they come, whereas the constructor from four numbers sorts them.
CRect::CRect(FixedRect const& rect)
    : LLx(FromFixed(rect.left)), LLy(FromFixed(rect.bottom)), URx(FromFixed(rect.right)), URy(FromFixed(rect.top)) {}

CRect::CRect(double x1, double y1, double x2, double y2)
    : LLx(std::min(x1, x2)), LLy(std::min(y1, y2)), URx(std::max(x1, x2)), URy(std::max(y1, y2)) {}

// Each edge is rounded before the subtraction, so the width depends on position: 0.4 to 2.6 gives
// 3 - 0 = 3, but 0.6 to 2.6 gives 3 - 1 = 2.
int32_t CRect::GetRoundedWidth() const { return Truncate(float(Truncate(URx + 0.5)) - float(Truncate(LLx + 0.5))); }

// Unlike the width, this grows outwards to whole units: 0.9 to 2.1 gives 3 - 0 = 3.
int32_t CRect::GetRoundedHeight() const { return Truncate(std::ceil(float(URy)) - std::floor(float(LLy))); }

bool CRect::InRect(CRect const& other) const {
  // Shared edges count as inside, so a rectangle lies within itself.
  return LLx >= other.LLx && URx <= other.URx && LLy >= other.LLy && URy <= other.URy;
}

bool CRect::Overlaps(CRect const& other) const {
  // Rectangles that merely touch at an edge or a corner overlap too.
  return other.URx >= LLx && URx >= other.LLx && other.URy >= LLy && URy >= other.LLy;
}

CRect CRect::Intersect(CRect const& other) const {
  return {std::max(LLx, other.LLx), std::max(LLy, other.LLy), std::min(URx, other.URx), std::min(URy, other.URy)};
}

CRect CRect::Transform(CMatrix const& matrix) const {
  CPoint const a = CPoint(LLx, LLy).Transform(matrix);
  CPoint const b = CPoint(URx, URy).Transform(matrix);
  // The constructor sorts the two moved corners again: a quarter turn takes (0,0) and (2,1) to
  // (0,0) and (-1,2), which gives LLx = -1 and URx = 0.
  return {a.H, a.V, b.H, b.V};
}

bool CRect::SameTypeEquals(CRect const& other) const {
  return FuzzyEqual(LLx, other.LLx) && FuzzyEqual(LLy, other.LLy) && FuzzyEqual(URx, other.URx) &&
         FuzzyEqual(URy, other.URy);
}

WString CRect::ToString() const { return Describe({{u"LLx", LLx}, {u"LLy", LLy}, {u"URx", URx}, {u"URy", URy}}); }

FixedRect CRect::ToCoreRect() const {
  // Rebuilt through the sorting constructor, because a rectangle made from a FixedRect may have
  // its edges swapped.
  CRect const rect(LLx, LLy, URx, URy);
  return {ToFixedClamped(rect.LLx), ToFixedClamped(rect.URy), ToFixedClamped(rect.URx), ToFixedClamped(rect.LLy)};
}

FloatRect CRect::ToCoreRealRect() const {
  CRect const rect(LLx, LLy, URx, URy);
  return {float(rect.LLx), float(rect.URy), float(rect.URx), float(rect.LLy)};
}

CQuad::CQuad(FixedQuad const& quad)
    : CQuad(CPoint(quad.topLeft), CPoint(quad.topRight), CPoint(quad.bottomLeft), CPoint(quad.bottomRight)) {}

CQuad CQuad::Transform(CMatrix const& matrix) const {
  return {TopLeft.Transform(matrix), TopRight.Transform(matrix), BottomLeft.Transform(matrix),
          BottomRight.Transform(matrix)};
}

bool CQuad::SameTypeEquals(CQuad const& other) const {
  return TopLeft.SameTypeEquals(other.TopLeft) && TopRight.SameTypeEquals(other.TopRight) &&
         BottomLeft.SameTypeEquals(other.BottomLeft) && BottomRight.SameTypeEquals(other.BottomRight);
}

WString CQuad::ToString() const {
  return u"[ TopLeft=" + TopLeft.ToString() + u", TopRight=" + TopRight.ToString() + u", BottomLeft=" +
         BottomLeft.ToString() + u", BottomRight=" + BottomRight.ToString() + u" ]";
}

FixedQuad CQuad::ToCoreQuad() const {
  // Does not clamp, unlike CPoint::ToCorePoint: numbers out of range are left to DoubleToFixed.
  auto const convert = [](CPoint const& point) { return FixedPoint{ToFixed(point.H), ToFixed(point.V)}; };
  return {convert(TopLeft), convert(TopRight), convert(BottomLeft), convert(BottomRight)};
}
