// What the headers of a JPEG XR picture say.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/imagecodecs/jpegxr_codes.h"

namespace jpegxr {

enum class Colors : uint8_t { Gray, Yuv420, Yuv422, Yuv444, Cmyk, CmykDirect, Many, Rgb, Rgbe };
enum class Depth : uint8_t {
  White1,
  Bits8,
  Bits16,
  Signed16,
  Half,
  Reserved,
  Signed32,
  Float,
  Bits5,
  Bits10,
  Bits565,
  Black1 = 15
};
enum class Bands : uint8_t { All, NoFlexbits, NoHighpass, DcOnly, Isolated };

// Kinds of coefficients: the mean of each macroblock, those of its 16 blocks, all others, and the lower bits of those.
enum Band { kDc, kLowpass, kHighpass, kFlexbits };

constexpr int kMostComponents = 4;

// What coefficients are multiplied by, for each component.
using Quantizers = std::array<int32_t, kMostComponents>;

// One plane of an image: its colors, or its opacity.
struct PlaneHeader {
  Colors colors;
  bool isScaled;
  Bands bands;
  int components;
  int chromaWidth = 4, chromaHeight = 4;  // in blocks, of the second and third component in a macroblock
  int shift = 0, exponentBias = 0;        // of samples of more than 8 bits
  // Empty where each tile says its own.
  std::vector<Quantizers> dc, lowpass, highpass;

  // Brightness and two differences of color, which are packed together.
  bool HasChroma() const { return colors >= Colors::Yuv420 && colors <= Colors::Yuv444; }
  bool HasLowpass() const { return bands < Bands::DcOnly; }
  bool HasHighpass() const { return bands < Bands::NoHighpass; }
};

struct ImageHeader {
  int PacketsPerTile() const;

  bool hasHardTiles;   // nothing is smoothed across their sides
  bool hasNewScaling;  // not so in files of before 2009
  bool isByFrequency, hasTrimmedFlexbits, isPremultiplied, hasAlpha;
  int overlap;  // how many times blocks are smoothed: 0 to 2
  Colors colors;
  Depth depth;
  uint32_t width, height;                       // as shown
  uint32_t left = 0, top = 0;                   // what lies before them
  uint32_t columns, rows;                       // of macroblocks
  std::vector<uint32_t> tileColumns, tileRows;  // where they begin, in macroblocks, and the end
  std::vector<PlaneHeader> planes;
  std::vector<uint64_t> offsets;  // of the tiles' packets, from `start`; for each tile, all of its bands
  uint64_t start;                 // of the tiles
};

ImageHeader ReadImageHeader(std::string_view data);

// Reads quantizers as headers of planes and of tiles have them.
Quantizers ReadQuantizers(Bits& bits, PlaneHeader const& plane, Band band);

}  // namespace jpegxr
