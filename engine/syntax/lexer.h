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
  // The number is digits / 10^places, when places is not kTooLong.
  uint64_t digits = 0;
  uint8_t places = 0;
  bool isNegative = false;
  bool isReal = false;  // it has a point

  TokenKind kind = TokenKind::End;
  // Spelled as this engine would: Inside() is what a name or literal string means, an integer has no "+" nor leading 0,
  // hexadecimal digits are capitals in pairs.
  bool isPlain = true;
  bool isMalformed = false;
  bool isCut = false;  // the text ends with it or within it: in a longer one, it might be longer

  static constexpr uint8_t kTooLong = 0xFF;

  explicit operator bool() const { return kind != TokenKind::End; }

  // 0 for anything but a number.
  double Number() const;
  int32_t Integer() const;  // cut toward zero; saturates

  // The bytes that a name or a string means. Keywords mean themselves.
  std::string Bytes() const;
  // The same before decoding: without slash or brackets.
  std::string_view Inside() const;
};

class Lexer {
 public:
  explicit Lexer(std::string_view text, size_t position = 0)
      : first_(text.data()), place_(first_ + position), end_(first_ + text.size()) {}

  // Passes over space and comments.
  Token Next();

  // Behind the last token, as where the data of an inline image begin one space after "ID".
  size_t Position() const { return place_ - first_; }
  void MoveTo(size_t position) { place_ = first_ + position; }
  size_t PositionOf(Token const& token) const { return token.text.data() - first_; }

 private:
  Token ReadNumber();
  Token ReadName();
  Token ReadKeyword();
  Token ReadLiteralString();
  Token ReadHexString();
  Token Take(TokenKind kind, char const* end);
  Token TakeOpen(TokenKind kind, char const* end);

  char const* first_;
  char const* place_;
  char const* end_;
};

}  // namespace syntax
