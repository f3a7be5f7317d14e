/*
 * Reads and writes files through the procedures of a file system, which may be a caller's, and
 * turns the statuses they answer into CoreErrors. Each transfer sets the position first and then
 * goes on in pieces. A file that was written is handed over to its file system before Close()
 * closes it, while the destructor closes without reporting.
 */
#include "engine/base/file.h"

#include <algorithm>
#include <new>
#include <utility>

#include "engine/base/error.h"

namespace {

// Callers' streams copy what they are asked for.
constexpr size_t kMostAtOnce = 1 << 24;

void Check(EngineError status) {
  if (status != EngineError::None) Fail(status);
}

}  // namespace

File::File(CoreFileSystem const* fileSystem, CorePath path, FileOpenMode mode)
    : fileSystem_(fileSystem ? fileSystem : DiskFileSystem()) {
  // When this throws, the destructor does not run, so nothing is closed that was never opened.
  Check(fileSystem_->openFile(path, mode, &file_));
}

std::unique_ptr<File> File::OpenOnDisk(std::string const& path, FileOpenMode mode) {
  CorePathBody body{path};
  return std::make_unique<File>(nullptr, &body, mode);
}

File::~File() {
  if (!file_) return;
  try {
    fileSystem_->closeFile(file_);
  } catch (...) {  // a caller's procedure
  }
}

uint64_t File::Size() const {
  uint64_t size = 0;
  Check(fileSystem_->getSize(file_, &size));
  return size;
}

size_t File::Read(uint64_t position, void* buffer, size_t count) const {
  Check(fileSystem_->setPosition(file_, position));
  size_t done = 0;
  while (done < count) {
    // 40 MiB are asked for as 16, 16 and 8 MiB.
    size_t const wanted = std::min(count - done, kMostAtOnce);
    uint64_t const read = fileSystem_->read(static_cast<char*>(buffer) + done, 1, wanted, file_);
    // Fewer bytes than wanted do not end the loop, only none at all does; a stream may deliver in
    // small portions.
    if (!read) break;
    if (read > wanted) Fail(EngineError::FileNotReadable);
    done += read;
  }
  return done;
}

void File::Write(uint64_t position, void const* bytes, size_t count) {
  Check(fileSystem_->setPosition(file_, position));
  // Set before the first byte goes out, so that Close() hands over even what a failed write has
  // left.
  written_ = true;
  for (size_t done = 0; done < count;) {
    size_t const wanted = std::min(count - done, kMostAtOnce);
    if (fileSystem_->write(static_cast<char const*>(bytes) + done, 1, wanted, file_) != wanted) {
      Fail(EngineError::WriteFailed);
    }
    done += wanted;
  }
}

void File::SetSize(uint64_t size) {
  written_ = true;
  Check(fileSystem_->setSize(file_, size));
}

void File::HandOver() {
  // What is written to the disk is the system's at once, and its flush would wait for the device.
  if (fileSystem_ != DiskFileSystem()) Flush();
}

void File::Flush() { Check(fileSystem_->flush(file_)); }

void File::Close() {
  if (!file_) return;
  if (written_) HandOver();  // when it fails, the destructor closes
  // The member is null before the call, so the destructor does not close a second time when
  // closing fails.
  Check(fileSystem_->closeFile(std::exchange(file_, nullptr)));
}

std::string BytesOnDisk(std::string const& path) {
  std::unique_ptr<File> const file = File::OpenOnDisk(path, FileOpenMode::Read);
  std::string bytes(file->Size(), 0);
  // Cuts off the zeros behind the last byte read, should the file have become shorter since
  // Size().
  bytes.resize(file->Read(0, bytes.data(), bytes.size()));
  return bytes;
}

void CopyBytes(File const& from, File& to) {
  constexpr size_t kPiece = size_t{1} << 18;
  char small[1 << 12];  // what is copied may have to be brought back where memory has run out
  std::unique_ptr<char[]> const large(new (std::nothrow) char[kPiece]);
  char* const buffer = large ? large.get() : small;
  uint64_t position = 0;
  while (size_t const read = from.Read(position, buffer, large ? kPiece : sizeof small)) {
    to.Write(position, buffer, read);
    position += read;
  }
  // A read of 0 bytes may mean the end or a failure; the size tells which, so a partial copy does
  // not pass for a whole one.
  if (position < from.Size()) Fail(EngineError::FileNotReadable);
}

std::string const& PathText(CorePath path) {
  if (!path) Fail(EngineError::BadArgument);
  return path->text;
}

File& FileOf(CoreFile file) {
  if (!file) Fail(EngineError::BadArgument);
  return *file->file;
}
