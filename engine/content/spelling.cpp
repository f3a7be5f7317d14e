#include "engine/content/spelling.h"

#include <algorithm>
#include <charconv>
#include <cmath>

std::string SpellNumber(double number) {
  constexpr double kLargest = 1e15;
  char text[40];
  double const cut = std::isfinite(number) ? std::clamp(number, -kLargest, kLargest) : 0;
  char* end = std::to_chars(text, text + sizeof text, cut, std::chars_format::fixed, 6).ptr;
  while (end[-1] == '0') end--;
  if (end[-1] == '.') end--;
  std::string_view const spelled(text, end - text);
  return std::string(spelled == "-0" ? "0" : spelled);
}

std::string SpellMatrix(Matrix const& matrix) {
  std::string text;
  for (double const number : {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}) {
    if (!text.empty()) text += ' ';
    text += SpellNumber(number);
  }
  return text;
}
