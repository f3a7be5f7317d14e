#include "engine/optimizer/idle_moves.h"

#include <optional>
#include <string_view>

#include "engine/content/operators.h"
#include "engine/syntax/lexer.h"

namespace {

struct Move {
  size_t begin, end;
  double x, y;
};

// Of "cm" and what stands before it, back to `begin`. None: it turns or scales, too.
std::optional<Move> ReadMove(std::string_view content, size_t begin, size_t end) {
  syntax::Lexer lexer(content.substr(0, end), begin);
  double numbers[6];
  for (double& number : numbers) {
    syntax::Token const token = lexer.Next();
    if (token.kind != syntax::TokenKind::Number || token.isMalformed) return std::nullopt;
    number = token.Number();
  }
  auto const& [a, b, c, d, x, y] = numbers;
  if (lexer.Next().text != "cm" || a != 1 || b != 0 || c != 0 || d != 1) return std::nullopt;
  return Move{begin, end, x, y};
}

}  // namespace

void DropIdleMoves(std::string& content) {
  std::string_view const old = content;
  std::string rest;
  size_t copied = 0, begin = 0;  // of the operator, with what it takes
  std::optional<Move> last;      // only colors came since
  syntax::Lexer lexer(old);
  while (syntax::Token const token = lexer.Next()) {
    // Where the data of a picture end is not worth asking, and readers differ in what damaged text means.
    if (token.isMalformed || token.text == "BI") break;
    if (token.kind != syntax::TokenKind::Keyword) continue;
    size_t const end = lexer.Position();
    if (token.text == "cm") {
      std::optional<Move> const move = ReadMove(old, begin, end);
      bool const isBack = move && last && move->x == -last->x && move->y == -last->y;
      if (isBack) {
        rest += old.substr(copied, last->begin - copied);
        rest += old.substr(last->end, move->begin - last->end);
        copied = end;
      }
      last = isBack ? std::nullopt : move;
    } else if (!OperatorNamed(token.text).Does(OperatorInfo::kSetsFill | OperatorInfo::kSetsStroke)) {
      last.reset();
    }
    begin = end;
  }
  if (copied) content = rest += old.substr(copied);
}
