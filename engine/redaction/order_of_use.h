// Letters that are numbered as they come. Many programs give the first letter of a text the code 1, the next new one 2
// and so on, or its glyph that place in the font. Where the first word goes, and "e", "c", "r" and "t" go on having the
// numbers 2 to 5, everybody can tell what it was.
//
//   OrdersOfUse const orders = FindOrdersOfUse(document, fonts);  // before anything changes
//   …
//   std::unordered_set<uint64_t> const done = GiveNewCodes(document, fontsInOrder, shownCodes);
//
// Codes that mean something by themselves are no such order: those of encodings, or the numbers that the glyphs have in
// the whole font.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/content/shown_codes.h"
#include "engine/document/document.h"

struct OrderOfUse {
  bool codes = false, glyphs = false;  // have it
};

// Of those of the fonts whose codes or glyphs have it, by their dictionaries. Reads no more content than it has to.
std::unordered_map<uint64_t, OrderOfUse> FindOrdersOfUse(Document& document, std::vector<QorObj> const& fonts);

// Numbers the letters of these fonts by what they mean, in the fonts and in all content. Everything looks and reads as
// before, but the fonts are other objects. Answers for which that has been done: others keep their codes, since
// something shows them that cannot be changed for certain.
std::unordered_set<uint64_t> GiveNewCodes(Document& document, std::vector<QorObj> const& fonts,
                                          ShownCodes const& shown);
