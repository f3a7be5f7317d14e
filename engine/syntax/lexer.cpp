#include "engine/syntax/lexer.h"

#include <algorithm>

#include "engine/syntax/characters.h"

namespace syntax {
namespace {

constexpr int kMostDigits = 18;  // that surely fit into Token::digits

// "--5" is -5, "1.2.3" is 1.2, "5-3" is 5 and "-" is 0.
void GuessNumber(Token& token) {
  constexpr uint64_t kMost = 100'000'000'000'000'000;
  token.digits = token.places = 0;
  token.isNegative = token.isReal = token.isPlain = false;
  token.isMalformed = true;
  bool hasDigit = false;
  for (char const c : token.text) {
    if (IsDigit(c)) {
      hasDigit = true;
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
  if (!hasDigit) token.isNegative = token.isReal = false;
}

}  // namespace

// ---- Tokens ---------------------------------------------------------------------------------------------------------

double Token::Number() const {
  constexpr uint64_t kLargestExact = uint64_t{1} << 53;
  constexpr double kPowers[kMostDigits + 1] = {1,    1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                               1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};
  // Both numbers are exact, so that the quotient is the nearest one to what is spelled.
  if (places <= kMostDigits && (digits <= kLargestExact || isMalformed)) {
    double const size = static_cast<double>(digits) / kPowers[places];
    return isNegative ? -size : size;
  }
  return NumberFromDigits(text);
}

int32_t Token::Integer() const { return static_cast<int32_t>(std::clamp<double>(Number(), INT32_MIN, INT32_MAX)); }

std::string_view Token::Inside() const {
  switch (kind) {
    case TokenKind::Name:
      return text.substr(1);
    case TokenKind::LiteralString:
    case TokenKind::HexString:
      return text.substr(1, text.size() - (isCut ? 1 : 2));
    default:
      return text;
  }
}

std::string Token::Bytes() const {
  if (kind == TokenKind::HexString) return DecodeHex(Inside());
  if (isPlain) return std::string(Inside());
  if (kind == TokenKind::LiteralString) return DecodeLiteral(Inside());
  return kind == TokenKind::Name ? DecodeName(Inside()) : std::string(text);
}

// ---- Reading --------------------------------------------------------------------------------------------------------

Token Lexer::Next() {
  place_ = SkipSpace(place_, end_);
  if (place_ == end_) return Take(TokenKind::End, end_);
  bool const isDouble = place_ + 1 < end_ && place_[1] == *place_;
  switch (char const c = *place_) {
    case '/':
      return ReadName();
    case '(':
      return ReadLiteralString();
    case '<':
      return isDouble ? Take(TokenKind::DictionaryStart, place_ + 2) : ReadHexString();
    case '>':
      return isDouble ? Take(TokenKind::DictionaryEnd, place_ + 2) : TakeOpen(TokenKind::Stray, place_ + 1);
    case ')':
      return TakeOpen(TokenKind::Stray, place_ + 1);
    case '[':
      return Take(TokenKind::ArrayStart, place_ + 1);
    case ']':
      return Take(TokenKind::ArrayEnd, place_ + 1);
    case '{':
      return Take(TokenKind::BlockStart, place_ + 1);
    case '}':
      return Take(TokenKind::BlockEnd, place_ + 1);
    default:
      return ClassOf(c) & kNumber ? ReadNumber() : ReadKeyword();
  }
}

Token Lexer::Take(TokenKind kind, char const* end) {
  Token token;
  token.kind = kind;
  token.text = {place_, static_cast<size_t>(end - place_)};
  place_ = end;
  return token;
}

// A token that only the next character ends.
Token Lexer::TakeOpen(TokenKind kind, char const* end) {
  Token token = Take(kind, end);
  token.isCut = end == end_;
  token.isMalformed = kind == TokenKind::Stray;
  return token;
}

Token Lexer::ReadNumber() {
  char const* place = place_;
  bool const isNegative = *place == '-';
  if (isNegative || *place == '+') place++;
  char const* const whole = place;
  uint64_t digits = 0;
  for (; place < end_ && IsDigit(*place); place++) digits = digits * 10 + (*place - '0');
  ptrdiff_t count = place - whole, places = 0;
  bool const isReal = place < end_ && *place == '.';
  if (isReal) {
    char const* const fraction = ++place;
    for (; place < end_ && IsDigit(*place); place++) digits = digits * 10 + (*place - '0');
    places = place - fraction;
  }
  bool const isMalformed = !(count + places) || (place < end_ && ClassOf(*place) & kNumber);
  while (isMalformed && place < end_ && ClassOf(*place) & kNumber) place++;

  char const first = *place_;
  Token token = TakeOpen(TokenKind::Number, place);
  if (isMalformed) {
    GuessNumber(token);
    return token;
  }
  token.digits = digits;
  token.places = count + places > kMostDigits ? Token::kTooLong : static_cast<uint8_t>(places);
  token.isNegative = isNegative;
  token.isReal = isReal;
  token.isPlain = first != '+' && (*whole != '0' || (count == 1 && (isReal || !isNegative)));
  return token;
}

Token Lexer::ReadName() {
  char const* place = place_ + 1;
  bool hasCode = false;
  for (; place < end_ && !EndsToken(*place); place++) hasCode |= *place == '#';
  Token token = TakeOpen(TokenKind::Name, place);
  token.isPlain = !hasCode;
  return token;
}

Token Lexer::ReadKeyword() {
  char const* place = place_;
  while (place < end_ && !EndsToken(*place)) place++;
  return TakeOpen(TokenKind::Keyword, place);
}

Token Lexer::ReadLiteralString() {
  char const* place = place_ + 1;
  bool isPlain = true;
  for (int depth = 1; place < end_; place++) {
    if (!(ClassOf(*place) & kStringSyntax)) continue;
    if (*place == ')' && !--depth) break;
    isPlain = false;
    if (*place == '(') depth++;
    if (*place == '\\' && ++place == end_) break;
  }
  bool const isCut = place == end_;
  Token token = Take(TokenKind::LiteralString, isCut ? end_ : place + 1);
  token.isCut = token.isMalformed = isCut;
  token.isPlain = isPlain;
  return token;
}

Token Lexer::ReadHexString() {
  char const* place = place_ + 1;
  bool isPlain = true, isMalformed = false;
  for (; place < end_ && *place != '>'; place++) {
    if (IsDigit(*place) || (*place >= 'A' && *place <= 'F')) continue;
    isPlain = false;
    isMalformed |= HexDigit(*place) < 0 && !IsSpace(*place);
  }
  bool const isCut = place == end_;
  Token token = Take(TokenKind::HexString, isCut ? end_ : place + 1);
  token.isCut = isCut;
  token.isMalformed = isCut || isMalformed;
  token.isPlain = isPlain && token.Inside().size() % 2 == 0;
  return token;
}

}  // namespace syntax
