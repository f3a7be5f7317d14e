// Rows of pixels, and what is done to them: the innermost loops of drawing.
//
// Colors lie interleaved, one byte for each channel. In layers they are multiplied by alpha, which has a row of its
// own; colors on their way there ("straight") are not. The number of channels appears in few of these functions: what
// covers a pixel is spread to as many bytes first, and then a row is a row of bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "engine/api/codes_content.h"

// A box of pixels, from the upper left corner down. Right and bottom are outside.
struct PixelBox {
  int left = 0, top = 0, right = 0, bottom = 0;

  bool IsEmpty() const { return left >= right || top >= bottom; }
  int Width() const { return right - left; }
  int Height() const { return bottom - top; }
  PixelBox Intersection(PixelBox const& other) const {  // may be empty
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
  }
  void Add(PixelBox const& other) {
    if (other.IsEmpty()) return;
    if (IsEmpty()) *this = other;
    left = std::min(left, other.left), top = std::min(top, other.top);
    right = std::max(right, other.right), bottom = std::max(bottom, other.bottom);
  }
  friend bool operator==(PixelBox const& a, PixelBox const& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
  }
};

// What the bytes of a pixel are.
struct PixelKind {
  static constexpr int kMostChannels = 40;

  enum Family : uint8_t { Gray, Rgb, Inks } family = Rgb;  // 0 of an ink is none; the first four are those of CMYK
  uint8_t channels = 3;

  friend bool operator==(PixelKind a, PixelKind b) { return a.family == b.family && a.channels == b.channels; }
  friend bool operator!=(PixelKind a, PixelKind b) { return !(a == b); }
};

// a · b, where 255 is 1, rounded exactly.
inline uint8_t Times(int a, int b) {
  int const product = a * b + 128;
  return static_cast<uint8_t>((product + (product >> 8)) >> 8);
}

// Rows of `Spread` must have room for so many bytes more than they hold.
constexpr size_t kRowMargin = 64;

inline void CopyPixel(int channels, uint8_t* to, uint8_t const* from) {
  if (channels == 3) {
    to[0] = from[0], to[1] = from[1], to[2] = from[2];
  } else if (channels == 1) {
    to[0] = from[0];
  } else {
    memcpy(to, from, channels);
  }
}

void SwapRedAndBlue(uint8_t* rgb, size_t pixels);

// One byte for each pixel becomes one for each channel.
void Spread(int channels, uint8_t* bytes, uint8_t const* values, size_t pixels);

void MultiplyRow(uint8_t* values, uint8_t const* factors, size_t count);
void MultiplyRow(uint8_t* values, uint8_t factor, size_t count);

// target := target · (1 - alpha) + straight · alpha
void MixRow(uint8_t* target, uint8_t const* straight, uint8_t const* alpha, size_t count);
// The same for one color in a short row of up to four channels.
void MixColor(int channels, uint8_t* target, uint8_t const* color, uint8_t const* alpha, int pixels);
// Mixes a few short rows, too, such as those of a letter. Up to kMixMargin bytes behind each of them are read, and
// those of the target written as they were.
constexpr int kMixMargin = 32;
struct MaskRows {
  uint8_t const* alpha;
  size_t rowBytes;
  int width, height;
};
void MixColor(int channels, uint8_t* target, size_t rowBytes, uint8_t const* color, MaskRows const& mask);
// target := target · (1 - alpha) + alpha; what happens to alpha itself
void CoverRow(uint8_t* target, uint8_t const* alpha, size_t count);
// target := target · (1 - shape) + straight · alpha; in knockout groups
void ReplaceRow(uint8_t* target, uint8_t const* straight, uint8_t const* shape, uint8_t const* alpha, size_t count);
// target := target · (1 - alpha · opacity) + multiplied · opacity; a layer onto another one
void LayRow(uint8_t* target, uint8_t const* multiplied, uint8_t const* alpha, uint8_t const* opacity, size_t count);

// Colors that are multiplied by alpha become straight ones, in place. Where alpha is 0 they become 0.
void DivideRow(int channels, uint8_t* colors, uint8_t const* alpha, size_t pixels);

// What a blend mode makes of straight colors above a backdrop: they are replaced by what is then mixed in as if there
// was no blend mode. The backdrop is multiplied by its alpha, and spoilt; a null alpha is opaque.
void BlendRow(BlendMode mode, PixelKind kind, uint8_t* colors, uint8_t* backdrop, uint8_t const* alpha, size_t pixels);

// Luminosity of pixels that lie opaque.
void LuminosityRow(PixelKind kind, uint8_t* values, uint8_t const* colors, size_t pixels);
