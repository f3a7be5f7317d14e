// Numbers and names as new content spells them.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/geometry.h"

// Six decimals are more than any device shows.
std::string SpellNumber(double number);
std::string SpellMatrix(Matrix const& matrix);  // six numbers with blanks between them
