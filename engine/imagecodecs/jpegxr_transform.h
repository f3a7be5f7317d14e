// Turns the coefficients of JPEG XR into samples, in place.
//
// A plane is a grid of blocks of 4 by 4. The transform works on it twice: first on the first coefficient of each block,
// then on all of each block. Between blocks, filters smooth what the transform has cut apart.
#pragma once

#include <cstddef>
#include <cstdint>

namespace jpegxr {

// Values that lie so far apart.
struct Grid {
  int32_t* first;
  size_t across, down;

  int32_t& At(size_t x, size_t y) const { return first[x * across + y * down]; }
  Grid From(size_t x, size_t y) const { return {&At(x, y), across, down}; }
};

void Transform4x4(Grid const& block);
void Transform2x2(Grid const& block);

// Smooths between two rows of blocks, or along the upper or lower side of the picture. `around` begins half a block
// above; at a side of the picture, with its first row, or with the last ones. Blocks have `size` rows and columns, 4
// or 2.
enum class Seam : uint8_t { Upper, Inner, Lower };
void SmoothSeam(Grid const& around, size_t width, int size, Seam seam, bool isNew);

}  // namespace jpegxr
