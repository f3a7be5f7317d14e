// Pictures become images of documents here, whatever file they come from.
//
//   ReadPictures(file, PicturesWanted::All,
//                [&](ReadPicture const& picture) { images.push_back(ImportPicture(picture, store)); });
#pragma once

#include "framework/core_reference.h"
#include "image/picture_files.h"

struct ImportedImage {
  CoreReference<CoreElement> image;
  double width = 0, height = 0;  // points, as it stands upright
  bool hadWarnings = false;
};

// A null store is that of the thread's temporary document.
ImportedImage ImportPicture(ReadPicture const& picture, QorDoc store);

// The first picture of a file, whose type is found out.
ImportedImage ImportFirstPicture(CoreFile file, QorDoc store);
