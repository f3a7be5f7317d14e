/*
 * Reads the tokens that take more than a glance, namely strings and misspelled numbers, and works
 * out what tokens mean once somebody asks. Lexer::Next calls the readers with place_ at the first
 * character. They look ahead with a place of their own, and Take then sets the token's text and
 * moves place_ behind it.
 */
#include "engine/syntax/lexer.h"

#include <algorithm>

#include "engine/syntax/characters.h"

namespace syntax {
// ---- Tokens ---------------------------------------------------------------------------------------------------------

double Token::Number() const {
  if (kind != TokenKind::Number) return 0;
  constexpr uint64_t kLargestExact = uint64_t{1} << 53;
  static constexpr double kPowers[kMostDigits + 1] = {1,    1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                                      1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};
  // Both numbers are exact, so that the quotient is the nearest one to what is spelled.
  if (places <= kMostDigits && (digits <= kLargestExact || isMalformed)) {
    double const size = static_cast<double>(digits) / kPowers[places];
    return isNegative ? -size : size;
  }
  return NumberFromDigits(text);
}

// Clamped first, since casting a double that is out of range is undefined.
int32_t Token::Cut() const { return static_cast<int32_t>(std::clamp<double>(Number(), INT32_MIN, INT32_MAX)); }

std::string_view Token::Inside() const {
  switch (kind) {
    case TokenKind::Name:
      return text.substr(1);
    case TokenKind::LiteralString:
    case TokenKind::HexString:
      // A string that is cut has no closing bracket to drop.
      return text.substr(1, text.size() - (isCut ? 1 : 2));
    default:
      return text;
  }
}

std::string Token::Bytes() const {
  // Hexadecimal strings need decoding even when they are plain, so they come before the test of
  // isPlain.
  if (kind == TokenKind::HexString) return DecodeHex(Inside());
  if (isPlain) return std::string(Inside());
  if (kind == TokenKind::LiteralString) return DecodeLiteral(Inside());
  return kind == TokenKind::Name ? DecodeName(Inside()) : std::string(text);
}

// ---- Reading --------------------------------------------------------------------------------------------------------

// "--5" is -5, "1.2.3" is 1.2, "5-3" is 5 and "-" is 0.
void Lexer::GuessNumber(Token& token) {
  constexpr uint64_t kMost = 100'000'000'000'000'000;
  char const* place = place_;
  while (place < end_ && ClassOf(*place) & kNumber) place++;
  TakeOpen(token, TokenKind::Number, place);
  token.isMalformed = true;
  token.isPlain = token.isNegative = token.isReal = false;
  token.digits = token.places = 0;
  bool hasDigit = false;
  for (char const c : token.text) {
    if (IsDigit(c)) {
      hasDigit = true;
      // Below kMost, one more digit always fits into 64 bits. Digits beyond it are left out, and
      // must not count as places either.
      if (token.digits >= kMost) continue;
      token.digits = token.digits * 10 + (c - '0');
      token.places += token.isReal;
    } else if (c == '.' && !token.isReal) {
      token.isReal = true;
    } else if (hasDigit || token.isReal) {
      break;
    } else if (c == '-') {
      token.isNegative = true;
    }
  }
  // Without a digit, "-" and "." become the integer 0, neither -0 nor a real number.
  if (!hasDigit) token.isNegative = token.isReal = false;
}

void Lexer::ReadLiteralString(Token& token) {
  char const* place = place_ + 1;
  bool isPlain = true;
  for (int depth = 1; place < end_; place++) {
    if (!(ClassOf(*place) & kStringSyntax)) continue;
    if (*place == ')' && !--depth) break;
    isPlain = false;
    if (*place == '(') depth++;
    // The escaped character is skipped, so that \) closes nothing. Leaving the loop here keeps
    // place from passing end_, on which isCut relies.
    if (*place == '\\' && ++place == end_) break;
  }
  bool const isCut = place == end_;
  Take(token, TokenKind::LiteralString, place + !isCut);
  token.isCut = token.isMalformed = isCut;
  token.isPlain = isPlain;
}

void Lexer::ReadHexString(Token& token) {
  char const* place = place_ + 1;
  bool isPlain = true, isMalformed = false;
  for (; place < end_ && *place != '>'; place++) {
    if (IsDigit(*place) || (*place >= 'A' && *place <= 'F')) continue;
    isPlain = false;
    isMalformed |= HexDigit(*place) < 0 && !IsSpace(*place);
  }
  bool const isCut = place == end_;
  // The "<" counts too: <4A> gives 3, which is odd, so its digits come in pairs. This has to
  // happen before Take, which moves place_.
  isPlain &= (place - place_) % 2;
  Take(token, TokenKind::HexString, place + !isCut);
  token.isCut = isCut;
  token.isMalformed = isCut || isMalformed;
  token.isPlain = isPlain;
}

}  // namespace syntax
