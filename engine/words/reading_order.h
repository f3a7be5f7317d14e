// The order in which lines are read: columns one after the other, tables row by row.
//
// Most files draw text as it is read, so that the order of drawing decides wherever the places of the lines leave a
// choice.
#pragma once

#include <vector>

#include "engine/words/lines.h"

struct ReadLine {
  uint32_t line;              // in Lines::lines
  bool endsRow = true;        // nothing follows on the same level
  bool endsRegion = false;    // it is the last one of a column or block of text
  bool runsFromLeft = false;  // for certain, although it has letters from right to left
};

std::vector<ReadLine> FindReadingOrder(PageGlyphs const& page, Lines const& lines, WordOptions const& options);
