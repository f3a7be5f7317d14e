/*
 * Formats a double into a stack buffer and widens its ASCII characters.
 */
#include "framework/strings.h"

#include <charconv>
#include <iterator>

WString NumberToWString(double value) {
  char digits[32];
  return WString(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr);
}
