// Letters numbered anew. Many programs give the first letter of a text the code 1, the next new one 2 and so on, or its
// glyph that place in the font. Where the first word goes, and "e", "c", "r" and "t" go on having the numbers 2 to 5,
// everybody can tell what it was. Nobody can tell for certain whether a font has such an order, so that each that lost
// a letter gets another one.
//
//   std::unordered_map<uint64_t, QorObj> const done = GiveNewCodes(document, fonts, shownCodes, heldForms);
//
// Codes that mean something by themselves stay: the characters of encodings and collections that have a name.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/content/shown_codes.h"
#include "engine/document/document.h"

// Numbers the letters of these fonts by what they mean, in the fonts and in all content. Everything looks and reads as
// before, but the fonts are other objects. Answers these by the old ones. Others keep their codes, since these mean
// something, or something shows them that cannot be changed for certain. `heldForms` are those that callers hold, while
// nothing in the document shows them.
std::unordered_map<uint64_t, QorObj> GiveNewCodes(Document& document, std::vector<QorObj> const& fonts,
                                                  ShownCodes const& shown, std::vector<QorObj> const& heldForms);
