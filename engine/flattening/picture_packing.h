// New pictures in as few bytes as their settings allow: those with few colors get a palette, photographs a filter that
// loses a little, all others one that loses nothing.
#pragma once

#include "engine/codecs/filters.h"
#include "engine/images/new_image.h"

struct PicturePacking {
  ImageFilter kind = ImageFilter::Dct;  // Dct or Jpx, where that takes less room; None: nothing is lost
  int quality = 85;                     // of both, from 0 to 100
};

// Takes over the entries, which have no color space yet, and 8-bit samples.
QorObj NewPackedImage(QorDoc store, QorObj entries, QorObj space, PictureShape const& shape, PictureBytes samples,
                      PicturePacking const& packing);
