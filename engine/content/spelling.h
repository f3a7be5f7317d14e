// Numbers and names as new content spells them.
#pragma once

#include <string>
#include <string_view>

#include "engine/api/types.h"
#include "engine/base/geometry.h"

struct Operator;

std::string Spell(Operator const& op);  // as it stands in the content, with one blank between operands

// Six decimals are more than any device shows.
std::string SpellNumber(double number, int decimals = 6);
// Six numbers with blanks between them. Small scales have more decimals, since what they scale is large.
std::string SpellMatrix(Matrix const& matrix);
// The operators that build it, with a line end behind each.
std::string SpellPath(Path const& path);
// The same, in a space that the matrix leads to the page. Numbers too large for old archives become whole where the
// units are tiny, as in slides, or what is so far away lies beside the page.
std::string SpellPath(Path path, Matrix const& matrix);

// A direct object, or what an indirect one holds. References stand as numbers that are good for comparing only.
struct SpelledObject {
  std::string text;
  bool hasReferences = false;
};
SpelledObject SpellObject(QorObj object);
