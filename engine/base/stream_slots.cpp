// Byte streams between callers and the engine.
#include <algorithm>
#include <utility>

#include "engine/base/file.h"
#include "engine/base/stream.h"
#include "engine/base/tables.h"

namespace {

// A caller's data, with the procedure that releases it.
class ClientData {
 public:
  ClientData(void* data, CoreReleaseProc release) : data_(data), release_(release) {}
  // Runs when the reader or writer that holds the data is destroyed, which CloseStream does after
  // Finish. A null procedure means that there is nothing to release.
  ~ClientData() {
    if (!release_) return;
    try {
      release_(data_);
    } catch (...) {  // a release must not fail
    }
  }
  // A copy would release the same data a second time.
  ClientData(ClientData const&) = delete;
  ClientData& operator=(ClientData const&) = delete;
  void* Get() const { return data_; }

 private:
  void* const data_;
  CoreReleaseProc const release_;
};

constexpr size_t kMostAtOnce = 1 << 30;  // callers count with 32 bits

class ProcedureReader : public Reader {
 public:
  // Takes both procedures out of the record, so the record itself need not outlive the call that
  // opens the stream.
  ProcedureReader(CoreReaderRecord const& procedures, void* data)
      : read_(procedures.read), data_(data, procedures.release) {}

  size_t Read(char* buffer, size_t count) override {
    // A larger request is cut to 1 << 30 bytes and comes back short, which Reader allows;
    // ReadFully asks again for the rest.
    uint32_t const wanted = std::min(count, kMostAtOnce);
    uint32_t const read = read_(buffer, wanted, data_.Get());
    if (read > wanted) Fail(EngineError::FileNotReadable);
    return read;
  }

 private:
  decltype(CoreReaderRecord::read) const read_;
  ClientData const data_;
};

// Collects what is written into larger pieces, since callers pay for each.
class CollectingWriter : public Writer {
 public:
  void Write(std::string_view bytes) override {
    // What was collected goes first, to keep the bytes in order. With 60000 held and 10000 coming,
    // the sum exceeds 65536: the 60000 are passed on and the 10000 collected. A piece larger than
    // kRoom then goes straight through.
    if (collected_.size() + bytes.size() > kRoom) Finish();
    if (bytes.size() > kRoom) {
      PassOn(bytes);
    } else {
      collected_ += bytes;
    }
  }

  void Finish() override {
    // Empties collected_ before passing the bytes on, so that a later Finish does not send them
    // again if PassOn throws. Write calls this too, so it may run many times before the stream is
    // closed.
    if (!collected_.empty()) PassOn(std::exchange(collected_, {}));
  }

 private:
  static constexpr size_t kRoom = 1 << 16;
  virtual void PassOn(std::string_view bytes) = 0;

  std::string collected_;
};

class ProcedureWriter : public CollectingWriter {
 public:
  ProcedureWriter(CoreWriteProc write, CoreReleaseProc release, void* data) : write_(write), data_(data, release) {}

 private:
  void PassOn(std::string_view bytes) override {
    while (!bytes.empty()) {
      uint32_t const offered = std::min(bytes.size(), kMostAtOnce);
      uint32_t const taken = write_(bytes.data(), offered, data_.Get());
      // Taking fewer bytes than offered is fine, and the loop offers the rest. Taking none would
      // loop for ever, so it counts as failure, as does claiming more than was offered.
      if (!taken || taken > offered) Fail(EngineError::WriteFailed);
      bytes.remove_prefix(taken);
    }
  }

  CoreWriteProc const write_;
  ClientData const data_;
};

class FileWriter : public CollectingWriter {
 public:
  explicit FileWriter(CoreFile file) : file_(file) {}

 private:
  void PassOn(std::string_view bytes) override {
    FileOf(file_).Write(file_->position, bytes.data(), bytes.size());
    // The position lives in the file, not in this writer, and moves only once Write has returned.
    file_->position += bytes.size();
  }

  CoreFile const file_;
};

}  // namespace

// The lambdas run in the frame that Fill puts around them, so a CoreError or std::bad_alloc thrown
// below, also by a stream's own procedures, goes to ReportError.
void FillStreamSlots() {
  Fill(BrioSupport::OpenMemoryStream, [](void const* bytes, uint32_t count) {
    // Null is fine for an empty stream. The bytes are copied, so the caller may free them once
    // this returns.
    if (!bytes && count) Fail(EngineError::BadArgument);
    return HandOut(ReadCopy({static_cast<char const*>(bytes), count}));
  });
  Fill(BrioSupport::OpenReaderStream, [](CoreReaderRecord const* procedures, void* data) {
    if (!procedures || !procedures->read) Fail(EngineError::BadArgument);
    return HandOut(std::unique_ptr<Reader>(new ProcedureReader(*procedures, data)));
  });
  Fill(BrioSupport::OpenWriterStream, [](CoreWriteProc write, CoreReleaseProc release, void* data) {
    if (!write) Fail(EngineError::BadArgument);
    return HandOut(std::unique_ptr<Writer>(new ProcedureWriter(write, release, data)));
  });
  Fill(BrioSupport::OpenFileStream, [](CoreFile file, uint32_t) {
    FileOf(file);
    return HandOut(std::unique_ptr<Writer>(new FileWriter(file)));
  });
  Fill(BrioSupport::ReadStream, [](void* buffer, uint32_t itemSize, uint32_t itemCount, CoreStream stream) {
    // The result is signed, so a count beyond INT32_MAX could not be told. A result below
    // itemCount means that the data has ended.
    if (itemSize != 1 || itemCount > INT32_MAX) Fail(EngineError::BadArgument);
    return static_cast<int32_t>(ReadFully(ReaderOf(stream), static_cast<char*>(buffer), itemCount));
  });
  Fill(BrioSupport::CloseStream, &CloseStream);
}
