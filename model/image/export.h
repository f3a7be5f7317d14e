// Images of documents as pictures: for files, and for bitmaps of callers.
//
//   PictureNeeds needs;
//   needs.takesCmyk = true;
//   Picture const picture = PictureOf(image, needs);
#pragma once

#include <memory>

#include "color/color_space.h"
#include "color/ink.h"
#include "engine/api/picture.h"
#include "image/save_params.h"

// What the receiver takes besides gray and RGB. All other colors are converted.
struct PictureNeeds {
  bool takesCmyk = false;
  bool takesInks = false;     // tints as they are
  bool takesProfiles = true;  // else colors that have one are converted to sRGB
  bool takesAlpha = false;
  bool readsRows = false;         // and changes none, so that nobody copies what is large
  char const* refusal = nullptr;  // raised instead of converting
};
// Turned to stand upright, by an orientation as in Exif.
Picture PictureOf(CoreElement image, PictureNeeds const& needs, int orientation = 1);

// The samples of an image as it has them, `size` bytes. Raises when they cannot be read.
std::vector<uint8_t> ReadSamples(CoreElement image, uint64_t size);

// The space of the device that colors of the space end up in: DeviceGray, DeviceRGB, DeviceRGBA or DeviceCMYK. Raises
// for spaces that have none, such as Lab.
CNamedColorSpace GetDeviceFamily(CColorSpace const& space);

// An image as it is to be saved.
struct ImageToSave {
  CoreElement image;
  double horizontalResolution = 0, verticalResolution = 0;  // per inch, before it is turned
  int orientation = 1;                                      // as in Exif: how it must be turned to stand upright
  std::vector<CInk> separations;                            // that its components are; else empty
};

// Writes a new file, which replaces another one when all is written. The parameters must fit the type, and only TIFF
// files have several pages.
void SaveImages(std::vector<ImageToSave> const& images, WString const& path, ImageType type,
                CImageSaveParams const& options);

// Fills a bitmap as callers have them: rows from the top, `stride` bytes apart, colors as blue, green, red. Gray and
// indexes have the bits of the image, which are 1, 4 or 8.
void FillBitmap(CoreElement image, uint8_t* bitmap, uint64_t size, int32_t stride);
