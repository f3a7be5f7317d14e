/*
 * Turns the spelling of PDF strings, names and numbers into their bytes and values. The functions
 * share no state, and misspelled input is no error: it is passed over, kept as it stands or read
 * as 0. Callers strip brackets and slash first.
 */
#include "engine/syntax/characters.h"

#include <charconv>
#include <limits>

namespace syntax {

std::string DecodeLiteral(std::string_view inside) {
  std::string bytes;
  bytes.reserve(inside.size());
  for (size_t i = 0; i < inside.size(); i++) {
    char c = inside[i];
    if (c == '\r') {  // every end of a line counts as a line feed
      if (i + 1 < inside.size() && inside[i + 1] == '\n') i++;
      bytes += '\n';
      continue;
    }
    if (c != '\\') {
      bytes += c;
      continue;
    }
    if (++i == inside.size()) break;
    c = inside[i];
    if (c >= '0' && c <= '7') {
      int code = c - '0';
      // At most three digits belong to a code: \0538 is "+" and then "8". The cast below keeps the
      // low eight bits, so that \777 gives 0xFF.
      for (int digits = 1; digits < 3 && i + 1 < inside.size() && inside[i + 1] >= '0' && inside[i + 1] <= '7';
           digits++) {
        code = code * 8 + (inside[++i] - '0');
      }
      bytes += static_cast<char>(code);
    } else if (c == '\r' || c == '\n') {  // the string goes on in the next line
      if (c == '\r' && i + 1 < inside.size() && inside[i + 1] == '\n') i++;
    } else {
      constexpr std::string_view kLetters = "nrtbf";
      size_t const letter = kLetters.find(c);
      // Both lists have the same order. Before any other character only the backslash goes: \( is
      // "(".
      bytes += letter == std::string_view::npos ? c : "\n\r\t\b\f"[letter];
    }
  }
  return bytes;
}

std::string DecodeHex(std::string_view inside) {
  std::string bytes;
  bytes.reserve(inside.size() / 2 + 1);
  int first = -1;
  for (char c : inside) {
    int const digit = HexDigit(c);
    if (digit < 0) continue;
    if (first < 0) {
      first = digit;
    } else {
      bytes += static_cast<char>(first << 4 | digit);
      first = -1;
    }
  }
  // A last digit without a partner counts as if a 0 followed: 901FA gives 90, 1F and A0.
  if (first >= 0) bytes += static_cast<char>(first << 4);
  return bytes;
}

std::string DecodeName(std::string_view spelled) {
  std::string name;
  name.reserve(spelled.size());
  for (size_t i = 0; i < spelled.size(); i++) {
    // A "#" without two hexadecimal digits behind it stands for itself.
    if (spelled[i] == '#' && i + 2 < spelled.size() && HexDigit(spelled[i + 1]) >= 0 && HexDigit(spelled[i + 2]) >= 0) {
      name += static_cast<char>(HexDigit(spelled[i + 1]) << 4 | HexDigit(spelled[i + 2]));
      i += 2;
    } else {
      name += spelled[i];
    }
  }
  return name;
}

double NumberFromDigits(std::string_view digits) {
  if (!digits.empty() && digits[0] == '+') digits.remove_prefix(1);
  double number = 0;
  auto const result = std::from_chars(digits.data(), digits.data() + digits.size(), number, std::chars_format::fixed);
  if (result.ec == std::errc::result_out_of_range) {
    // from_chars says the same of numbers that are too small.
    size_t const digit = digits.find_first_of("123456789");
    // Without a point, find gives npos, which is never below digit, so that a 1 with 400 zeros is
    // large. In 0.0001 the point comes before the first digit that counts, as in all small
    // numbers.
    bool const isSmall = digits.find('.') < digit;
    if (isSmall) return 0;
    return digits[0] == '-' ? std::numeric_limits<double>::lowest() : std::numeric_limits<double>::max();
  }
  return result.ec == std::errc() ? number : 0;
}

}  // namespace syntax
