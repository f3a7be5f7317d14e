// Pictures of files as images that callers put into documents.
//
//   ReadFilePictures(FileBytes(file), [&](FilePicture const& picture) {
//     images.push_back(NewImage(store, picture));
//     return true;
//   });
#pragma once

#include "engine/api/types.h"
#include "engine/imagecodecs/file_picture.h"

// Data that PDF knows stay as they are. Others get the filter that suits their kind, and colors in the place of a
// palette. Raises for damaged ones.
QorObj NewImage(QorDoc store, FilePicture const& picture);
