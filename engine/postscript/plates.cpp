/*
 * Gives each ink of a page its own view of one set of colors. The channels start with the four
 * process inks, and spot inks follow in the order they are met. The plates share these colors and
 * differ in the channel they pick.
 */
#include "engine/postscript/plates.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/render/inks.h"

std::vector<Plate> PlatesFor(std::vector<Atom> const& inks, Profile const& cmyk) {
  std::vector<Atom> channels = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  auto const placeOf = [&](Atom ink) { return std::find(channels.begin(), channels.end(), ink) - channels.begin(); };
  for (Atom const ink : inks) {
    // An ink already in the list adds no channel, so Black and one spot ink get places 3 and 4.
    if (placeOf(ink) == static_cast<ptrdiff_t>(channels.size())) channels.push_back(ink);
  }
  if (channels.size() > PixelKind::kMostChannels) Refuse("Printing more than 36 spot inks");
  // Dark pictures keep what can be seen in them.
  ColorOutput output{cmyk, RenderIntent::RelativeColorimetric, true};
  output.keepsGray = true;
  auto const colors =
      std::make_shared<PixelColors const>(output, std::vector<Atom>(channels.begin() + 4, channels.end()));
  std::vector<Plate> plates;
  for (Atom const ink : inks) plates.push_back({ink, ProgramColors(colors, static_cast<int>(placeOf(ink)), ink)});
  return plates;
}

std::vector<Plate> PlatesOf(Document& document, QorObj page, Profile const& cmyk) {
  std::vector<Ink> inks = InksOf(document, page);
  if (inks.empty()) inks.push_back({Names::Black});  // of an empty page
  std::vector<Atom> names;
  for (Ink const& ink : inks) names.push_back(ink.name);
  std::vector<Plate> plates = PlatesFor(names, cmyk);
  // PlatesFor gives one plate for each name in the same order, so i means the same ink in both
  // lists.
  for (size_t i = 0; i < plates.size(); i++) plates[i].angle = inks[i].angle;
  return plates;
}
