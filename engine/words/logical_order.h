// Turns a line as it is seen, from left to right, into the order in which it is read, when some of it runs from right
// to left: the opposite of what programs do to show text.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/words/glyphs.h"

constexpr uint32_t kGap = UINT32_MAX;  // between words, in the place of a glyph

// Whether most letters of a page are read so.
bool RunsFromRight(PageGlyphs const& page);

// Whether more words of a line run from right to left (positive) or from left to right, and how many.
int WeighDirections(PageGlyphs const& page, uint32_t const* begin, uint32_t const* end);

// What stands around a line.
struct LineSurroundings {
  int weight = 0;             // of all lines of its paragraph, as above
  bool goesOn = false;        // it is not the first one of these
  bool isFromRight = false;   // the page as a whole is
  bool runsFromLeft = false;  // for certain
};

// `row` has the numbers of glyphs, marks behind their letters. Brackets that were drawn as they look get the text that
// they have for readers.
void PutInLogicalOrder(std::vector<uint32_t>& row, PageGlyphs& page, LineSurroundings const& around);
