/*
 * Checks points, rectangles, quads and matrices as plain values: how they compare, print, combine
 * and round, and how they cross into the engine's types and back. Tables of cases feed loops,
 * whose messages carry the name or number of the case that failed. The first test pins down the
 * tolerance of SameTypeEquals, on which the expectations of the later tests rest. The last test
 * alone makes a CLibrary, which the conversions to engine types need.
 */
#include "framework/geometry.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/api/types.h"
#include "framework/library.h"

namespace {

std::string Text(WString const& text) { return WStringToString(text); }

constexpr double kInfinity = std::numeric_limits<double>::infinity();

}  // namespace

TEST(Geometry, ValuesAreEqualWithinTheTolerance) {
  struct {
    double a, b;
    bool equal;
  } const cases[] = {
      {1, 1.00006, true}, {100000, 100006, true}, {0, 0.0001, false}, {-1, 1, false}, {NAN, NAN, false},
  };
  // The tolerance grows with the values: 100000 and 100006 are equal though 6 apart, 0 and 0.0001
  // are not. NAN differs even from itself. Matrix and quad have to agree with FuzzyEqual in their
  // last number too.
  for (auto const& c : cases) {
    EXPECT_EQ(FuzzyEqual(c.a, c.b), c.equal) << c.a << " " << c.b;
    EXPECT_EQ(CMatrix(1, 0, 0, 1, 0, c.a).SameTypeEquals(CMatrix(1, 0, 0, 1, 0, c.b)), c.equal);
    EXPECT_EQ(CQuad({}, {}, {}, {0, c.a}).SameTypeEquals(CQuad({}, {}, {}, {0, c.b})), c.equal);
  }
}

TEST(Geometry, TextsAreThoseOfPrintf) {
  EXPECT_EQ(Text(CPoint().ToString()), "( 0,0 )");
  EXPECT_EQ(Text(CMatrix().ToString()), "[ a=1, b=0, c=0, d=1, h=0, v=0 ]");
  // Six digits are kept, as %g does, so 1234567 becomes 1.23457e+06. The constructor has also put
  // the smaller x on the left.
  EXPECT_EQ(Text(CRect(1234567, 1e-7, 0.1, 612.25).ToString()), "[ LLx=0.1, LLy=1e-07, URx=1.23457e+06, URy=612.25 ]");
  EXPECT_EQ(Text(CQuad({1, 2}, {3, 4}, {5, 6}, {7, 8}).ToString()),
            "[ TopLeft=( 1,2 ), TopRight=( 3,4 ), BottomLeft=( 5,6 ), BottomRight=( 7,8 ) ]");
}

TEST(Geometry, NewStepsOfAMatrixComeFirst) {
  // The argument of Concat acts on a point first: scale.Concat(move) takes x to (x + 10) * 2,
  // hence the 20, while move.Concat(scale) gives 2x + 10. Multiply takes its factors the other way
  // round, with the first acting first.
  CMatrix const scale(2, 0, 0, 1, 0, 0), move(1, 0, 0, 1, 10, 0);
  CMatrix const skew(1, 2, 3, 4, 5, 6);
  struct {
    char const* name;
    CMatrix result, expected;
  } const cases[] = {
      {"scale, then move", scale.Concat(move), {2, 0, 0, 1, 20, 0}},
      {"move, then scale", move.Concat(scale), {2, 0, 0, 1, 10, 0}},
      {"product", CMatrix::Multiply(scale, skew), {2, 4, 3, 4, 5, 6}},
      {"translate", skew.Translate(1, 1), {1, 2, 3, 4, 9, 12}},
      {"scaled", skew.Scale(2, 3), {2, 4, 9, 12, 5, 6}},
      {"quarter turn", CMatrix().Rotate(90), {0, 1, -1, 0, 0, 0}},
      {"inverse", skew.Invert(), {-2, 1, 1.5, -0.5, 1, -2}},
      {"there and back", skew.Concat(skew.Invert()), {}},
  };
  for (auto const& c : cases) EXPECT_TRUE(c.result.SameTypeEquals(c.expected)) << c.name << Text(c.result.ToString());

  EXPECT_TRUE(CPoint(1, 1).Transform(skew).SameTypeEquals({9, 12}));
  // A distance ignores the shift by 5 and 6: 1 + 3 and 2 + 4 remain.
  EXPECT_TRUE(CPoint(1, 1).DistanceTransform(skew).SameTypeEquals({4, 6}));
  EXPECT_NO_THROW(CMatrix(1e-7, 0, 0, 1, 0, 0).Invert());
  // The limit for the determinant lies between 9e-8 and 1e-7, and NAN has to fail as well.
  EXPECT_THROW(CMatrix(9e-8, 0, 0, 1, 0, 0).Invert(), std::runtime_error);
  EXPECT_THROW(CMatrix(NAN, 0, 0, 1, 0, 0).Invert(), std::runtime_error);
}

