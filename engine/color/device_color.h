// Colors in gray, RGB or CMYK, as annotations have them: lists of so many components.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "engine/api/records.h"
#include "engine/base/number.h"
#include "engine/color/color.h"

constexpr bool IsDeviceColor(size_t components) { return components == 1 || components == 3 || components == 4; }

// Nothing for any other number of components.
inline std::optional<Color> DeviceColor(std::vector<double> const& components) {
  if (!IsDeviceColor(components.size())) return {};
  int const count = static_cast<int>(components.size());
  return Color(ColorSpace::Device(count), components.data(), components.size());
}

// ---- As callers have them -------------------------------------------------------------------------------------------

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
