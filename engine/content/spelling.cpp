/*
 * Turns operators, numbers, matrices, paths and objects into text. Matrices and paths get their
 * numbers from SpellNumber, so its rounding and its handling of odd values hold for them, too.
 */
#include "engine/content/spelling.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/base/number.h"
#include "engine/content/sink.h"
#include "engine/objects/whole_objects.h"
#include "engine/writing/spelling.h"

std::string Spell(Operator const& op) {
  std::string text;
  for (syntax::Token const& operand : op.operands) text.append(operand.text) += ' ';
  return text.append(op.name);
}

std::string SpellNumber(double number, int decimals) {
  constexpr double kLargest = 1e15;
  bool const isWhole = std::abs(number) < kLargest && number == std::trunc(number);
  // The limit keeps the cast within 64 bits. Negative zero comes out as "0" here.
  if (isWhole) return std::to_string(static_cast<int64_t>(number));  // most are, and this is ten times as fast
  char text[40];
  // NaN and infinities become 0. The clamp also keeps the text within the buffer: a sign, 16
  // digits, a point and the 15 decimals that SpellMatrix may ask for are 33 characters.
  double const cut = std::isfinite(number) ? std::clamp(number, -kLargest, kLargest) : 0;
  char* end = std::to_chars(text, text + sizeof text, cut, std::chars_format::fixed, decimals).ptr;
  while (end[-1] == '0') end--;
  if (end[-1] == '.') end--;
  std::string_view const spelled(text, end - text);
  // A tiny negative number such as -0.0000001 is rounded to "-0.000000" and trimmed to "-0".
  return std::string(spelled == "-0" ? "0" : spelled);
}

std::string SpellMatrix(Matrix const& matrix) {
  double const scale = std::max({std::abs(matrix.a), std::abs(matrix.b), std::abs(matrix.c), std::abs(matrix.d)});
  // A largest scale of 0.005 gives two more decimals, eight in all; 15 is the most. The offsets
  // below keep six.
  int const decimals = scale > 0 && scale < 1 ? 6 + std::min(9, static_cast<int>(-std::log10(scale))) : 6;
  std::string text;
  for (double const number : {matrix.a, matrix.b, matrix.c, matrix.d}) text += SpellNumber(number, decimals) + ' ';
  return text + SpellNumber(matrix.e) + ' ' + SpellNumber(matrix.f);
}

std::string SpellPath(Path const& path) {
  // Indexed by the value of PathOperator, so both must keep the same order.
  static constexpr char const* kNames[] = {"m", "l", "c", "v", "y", "re", "h"};
  std::string text;
  double const* number = path.numbers.data();
  for (PathOperator const kind : path.operators) {
    for (int i = 0; i < NumbersOf(kind); i++) text += SpellNumber(*number++) + ' ';
    text += kNames[static_cast<int>(kind)];
    text += '\n';
  }
  return text;
}

std::string SpellPath(Path path, Matrix const& matrix) {
  constexpr double kTiny = 0.02, kFar = 16000;  // points, units
  double const unit = std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
  // With units of 1 point, an offset of 100 is less than 16000, so large numbers become whole;
  // with an offset of 20000 they stay, since they may lead back to the page.
  if (unit < kTiny || std::hypot(matrix.e, matrix.f) < unit * kFar) {
    for (double& number : path.numbers) number = WholeWhereLarge(number);
  }
  return SpellPath(path);
}

SpelledObject SpellObject(QorObj object) {
  struct Rules : SpellingRules {
    // The method is const in its base, hence the mutable flag, which SpellObject reads after the
    // spelling.
    void SpellReference(EntryId entry, std::string& text) const override {
      hasReferences = true;
      text += std::to_string(entry) + " R";
    }
    mutable bool hasReferences = false;
  } rules;
  SpelledObject spelled;
  Spell(objects::ValueOf(object), rules, spelled.text);
  spelled.hasReferences = rules.hasReferences;
  return spelled;
}
