/*
 * Gathers written bytes in memory and moves them to a shared temporary file once they exceed
 * 65536. HoldingWriter appends, Take ends the writing, Open reads the result through a HeldReader,
 * and the destructor of HeldData returns the space. They meet in the Spool: `end` is where the
 * next data start, and `isWriting` reserves that end for one writer until Take or the writer's
 * destructor clears it.
 */
#include "engine/base/held_data.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/thread.h"

// A temporary file that data are written to one after the other, each from the start of a block.
struct Spool {
  std::unique_ptr<File> const file = MakeTemporaryFile();
  uint64_t const place = TemporaryPlace();
  uint64_t end = 0;
  int users = 0;           // data that are there
  bool isWriting = false;  // somebody is, at its end
  bool isFull = false;     // what goes leaves its space behind, or the file system may not take more
};

namespace {

constexpr size_t kLargestInMemory = size_t{1} << 16;
constexpr uint64_t kLargestFile = uint64_t{1} << 36;

struct LastSpool : ThreadPart {
  std::shared_ptr<Spool> spool;
};

// Whoever delivers data may make others meanwhile, which then go elsewhere.
std::shared_ptr<Spool> FindSpool() {
  std::shared_ptr<Spool>& last = Part<LastSpool>().spool;
  // A spool that is passed over lives on for as long as its data hold it.
  if (!last || last->isWriting || last->isFull || last->place != TemporaryPlace()) last = std::make_shared<Spool>();
  return last;
}

uint64_t RoundUp(uint64_t size) { return (size + kSpaceBlock - 1) / kSpaceBlock * kSpaceBlock; }

class HeldReader : public Reader {
 public:
  explicit HeldReader(std::shared_ptr<HeldData const> data) : data_(std::move(data)) {}

  size_t Read(char* buffer, size_t count) override {
    count = static_cast<size_t>(std::min<uint64_t>(count, data_->size - position_));
    if (data_->spool) {
      count = data_->spool->file->Read(data_->position + position_, buffer, count);
    } else if (count) {
      std::memcpy(buffer, data_->bytes.data() + position_, count);
    }
    position_ += count;
    return count;
  }

 private:
  std::shared_ptr<HeldData const> const data_;
  uint64_t position_ = 0;
};

}  // namespace

HeldData::~HeldData() {
  if (!spool) return;
  if (!--spool->users) {
    // With the last data gone the file starts afresh, and a full one becomes usable again.
    // StatusOf keeps the failure from leaving the destructor.
    spool->isFull = StatusOf([this] { spool->file->SetSize(0); }) != EngineError::None;
    spool->end = 0;
  } else if (size && !spool->file->GiveBack(position, RoundUp(size))) {
    spool->isFull = true;
  }
}

std::unique_ptr<Reader> Open(std::shared_ptr<HeldData const> data) {
  return std::make_unique<HeldReader>(std::move(data));
}

HoldingWriter::~HoldingWriter() {
  // Data that were not taken have not moved `end`, so the next writer starts at the same block.
  if (spool_) spool_->isWriting = false;
}

void HoldingWriter::Write(std::string_view bytes) {
  if (!spool_ && data_->bytes.size() + bytes.size() > kLargestInMemory) {
    data_->spool = spool_ = FindSpool();
    spool_->isWriting = true;
    // Counted before writing, so that other data that go meanwhile do not empty the file.
    spool_->users++;
    data_->position = spool_->end;
    spool_->file->Write(data_->position, data_->bytes.data(), data_->bytes.size());
    data_->bytes = {};
  }
  if (spool_) {
    spool_->file->Write(data_->position + data_->size, bytes.data(), bytes.size());
  } else {
    data_->bytes += bytes;
  }
  data_->size += bytes.size();
}

std::shared_ptr<HeldData const> HoldingWriter::Take() {
  if (spool_) {
    // Starting each at a new block lets GiveBack free whole blocks without touching the
    // neighbours.
    spool_->end = RoundUp(data_->position + data_->size);
    spool_->isFull = spool_->isFull || spool_->end > kLargestFile;
    spool_->isWriting = false;
    spool_.reset();
  }
  // Leaves the writer without data, so nothing may be written after this.
  return std::move(data_);
}
