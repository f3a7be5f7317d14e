// Colors of annotations, in gray, RGB or CMYK: as lists of so many components, and as callers have them.
#pragma once

#include <algorithm>
#include <vector>

#include "engine/api/records.h"
#include "engine/base/number.h"

constexpr int ComponentsOf(ColorFamily family) {
  return family == ColorFamily::DeviceGray ? 1 : family == ColorFamily::DeviceRGB ? 3 : 4;
}

// Black, which callers take for granted, for what is no color.
inline CoreColorValueRecord ColorOf(std::vector<double> const& components) {
  CoreColorValueRecord color;
  for (ColorFamily const family : {ColorFamily::DeviceGray, ColorFamily::DeviceRGB, ColorFamily::DeviceCMYK}) {
    if (components.size() != static_cast<size_t>(ComponentsOf(family))) continue;
    color.family = family;
    std::transform(components.begin(), components.end(), color.components, [](double one) { return ToFixed(one); });
  }
  return color;
}

inline std::vector<double> ComponentsOf(CoreColorValueRecord const& color) {
  std::vector<double> components(ComponentsOf(color.family));
  for (size_t i = 0; i < components.size(); i++) components[i] = FromFixed(color.components[i]);
  return components;
}
