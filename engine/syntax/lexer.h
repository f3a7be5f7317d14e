// The one tokeniser of PDF syntax: of objects, content streams, default appearances, CMaps and calculator functions.
//
//   syntax::Lexer lexer(content);
//   while (syntax::Token const token = lexer.Next()) {
//     if (token.kind != syntax::TokenKind::Keyword) {
//       operands.push_back(token);
//     } else {
//       if (token.text == "Td") Move(operands[0].Number(), operands[1].Number());
//       operands.clear();
//     }
//   }
//
// Any text gives tokens. What is misspelled means what most readers take it for, and its token says so.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/syntax/characters.h"

namespace syntax {

enum class TokenKind : uint8_t {
  End,  // of the text
  Number,
  Name,
  LiteralString,
  HexString,
  Keyword,  // also true, false, null, R, and whatever else is none of the others
  ArrayStart,
  ArrayEnd,
  DictionaryStart,
  DictionaryEnd,
  BlockStart,  // { and }, around the procedures of calculator functions
  BlockEnd,
  Stray,  // a ")" or ">" that closes nothing
};

// It borrows the text. Numbers and strings cost little until somebody asks for them.
struct Token {
  std::string_view text;  // every character of it: "/Name", "(string)", "-1.50"

  TokenKind kind = TokenKind::End;
  // Spelled without detours: Inside() is what a name or literal string means, a number has no "+", no 0 too many and is
  // not -0, hexadecimal digits are capitals in pairs.
  bool isPlain = true;
  bool isMalformed = false;
  bool isCut = false;  // the text ends with it or within it: in a longer one, it might be longer

  // The value of a number, which is digits / 10^places. For one of more than kMostDigits, places is kTooLong.
  uint64_t digits = 0;
  uint8_t places = 0;
  bool isNegative = false;
  bool isReal = false;  // it has a point
  static constexpr uint8_t kMostDigits = 18, kTooLong = 0xFF;

  explicit operator bool() const { return kind != TokenKind::End; }

  bool IsInteger() const {  // a number without a point, of 32 bits
    return kind == TokenKind::Number && !isReal && !places && digits <= INT32_MAX + uint64_t{isNegative};
  }
  // 0 for anything but a number.
  double Number() const;
  int32_t Integer() const {  // cut toward zero; saturates
    return IsInteger() ? static_cast<int32_t>(isNegative ? -static_cast<int64_t>(digits) : digits) : Cut();
  }

  // In content, where "R" only ends references, which have no place there, but readers understand them.
  bool IsOperator() const {
    return kind == TokenKind::Keyword && text != "true" && text != "false" && text != "null" && text != "R";
  }

  // The bytes that a name or a string means. Keywords mean themselves.
  std::string Bytes() const;
  // The same before decoding: without slash or brackets.
  std::string_view Inside() const;

 private:
  int32_t Cut() const;
};

class Lexer {
 public:
  explicit Lexer(std::string_view text, size_t position = 0)
      : first_(text.data()), place_(first_ + position), end_(first_ + text.size()) {}

  // Passes over space and comments.
  Token Next() {
    Token token;
    Next(token);
    return token;
  }
  bool Next(Token& token);  // false at the end

  // Moves past the rest of a reference, such as "12 0 R", behind the number that begins it; else nowhere.
  bool SkipReference(Token const& number, uint16_t& generation);

  // The place behind the last token, as where the data of an inline image begin one space after "ID".
  size_t Position() const { return place_ - first_; }
  void MoveTo(size_t position) { place_ = first_ + position; }
  size_t PositionOf(Token const& token) const { return token.text.data() - first_; }

 private:
  void Take(Token& token, TokenKind kind, char const* end);
  void TakeOpen(Token& token, TokenKind kind, char const* end);
  void ReadNumber(Token& token);
  void ReadDelimited(Token& token);
  void ReadName(Token& token);
  void ReadKeyword(Token& token);
  void ReadLiteralString(Token& token);
  void ReadHexString(Token& token);
  void GuessNumber(Token& token);

