// The characters of PDF syntax, and bits that every reader of it needs.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace syntax {

enum CharacterClass : uint8_t {
  kRegular = 0,
  kSpace = 1,
  kDelimiter = 2,
  kDigit = 4,
  kNumber = 8,         // digits, signs and the point
  kStringSyntax = 16,  // what a literal string does not hold as it is
};

constexpr std::array<uint8_t, 256> MakeCharacterClasses() {
  std::array<uint8_t, 256> classes{};
  for (unsigned char c : {'\0', '\t', '\n', '\f', '\r', ' '}) classes[c] = kSpace;
  for (unsigned char c : {'(', ')', '<', '>', '[', ']', '{', '}', '/', '%'}) classes[c] = kDelimiter;
  for (unsigned char c = '0'; c <= '9'; c++) classes[c] = kDigit | kNumber;
  for (unsigned char c : {'+', '-', '.'}) classes[c] = kNumber;
  for (unsigned char c : {'(', ')', '\\', '\r'}) classes[c] |= kStringSyntax;
  return classes;
}
inline constexpr std::array<uint8_t, 256> kCharacterClasses = MakeCharacterClasses();

inline uint8_t ClassOf(char c) { return kCharacterClasses[static_cast<uint8_t>(c)]; }
inline bool IsSpace(char c) { return ClassOf(c) & kSpace; }
inline bool IsDigit(char c) { return ClassOf(c) & kDigit; }
inline bool EndsToken(char c) { return ClassOf(c) & (kSpace | kDelimiter); }

inline int HexDigit(char c) {  // -1 for anything else
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// Past space and comments.
inline char const* SkipSpace(char const* place, char const* end) {
  for (; place < end; place++) {
    if (*place == '%') {
      while (place < end && *place != '\n' && *place != '\r') place++;
      if (place == end) break;
    } else if (!IsSpace(*place)) {
      break;
    }
  }
  return place;
}

// Reads an unsigned number and moves past it; false when there is none, or one beyond `limit`.
inline bool ReadNumber(char const*& place, char const* end, uint64_t& number, uint64_t limit = UINT32_MAX) {
  char const* const first = place;
  for (number = 0; place < end && IsDigit(*place); place++) {
    number = number * 10 + (*place - '0');
    if (number > limit) return false;
  }
  return place > first;
}

// Moves past a word that stands at the place.
inline bool SkipWord(char const*& place, char const* end, std::string_view word) {
  if (std::string_view(place, end - place).substr(0, word.size()) != word) return false;
  place += word.size();
  return true;
}

// The bytes of a string between its brackets, and of a name behind its "/".
std::string DecodeLiteral(std::string_view inside);
std::string DecodeHex(std::string_view inside);
std::string DecodeName(std::string_view spelled);

// A number as it is spelled, in PDF's way: 0 for nonsense.
double NumberFromDigits(std::string_view digits);

}  // namespace syntax
