// Pages that look the same without transparency, for archives, presses and printers that know none.
//
//   FlatteningSettings settings;
//   int const changed = FlattenTransparency(document, pages, settings);
//
// Only what something transparent has changed becomes a picture. What lies beneath stays as it is under it, what comes
// later is drawn over it. Text that is in such a picture stays in its place, invisible, so that it can be found.
// Annotations that mix with the page get pictures of their own. What layers hide is left out where it is transparent.
// Pages without transparency stay as they are, to the byte.
#pragma once

#include <chrono>

#include "engine/flattening/area_pictures.h"

struct FlatteningSettings {
  PictureSettings pictures;
  Profile profile;       // of the colors of what was transparent; null: the device colors that fit each page
  bool isWhole = false;  // each page becomes one picture
  std::chrono::steady_clock::duration mostTime{};  // a page that takes longer does; 0: no limit
  bool keepsOverprint = true;
  bool keepsSpots = true;    // each mixes with itself alone, as on plates, which can look unlike what screens show
  bool dropsGroups = false;  // also those of pages without transparency, for formats that know none
};

// How many pages had transparency. Whoever raises has changed none.
int FlattenTransparency(Document& document, std::vector<QorObj> const& pages, FlatteningSettings const& settings);
