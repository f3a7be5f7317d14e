/*
 * Loads the pictures of a file as CImage objects and saves them again. A TIFF file gets all of
 * them as pages through SaveImages; another type takes exactly one, through CImage::Save.
 */
#include "image/collection.h"

#include <stdexcept>

#include "document/document.h"
#include "framework/core_text.h"
#include "image/export.h"
#include "image/picture_files.h"

CImageCollection::CImageCollection(WString const& path, CDocument const* document) {
  // Closes the file on every way out, also when a check below throws.
  CoreFileHolder core;
  EngineError const error =
      BrioSupport::OpenFile(nullptr, CorePathName(path).Get(), FileOpenMode::Read, core.Receive());
  if (error != EngineError::None) throw QuilleryError(error, path);
  QorDoc const store = document ? RARuziv::GetObjectStore(document->GetCoreDocument()) : QorDoc();
  FailWith(EngineError::CannotRead, path, [&] {
    Require(KXExtras::GetPictureFileType(core.Get()) != ImageType::Unknown, "Invalid Image file");
    ImportPictures(core.Get(), store, [&](ImportedImage image) {
      images_.emplace_back(std::move(image));
      return true;
    });
  });
}

CImage CImageCollection::GetImage(int32_t index) const {
  // Tested before the cast to size_t, which would turn a negative index into a huge one.
  Require(index >= 0 && index < GetCount(), "Index out of range");
  return images_[size_t(index)];
}

void CImageCollection::Save(WString const& path, ImageType type, CImageSaveParams const& params) const {
  Require(!images_.empty(), "No images are in this collection, therefore no saving can be performed.");
  if (type != ImageType::TIFF) {
    Require(images_.size() == 1, "A multiple set of images can only be saved to an image type of TIFF.");
    // CImage::Save checks the parameters against the type and fills in the JPEG quality.
    return images_[0].Save(path, type, params);
  }
  std::vector<ImageToSave> pages;
  for (CImage const& image : images_) pages.push_back(image.ForSaving());
  SaveImages(pages, path, type, params);
}
