// Pictures of files become images of documents here.
//
//   ImportPictures(file, store, [&](ImportedImage image) {
//     images.push_back(std::move(image));
//     return true;
//   });
#pragma once

#include <functional>

#include "engine/api/kx_extras.h"
#include "framework/core_reference.h"

struct ImportedImage {
  CoreReference<CoreElement> image;
  int orientation = 1;  // of its data, as in Exif: how they must be turned to stand upright
  bool hadWarnings = false;
};

// One after the other, so that only one is in memory; false stops. Files other than TIFF have one. A null store is that
// of the thread's temporary document. Raises for a file of no known type and for one that is damaged or truncated.
void ImportPictures(CoreFile file, QorDoc store, std::function<bool(ImportedImage)> const& take);
