/*
 * Finds what has to stand before and after content so that it leaves no trace in what follows. One
 * pass of the lexer counts the open q and marked content, notes an open text or path, and collects
 * the ends of operands that no operator has taken yet. The text behind the content then closes all
 * this from the inside out: a broken string first, then arrays and dictionaries, path, text,
 * marked content and at last the states.
 */
#include "engine/content/enclosure.h"

#include <algorithm>

#include "engine/content/inline_image.h"
#include "engine/content/operators.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

// What ends a string that the text ends in.
std::string EndOf(Token const& string) {
  if (string.kind == TokenKind::HexString) return ">";
  // Brackets within the string count unless escaped. A backslash at the end would swallow the
  // first added bracket, so a space is put there for it: "(a(b\" gets " ))".
  int depth = 0;
  bool isEscaped = false;
  for (char const c : string.text) {
    if (!isEscaped) depth += c == '(' ? 1 : c == ')' ? -1 : 0;
    isEscaped = c == '\\' && !isEscaped;
  }
  return (isEscaped ? " " : "") + std::string(std::max(depth, 0), ')');
}

void Repeat(std::string& text, std::string_view line, size_t count) {
  while (count--) text += line;
}

}  // namespace

Enclosure EnclosureOf(std::string_view content) {
  Enclosure result;
  size_t saved = 0, copied = 0, marked = 0;
  bool isInText = false, isInPath = false, isStateSet = false;  // the last outside of all "q"
  std::string ends;    // of operands that no operator has taken, the first to close last
  std::string cutEnd;  // of what the text breaks off in
  syntax::Lexer lexer(content);
  // Copies what lies between the last dropped token and this one, and goes on behind it. As long
  // as nothing is dropped `mended` stays empty and the content is not copied.
  auto const drop = [&](Token const& what) {
    size_t const place = lexer.PositionOf(what);
    result.mended = result.mended.value_or("").append(content, copied, place - copied);
    copied = place + what.text.size();
  };
  Token token;
  while (lexer.Next(token)) {
    switch (token.kind) {
      case TokenKind::LiteralString:
      case TokenKind::HexString:
        if (token.isCut) cutEnd = EndOf(token);
        break;
      case TokenKind::ArrayStart:
        ends += ']';
        break;
      case TokenKind::DictionaryStart:
        ends += ">>";
        break;
      case TokenKind::ArrayEnd:
      case TokenKind::DictionaryEnd: {
        size_t const size = token.text.size();
        // An end that does not fit the innermost open one is passed over.
        if (ends.size() >= size && ends.compare(ends.size() - size, size, token.text) == 0)
          ends.resize(ends.size() - size);
        break;
      }
      case TokenKind::Keyword: {
        OperatorInfo const& info = OperatorNamed(token.text);
        if (!info.IsKnown()) break;
        // An operator finishes its operands, closed or not. An unknown word does not, and they
        // stay pending.
        ends.clear();
        // What is set within a q is undone by its Q, be it there or added below, so it does not
        // count.
        isStateSet |= !saved && info.Does(OperatorInfo::kSetsState | OperatorInfo::kClips);
        if (info.Does(OperatorInfo::kSaves)) saved++;
        if (info.Does(OperatorInfo::kRestores)) saved ? void(saved--) : drop(token);
        if (info.Does(OperatorInfo::kBeginsText)) isInText = true;
        if (info.Does(OperatorInfo::kEndsText)) isInText = false;
        if (info.Does(OperatorInfo::kBuildsPath)) isInPath = true;
        if (info.Does(OperatorInfo::kEndsPath)) isInPath = false;
        if (token.text == "BMC" || token.text == "BDC") marked++;
        if (token.text == "EMC" && marked) marked--;
        if (token.text == "BI") {
          ReadInlineImage(content, lexer);
          // The lexer now stands behind the picture. If that is the end of the content and no EI
          // is there, the data broke off. The BI just read makes sure that there are two letters
          // to look at.
          if (lexer.Position() == content.size() && content.substr(content.size() - 2) != "EI") cutEnd = "\nEI";
        }
        break;
      }
      default:
        break;
    }
  }
  if (result.mended) *result.mended += content.substr(copied);
  // The ends were gathered in the order of opening and are turned around here: "[ <<" gave "]>>",
  // which becomes ">>]". What closes a broken string or picture comes before them.
  ends = cutEnd.append(ends.rbegin(), ends.rend());
  result.after = "\n" + ends;  // a comment may be open, too
  bool const isOpen = isStateSet || saved || marked || isInText || isInPath || !ends.empty();
  if (!isOpen && !result.mended) return result;
  result.before = "q\n";
  if (!ends.empty()) result.after += '\n';
  if (isInPath) result.after += "n\n";
  if (isInText) result.after += "ET\n";
  Repeat(result.after, "EMC\n", marked);
  // One more than the content left open, for the q in `before`: "q 1 w" gets two.
  Repeat(result.after, "Q\n", saved + 1);
  return result;
}