TEST(Geometry, Rectangles) {
  struct {
    char const* name;
    // Rectangles that do not meet still give one, the gap between them: the edges 2 and 1 are put
    // in order again. Transform turns just two corners, so a square turned by 45 degrees has no
    // width left. ToRect of a quad looks at its top right and bottom left alone.
    CRect result, expected;
  } const cases[] = {
      {"from any corners", {3, 4, 1, 2}, {1, 2, 3, 4}},
      {"gap", CRect(0, 0, 1, 1).Intersect({2, 2, 3, 3}), {1, 1, 2, 2}},
      {"overlap", CRect(0, 0, 2, 2).Intersect({1, -1, 3, 1}), {1, 0, 2, 1}},
      {"two corners turned", CRect(0, 0, 1, 1).Transform(CMatrix().Rotate(45)), {0, 0, 0, std::sqrt(2)}},
      {"of a quad", CQuad({9, 9}, {1, 1}, {5, 5}, {9, 9}).ToRect(), {1, 1, 5, 5}},
  };
  for (auto const& c : cases) EXPECT_TRUE(c.result.SameTypeEquals(c.expected)) << c.name << Text(c.result.ToString());

  CRect const unit(0, 0, 1, 1);
  EXPECT_TRUE(unit.InRect(unit));
  EXPECT_FALSE(unit.InRect({0, 0, 1, 0.5}));
  // A shared edge is enough to overlap.
  EXPECT_TRUE(unit.Overlaps({1, 0, 2, 1}));
  EXPECT_FALSE(unit.Overlaps({1.1, 0, 2, 1}));
  // Emptiness is exact, without the tolerance.
  EXPECT_FALSE(CRect(0, 0, 1e-12, 5).IsEmpty());
  EXPECT_TRUE(CRect(2, 0, 2, 5).IsEmpty());

  struct {
    double low, high;
    // The same span from -0.7 to 2.4 is 2 wide but 4 high, as the two round differently. Sizes too
    // large stop at INT32_MAX, and NAN gives 0.
    int32_t width, height;
  } const sizes[] = {
      {-0.7, 2.4, 2, 4},
      {0, 2.5, 3, 3},
      {-kInfinity, kInfinity, INT32_MAX, INT32_MAX},
      {0, 1e300, INT32_MAX, INT32_MAX},
      {0, NAN, 0, 0},
  };
  for (auto const& c : sizes) {
    CRect rect;
    rect.LLx = rect.LLy = c.low;
    rect.URx = rect.URy = c.high;
    EXPECT_EQ(rect.GetRoundedWidth(), c.width) << c.high;
    EXPECT_EQ(rect.GetRoundedHeight(), c.height) << c.high;
  }
}

TEST(Geometry, CrossesToTheEngineAndBack) {
  // Without a library this has to throw, so it stands before the next line.
  EXPECT_THROW(CPoint().ToCorePoint(), std::runtime_error);
  CLibrary const library;
  CRect inverted;
  inverted.SetLeft(40000);
  inverted.SetRight(-40000);
  inverted.SetTop(-0.5);
  // Crossing sorts the edges and cuts them to what 16.16 numbers hold. The raw value -0x8000 is
  // -0.5, in steps of 1/65536.
  FixedRect const rect = inverted.ToCoreRect();
  EXPECT_EQ(rect.left, Fixed::Whole(-32768));
  EXPECT_EQ(rect.right, Fixed::Whole(32767));
  EXPECT_EQ(rect.top, Fixed{0});
  EXPECT_EQ(rect.bottom, Fixed{-0x8000});
  EXPECT_TRUE(CRect(rect).SameTypeEquals({-32768, -0.5, 32767, 0}));
  // Real numbers are sorted as well, but not cut.
  EXPECT_EQ(inverted.ToCoreRealRect().left, -40000);

  CMatrix const matrix(1, 2, 3, 4, 5, 6);
  EXPECT_TRUE(CMatrix(matrix.ToCoreMatrix()).SameTypeEquals(matrix));
  EXPECT_EQ(matrix.ToCoreRealMatrix().v, 6);
  CQuad const quad({1, 2}, {3, 4}, {5, 6}, {7, 8});
  EXPECT_TRUE(CQuad(quad.ToCoreQuad()).SameTypeEquals(quad));
}
