// A picture on its way from a document into a file or to whoever looks at its pixels. Both libraries have it compiled
// in.
//
// Samples stand as in image XObjects: from the top row on, components interleaved, rows filled up to whole bytes, 16
// bits with the high byte first. 0 is black, and no ink.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

enum class ImageCompression : int32_t;
enum class TIFFByteOrder : int32_t;

// What a component is where no device has it.
struct PictureInk {
  std::string name;  // UTF-8
  bool isProcess = false;
  double cyan = 0, magenta = 0, yellow = 0, black = 0, density = 0;  // of the full ink
};

struct Picture {
  uint32_t width = 0, height = 0;
  uint32_t components = 1;  // 1 gray, 3 RGB, 4 CMYK; with `inks` one for each
  uint32_t bits = 8;        // of each: 1, 2, 4, 8 or 16
  std::vector<uint8_t> samples;
  uint8_t const* lent = nullptr;  // instead of them, for writers that only read rows
  std::vector<uint8_t> palette;   // red, green and blue for each index; empty: samples are no indexes
  std::vector<uint8_t> alpha;     // a byte for each pixel, 255 opaque; empty: all are
  bool isAlphaMixedIn = false;    // in files that can say so: colors are stored times their alpha
  std::vector<uint8_t> profile;   // ICC; empty: none
  std::string profileName;        // in ASCII
  std::vector<PictureInk> inks;   // what the components are where no device has them
  double horizontalResolution = 0, verticalResolution = 0;  // pixels per inch; 0: unknown

  size_t RowBytes() const { return (size_t{width} * components * bits + 7) / 8; }
  uint8_t* Row(size_t row) { return samples.data() + row * RowBytes(); }
  uint8_t const* Row(size_t row) const { return (lent ? lent : samples.data()) + row * RowBytes(); }
};

// How a picture file is written. Each format takes what concerns it.
struct PictureFileOptions {
  ImageCompression compression = {};
  TIFFByteOrder byteOrder = {};
  bool isWhiteLowest = false;  // a gray TIFF file says that 0 is white, whatever its samples are
  bool isHalftone = false;     // gray becomes a pattern of black and white
  uint8_t threshold = 128;     // gray up to this becomes black where only that and white can be packed
  uint32_t jpegQuality = 75;
};

// One byte for each sample of at most 8 bits, and back.
void UnpackSamples(uint8_t const* packed, size_t count, uint32_t bits, uint8_t* samples);
void PackSamples(uint8_t const* samples, size_t count, uint32_t bits, uint8_t* packed);

void ExpandPalette(Picture& picture);              // to RGB
void ChangeBits(Picture& picture, uint32_t bits);  // to 8 or 16, the same colors; of indexes the same values
// Instead of its alpha, what that leaves of the colors on white, with 8 or 16 bits.
void PutOnPaper(Picture& picture, uint32_t bits = 8);
void InvertSamples(std::vector<uint8_t>& samples);
