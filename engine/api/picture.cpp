/*
 * Converts rows between packed samples and one byte for each, and builds on that to turn indexes
 * into RGB, change the depth and blend alpha with white. The functions for whole pictures fill a
 * new buffer first and replace samples and bits last, because Row() finds its rows by the current
 * fields. PutOnPaper expands the palette before it changes the depth, as indexes cannot be
 * blended.
 */
#include "engine/api/picture.h"

#include <algorithm>

namespace {

template <uint32_t bits>
void Unpack(uint8_t const* packed, size_t count, uint8_t* samples) {
  constexpr uint32_t kPerByte = 8 / bits;
  constexpr uint8_t kMask = (1 << bits) - 1;
  size_t i = 0;
  for (; i + kPerByte <= count; i += kPerByte, packed++) {
    // The first sample sits in the highest bits: with 2 bits, 0xB4 gives 2, 3, 1, 0.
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
    // Samples must fit into their bits, else they spill into their neighbors.
    for (uint32_t k = 0; k < kPerByte; k++) byte = byte << bits | samples[i + k];
    *packed++ = uint8_t(byte);
  }
  uint32_t last = 0;
  // A partly filled last byte is filled from the top, with zeros below: 1, 0, 1 with 1 bit each
  // give 0xA0.
  for (uint32_t k = 0; i + k < count; k++) last |= uint32_t{samples[i + k]} << (8 - bits * (k + 1));
  if (i < count) *packed = uint8_t(last);
}

}  // namespace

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
  // With all 256 entries there, no index can read past the end.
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
  // Stretches the highest value to 255: the factor is 255, 85, 17 or 1 for 1, 2, 4 or 8 bits, so
  // 10 of 15 becomes 170.
  uint32_t const factor = picture.palette.empty() ? 255 / ((1 << std::min(picture.bits, 8u)) - 1) : 1;
  std::vector<uint8_t> changed(count * picture.height * (bits / 8)), row(count);
  uint8_t* to = changed.data();
  for (size_t y = 0; y < picture.height; y++) {
    uint8_t const* const from = picture.Row(y);
    // Equal depths have returned above, so this goes down to 8 bits and keeps the high byte.
    if (picture.bits == 16) {
      for (size_t i = 0; i < count; i++) *to++ = from[2 * i];
      continue;
    }
    UnpackSamples(from, count, picture.bits, row.data());
    for (uint8_t const sample : row) {
      // For 16 bits the byte is written twice, which takes 255 to 65535.
      for (uint32_t k = 0; k < bits; k += 8) *to++ = uint8_t(sample * factor);
    }
  }
  picture.samples = std::move(changed);
  picture.bits = bits;
}

void PutOnPaper(Picture& picture, uint32_t bits) {
  std::vector<uint8_t> const alpha = std::move(picture.alpha);
  picture.alpha.clear();
  if (alpha.empty()) return;
  ExpandPalette(picture);
  ChangeBits(picture, bits);
  int const paper = picture.components == 4 ? 0 : 255;
  uint8_t* sample = picture.samples.data();
  for (int const cover : alpha) {
    for (uint32_t k = 0; k < picture.components; k++) {
      // Adding 127 rounds to the nearest: black with cover 128 on white gives 32512 / 255 = 127.
      if (bits == 8) {
        *sample = uint8_t((*sample * cover + paper * (255 - cover) + 127) / 255);
      } else {
        uint32_t const level = ((sample[0] << 8 | sample[1]) * cover + paper * 257 * (255 - cover) + 127) / 255;
        sample[0] = uint8_t(level >> 8);
        sample[1] = uint8_t(level);
      }
      sample += bits / 8;
    }
  }
}

// Works for packed samples too, since flipping all bits takes each from its value to the highest
// minus it.
void InvertSamples(std::vector<uint8_t>& samples) {
  for (uint8_t& byte : samples) byte = uint8_t(~byte);
}
