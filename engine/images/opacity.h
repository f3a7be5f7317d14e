// Which pixels of an image are seen, whatever says so: a soft mask, a stencil, a color key, or the data themselves.
//
//   if (std::unique_ptr<RowReader> const opacity = OpacityRows(image)) …
#pragma once

#include "engine/images/image.h"

// A byte for each pixel, 255 where it is opaque. Null when all are, and for masks of another size.
std::unique_ptr<RowReader> OpacityRows(Image const& image);

// What the color key hides, as a stencil that does the same: 1.
std::unique_ptr<RowReader> KeyRows(Image const& image);

// The same for a key or a mask, which may have another size. Null for a damaged mask: the image is seen without it.
std::unique_ptr<RowReader> HiddenRows(Image const& image);
