#include "image/picture_files.h"

#include <stdexcept>
#include <utility>

#include "document/document.h"
#include "engine/api/new_file.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/file_name.h"

namespace {

// What the engine says of a file or a picture that is amiss is all that callers want to know.
template <class Step>
void CallForPictures(Step const& step) {
  EngineError const error = CatchCoreError(step);
  if (error == EngineError::None) return;
  std::string const detail = Core::GetErrorDetail();
  bool const isOfPicture =
      error == EngineError::Damaged || error == EngineError::CannotRead || error == EngineError::BadArgument;
  if (!isOfPicture || detail.empty()) RaiseAgain();
  throw std::runtime_error(detail);
}

template <class Function>
void* DataOf(Function const& function) {
  return const_cast<void*>(static_cast<void const*>(&function));
}

}  // namespace

void ImportPictures(CoreFile file, QorDoc store, std::function<bool(ImportedImage)> const& take) {
  if (KXExtras::GetPictureFileType(file) == ImageType::Unknown) {
    throw std::runtime_error("This image file is not of the proper type to be imported or cannot be read properly.");
  }
  CoreFilePictureProc const hear = [](CoreFilePictureRecord const* picture, void* data) {
    auto const& take = *static_cast<std::function<bool(ImportedImage)> const*>(data);
    CoreReference<CoreElement> image(picture->image);
    return Bool16(take({std::move(image), picture->orientation, picture->isDamaged != 0}));
  };
  CallForPictures([&] { KXExtras::ImportPictures(file, store, hear, DataOf(take)); });
}

void WritePictures(CoreFile file, ImageType type, PictureFileOptions const& options, NextPicture const& next) {
  CorePictureProc const make = [](Picture* picture, void* data) {
    return Bool16((*static_cast<NextPicture const*>(data))(*picture));
  };
  CallForPictures([&] { KXExtras::WritePictures(file, type, &options, make, DataOf(next)); });
}

void SavePictures(WString const& path, ImageType type, PictureFileOptions const& options, NextPicture const& next) {
  NewFile place(FileNameOf(path));
  CoreFileHolder file;
  auto const check = [&](EngineError error) {
    if (error != EngineError::None) throw QuilleryError(error, path);
  };
  if (!place.IsSafe()) check(EngineError::WriteFailed);
  check(BrioSupport::OpenFile(nullptr, CorePathName(StringToWString(place.Path())).Get(),
                              FileOpenMode::Read | FileOpenMode::Write | FileOpenMode::Create, file.Receive()));
  WritePictures(file.Get(), type, options, next);
  check(BrioSupport::CloseFile(std::exchange(*file.Receive(), nullptr)));
  if (!place.TakePlace()) check(EngineError::WriteFailed);
}
