#include "engine/base/number.h"

#include <cmath>
#include <limits>

#include "tests/engine/support.h"

namespace {

TEST(Numbers, FixedSaturates) {
  struct {
    double value;
    int32_t raw;
  } const cases[] = {
      {1.5, 0x18000},      {-1.5, -0x18000},       {1.0 / 3, 21845},         {32768, INT32_MAX},
      {-40000, INT32_MIN}, {-INFINITY, INT32_MIN}, {INFINITY, INT32_MAX},    {NAN, 0},
      {1e300, INT32_MAX},  {-0.000001, 0},         {32767.99999, INT32_MAX},
  };
  for (auto const& [value, raw] : cases) EXPECT_EQ(raw, ToFixed(value).raw) << value;
}

TEST(Numbers, TextIsShortAndReadsBack) {
  struct {
    double value;
    char const* text;
  } const cases[] = {
      {0.1, "0.1"},        {-0.0, "0"}, {5, "5"}, {-12.25, "-12.25"}, {1e21, "1000000000000000000000"},
      {1e-7, "0.0000001"}, {NAN, "0"},
  };
  for (auto const& [value, text] : cases) EXPECT_EQ(text, FormatReal(value));
  EXPECT_EQ("0.1", FormatReal(0.1f));
  EXPECT_EQ("-340282346638528859811704183484516925440", FormatReal(-HUGE_VAL));
  for (double const value : {std::numeric_limits<double>::denorm_min(), -std::numeric_limits<double>::max()}) {
    EXPECT_EQ(value, std::strtod(FormatReal(value).c_str(), nullptr));
  }
  EXPECT_EQ("0.1", FormatReal(ToFixed(0.1)));
  EXPECT_EQ("-0.00002", FormatReal(Fixed{-1}));
  for (int64_t raw = INT32_MIN; raw <= INT32_MAX; raw += 65521) {
    Fixed const value{static_cast<int32_t>(raw)};
    ASSERT_EQ(value.raw, ToFixed(std::strtod(FormatReal(value).c_str(), nullptr)).raw);
  }
}

}  // namespace
