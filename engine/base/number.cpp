/*
 * Converts between doubles and 16.16 fixed-point numbers, and writes real numbers as decimal text
 * without exponents. Floats and doubles share one template over std::to_chars, while fixed-point
 * numbers are written with integer arithmetic alone.
 */
#include "engine/base/number.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace {

template <class Number>
std::string Format(Number value) {
  if (std::isnan(value)) return "0";
  // PDF has no infinity. The largest float is the largest number that every reader takes.
  if (std::isinf(value)) return std::string(value < 0 ? "-" : "") + Format(std::numeric_limits<float>::max());
  char text[400];  // the smallest double has 324 places
  char* const end = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr;
  std::string result(text, end);
  return result == "-0" ? "0" : result;
}

}  // namespace

Fixed ToFixed(double value) {
  if (std::isnan(value)) return {0};
  double const scaled = value * 0x10000;
  // The limits come before the cast: 40000.0 scales to 2621440000, which does not fit into 32
  // bits, and so ends at INT32_MAX.
  if (scaled >= INT32_MAX) return {INT32_MAX};
  if (scaled <= INT32_MIN) return {INT32_MIN};
  return {static_cast<int32_t>(std::lrint(scaled))};
}

double FromFixed(Fixed value) { return value.raw / 65536.0; }

std::string FormatReal(double value) { return Format(value); }
std::string FormatReal(float value) { return Format(value); }

std::string FormatReal(Fixed value) {
  // Five places tell all fixed-point numbers apart.
  int64_t const size = std::llabs(int64_t{value.raw});
  int64_t scale = 1, digits = 0;
  int places = 0;
  for (;; scale *= 10, places++) {
    digits = (size * scale + 0x8000) >> 16;
    // Stops at the first scale whose digits lead back to the same raw value. For raw 1 that is
    // 100000: digits is 2, (131072 + 50000) / 100000 is 1, and the text becomes 0.00002.
    if ((digits * 0x10000 + scale / 2) / scale == size) break;
  }
  std::string text = std::to_string(digits);
  if (places) {
    if (text.size() <= static_cast<size_t>(places)) text.insert(0, places + 1 - text.size(), '0');
    text.insert(text.size() - places, 1, '.');
  }
  return value.raw < 0 ? '-' + text : text;
}
