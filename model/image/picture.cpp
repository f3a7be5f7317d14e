#include "image/picture.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

#include "engine/api/large_pages.h"

namespace {

template <uint32_t bits>
void Unpack(uint8_t const* packed, size_t count, uint8_t* samples) {
  constexpr uint32_t kPerByte = 8 / bits;
  constexpr uint8_t kMask = (1 << bits) - 1;
  size_t i = 0;
  for (; i + kPerByte <= count; i += kPerByte, packed++) {
    for (uint32_t k = 0; k < kPerByte; k++) samples[i + k] = *packed >> (8 - bits * (k + 1)) & kMask;
  }
  for (uint32_t k = 0; i + k < count; k++) samples[i + k] = *packed >> (8 - bits * (k + 1)) & kMask;
}

template <uint32_t bits>
void Pack(uint8_t const* samples, size_t count, uint8_t* packed) {
  constexpr uint32_t kPerByte = 8 / bits;
  size_t i = 0;
  for (; i + kPerByte <= count; i += kPerByte) {
    uint32_t byte = 0;
    for (uint32_t k = 0; k < kPerByte; k++) byte = byte << bits | samples[i + k];
    *packed++ = uint8_t(byte);
  }
  uint32_t last = 0;
  for (uint32_t k = 0; i + k < count; k++) last |= uint32_t{samples[i + k]} << (8 - bits * (k + 1));
  if (i < count) *packed = uint8_t(last);
}

// Pixels of `size` bytes. The picture changes its sides where the orientation lays it down.
std::vector<uint8_t> Turn(std::vector<uint8_t> const& pixels, size_t width, size_t height, size_t size,
                          int orientation) {
  // Where the first pixel goes, and how far those to its right and below it are from there.
  bool const isLyingDown = orientation >= 5;
  size_t const columns = isLyingDown ? height : width, rows = isLyingDown ? width : height;
  bool const fromRight = orientation == 2 || orientation == 3 || orientation == 6 || orientation == 7;
  bool const fromBottom = orientation == 3 || orientation == 4 || orientation == 7 || orientation == 8;
  ptrdiff_t const h = fromRight ? -1 : 1, v = ptrdiff_t(columns) * (fromBottom ? -1 : 1);
  ptrdiff_t const right = isLyingDown ? v : h, down = isLyingDown ? h : v;
  ptrdiff_t const first = ptrdiff_t((fromBottom ? rows - 1 : 0) * columns + (fromRight ? columns - 1 : 0));

  std::vector<uint8_t> turned(pixels.size());
  for (size_t y = 0; y < height; y++) {
    uint8_t const* from = pixels.data() + y * width * size;
    uint8_t* to = turned.data() + (first + ptrdiff_t(y) * down) * ptrdiff_t(size);
    for (size_t x = 0; x < width; x++, from += size, to += right * ptrdiff_t(size)) std::copy_n(from, size, to);
  }
  return turned;
}

}  // namespace

void CheckPictureSize(Picture const& picture, uint64_t bytesInFile) {
  std::string const size = std::to_string(picture.width) + " x " + std::to_string(picture.height) + " pixels";
  if (!picture.width || !picture.height || picture.width > INT32_MAX || picture.height > INT32_MAX) {
    throw std::runtime_error("The image file is damaged: a picture of " + size + " is not possible.");
  }
  // No compression of picture files gets further than a byte for some 2,700, but that of fax pages, which are small.
  constexpr double kMostPerByte = 2800, kAlways = 64 << 20;
  double const bytes = double(picture.width) * picture.height * picture.components * picture.bits / 8;
  if (bytes > std::max(kAlways, kMostPerByte * double(bytesInFile))) {
    throw std::runtime_error("The image file is truncated: it is too short for " + size + ".");
  }
}

void MakeRoom(std::vector<uint8_t>& bytes, size_t size) {
  bytes.clear();
  bytes.reserve(size);
  ExpectWriting(bytes.data(), size);
  bytes.resize(size);
}

