// Images of documents, and image files.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// The format of an image file.
enum class ImageType : int32_t {
  Unknown = 0,  // refused when saving
  TIFF = 1,     // any colors, several images in a file
  JPEG = 2,     // photographs, with some loss
  BMP = 3,      // uncompressed
  PNG = 4,      // any image, without loss
  GIF = 5,      // up to 256 colors
};

// How the data of an image are compressed.
enum class ImageCompression : int32_t {
  Default = 0,  // what suits the format; for the optimizer, what the image has
  NONE = 1,     // not at all
  FLATE = 2,    // without loss, as in PNG files
  LZW = 3,      // without loss, larger than Flate
  CCITTG3 = 4,  // like early fax machines: black and white only
  CCITTG4 = 5,  // like later fax machines: black and white only, the smallest for scanned text
  DCT = 6,      // like JPEG files, with some loss
  JPX = 7,      // like JPEG 2000 files; for the optimizer only
};

// In which order the bytes of numbers lie in a TIFF file.
enum class TIFFByteOrder : int32_t {
  BigEndian = 0,     // the highest byte comes first
  LittleEndian = 1,  // the lowest byte comes first
  Machine = 2,       // the order of the processor
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

enum class ImageAttributes : uint32_t {  // Properties of images.
  None = 0,
  XObject = 0x1,
  Mask = 0x2,
};

template <>
struct IsFlags<ImageAttributes> : std::true_type {};
