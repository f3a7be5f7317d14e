/*
 * Turns picture files into image elements of the engine and hands them to a callback. The type
 * found in the file decides the way: TIFF, JPEG and PNG are left to the engine, while BMP and GIF
 * are decoded into samples, palette and alpha, from which Import builds an element and its soft
 * mask. Both ways end in an ImportedImage, which also carries the orientation and whether the file
 * was damaged.
 */
#include "image/import.h"

#include <stdexcept>

#include "color/color_space.h"
#include "content/new_filter.h"
#include "framework/core_errors.h"
#include "image/picture_files.h"

namespace {

using Image = CoreReference<CoreElement>;
using Space = CoreReference<CoreColorSpace>;

Space DeviceSpace(char const* family) { return Space(ZURIdidWrite::CreateNamedColorSpace(Core::MakeAtom(family))); }

Space SpaceOf(Picture const& picture) {
  Space rgb = DeviceSpace("DeviceRGB");
  // Without a palette the samples must be RGB, as there is no case for gray.
  if (picture.palette.empty()) return rgb;
  CoreIndexedRecord record;
  record.base = rgb.Get();
  // A palette of 768 bytes gives 255. The record only points to table and base space, so both must
  // live until the space is created.
  record.highestIndex = uint16_t(picture.palette.size() / 3 - 1);
  record.table = picture.palette.data();
  record.tableLength = uint32_t(picture.palette.size());
  return CreateColorSpace("Indexed", record);
}

// Serves for colors and alpha alike, so alpha must have the width, height and bits of the picture.
Image CreateImage(Picture const& picture, std::vector<uint8_t> const& samples, Space const& space, QorDoc store) {
  CoreImageRecord record;
  record.attributes = ImageAttributes::XObject;
  record.width = int32_t(picture.width);
  record.height = int32_t(picture.height);
  record.bitsPerComponent = int32_t(picture.bits);
  NewFilter const flate("FlateDecode");
  return Image(ZURIdidWrite::CreateImageInStore(&record, sizeof record, nullptr, 0, space.Get(), nullptr,
                                                &flate.Record(), nullptr, samples.data(), samples.size(), store));
}

ImportedImage Import(FoundPicture const& read, QorDoc store) {
  Picture const& picture = read.picture;
  ImportedImage imported{CreateImage(picture, picture.samples, SpaceOf(picture), store), 1, !read.isWhole};
  DoubleMatrix const matrix{double(picture.width), 0, 0, double(picture.height), 0, 0};
  // CreateImage gives no matrix, so the place is set here, with one point for each pixel.
  ZURIdidWrite::SetMatrixDouble(imported.image.Get(), &matrix);
  if (!picture.alpha.empty()) {
    Image const mask = CreateImage(picture, picture.alpha, DeviceSpace("DeviceGray"), store);
    ZURIdidWrite::SetSoftMask(imported.image.Get(), mask.Get());
  }
  return imported;
}

// What the engine says of a damaged file is all that callers want to know.
void ImportByEngine(CoreFile file, QorDoc store, std::function<bool(ImportedImage)> const& take) {
  // Without captures this converts to the plain function pointer that the engine takes, so `take`
  // travels through `data`.
  CoreFilePictureProc const hear = [](CoreFilePictureRecord const* picture, void* data) {
    auto const& take = *static_cast<std::function<bool(ImportedImage)> const*>(data);
    return Bool16(take({Image(picture->image), picture->orientation, picture->isDamaged != 0}));
  };
  EngineError const error = CatchCoreError(
      [&] { KXExtras::ImportPictures(file, store, hear, const_cast<void*>(static_cast<void const*>(&take))); });
  if (error == EngineError::None) return;
  std::string const detail = Core::GetErrorDetail();
  bool const isOfFile = error == EngineError::Damaged || error == EngineError::CannotRead;
  // Errors that are not about the file, or have no detail, go on as they were raised.
  if (!isOfFile || detail.empty()) RaiseAgain();
  throw std::runtime_error(detail);
}

}  // namespace

void ImportPictures(CoreFile file, QorDoc store, std::function<bool(ImportedImage)> const& take) {
  PictureFile const pictures(file);
  switch (DetectImageType(pictures)) {
    case ImageType::TIFF:
    case ImageType::JPEG:
    case ImageType::PNG:
      return ImportByEngine(file, store, take);
    case ImageType::BMP:
      // One picture is all that is read of these types, so the answer of `take` changes nothing.
      take(Import(ReadBmp(pictures), store));
      return;
    case ImageType::GIF:
      take(Import(ReadGif(pictures), store));
      return;
    default:
      throw std::runtime_error("This image file is not of the proper type to be imported or cannot be read properly.");
  }
}
