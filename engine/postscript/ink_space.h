// Colors as amounts of single inks, for devices that have these.
#pragma once

#include <vector>

#include "engine/color/color.h"
#include "engine/postscript/program_text.h"

bool HasInksForPrinters(ColorSpace const& space);  // spot colors, with names that the language allows

// The space of a picture, as an array. Devices without the inks show the sum of what each looks like, which the
// conversion to CMYK tells.
std::string SpellInkSpace(ColorSpace const& space, ColorConversion const& toCmyk);

// Sets the color, which devices without the inks show in the given one of their own: gray, RGB or CMYK. False where it
// is no such color, or the level does not know it. `leavesOthers`: process inks that it has none of stay as they are.
bool AddInks(ProgramText& text, Color const& color, std::vector<double> const& otherwise, bool leavesOthers, int level);
