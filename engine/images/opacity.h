// Tells which pixels of an image are seen, whatever says so: a soft mask, a stencil, a color key, or the data.
//
//   SeenRows const rows = RowsWithOpacity(image);
//   if (rows.opacity) …
#pragma once

#include "engine/images/image.h"

// Its colors as DecodedRows has them, and a byte of opacity for each pixel, 255 where it is opaque; null when all are.
// Where a mask has another size than its image, both get the larger width and height.
struct SeenRows {
  std::unique_ptr<RowReader> colors, opacity;
};
SeenRows RowsWithOpacity(Image const& image);

// What the color key hides, as a stencil that does the same: 1.
std::unique_ptr<RowReader> KeyRows(Image const& image);

// The same for a key or a mask, which may have another size. Null for a damaged mask: the image is seen without it.
std::unique_ptr<RowReader> HiddenRows(Image const& image);
