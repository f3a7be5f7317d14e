#include "engine/document/stream_target.h"

#include <algorithm>
#include <memory>
#include <string>

#include "engine/base/error.h"

namespace {

// Streams cannot be cut. What is left of a longer old file is blanked, and the end of the new one stands behind it
// again.
void Overwrite(File& stream, File const& file) {
  uint64_t const oldSize = stream.Size();
  CopyBytes(file, stream);
  uint64_t position = file.Size();
  if (oldSize <= position) return;
  std::string end = file.Stamp().end;
  end.erase(0, std::min(end.rfind("startxref"), end.size()));
  end.insert(0, 1, '\n');
  std::string const blanks(size_t{1} << 16, ' ');
  while (position + end.size() < oldSize) {
    size_t const count = static_cast<size_t>(std::min<uint64_t>(blanks.size(), oldSize - end.size() - position));
    stream.Write(position, blanks.data(), count);
    position += count;
  }
  stream.Write(position, end.data(), end.size());
}

// A caller's stream that gets back what it held, unless it is let go.
class Borrowed {
 public:
  Borrowed(File& stream, DocumentFile const& source) : stream_(stream) {
    uint64_t const size = stream.Size();
    if (!size) return;
    if (source.isCopied && source.file->Size() == size && stream.StillHolds(source.stamp)) {
      old_ = source.file;
    } else {
      EngineError const status = StatusOf([&] { CopyBytes(stream, *(copy_ = MakeTemporaryFile())); });
      if (status == EngineError::MemoryLimit) Fail(status);  // there would be no way back
      if (status == EngineError::None) old_ = copy_.get();
    }
  }
  ~Borrowed() {
    try {
      if (old_) Overwrite(stream_, *old_);
    } catch (...) {  // the stream does not take anything any more
    }
  }
  void LetGo() { old_ = nullptr; }

 private:
  File& stream_;
  File const* old_ = nullptr;  // null: it was empty, or cannot be read
  std::unique_ptr<File> copy_;
};

}  // namespace

void FillStream(CoreFileSystem const* fileSystem, CorePath path, File const& file, Document& document) {
  bool const isCallers = fileSystem != MemoryFileSystem();
  if (isCallers && file.Size() > UINT32_MAX)
    Fail(EngineError::WriteFailed, "a document in a stream may have 4 GB at most");
  File stream(fileSystem, path, FileOpenMode::None);
  document.MakeWayFor(stream);
  Borrowed borrowed(stream, document.Source());
  Overwrite(stream, file);
  stream.HandOver();
  borrowed.LetGo();
}

void CheckStream(DocumentFile const& source) {
  if (!source.callers || source.isCopied) return;
  uint64_t const size = source.file->Size();       // 0 once it has closed
  if (!size || size == source.stamp.size) return;  // reading may take a stream long
  if (!source.file->StillHolds(source.stamp)) Fail(EngineError::FileChanged);
}
