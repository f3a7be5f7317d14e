#include "image/picture_files.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "document/document.h"
#include "engine/api/new_file.h"
#include "framework/core_text.h"
#include "framework/file_name.h"

namespace {

constexpr size_t kMostAtOnce = 1 << 30;  // counts of the engine have 31 bits

}  // namespace

size_t PictureFile::Read(uint64_t position, void* buffer, size_t count) const {
  BrioSupport::SetFilePosition(file_, int64_t(std::min<uint64_t>(position, INT64_MAX)));
  size_t total = 0;
  while (total < count) {
    auto const wanted = int32_t(std::min(count - total, kMostAtOnce));
    int32_t const read = BrioSupport::ReadFile(file_, static_cast<uint8_t*>(buffer) + total, wanted);
    if (read <= 0) break;
    total += size_t(read);
  }
  return total;
}

std::vector<uint8_t> PictureFile::Bytes(uint64_t position, uint64_t count) const {
  Require(position <= size_ && count <= size_ - position, "The image file is truncated.");
  std::vector<uint8_t> bytes(count);
  Require(Read(position, bytes.data(), count) == count, "The image file is truncated.");
  return bytes;
}

void PictureTarget::Write(void const* bytes, size_t count) {
  BrioSupport::SetFilePosition(file_, int64_t(position_));
  for (size_t written = 0; written < count;) {
    auto const part = int32_t(std::min(count - written, kMostAtOnce));
    BrioSupport::WriteFile(file_, static_cast<uint8_t const*>(bytes) + written, part);
    written += size_t(part);
  }
  position_ += count;
  size_ = std::max(size_, position_);
}

size_t PictureTarget::Read(void* buffer, size_t count) {
  size_t const read = PictureFile(file_).Read(position_, buffer, count);
  position_ += read;
  return read;
}

void SavePicture(WString const& path, std::function<void(PictureTarget&)> const& write) {
  NewFile place(FileNameOf(path));
  CoreFileHolder file;
  auto const check = [&](EngineError error) {
    if (error != EngineError::None) throw QuilleryError(error, path);
  };
  if (!place.IsSafe()) check(EngineError::WriteFailed);
  check(BrioSupport::OpenFile(nullptr, CorePathName(StringToWString(place.Path())).Get(),
                              FileOpenMode::Read | FileOpenMode::Write | FileOpenMode::Create, file.Receive()));
  PictureTarget target(file.Get());
  write(target);
  check(BrioSupport::CloseFile(std::exchange(*file.Receive(), nullptr)));
  if (!place.TakePlace()) check(EngineError::WriteFailed);
}

void RefuseLibrary(std::string what) {
  throw Coded<InternalError>(EngineError::Unsupported, what + " is not supported");
}

ImageType DetectImageType(PictureFile const& file) {
  static constexpr struct {
    ImageType type;
    uint32_t length;
    char start[5];
  } kTypes[] = {{ImageType::TIFF, 4, "II*\0"},
                {ImageType::TIFF, 4, "MM\0*"},
                {ImageType::TIFF, 4, "II+\0"},
                {ImageType::TIFF, 4, "MM\0+"},
                {ImageType::BMP, 2, "BM"},
                {ImageType::JPEG, 3, "\xFF\xD8\xFF"},
                {ImageType::PNG, 4,
                 "\x89"
                 "PNG"},
                {ImageType::GIF, 4, "GIF8"}};
  char start[4];
  size_t const length = file.Read(0, start, sizeof start);
  for (auto const& type : kTypes) {
    if (length >= type.length && !std::memcmp(start, type.start, type.length)) return type.type;
  }
  return ImageType::Unknown;
}
