// Picture files. Rules for all functions: kx_extras.h.
#pragma once

#include "engine/api/codes_images.h"
#include "engine/api/kx_extras.h"
#include "engine/api/picture.h"

using CorePictureProc = Bool16 (*)(Picture* picture, void* data);

namespace KXExtras {

// What a file holds, by its first bytes; Unknown for what callers may not import.
inline constexpr Slot<Table::KXExtras, 1012, ImageType(CoreFile file)> GetPictureFileType{};

// Writes the pictures that `next` makes until it answers 0, into an empty file. Only TIFF files have more than one.
inline constexpr Slot<Table::KXExtras, 1013,
                      void(CoreFile file, ImageType type, PictureFileOptions const* options, CorePictureProc next,
                           void* data)>
    WritePictures{};

}  // namespace KXExtras
