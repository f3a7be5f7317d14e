// The kinds of pictures that a JBIG2 page is put together from.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/imagecodecs/jbig2_bitmap.h"
#include "engine/imagecodecs/jbig2_coding.h"

namespace jbig2 {

struct Offset {
  int8_t x, y;
  bool operator==(Offset const& other) const { return x == other.x && y == other.y; }
};

// ---- Pixel by pixel -------------------------------------------------------------------------------------------------

// The pixels around each one that tell what to expect of it.
struct Surroundings {
  int shape = 0;            // 0 to 3
  bool isExtended = false;  // shape 0 with 12 movable pixels
  std::array<Offset, 12> moved = {};

  static size_t CountMoved(int shape, bool isExtended) { return shape > 0 ? 1 : isExtended ? 12 : 4; }
};

// Repeats the row above where the data say so, if `hasRepeats`. `skipped` are pixels that stay white; may be null.
void DecodePixels(Decisions& decisions, std::vector<Context>& contexts, Surroundings const& surroundings,
                  bool hasRepeats, Bitmap const* skipped, Bitmap& target, Budget& budget);

// Decodes a Group 4 fax. Answers how many bytes of the data were the picture's.
size_t DecodeMmr(std::string_view data, Bitmap& target, Budget& budget);

// A picture that resembles another one.
struct Refinement {
  int shape = 0;                                         // 0 or 1
  std::array<Offset, 2> moved = {{{-1, -1}, {-1, -1}}};  // of shape 0: in the new picture, and in the old one
  bool hasRepeats = false;
};
void Refine(Decisions& decisions, std::vector<Context>& contexts, Refinement const& refinement, Bitmap const& old,
            int64_t x, int64_t y, Bitmap& target, Budget& budget);  // where the old picture lies in the new one
void Refine(Source& source, Refinement const& refinement, Bitmap const& old, int64_t x, int64_t y, Bitmap& target,
            Budget& budget);

// ---- Symbols and patterns -------------------------------------------------------------------------------------------

using Pictures = std::vector<Bitmap const*>;

struct Text {
  uint32_t instances = 0;
  int stripBits = 0;  // strips are 2 to this power high
  enum Corner : uint8_t { BottomLeft, TopLeft, BottomRight, TopRight } corner = TopLeft;
  bool isTransposed = false;  // runs from top to bottom
  Combine combine = Combine::Or;
  int extraStep = 0;
  bool isRefined = false;
  Refinement refinement;
  int symbolBits = 0;
  HuffmanTable const* symbolCodes = nullptr;  // instead
};
void DecodeText(Source& source, Text const& text, Pictures const& symbols, Bitmap& target, Budget& budget);

struct Halftone {
  uint32_t width = 0, height = 0;  // of the grid
  int32_t x = 0, y = 0;            // 256ths of a pixel
  uint16_t stepX = 0, stepY = 0;
  bool isMmr = false, hasSkips = false;
  int shape = 0;
  Combine combine = Combine::Or;
};
void DecodeHalftone(std::string_view data, Halftone const& halftone, Pictures const& patterns, Bitmap& target,
                    Budget& budget);

// How many bits tell one of `count` things from the others.
inline int BitsFor(uint64_t count) { return count > 1 ? 64 - __builtin_clzll(count - 1) : 0; }

}  // namespace jbig2
