// Reads whatever it gets as a picture file, and writes the picture again.
#include <cstdint>
#include <string>

#include "document/document.h"
#include "framework/library.h"
#include "image/export.h"
#include "image/picture_files.h"
#include "tests/model/support.h"

namespace {

void WriteAgain(CoreElement image) {
  PictureNeeds needs;
  needs.takesCmyk = needs.takesAlpha = true;
  Picture picture = PictureOf(image, needs);
  CoreFileHolder file;
  BrioSupport::OpenFile(BrioSupport::GetMemoryFileSystem(), nullptr,
                        FileOpenMode::Read | FileOpenMode::Write | FileOpenMode::Create, file.Receive());
  WritePictures(file.Get(), ImageType::TIFF, {}, [&, isWritten = false](Picture& page) mutable {
    std::swap(page, picture);
    return !std::exchange(isWritten, true);
  });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  static CLibrary const library;
  Bytes stream(std::string(reinterpret_cast<char const*>(data), size));
  CoreFileHolder file;
  BrioSupport::OpenFile(GetStreamFileSys(), PathOf(&stream), FileOpenMode::None, file.Receive());
  try {
    ImportPictures(file.Get(), {}, [](ImportedImage image) {
      WriteAgain(image.image.Get());
      return true;
    });
  } catch (std::runtime_error const&) {
  }
  return 0;
}
