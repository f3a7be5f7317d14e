// The colors in which transparent things of a page mix, and those that the opaque result is written in.
//
//   PageColors pages(document, nullptr);
//   MixingColors const& colors = pages.For(page, {});
//   std::string const text = SpellColor(pages.ColorOf(colors, pixel), false, nameOf);
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/api/flags.h"
#include "engine/color/color.h"
#include "engine/document/document.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"

// Gray ones are none of these.
enum class SeenColors : uint8_t {
  None = 0,
  Rgb = 0x1,
  Cmyk = 0x2,  // spots, too
  Spots = 0x4,
  Black = 0x8,        // ink alone, of a shadow, which darkens RGB colors as well
  Tiles = 0x10,       // with colors of their own
  BlackEdges = 0x20,  // ink alone, of something transparent with edges
};
template <>
struct IsFlags<SeenColors> : std::true_type {};

// Also of what a palette or a pattern has.
SeenColors ColorsOf(ColorSpace const& space, bool isShadow);
SeenColors ColorsOf(Color const& color, bool isShadow);

Ink BlackInk();

struct MixingColors {
  PageBitmap::Format format = PageBitmap::Rgb;
  Profile profile;
  bool isNamed = false;     // the profile comes with what is written
  bool isRgbAlone = false;  // all that mixes is RGB, whatever the page says
  bool hasInks = false;     // what mixes is said in CMYK or spots: viewers show black ink paler than black
  std::vector<Ink> inks;    // of PageBitmap::Inks: the process inks, then the others

  ColorOutput Output() const;

  int Components() const { return !inks.empty() ? static_cast<int>(inks.size()) : format == PageBitmap::Rgb ? 3 : 4; }
};

class PageColors {
 public:
  // A null profile: the device colors that fit the page. Spots that are not kept mix as what screens show for them.
  PageColors(Document& document, Profile profile, bool keepsSpots)
      : document_(document), profile_(std::move(profile)), keepsSpots_(keepsSpots) {}

  // Gives the colors in which the page mixes them, if it says so; else those of what is there. RGB alone always mixes
  // in RGB: among other things that look the same, what comes from inks would stand out.
  MixingColors const& For(QorObj page, SeenColors seen);

  // Makes the space in which these colors are mixed; without inks, that is RGB or CMYK.
  QorObj SpaceOf(MixingColors const& colors, std::vector<Ink> const& inks);
  Color ColorOf(MixingColors const& colors, uint8_t const* pixel);

 private:
  MixingColors Make(QorObj page, SeenColors seen) const;

  Document& document_;
  Profile const profile_;
  bool const keepsSpots_;
  std::map<std::pair<uint64_t, SeenColors>, MixingColors> known_;  // by page and what is seen
  std::map<std::string, QorObj> spaces_;                           // that were made, by what they are
};
