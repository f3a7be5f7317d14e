// The image that content shows, wherever its data lie.
//
//   void TakeImage(ShownImage const& shown) override { Draw(ImageOf(shown), shown.state.matrix); }
#pragma once

#include "engine/content/sink.h"
#include "engine/images/image.h"

// Raises BadObject for what can be no image.
inline Image ImageOf(ShownImage const& shown) {
  InlineImage const* const inside = shown.inlineImage;
  return inside ? Image::Of(inside->dictionary, inside->data, shown.resources)
                : Image::Of(shown.stream, shown.resources);
}