void UnpackSamples(uint8_t const* packed, size_t count, uint32_t bits, uint8_t* samples) {
  if (bits == 1) return Unpack<1>(packed, count, samples);
  if (bits == 2) return Unpack<2>(packed, count, samples);
  if (bits == 4) return Unpack<4>(packed, count, samples);
  std::copy_n(packed, count, samples);
}

void PackSamples(uint8_t const* samples, size_t count, uint32_t bits, uint8_t* packed) {
  if (bits == 1) return Pack<1>(samples, count, packed);
  if (bits == 2) return Pack<2>(samples, count, packed);
  if (bits == 4) return Pack<4>(samples, count, packed);
  std::copy_n(samples, count, packed);
}

void ExpandPalette(Picture& picture) {
  if (picture.palette.empty()) return;
  std::vector<uint8_t> colors = std::move(picture.palette);
  colors.resize(256 * 3);  // what lies beyond the palette is black
  picture.palette.clear();

  size_t const width = picture.width;
  std::vector<uint8_t> expanded(width * picture.height * 3), indexes(width);
  uint8_t* to = expanded.data();
  for (size_t y = 0; y < picture.height; y++) {
    UnpackSamples(picture.Row(y), width, picture.bits, indexes.data());
    for (uint8_t const index : indexes) to = std::copy_n(&colors[size_t{index} * 3], 3, to);
  }
  picture.samples = std::move(expanded);
  picture.components = 3;
  picture.bits = 8;
}

void ChangeBits(Picture& picture, uint32_t bits) {
  if (picture.bits == bits) return;
  size_t const count = size_t{picture.width} * picture.components;
  uint32_t const factor = picture.palette.empty() ? 255 / ((1 << std::min(picture.bits, 8u)) - 1) : 1;
  std::vector<uint8_t> changed(count * picture.height * (bits / 8)), row(count);
  uint8_t* to = changed.data();
  for (size_t y = 0; y < picture.height; y++) {
    uint8_t const* const from = picture.Row(y);
    if (picture.bits == 16) {
      for (size_t i = 0; i < count; i++) *to++ = from[2 * i];
      continue;
    }
    UnpackSamples(from, count, picture.bits, row.data());
    for (uint8_t const sample : row) {
      for (uint32_t k = 0; k < bits; k += 8) *to++ = uint8_t(sample * factor);
    }
  }
  picture.samples = std::move(changed);
  picture.bits = bits;
}

void TurnUpright(Picture& picture, int orientation) {
  if (orientation < 2 || orientation > 8) return;
  size_t const width = picture.width, height = picture.height, count = width * picture.components;
  uint32_t const bits = picture.bits;
  std::vector<uint8_t> bytes;
  if (bits < 8) {
    bytes.resize(count * height);
    for (size_t y = 0; y < height; y++) UnpackSamples(picture.Row(y), count, bits, &bytes[y * count]);
  } else {
    bytes = std::move(picture.samples);
  }
  bytes = Turn(bytes, width, height, picture.components * std::max(bits / 8, 1u), orientation);
  if (!picture.alpha.empty()) picture.alpha = Turn(picture.alpha, width, height, 1, orientation);
  if (orientation >= 5) {
    std::swap(picture.width, picture.height);
    std::swap(picture.horizontalResolution, picture.verticalResolution);
  }
  if (bits >= 8) {
    picture.samples = std::move(bytes);
    return;
  }
  size_t const turnedCount = size_t{picture.width} * picture.components;
  MakeRoom(picture.samples, picture.RowBytes() * picture.height);
  for (size_t y = 0; y < picture.height; y++) {
    PackSamples(&bytes[y * turnedCount], turnedCount, bits, picture.Row(y));
  }
}

void InvertSamples(std::vector<uint8_t>& samples) {
  for (uint8_t& byte : samples) byte = uint8_t(~byte);
}
