// Pictures in other colors, row by row.
//
//   std::unique_ptr<RowReader> const rows = ConvertRows(image, image.space->To(output));
#pragma once

#include "engine/images/image.h"

// Samples of 8 bits; of 16 where the image has them and nothing is to be done first.
std::unique_ptr<RowReader> ConvertRows(Image const& image, Conversion const& conversion);

// One byte for each component, from the lower to the upper limit that the color space has for it, or the index:
// "Decode" is applied, and a matte taken out.
std::unique_ptr<RowReader> ByteRows(Image const& image);

// The same with as many bits as the image has, for files that take them: indexes lie within their palette, stencils are
// 0 where they paint. A matte is taken out of bytes only.
std::unique_ptr<RowReader> DecodedRows(Image const& image);

// Whether the soft mask of the image says how much of a matte is mixed into each pixel.
bool HasMatte(Image const& image);
