// A picture between a file and a document: what every reader of picture files makes, and every writer takes.
//
// Samples stand as in image XObjects: from the top row on, components interleaved, rows filled up to whole bytes, 16
// bits with the high byte first. 0 is black, and no ink.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "color/ink.h"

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
  std::vector<CInk> inks;         // what the components are where no device has them
  double horizontalResolution = 0, verticalResolution = 0;  // pixels per inch; 0: unknown

  size_t RowBytes() const { return (size_t{width} * components * bits + 7) / 8; }
  uint8_t* Row(size_t row) { return samples.data() + row * RowBytes(); }
  uint8_t const* Row(size_t row) const { return (lent ? lent : samples.data()) + row * RowBytes(); }
};

// Raises unless that many bytes of a file can hold the picture: a few bytes may claim to be a huge one. Call it before
// memory is taken.
void CheckPictureSize(Picture const& picture, uint64_t bytesInFile);

// That many bytes, all 0. Much memory comes at once, which takes less time than to write it page by page.
void MakeRoom(std::vector<uint8_t>& bytes, size_t size);

// One byte for each sample of at most 8 bits, and back.
void UnpackSamples(uint8_t const* packed, size_t count, uint32_t bits, uint8_t* samples);
void PackSamples(uint8_t const* samples, size_t count, uint32_t bits, uint8_t* packed);

void ExpandPalette(Picture& picture);              // to RGB
void ChangeBits(Picture& picture, uint32_t bits);  // to 8 or 16, the same colors; of indexes the same values
// Instead of its alpha, what that leaves of the colors on white, with 8 or 16 bits.
void PutOnPaper(Picture& picture, uint32_t bits = 8);
void InvertSamples(std::vector<uint8_t>& samples);
