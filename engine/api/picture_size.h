// The sizes that picture files claim to have.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

// What is wrong with a picture of that many pixels, which take `bytes` in memory, in a file of `bytesInFile`: a few may
// claim to be a huge one. Empty: nothing.
inline std::string FaultOfPictureSize(uint64_t width, uint64_t height, double bytes, uint64_t bytesInFile) {
  std::string const size = std::to_string(width) + " x " + std::to_string(height) + " pixels";
  if (!width || !height || std::max(width, height) > INT32_MAX) {
    return "The image file is damaged: an image of " + size + " is not possible.";
  }
  // No compression of picture files gets further than a byte for some 2,700, but that of fax pages, which are small.
  constexpr double kMostPerByte = 2800, kAlways = 64 << 20;
  if (bytes <= std::max(kAlways, kMostPerByte * double(bytesInFile))) return {};
  return "The image file is truncated: it is too short for " + size + ".";
}
