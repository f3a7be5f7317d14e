/*
 * Cuts a script into code, texts, remarks and regular expressions in a single pass, without
 * parsing it. PiecesOf looks at the next two characters, lets a helper find the end of what begins
 * there, and takes whatever lies between such pieces as code. The pieces are views into the
 * script, which must outlive them.
 */
#include "engine/structure/script_pieces.h"

#include <algorithm>

#include "engine/document/containers.h"

namespace {

using Kind = ScriptPiece::Kind;

// A slash begins an expression where a value may begin, and divides elsewhere.
bool BeginsExpression(std::u16string_view before) {
  // With nothing but blanks, npos + 1 wraps to 0 and the code is empty: an expression may begin
  // there.
  std::u16string_view const code = before.substr(0, before.find_last_not_of(u" \t\r\n") + 1);
  constexpr std::u16string_view kReturn = u"return";
  return code.empty() || std::u16string_view(u"(,=:[!&|?{};+").find(code.back()) != std::u16string_view::npos ||
         (code.size() >= kReturn.size() && code.substr(code.size() - kReturn.size()) == kReturn);
}

size_t EndOfText(std::u16string_view script, size_t at, char16_t quote) {
  while (at < script.size() && script[at] != quote && script[at] != '\n') at += script[at] == '\\' ? 2 : 1;
  // A backslash skips two characters and may lead past the end. A line break ends a text that is
  // not closed, so the next line is read normally.
  return std::min(at, script.size());
}

size_t EndOfExpression(std::u16string_view script, size_t at) {
  bool isClass = false;
  // Within brackets a slash is an ordinary character: the expression in /[/]x/ ends at the last
  // slash.
  for (; at < script.size() && script[at] != '\n' && (isClass || script[at] != '/'); at++) {
    if (script[at] == '\\') {
      at++;
    } else if (script[at] == '[') {
      isClass = true;
    } else if (script[at] == ']') {
      isClass = false;
    }
  }
  return std::min(at, script.size());
}

}  // namespace

std::u16string ScriptOf(QorObj value) {
  constexpr size_t kMost = 1 << 24;
  if (TypeOf(value) != ObjectType::Stream) return DecodeTextString(GetString(value));
  return DecodeTextString(ReadWhole(value, kMost).value_or(""));
}

std::vector<ScriptPiece> PiecesOf(std::u16string_view script) {
  std::vector<ScriptPiece> pieces;
  size_t code = 0;  // where it begins
  for (size_t at = 0; at < script.size();) {
    std::u16string_view const next = script.substr(at, 2);
    size_t begin = at + 1, end = 0, after = 0;
    Kind kind = Kind::Text;
    // Remarks come before expressions, since both begin with a slash.
    if (next == u"//") {
      kind = Kind::Remark;
      end = after = std::min(script.find_first_of(u"\r\n", at), script.size());
    } else if (next == u"/*") {
      kind = Kind::Remark;
      end = std::min(script.find(u"*/", at + 2), script.size());
      after = end + 2;
    } else if (next[0] == '"' || next[0] == '\'') {
      end = EndOfText(script, begin, next[0]);
      after = end + 1;
    } else if (next[0] == '/' && BeginsExpression(script.substr(0, at))) {
      kind = Kind::Expression;
      end = EndOfExpression(script, begin);
      after = end + 1;
    } else {
      at++;
      continue;
    }
    if (code < at) pieces.push_back({Kind::Code, script.substr(code, at - code)});
    pieces.push_back({kind, script.substr(begin, end - begin)});
    // What is not closed puts `after` past the end. In f("a") / 2 the pieces are f( and a and ) /
    // 2, as a slash after a bracket divides.
    code = at = std::min(after, script.size());
  }
  if (code < script.size()) pieces.push_back({Kind::Code, script.substr(code)});
  return pieces;
}
