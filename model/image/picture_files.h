// Picture files on disk and in callers' streams.
//
//   if (DetectImageType(file) == ImageType::GIF) Show(ReadGif(file).picture);
//
//   SavePicture(path, [&](PictureTarget& target) { WritePng(picture, target); });
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <vector>

#include "engine/api/brio_support.h"
#include "engine/api/codes_images.h"
#include "framework/scope_guard.h"
#include "framework/strings.h"
#include "image/picture.h"

struct CImageSaveParams;

// ---- Access ---------------------------------------------------------------------------------------------------------

// An open file of the engine that is read from anywhere. It stays its owner's.
class PictureFile {
 public:
  explicit PictureFile(CoreFile file) : file_(file), size_(uint64_t(BrioSupport::GetFileSize(file))) {}

  uint64_t Size() const { return size_; }
  // Bytes read: fewer than asked only where the file ends.
  size_t Read(uint64_t position, void* buffer, size_t count) const;
  // Raises when the file ends before.
  std::vector<uint8_t> Bytes(uint64_t position, uint64_t count) const;

 private:
  CoreFile file_;
  uint64_t size_;
};

// A file that is being written.
class PictureTarget {
 public:
  explicit PictureTarget(CoreFile file) : file_(file) {}

  // At the end, or wherever Seek has gone.
  void Write(void const* bytes, size_t count);
  size_t Read(void* buffer, size_t count);
  void Seek(uint64_t position) { position_ = position; }
  uint64_t Size() const { return size_; }

 private:
  CoreFile file_;
  uint64_t position_ = 0, size_ = 0;
};

// Writes a new file, which takes its place when all is written: after a failure there is what was there before. Raises
// QuilleryError with the path when no file can be made there.
void SavePicture(WString const& path, std::function<void(PictureTarget&)> const& write);

// Exceptions cannot pass through a C library. Procedures that one calls keep them; who has called the library throws
// them on.
class KeptException {
 public:
  template <class Step>
  bool Run(Step&& step) noexcept {
    try {
      step();
      return true;
    } catch (...) {
      exception_ = std::current_exception();
      return false;
    }
  }
  void ThrowOn() {
    if (exception_) std::rethrow_exception(std::exchange(exception_, nullptr));
  }

 private:
  std::exception_ptr exception_;
};

// ---- Formats --------------------------------------------------------------------------------------------------------

// By the first bytes; Unknown for what is none of them.
ImageType DetectImageType(PictureFile const& file);

// The engine reads all others (KXExtras::ImportPictures). Both raise for a damaged file.
struct FoundPicture {
  Picture picture;
  bool isWhole = true;
};
FoundPicture ReadBmp(PictureFile const& file);
FoundPicture ReadGif(PictureFile const& file);

// Each format has a file of its own, the only one that knows the library behind it.
[[noreturn]] void RefuseLibrary(std::string what);  // for a LateLibrary

// They raise for samples that the format cannot hold.
void WriteBmp(Picture picture, PictureTarget& target);
void WriteGif(Picture picture, PictureTarget& target);
void WriteJpeg(Picture picture, uint32_t quality, PictureTarget& target);
void WritePng(Picture picture, PictureTarget& target);

// One file of many pages.
class TiffWriter {
 public:
  TiffWriter(PictureTarget& target, TIFFByteOrder byteOrder);
  ~TiffWriter();
  TiffWriter(TiffWriter const&) = delete;
  TiffWriter& operator=(TiffWriter const&) = delete;

  void AddPage(Picture page, CImageSaveParams const& options);
  void Close();  // writes what is left

 private:
  struct Body;
  std::unique_ptr<Body> body_;
};
