// Converts colors of one byte per component from one profile to another.
//
//   std::vector<uint8_t> const cmyk = CColorValueConverter().ConvertValues(
//       ColorProfile::sRGB, u"/tmp/press.icc", RenderIntent::RelativeColorimetric, 2, {255, 0, 0, 0, 0, 255});
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "engine/api/codes_color.h"
#include "framework/strings.h"

using ProfileOrPath = std::variant<ColorProfile, WString>;

class CColorValueConverter {
 public:
  // `count` colors, one behind the other. Throws std::runtime_error when there are fewer values, and for profiles that
  // are neither gray, RGB, CMYK nor Lab.
  std::vector<uint8_t> ConvertValues(ProfileOrPath const& source, ProfileOrPath const& destination, RenderIntent intent,
                                     uint32_t count, std::vector<uint8_t> const& values) const;
};
