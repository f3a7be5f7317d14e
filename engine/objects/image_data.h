// Pictures as they are packed: so they reach those who draw them, who shrink them as they unpack.
//
//   ImageData const data = OpenImageData(stream);
//   if (data.filter == ImageFilter::Dct) return ReadJpeg(*data.reader, GetEntry(data.parameters,
//   Names::ColorTransform));
#pragma once

#include <memory>
#include <string_view>

#include "engine/api/types.h"
#include "engine/base/stream.h"
#include "engine/codecs/filters.h"

struct ImageData {
  std::unique_ptr<Reader> reader;          // decrypted, and without all other filters
  ImageFilter filter = ImageFilter::None;  // that is left to undo; None: these are the samples
  QorObj parameters = {};                  // of that filter, a dictionary; null when it has none
};

// Raises BadObject for anything but a stream. `expectedSize` is that of the samples, for whoever wants all of them.
ImageData OpenImageData(QorObj stream, size_t expectedSize = 0);
// Opens the data of an inline image, which are lent for as long as the reader is used.
ImageData OpenImageData(QorObj dictionary, std::string_view data);

// Whether all filters but those of images reach the end of the data, without the memory that these take. False for more
// than `limit` bytes, too.
bool CanUnpack(QorObj stream, size_t limit);

// Gives the samples of a picture that nobody has packed yet, until it changes or ends. Empty for all others.
std::string_view PlainSamplesOf(QorObj stream);

// What StreamMode::FullyDecoded needs for images: undoes the filter, and delivers the samples as the image's dictionary
// describes them, rows filled up to whole bytes. Set as the engine starts; without it, such streams are refused.
// Answers the one before.
using ImageDecoder = std::unique_ptr<Reader> (*)(ImageData data, QorObj image);
ImageDecoder SetImageDecoder(ImageDecoder decoder);