  char const* first_;
  char const* place_;
  char const* end_;
};

// ---- What is called for every token ---------------------------------------------------------------------------------
//
// Without a call for each token and number, whole files are read faster by a tenth.

[[gnu::always_inline]] inline bool Lexer::Next(Token& token) {
  place_ = SkipSpace(place_, end_);
  if (place_ == end_) {
    Take(token, TokenKind::End, end_);
    return false;
  }
  uint8_t const start = ClassOf(*place_);
  if (start & kNumber) {
    ReadNumber(token);
  } else if (*place_ == '/') {
    ReadName(token);
  } else if (start & kDelimiter) {
    ReadDelimited(token);
  } else {
    ReadKeyword(token);
  }
  return true;
}

inline void Lexer::ReadDelimited(Token& token) {
  bool const isDouble = place_ + 1 < end_ && place_[1] == *place_;
  switch (*place_) {
    case '(':
      return ReadLiteralString(token);
    case '[':
      return Take(token, TokenKind::ArrayStart, place_ + 1);
    case ']':
      return Take(token, TokenKind::ArrayEnd, place_ + 1);
    case '<':
      return isDouble ? Take(token, TokenKind::DictionaryStart, place_ + 2) : ReadHexString(token);
    case '>':
      if (isDouble) return Take(token, TokenKind::DictionaryEnd, place_ + 2);
      return TakeOpen(token, TokenKind::Stray, place_ + 1);
    case '{':
      return Take(token, TokenKind::BlockStart, place_ + 1);
    case '}':
      return Take(token, TokenKind::BlockEnd, place_ + 1);
    default:
      return TakeOpen(token, TokenKind::Stray, place_ + 1);
  }
}

inline void Lexer::Take(Token& token, TokenKind kind, char const* end) {
  token.text = {place_, static_cast<size_t>(end - place_)};
  token.kind = kind;
  token.isPlain = true;
  token.isMalformed = token.isCut = false;
  place_ = end;
}

// A token that only the next character ends.
inline void Lexer::TakeOpen(Token& token, TokenKind kind, char const* end) {
  Take(token, kind, end);
  token.isMalformed = kind == TokenKind::Stray;
  token.isCut = end == end_;
}

[[gnu::always_inline]] inline void Lexer::ReadNumber(Token& token) {
  char const first = *place_;
  bool const isNegative = first == '-';
  char const* place = place_ + (isNegative || first == '+');
  char const* const whole = place;
  uint64_t digits = 0;
  for (; place < end_ && IsDigit(*place); place++) digits = digits * 10 + (*place - '0');
  ptrdiff_t count = place - whole, places = 0;
  bool const isReal = place < end_ && *place == '.';
  if (isReal) {
    char const* const fraction = ++place;
    for (; place < end_ && IsDigit(*place); place++) digits = digits * 10 + (*place - '0');
    places = place - fraction;
    count += places;
  }
  if (!count || (place < end_ && ClassOf(*place) & kNumber)) return GuessNumber(token);

  TakeOpen(token, TokenKind::Number, place);
  token.digits = digits;
  token.places = count > Token::kMostDigits ? Token::kTooLong : static_cast<uint8_t>(places);
  token.isNegative = isNegative;
  token.isReal = isReal;
  token.isPlain = first != '+' && (*whole != '0' || (count - places == 1 && (isReal || !isNegative)));
}

inline bool Lexer::SkipReference(Token const& number, uint16_t& generation) {
  char const* place = SkipSpace(place_, end_);
  uint64_t second;
  if (place == end_ || !IsDigit(*place) || !number.IsInteger() || number.isNegative) return false;
  if (!syntax::ReadNumber(place, end_, second, UINT16_MAX)) return false;
  place = SkipSpace(place, end_);
  if (end_ - place < 2 || *place != 'R' || !EndsToken(place[1])) return false;
  generation = static_cast<uint16_t>(second);
  place_ = place + 1;
  return true;
}

inline void Lexer::ReadName(Token& token) {
  char const* place = place_ + 1;
  bool hasCode = false;
  for (; place < end_ && !EndsToken(*place); place++) hasCode |= *place == '#';
  TakeOpen(token, TokenKind::Name, place);
  token.isPlain = !hasCode;
}

inline void Lexer::ReadKeyword(Token& token) {
  char const* place = place_;
  while (place < end_ && !EndsToken(*place)) place++;
  TakeOpen(token, TokenKind::Keyword, place);
}

}  // namespace syntax
