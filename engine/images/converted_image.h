// Pictures in other colours.
//
//   QorObj const gray = ConvertImage(store, image, {grayProfile});
//   std::unique_ptr<RowReader> const rows = ConvertRows(image, {WorkingProfile(WorkingSpace::Rgb)});
#pragma once

#include "engine/images/image.h"

// A new image XObject in the device space that the output's profile is of, with the masks of the image. Raises
// BadArgument for a stencil, which has no colours.
QorObj ConvertImage(QorDoc store, Image const& image, ColorOutput const& output);

// Device colours of 8 bits; of 16 where the image has them.
std::unique_ptr<RowReader> ConvertRows(Image const& image, ColorOutput const& output);

// One byte for each component, from the lower to the upper limit that the colour space has for it: "Decode" is applied,
// and a matte taken out. Indexes stay indexes.
std::unique_ptr<RowReader> ByteRows(Image const& image);
