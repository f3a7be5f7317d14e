// Picture files, which the engine reads and writes.
//
//   ImportPictures(file, store, [&](ImportedImage image) {
//     images.push_back(std::move(image));
//     return true;
//   });
//
//   SavePictures(u"page.png", ImageType::PNG, {}, [&](Picture& picture) { … return isThereOne; });
#pragma once

#include <functional>

#include "engine/api/kx_extras_pictures.h"
#include "framework/core_reference.h"
#include "framework/strings.h"

struct ImportedImage {
  CoreReference<CoreElement> image;
  int orientation = 1;  // of its data, as in Exif: how they must be turned to stand upright
  bool hadWarnings = false;
};

// One after the other, so that only one is in memory; false stops. Files other than TIFF have one. A null store is that
// of the thread's temporary document. Raises for a file of no known type and for one that is damaged or truncated.
void ImportPictures(CoreFile file, QorDoc store, std::function<bool(ImportedImage)> const& take);

// Writes pictures to a new file, which takes its place when all is written: after a failure there is what was there
// before. Only TIFF files have more than one; `next` answers false when there is no other. Raises for samples that the
// format cannot hold, and QuilleryError with the path when no file can be made there.
using NextPicture = std::function<bool(Picture& picture)>;
void SavePictures(WString const& path, ImageType type, PictureFileOptions const& options, NextPicture const& next);

// Writes pictures to an open file that is empty.
void WritePictures(CoreFile file, ImageType type, PictureFileOptions const& options, NextPicture const& next);
