// Colors as XPS spells them, and the profiles that they and pictures name.
#pragma once

#include <array>
#include <map>
#include <string>
#include <string_view>

#include "engine/color/color_space.h"
#include "engine/color/icc.h"
#include "engine/xps/content.h"
#include "engine/xps/node.h"

struct XpsColor {
  double opacity = 1;
  std::array<double, 3> rgb{};
  Ref<ColorSpace> space = nullptr;  // of a profile; null: sRGB
  std::vector<double> components = {};
};

// Operators that set it.
std::string SpellColor(XpsColor const& color, XpsContent& content, bool isStroke);

class XpsColors {
 public:
  XpsColors(XpsPackage& package, Document& document) : package_(package), document_(document) {}

  // "#FF0000", "#80FF0000", "sc#1,0.5,0,0" or "ContextColor profile.icc 1,0,0,0,1". Raises for anything else.
  XpsColor Read(std::string_view text, XpsNode const& where);

  // Null for what is no profile, or for none that PDF knows as a color space: of gray, RGB or CMYK.
  Ref<ColorSpace> SpaceOf(std::string const& profile);

 private:
  XpsColor ReadContextColor(std::string_view text, XpsNode const& where);

  XpsPackage& package_;
  Document& document_;
  struct Named {
    Profile profile;  // null for what is none
    Ref<ColorSpace> space;
  };
  std::map<std::string, Named> profiles_;  // by their parts
};
