#include "engine/content/inline_image.h"

#include <algorithm>
#include <cmath>

#include "engine/content/operators.h"
#include "engine/syntax/characters.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

// Where the data of an inline image end: behind them stands "EI" as a word of its own, and what follows reads like
// content, not like more data.
size_t FindEndOfData(std::string_view text, size_t begin) {
  constexpr int kTokensToTry = 5;
  constexpr size_t kBytesToTry = 100;  // a token may go on to the end of the text, and the next one as well
  for (size_t place = text.find("EI", begin); place != std::string_view::npos; place = text.find("EI", place + 1)) {
    if (place > begin && !syntax::IsSpace(text[place - 1])) continue;
    if (place + 2 < text.size() && !syntax::EndsToken(text[place + 2])) continue;
    std::string_view const near = text.substr(0, place + 2 + kBytesToTry);
    syntax::Lexer lexer(near, place + 2);
    bool isContent = true;
    for (int i = 0; i < kTokensToTry && isContent; i++) {
      Token const token = lexer.Next();
      if (!token || (token.isCut && near.size() < text.size())) break;
      isContent = !token.isMalformed && (token.kind != TokenKind::Keyword || OperatorNamed(token.text).IsKnown());
      if (token.kind == TokenKind::Keyword) break;
    }
    if (isContent) return place;
  }
  return text.size();
}

// How long the data are that nothing packs, as far as the entries tell: there may be anything in them.
class PlainSize {
 public:
  void Take(Token const& token) {
    if (!isValue_) {
      key_ = token.text;
    } else if (key_ == "/W" || key_ == "/Width") {
      width_ = token.Number();
    } else if (key_ == "/H" || key_ == "/Height") {
      height_ = token.Number();
    } else if (key_ == "/BPC" || key_ == "/BitsPerComponent") {
      bits_ = token.Number();
    } else if (key_ == "/IM" || key_ == "/ImageMask") {
      isStencil_ = token.text == "true";
    } else if (key_ == "/CS" || key_ == "/ColorSpace") {
      components_ = token.text == "/RGB" || token.text == "/DeviceRGB"     ? 3
                    : token.text == "/CMYK" || token.text == "/DeviceCMYK" ? 4
                                                                           : 1;
    } else if (key_ == "/F" || key_ == "/Filter") {
      isPacked_ = true;
    }
    // Of arrays and dictionaries the first token is enough.
    if (token.kind == TokenKind::ArrayStart || token.kind == TokenKind::DictionaryStart) depth_++;
    if (token.kind == TokenKind::ArrayEnd || token.kind == TokenKind::DictionaryEnd) depth_--;
    if (depth_ == 0) isValue_ = !isValue_;
  }

  size_t Bytes() const {
    constexpr double kMostBytes = 1 << 29;
    double const bits = isStencil_ ? 1 : bits_ * components_;
    double const size = std::ceil(width_ * bits / 8) * height_;
    return !isPacked_ && size > 0 && size < kMostBytes ? static_cast<size_t>(size) : 0;
  }

 private:
  std::string_view key_;
  bool isValue_ = false, isStencil_ = false, isPacked_ = false;
  int depth_ = 0;
  double width_ = 0, height_ = 0, bits_ = 8, components_ = 1;
};

}  // namespace

InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer) {
  InlineImageText image;
  PlainSize size;
  image.entries = "<<";
  while (Token const token = lexer.Next()) {
    if (token.kind == TokenKind::Keyword && token.text == "ID") break;
    if (token.kind == TokenKind::Keyword && token.text == "EI") return image;  // without data
    image.entries += ' ';
    image.entries += token.text;
    size.Take(token);
  }
  image.entries += " >>";
  size_t const begin = std::min(lexer.Position() + 1, text.size());  // one space stands before the data
  // The data may be shorter than they should be.
  size_t const plainEnd = std::min(begin + size.Bytes(), text.size());
  bool const isWhole = text.substr(plainEnd, 4).find("EI") != std::string_view::npos;
  size_t const end = FindEndOfData(text, isWhole ? plainEnd : begin);
  lexer.MoveTo(std::min(end + 2, text.size()));
  bool const hasSpace = end > begin && syntax::IsSpace(text[end - 1]);
  image.data = text.substr(begin, end - begin - hasSpace);
  return image;
}
