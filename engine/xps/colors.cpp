#include "engine/xps/colors.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/profile_space.h"
#include "engine/color/profiles.h"
#include "engine/content/spelling.h"
#include "engine/xps/geometry.h"

namespace {

double FromLinear(double light) {
  light = std::clamp(light, 0.0, 1.0);
  return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}

}  // namespace

std::string SpellColor(XpsColor const& color, XpsContent& content, bool isStroke) {
  std::string text;
  if (color.space) {
    text = content.NameOf(ResourceKind::ColorSpace, color.space->Object()) + (isStroke ? " CS" : " cs");
    for (double const component : color.components) text += ' ' + SpellNumber(component, 4);
    return text + (isStroke ? " SCN\n" : " scn\n");
  }
  auto const [red, green, blue] = color.rgb;
  if (red == green && green == blue) return SpellNumber(red, 4) + (isStroke ? " G\n" : " g\n");
  for (double const component : color.rgb) text += SpellNumber(component, 4) + ' ';
  return text + (isStroke ? "RG\n" : "rg\n");
}

XpsColor XpsColors::Read(std::string_view text, XpsNode const& where) {
  constexpr std::string_view kContext = "ContextColor ";
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  if (text.substr(0, kContext.size()) == kContext) return ReadContextColor(text.substr(kContext.size()), where);
  XpsColor color;
  if (text.substr(0, 3) == "sc#") {
    XpsNumbers numbers(text.substr(3));
    std::vector<double> all;
    while (all.size() < 4 && !numbers.AtEnd()) all.push_back(numbers.Need());
    if (all.size() < 3) where.Refuse("a color is misspelled");
    if (all.size() == 4) color.opacity = std::clamp(all[0], 0.0, 1.0);
    std::transform(all.end() - 3, all.end(), color.rgb.begin(), FromLinear);
    return color;
  }
  uint32_t code = 0;
  size_t const end = std::min(text.find_last_not_of(" \t\r\n") + 1, text.size());
  if ((end != 7 && end != 9) || text[0] != '#' ||
      std::from_chars(text.data() + 1, text.data() + end, code, 16).ptr != text.data() + end) {
    where.Refuse("a color is misspelled");
  }
  if (end == 9) color.opacity = (code >> 24) / 255.0;
  for (int i = 0; i < 3; i++) color.rgb[i] = (code >> (16 - 8 * i) & 0xFF) / 255.0;
  return color;
}

XpsColor XpsColors::ReadContextColor(std::string_view text, XpsNode const& where) {
  size_t const end = std::min(text.find(' '), text.size());
  std::string const part = where.PartNamed(text.substr(0, end));
  XpsNumbers numbers(text.substr(end));
  XpsColor color;
  color.opacity = std::clamp(numbers.Need(), 0.0, 1.0);
  while (color.components.size() < ColorSpace::kMostComponents && !numbers.AtEnd()) {
    color.components.push_back(std::clamp(numbers.Need(), 0.0, 1.0));
  }
  auto const known = profiles_.find(part);
  Named& named = known == profiles_.end() ? profiles_[part] : known->second;
  if (known == profiles_.end()) {
    std::string const bytes = package_.Read(part);
    Attempt([&] { named.profile = OpenProfile(KeptBytes::Of(bytes)); });
    named.space = SpaceOf(bytes);
  }
  if (!named.profile || color.components.size() < size_t(named.profile->Components())) {
    where.Refuse("a color does not fit its profile " + part);
  }
  color.components.resize(named.profile->Components());
  color.space = named.space;
  IccTransform::Between(named.profile, BuiltInProfile(ProfileCode(ColorProfile::sRGB)),
                        RenderIntent::RelativeColorimetric, false)
      ->Convert(color.components.data(), color.rgb.data(), 1);
  return color;
}

Ref<ColorSpace> XpsColors::SpaceOf(std::string const& bytes) {
  Ref<ColorSpace> space;
  Attempt([&] {
    Profile const profile = OpenProfile(KeptBytes::Of(bytes));
    if (FormatOf(profile->ColorSpace()) != ColorFormat::Lab)
      space = SpaceOfProfile(document_.Store().Handle(), profile);
  });
  return space;
}
