/*
 * Goes through the text operator by operator and keeps the last font and the last color, each with
 * its place, so that callers can replace just that part.
 */
#include "engine/structure/default_appearance.h"

#include <cmath>

#include "engine/syntax/lexer.h"

DefaultAppearance ReadDefaultAppearance(std::string_view text) {
  constexpr size_t kMostOperands = 4;
  DefaultAppearance result;
  std::vector<syntax::Token> operands;
  syntax::Lexer lexer(text);
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind != syntax::TokenKind::Keyword) {
      // No operator that is read here takes more than four operands, so older ones can go.
      if (operands.size() == kMostOperands) operands.erase(operands.begin());
      operands.push_back(token);
      continue;
    }
    size_t const count = operands.size();
    size_t const colors = token.text == "g" ? 1 : token.text == "rg" ? 3 : token.text == "k" ? 4 : 0;
    if (token.text == "Tf" && count > 1 && operands[count - 2].kind == syntax::TokenKind::Name) {
      syntax::Token const& name = operands[count - 2];
      result.font = name.Bytes();
      result.fontStart = lexer.PositionOf(name);
      result.fontEnd = result.fontStart + name.text.size();
      result.size = std::abs(operands[count - 1].Number());
    } else if (colors && count >= colors) {
      result.color.clear();
      result.colorStart = lexer.PositionOf(operands[count - colors]);
      result.colorEnd = lexer.PositionOf(token) + token.text.size();
      for (size_t i = count - colors; i < count; i++) result.color.push_back(operands[i].Number());
    }
    // Operators that are not known use up their operands too, so these cannot pass for those of
    // the next one.
    operands.clear();
  }
  return result;
}
