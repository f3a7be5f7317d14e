// GIF through libgd. That loads some forty libraries of its own.
#include <gd.h>

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>

#include "engine/api/late_library.h"
#include "image/picture_files.h"

namespace {

namespace lib {

constexpr LateLibrary kGd{"libgd.so.3", "GIF files", RefuseLibrary};
LATE_FUNCTION(kGd, gdFree)
LATE_FUNCTION(kGd, gdImageColorAllocate)
LATE_FUNCTION(kGd, gdImageCreate)
LATE_FUNCTION(kGd, gdImageCreateFromGifPtr)
LATE_FUNCTION(kGd, gdImageDestroy)
LATE_FUNCTION(kGd, gdImageGifPtr)

}  // namespace lib

// What libgd allocates goes back through libgd: images through this deleter, plain buffers through
// the next.
struct Destroy {
  void operator()(gdImagePtr image) const { lib::gdImageDestroy(image); }
};
struct Free {
  void operator()(void* data) const { lib::gdFree(data); }
};
using GdImage = std::unique_ptr<gdImage, Destroy>;

// Looks for the first picture, and whether all of it is there, which the library does not tell.
void CheckFirstPicture(std::vector<uint8_t> const& data) {
  size_t at = 0;
  // Moves on by count bytes and returns where they begin. Comparing with what is left, instead of
  // adding to the position first, cannot overflow.
  auto const take = [&](size_t count) {
    Require(count <= data.size() - at, "The image file is truncated.");
    at += count;
    return &data[at - count];
  };
  auto const skipColors = [&](uint8_t flags) {
    // The top bit says that a colour table follows, the low three give its size: 7 means 3 << 8 =
    // 768 bytes, for 256 colours.
    if (flags & 0x80) take(size_t{3} << ((flags & 7) + 1));
  };
  // Data comes in blocks that each begin with their length; a length of 0 ends them.
  auto const skipBlocks = [&] {
    while (uint8_t const size = *take(1)) take(size);
  };
  // Signature and screen descriptor take 13 bytes together; byte 10 holds the flags of the global
  // colour table.
  skipColors(take(13)[10]);
  for (;;) {
    uint8_t const kind = *take(1);
    if (kind == '!') {  // an extension
      take(1);
      skipBlocks();
    } else if (kind == ',') {
      uint8_t const* const frame = take(9);
      Picture picture;
      // The frame's position fills bytes 0 to 3. Sizes have their low byte first: 0x40 0x01 is
      // 320.
      picture.width = uint32_t(frame[4] | frame[5] << 8);
      picture.height = uint32_t(frame[6] | frame[7] << 8);
      Require(picture.width >= 2 && picture.height >= 2, "This is not a valid GIF file");
      CheckPictureSize(picture, data.size());
      skipColors(frame[8]);
      // The code size of the compressed data, one byte ahead of its blocks.
      take(1);
      return skipBlocks();
    } else {
      // The end marker gets here too, so a file without a picture is refused.
      throw std::runtime_error("Invalid File - is not a GIF file.");
    }
  }
}

// Grays in steps of 8, white, and a cube of 6 x 6 x 6 colours.
std::vector<uint8_t> FixedPalette() {
  std::vector<uint8_t> palette;
  // Grays from 0 to 240 take the indexes 0 to 30 and white 31, so the cube starts at 32 and the
  // palette has 248 colours. NearestFixedColor counts on this order.
  for (int gray = 0; gray <= 240; gray += 8) palette.insert(palette.end(), 3, uint8_t(gray));
  palette.insert(palette.end(), 3, 255);
  for (int i = 0; i < 216; i++) {
    for (int const level : {i / 36, i / 6 % 6, i % 6}) palette.push_back(uint8_t(level * 51));
  }
  return palette;
}

uint8_t NearestFixedColor(int r, int g, int b) {
  constexpr int kGray = 9, kFirstOfCube = 32;
  // Dividing the sum by 24 is the mean divided by 8: 100, 104, 99 gives 303 / 24 = 12, the gray
  // 96. Three times 255 gives 31, which is white.
  if (std::abs(r - g) <= kGray && std::abs(g - b) <= kGray && std::abs(b - r) <= kGray)
    return uint8_t((r + g + b) / 24);
  // Adding 13 moves a level up from 38 on. The colour 255, 0, 38 gives 32 + 36 * 5 + 0 + 1 = 213,
  // which stands for 255, 0, 51.
  return uint8_t(kFirstOfCube + 36 * ((r + 13) / 51) + 6 * ((g + 13) / 51) + (b + 13) / 51);
}

void ReduceColors(Picture& picture) {
  std::vector<uint8_t> indexes(size_t{picture.width} * picture.height);
  uint8_t const* pixel = picture.samples.data();
  for (uint8_t& index : indexes) {
    index = NearestFixedColor(pixel[0], pixel[1], pixel[2]);
    pixel += 3;
  }
  picture.samples = std::move(indexes);
  picture.components = 1;
  picture.palette = FixedPalette();
}

}  // namespace

