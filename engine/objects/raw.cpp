/*
 * Checks in one pass that a text begins with a tidily written value, and notes the strings,
 * references and stream length in it. Scan takes tokens until no container is open; Take holds
 * each against what its container awaits, an item, a key or a value. The first surprise gives 0
 * and a text that ends early kTooShort, and the marks found up to then stay in the vector.
 */
#include "engine/objects/raw.h"

#include "engine/objects/parser.h"
#include "engine/syntax/lexer.h"

namespace objects {
namespace {

using syntax::Token;
using syntax::TokenKind;

class Scanner {
 public:
  Scanner(std::string_view text, std::vector<RawMark>& marks) : lexer_(text), marks_(marks) {}

  size_t Scan() {
    Token token;
    do {
      if (!lexer_.Next(token) || token.isCut) return kTooShort;
      if (token.isMalformed || !Take(token)) return 0;
      // Only a key can match: after it the dictionary awaits a value, whereas "/Length" as a value
      // has already turned that back to a key.
      followsLength_ = depth_ == 1 && levels_[0] == Awaits::Value && token.text == "/Length";
    } while (depth_);
    return lexer_.Position();
  }

 private:
  // What comes next in a container, unless it ends.
  enum class Awaits : uint8_t { Item, Key, Value };

  bool Take(Token const& token) {
    if (followsLength_ && token.kind != TokenKind::Number) return false;  // as is none
    switch (token.kind) {
      case TokenKind::Name:
        return HasPlace(true);
      case TokenKind::Number:
        return HasPlace(false) && TakeNumber(token);
      case TokenKind::LiteralString:
      case TokenKind::HexString:
        Mark(RawMark::Kind::String, token);
        return HasPlace(false);
      case TokenKind::ArrayStart:
        return HasPlace(false) && Open(Awaits::Item);
      case TokenKind::DictionaryStart:
        return HasPlace(false) && Open(Awaits::Key);
      case TokenKind::ArrayEnd:
        return Close(Awaits::Item);
      case TokenKind::DictionaryEnd:
        return Close(Awaits::Key);
      default:
        return HasPlace(false) && (token.text == "null" || token.text == "true" || token.text == "false");
    }
  }

  bool Open(Awaits first) {
    if (depth_ == kMostLevels) return false;
    levels_[depth_++] = first;
    return true;
  }

  // A dictionary may end only where a key could come: "<< /A >>" still awaits a value and fails.
  bool Close(Awaits next) { return depth_ && levels_[--depth_] == next; }

  bool HasPlace(bool isName) {
    if (!depth_ || levels_[depth_ - 1] == Awaits::Item) return true;
    bool const isKey = levels_[depth_ - 1] == Awaits::Key;
    levels_[depth_ - 1] = isKey ? Awaits::Value : Awaits::Key;
    return isName || !isKey;
  }

  // From the token to where the lexer is.
  void Mark(RawMark::Kind kind, Token const& from, uint32_t target = kNoEntry, uint16_t generation = 0) {
    // For a reference the lexer is already behind the "R", so "12 0 R" gives a size of 6.
    size_t const position = lexer_.PositionOf(from);
    marks_.push_back({kind, static_cast<uint32_t>(position), static_cast<uint32_t>(lexer_.Position() - position),
                      target, generation});
  }

  bool TakeNumber(Token const& number) {
    RawMark::Kind const kind = followsLength_ ? RawMark::Kind::Length : RawMark::Kind::Reference;
    uint16_t generation;
    if (lexer_.SkipReference(number, generation)) {
      Mark(kind, number, static_cast<uint32_t>(number.digits), generation);
      return depth_;  // an object that is only a reference is for the parser
    }
    if (!followsLength_) return true;
    Mark(kind, number);
    return number.IsInteger() && !number.isNegative;  // another length is for the parser
  }

  syntax::Lexer lexer_;
  std::vector<RawMark>& marks_;
  bool followsLength_ = false;  // the key of a stream's length
  int depth_ = 0;
  // Filled by Open; what lies at depth_ and above is stale and must not be read.
  Awaits levels_[kMostLevels];
};

}  // namespace

size_t ScanValue(std::string_view text, std::vector<RawMark>& marks) { return Scanner(text, marks).Scan(); }

}  // namespace objects
