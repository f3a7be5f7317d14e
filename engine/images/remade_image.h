// Pictures made anew: their samples come out, are changed, and go in again in their own kind. A JPEG picture stays one,
// with its tables and its sampling; JBIG2 becomes CCITT fax. All that the samples do not concern stays as it is.
//
//   Remaking remaking;
//   remaking.rows = std::make_unique<Darkened>(image.Rows());
//   QorObj const darker = RemakeImage(store, image, std::move(remaking));
//
// Masks are pictures of their own: whoever changes what is to be seen looks at Image::mask and Image::softMask, too.
#pragma once

#include <memory>
#include <optional>

#include "engine/images/image.h"
#include "engine/images/new_image.h"

struct Remaking {
  // The new samples, in any size and depth. "Decode" says what they mean, as before.
  std::unique_ptr<RowReader> rows;
  Ref<ColorSpace> space;                  // a new one, whose limits the samples span; null: that of the image
  std::optional<ImageEncoding> encoding;  // in the place of its own kind
  double jpegLoss = 1;                    // so many times that of its own tables
  bool hasFullColors = false;             // a JPEG picture has as many samples of color as of brightness
  // Part of what it shows shall be gone: so is all else that may tell of it, such as comments and Exif in the data,
  // metadata and other versions of the picture.
  bool removesContent = false;
};
QorObj RemakeImage(QorDoc store, Image const& image, Remaking remaking);
void RemakeInPlace(QorObj stream, Remaking remaking);
void TurnInto(QorObj stream, QorObj made);  // the old picture becomes the new one, which is gone then

// The step from one pixel to the next, in pixels of the old picture, of which the nearest one is taken. Raises
// BadArgument when none is left, MemoryLimit for a picture that nobody could use.
struct PixelStep {
  double x = 1, y = 1;
};
QorObj ResizeImage(QorDoc store, Image const& image, PixelStep step, std::optional<ImageEncoding> encoding = {});

// All samples with 8 bits, whatever they had. Indexes stay what they are.
std::unique_ptr<RowReader> WidenRows(Image const& image);