ReadPicture ReadGif(PictureFile const& file) {
  Require(file.Size() <= INT32_MAX, "GIF files of 2 GB and more are not supported.");
  std::vector<uint8_t> data = file.Bytes(0, file.Size());
  CheckFirstPicture(data);
  GdImage const image(lib::gdImageCreateFromGifPtr(int(data.size()), data.data()));
  Require(image != nullptr, "Invalid File - is not a GIF file.");

  ReadPicture picture;
  picture.width = uint32_t(image->sx);
  picture.height = uint32_t(image->sy);
  for (int i = 0; i < image->colorsTotal; i++) {
    for (int const level : {image->red[i], image->green[i], image->blue[i]}) picture.palette.push_back(uint8_t(level));
  }
  picture.samples.reserve(size_t{picture.width} * picture.height);
  for (int y = 0; y < image->sy; y++) {
    picture.samples.insert(picture.samples.end(), image->pixels[y], image->pixels[y] + image->sx);
  }
  if (image->transparent >= 0) {
    // Alpha is filled only when the file names a transparent index; otherwise it stays empty.
    for (uint8_t const index : picture.samples) picture.alpha.push_back(index == image->transparent ? 0 : 255);
  }
  return picture;
}

void WriteGif(Picture picture, PictureTarget& target) {
  // Indexes and 4-bit RGB are widened to a byte for each sample; other depths than 8 fail in the
  // next check.
  if (!picture.palette.empty() || (picture.bits == 4 && picture.components == 3)) ChangeBits(picture, 8);
  Require(picture.bits == 8, "GIF output requires 8 bits per component");
  Require(picture.width <= UINT16_MAX && picture.height <= UINT16_MAX, "The image is too large for a GIF file.");
  if (picture.components == 3) ReduceColors(picture);
  // Only gray samples still lack a palette here. A ramp where entry n is the gray n lets them
  // serve as indexes unchanged.
  if (picture.palette.empty()) {
    for (int gray = 0; gray < 256; gray++) picture.palette.insert(picture.palette.end(), 3, uint8_t(gray));
  }

  GdImage const image(lib::gdImageCreate(int(picture.width), int(picture.height)));
  Require(image != nullptr, "Cannot create GIF file for which to write the image.");
  std::vector<uint8_t> const& colors = picture.palette;
  // A new image gives out its colour indexes in order, so entry n of the palette becomes index n.
  // It has room for 256.
  for (size_t i = 0; i + 3 <= std::min<size_t>(colors.size(), 256 * 3); i += 3) {
    lib::gdImageColorAllocate(image.get(), colors[i], colors[i + 1], colors[i + 2]);
  }
  for (size_t y = 0; y < picture.height; y++) std::copy_n(picture.Row(y), picture.width, image->pixels[y]);

  int size = 0;
  std::unique_ptr<void, Free> const data(lib::gdImageGifPtr(image.get(), &size));
  Require(data != nullptr, "Cannot create GIF file for which to write the image.");
  target.Write(data.get(), size_t(size));
}
