/*
 * Serves views of a file from 64 cached blocks of 64 KiB, each read with 4 KiB of what follows;
 * longer views come from a single span buffer. Streams over a part share ownership of the Source
 * and read through it. Over a caller's file they are also registered, so that LetGo can make each
 * copy its rest before the file is dropped.
 */
#include "engine/objects/source.h"

#include <algorithm>
#include <cstring>

#include "engine/base/error.h"
#include "engine/base/mapping.h"

namespace objects {
namespace {

constexpr size_t kBlock = size_t{1} << 16;
constexpr size_t kOverlap = size_t{1} << 12;  // read beyond the block, so that most objects lie in one view
constexpr size_t kBlocks = 64;
constexpr size_t kKeptSpan = size_t{1} << 22;  // a larger one is not kept for the next

}  // namespace

// A stream over a part of the file.
class Source::Part : public Reader {
 public:
  Part(std::shared_ptr<Source> source, uint64_t position, uint64_t count)
      : source_(std::move(source)), position_(position), left_(count) {
    // A file that the Source owns lives as long as its parts do, so these need no copy and are not
    // listed.
    if (!source_->owned_) source_->parts_.push_back(this);
  }

  ~Part() override {
    auto& parts = source_->parts_;
    parts.erase(std::remove(parts.begin(), parts.end(), this), parts.end());
  }

  size_t Read(char* buffer, size_t count) override {
    // Small reads go through the cached blocks, larger ones straight into the buffer. The position
    // moves only after a read has succeeded.
    count = static_cast<size_t>(std::min<uint64_t>(count, left_));
    if (!count) return 0;
    if (copy_) {
      copy_->Read(position_, buffer, count);
    } else if (count <= kOverlap) {
      std::memcpy(buffer, source_->View(position_, count).data(), count);
    } else {
      source_->Read(position_, buffer, count);
    }
    position_ += count;
    left_ -= count;
    return count;
  }

  void TakeCopy() {
    auto copy = MakeTemporaryFile();
    uint64_t size = 0;
    std::vector<char> buffer(kBlock);
    while (size_t const read = Read(buffer.data(), buffer.size())) {
      copy->Write(size, buffer.data(), read);
      size += read;
    }
    // Set only now, because the loop above still reads from the source. From here on `position_`
    // counts within the copy.
    copy_ = std::move(copy);
    position_ = 0;
    left_ = size;
  }

 private:
  std::shared_ptr<Source> const source_;
  uint64_t position_, left_;
  std::unique_ptr<File> copy_;
};

Source::Source(std::unique_ptr<File> file) : Source(*file) { Own(std::move(file)); }

Source::Source(File& file) : Source(file, file.Size()) {}

Source::Source(File& file, uint64_t size) : file_(&file), size_(size), blocks_(kBlocks) {}

Source::~Source() = default;

std::string_view Source::View(uint64_t position, size_t count) {
  if (position >= size_) return {};
  count = static_cast<size_t>(std::min<uint64_t>(count, size_ - position));
  uint64_t const number = position / kBlock;
  size_t const offset = position % kBlock;
  // A view from 65530 on with 100 bytes ends at 65630 and still fits block 0, which holds up to
  // 69632.
  if (offset + count > kBlock + kOverlap) return ViewAcross(position, count);

  Block& block = blocks_[number % kBlocks];
  if (!block.size || block.number != number) {
    // Marks the block as empty first: if the reading fails, no later view may take its bytes for
    // good ones.
    block.size = 0;
    size_t const wanted = static_cast<size_t>(std::min<uint64_t>(kBlock + kOverlap, size_ - number * kBlock));
    if (!block.bytes) {
      block.bytes.reset(new char[size_ < kBlock ? wanted : kBlock + kOverlap]);
      TouchAhead(block.bytes.get(), wanted);
    }
    Read(number * kBlock, block.bytes.get(), wanted);
    block.size = wanted;
    block.number = number;
  }
  return {block.bytes.get() + offset, block.size - offset};
}

void Source::Read(uint64_t position, char* buffer, size_t count) const {
  if (!file_ || file_->Read(position, buffer, count) != count) Fail(EngineError::FileNotReadable);
}

std::string_view Source::ViewAcross(uint64_t position, size_t count) {
  if (!spanSize_ || position < spanPosition_ || position - spanPosition_ + count > spanSize_) {
    spanSize_ = 0;
    // Replaces a buffer that is too small, or one above 4 MiB that is larger than needed. The old
    // one goes first, so that both are never held together.
    if (count > spanCapacity_ || spanCapacity_ > std::max(count, kKeptSpan)) {
      span_.reset();
      spanCapacity_ = 0;
      span_.reset(new char[count]);
      spanCapacity_ = count;
    }
    Read(position, span_.get(), count);
    spanSize_ = count;
    spanPosition_ = position;
  }
  size_t const offset = static_cast<size_t>(position - spanPosition_);
  return {span_.get() + offset, spanSize_ - offset};
}

std::unique_ptr<Reader> Source::Open(uint64_t position, uint64_t count) {
  // A position behind the end gives an empty stream instead of a wrapped count: of 100 bytes, 50
  // from 90 on become 10.
  count = std::min(count, size_ - std::min(position, size_));
  return std::make_unique<Part>(shared_from_this(), position, count);
}

void Source::SetSize(uint64_t size) {
  size_ = size;
  spanSize_ = 0;
  // Cached bytes may lie behind the new end.
  for (Block& block : blocks_) block = {};
}

void Source::LetGo() {
  for (Part* part : parts_) {  // none of a file of its own
    try {
      part->TakeCopy();
    } catch (...) {
      // Of a caller's stream, too. Reading the part fails from now on.
    }
  }
  if (!owned_) file_ = nullptr;
  // Also keeps parts without a copy from reading old bytes out of the cache.
  for (Block& block : blocks_) block = {};
  span_.reset();
  spanCapacity_ = spanSize_ = 0;
}

}  // namespace objects
