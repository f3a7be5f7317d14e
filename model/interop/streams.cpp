#include "interop/streams.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "engine/api/codes_errors.h"
#include "engine/api/codes_objects.h"
#include "engine/api/core.h"
#include "framework/thread_state.h"

namespace {

// ---- Nozzles --------------------------------------------------------------------------------------------------------

// What a nozzle has delivered beyond what it was asked for is kept for the next read.
struct Source {
  BaseInputNozzle& nozzle;
  std::vector<uint8_t> bytes;
  size_t used = 0;

  uint32_t Read(void* buffer, uint32_t count) {
    if (used == bytes.size()) {
      bytes = nozzle.ReadSource(int32_t(std::min<uint32_t>(count, INT32_MAX)));
      used = 0;
    }
    size_t const delivered = std::min<size_t>(count, bytes.size() - used);
    std::copy_n(bytes.data() + used, delivered, static_cast<uint8_t*>(buffer));
    used += delivered;
    return uint32_t(delivered);
  }
};

// ---- Stream files ---------------------------------------------------------------------------------------------------

constexpr uint64_t kMaxSize = UINT32_MAX;

using StreamOpened = void (*)(void* stream, uint8_t opened);
StreamOpened streamOpened = nullptr;

// The managed side hears of every stream that is opened or closed. What a thread closes as it exits, when no managed
// code runs there any more, the next one tells.
void Tell(void* stream, bool opened) {
  static std::mutex mutex;
  static std::vector<void*> untold;
  if (!streamOpened) return;
  std::vector<void*> closed;
  {
    std::lock_guard lock(mutex);
    if (threadState && threadState->isExiting) return untold.push_back(stream);
    closed.swap(untold);
  }
  for (void* const other : closed) streamOpened(other, false);
  streamOpened(stream, opened);
}

struct StreamFileHandle {
  explicit StreamFileHandle(void* path) : path(path) {
    auto* const given = static_cast<CDotNetStreamFile*>(path);
    stream = (given ? given : &none)->Reference();
    if (path) Tell(path, true);
  }
  ~StreamFileHandle() {
    if (path) Tell(path, false);
  }

  CDotNetStreamFile& Stream() const {
    if (auto const existing = stream.lock()) return *existing;
    throw std::runtime_error("The stream of an open document has been deleted");
  }

  void* const path;
  CDotNetStreamFile none;
  std::weak_ptr<CDotNetStreamFile> stream;
  uint64_t position = 0;  // of the next read or write
};

StreamFileHandle& HandleOf(void* file) { return *static_cast<StreamFileHandle*>(file); }

EngineError Open(void* path, FileOpenMode, void** file) {
  *file = new StreamFileHandle(path);
  return EngineError::None;
}

EngineError Close(void* file) {
  delete &HandleOf(file);
  return EngineError::None;
}

EngineError SetPosition(void* file, uint64_t position) {
  if (position > kMaxSize) return EngineError::WriteFailed;
  HandleOf(file).Stream().seek(uint32_t(position));
  HandleOf(file).position = position;
  return EngineError::None;
}

template <class Size>
EngineError GetPosition(void* file, Size* position) {
  *position = HandleOf(file).Stream().position();
  return EngineError::None;
}

template <class Size>
EngineError GetSize(void* file, Size* size) {
  *size = HandleOf(file).Stream().endOfFile();
  return EngineError::None;
}

// The bytes of a transfer, as far as it stays within the sizes that a stream can have.
uint64_t ByteCount(StreamFileHandle const& file, uint64_t itemSize, uint64_t itemCount) {
  uint64_t count;
  bool const tooMany = __builtin_mul_overflow(itemSize, itemCount, &count);
  return std::min(tooMany ? kMaxSize : count, kMaxSize - file.position);
}

uint64_t Read(void* buffer, uint64_t itemSize, uint64_t itemCount, void* data) {
  StreamFileHandle& file = HandleOf(data);
  uint64_t const count = std::min<uint64_t>(ByteCount(file, itemSize, itemCount), INT32_MAX);
  std::vector<uint8_t> const bytes = file.Stream().read(int32_t(count));
  uint64_t const delivered = std::min<uint64_t>(bytes.size(), count);
  std::copy_n(bytes.data(), delivered, static_cast<uint8_t*>(buffer));
  file.position += delivered;
  return delivered;
}

uint64_t Write(void const* buffer, uint64_t itemSize, uint64_t itemCount, void* data) {
  StreamFileHandle& file = HandleOf(data);
  uint64_t const count = ByteCount(file, itemSize, itemCount);
  auto const* bytes = static_cast<uint8_t const*>(buffer);
  file.Stream().write({bytes, bytes + count});
  file.position += count;
  return count;
}

CoreFileSystemRecord MakeStreamFileSys() {
  CoreFileSystemRecord record;
  record.openFileShort = record.openFile = Open;
  record.closeFile = Close;
  record.flush = [](void*) { return EngineError::None; };
  record.setPositionShort = record.setSizeShort = record.setPosition = record.setSize = SetPosition;
  record.getPositionShort = GetPosition;
  record.getPosition = GetPosition;
  record.getSizeShort = GetSize;
  record.getSize = GetSize;
  record.read = Read;
  record.write = Write;
  record.answerZero = [] { return 0; };
  record.copyPath = [](void* path) { return path; };
  record.releasePath = [](void*) {};
  record.getName = [] { return Core::MakeAtom("KXEFileSys"); };
  record.answerAllBits = [] { return UINT32_MAX; };
  record.answerAllBits64 = [] { return UINT64_MAX; };
  return record;
}

}  // namespace

std::vector<uint8_t> BaseInputNozzle::read(int32_t) {
  isSource_ = false;
  static constexpr char kText[] = "dummy value";
  return {kText, kText + sizeof kText - 1};
}

std::vector<uint8_t> BaseInputNozzle::ReadSource(int32_t count) {
  isSource_ = true;
  std::vector<uint8_t> bytes = read(count);
  if (!isSource_) throw std::runtime_error("The data source has no read function");
  return bytes;
}

void BaseOutputNozzle::write(std::vector<uint8_t>&) {}

CoreStream OpenNozzle(BaseInputNozzle& nozzle) {
  CoreReaderRecord record;
  record.read = [](void* buffer, uint32_t count, void* data) {
    return static_cast<Source*>(data)->Read(buffer, count);
  };
  record.release = [](void* data) { delete static_cast<Source*>(data); };
  auto source = std::unique_ptr<Source>(new Source{nozzle, {}});
  CoreStream const stream = BrioSupport::OpenReaderStream(&record, source.get());
  source.release();
  return stream;
}

CoreStream OpenNozzle(BaseOutputNozzle& nozzle) {
  return BrioSupport::OpenWriterStream(
      [](void const* buffer, uint32_t count, void* data) {
        auto const* start = static_cast<uint8_t const*>(buffer);
        std::vector<uint8_t> bytes(start, start + count);
        static_cast<BaseOutputNozzle*>(data)->write(bytes);
        return count;
      },
      [](void*) {}, &nozzle);
}

CoreFileSystem const* GetStreamFileSys() {
  static CoreFileSystemRecord const record = MakeStreamFileSys();
  return &record;
}

// Tells the managed side how long it must keep a stream: a document reads its file until it is closed.
extern "C" [[gnu::visibility("default")]] void VXKLRegisterStreamOpened(StreamOpened proc) { streamOpened = proc; }
