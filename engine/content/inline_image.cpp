#include "engine/content/inline_image.h"

#include <algorithm>
#include <cmath>

#include "engine/codecs/filters.h"
#include "engine/content/operators.h"
#include "engine/syntax/characters.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

// Whether packed data end where their filter says, so that "EI" may follow at once.
class OwnEnd {
 public:
  OwnEnd(std::string_view filter, std::string_view data) : filter_(filter), data_(data) {}

  bool IsAt(size_t place) {
    std::string_view const before = data_.substr(0, place);
    auto const endsWith = [before](std::string_view sign) {
      return before.size() > sign.size() && before.substr(before.size() - sign.size()) == sign;
    };
    if (filter_ == "/A85" || filter_ == "/ASCII85Decode") return endsWith("~>");
    if (filter_ == "/AHx" || filter_ == "/ASCIIHexDecode") return endsWith(">");
    if (filter_ == "/DCT" || filter_ == "/DCTDecode") return endsWith("\xFF\xD9");
    if (filter_ == "/RL" || filter_ == "/RunLengthDecode") return endsWith("\x80");
    if (filter_ != "/Fl" && filter_ != "/FlateDecode") return false;
    constexpr size_t kMost = 1 << 20;  // inline images are small
    if (size_ == kNotAsked) size_ = SizeOfFlate(data_, kMost);
    return size_ == place;
  }

 private:
  std::string_view const filter_, data_;
  static constexpr size_t kNotAsked = SIZE_MAX;
  size_t size_ = kNotAsked;
};

// Where the data of an inline image end: behind them stands "EI" as a word of its own, and what follows reads like
// content, not like more data.
size_t FindEndOfData(std::string_view text, size_t begin, std::string_view filter) {
  OwnEnd ownEnd(filter, text.substr(std::min(begin, text.size())));
  constexpr int kTokensToTry = 5;
  constexpr size_t kBytesToTry = 100;  // a token may go on to the end of the text, and the next one as well
  for (size_t place = text.find("EI", begin); place != std::string_view::npos; place = text.find("EI", place + 1)) {
    if (place + 2 < text.size() && !syntax::EndsToken(text[place + 2])) continue;
    if (place > begin && !syntax::IsSpace(text[place - 1]) && !ownEnd.IsAt(place - begin)) continue;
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

// What the entries tell of the data's end. There may be anything in data that nothing packs, but their length is known.
class DataEntries {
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
      if (filter_.empty() && token.kind == TokenKind::Name) filter_ = token.text;
    }
    // Of arrays and dictionaries the first token is enough.
    if (token.kind == TokenKind::ArrayStart || token.kind == TokenKind::DictionaryStart) depth_++;
    if (token.kind == TokenKind::ArrayEnd || token.kind == TokenKind::DictionaryEnd) depth_--;
    if (depth_ == 0) isValue_ = !isValue_;
  }

  size_t PlainSize() const {  // 0: unknown
    constexpr double kMostBytes = 1 << 29;
    double const bits = isStencil_ ? 1 : bits_ * components_;
    double const size = std::ceil(width_ * bits / 8) * height_;
    return !isPacked_ && size > 0 && size < kMostBytes ? static_cast<size_t>(size) : 0;
  }
  std::string_view Filter() const { return filter_; }  // the first one that unpacks the data; empty: none

 private:
  std::string_view key_, filter_;
  bool isValue_ = false, isStencil_ = false, isPacked_ = false;
  int depth_ = 0;
  double width_ = 0, height_ = 0, bits_ = 8, components_ = 1;
};

}  // namespace

InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer) {
  InlineImageText image;
  DataEntries entries;
  image.entries = "<<";
  while (Token const token = lexer.Next()) {
    if (token.kind == TokenKind::Keyword && token.text == "ID") break;
    if (token.kind == TokenKind::Keyword && token.text == "EI") return image;  // without data
    image.entries += ' ';
    image.entries += token.text;
    entries.Take(token);
  }
  image.entries += " >>";
  size_t const begin = std::min(lexer.Position() + 1, text.size());  // one space stands before the data
  // The data may be shorter than they should be.
  size_t const plainEnd = std::min(begin + entries.PlainSize(), text.size());
  bool const isWhole = text.substr(plainEnd, 4).find("EI") != std::string_view::npos;
  size_t const end = FindEndOfData(text, isWhole ? plainEnd : begin, entries.Filter());
  lexer.MoveTo(std::min(end + 2, text.size()));
  bool const hasSpace = end > begin && syntax::IsSpace(text[end - 1]);
  image.data = text.substr(begin, end - begin - hasSpace);
  return image;
}
