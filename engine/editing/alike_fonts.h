// Font dictionaries that say the same. Each page of a scan or a report may have its own, and what is made for one of
// them serves all.
//
//   for (AlikeFonts const& alike : FindAlikeFonts(fonts, shown)) {
//     Change(alike.fonts[0], alike.codes);
//     UseFirst(alike);
//   }
#pragma once

#include <vector>

#include "engine/content/shown_codes.h"

struct AlikeFonts {
  std::vector<QorObj> fonts;    // at least one
  std::vector<FontCode> codes;  // that any of them shows
};

std::vector<AlikeFonts> FindAlikeFonts(std::vector<QorObj> const& fonts, ShownCodes const& shown);

// Gives the others all that the first one has, and nothing else.
void UseFirst(AlikeFonts const& alike);
