#include "engine/codecs/codec.h"

#include "engine/base/cancel.h"
#include "engine/base/error.h"

size_t Decoder::Read(char* buffer, size_t count) {
  if (readyBegin_ == readyEnd_) {
    if (count >= smallestRoom_) return Produce(buffer, count);
    if (!ready_) ready_.reset(new char[smallestRoom_]);
    readyBegin_ = 0;
    readyEnd_ = Produce(ready_.get(), smallestRoom_);
  }
  count = std::min(count, readyEnd_ - readyBegin_);
  std::memcpy(buffer, ready_.get() + readyBegin_, count);
  readyBegin_ += count;
  return count;
}

// Nothing may come of any amount of blanks.
static void CountWork(size_t bytes) {
  constexpr int64_t kWorkForByte = 12;
  EndIfCancelled(kWorkForByte * static_cast<int64_t>(bytes));
}

bool Decoder::Refill() {
  if (!inputBuffer_) inputBuffer_.reset(new char[kPiece]);
  input_ = {inputBuffer_.get(), source_->Read(inputBuffer_.get(), kPiece)};
  taken_ += input_.size();
  CountWork(input_.size());
  return !input_.empty();
}

void Decoder::Gather(size_t count) {
  if (!More()) return;
  char* const buffer = inputBuffer_.get();
  std::memmove(buffer, input_.data(), input_.size());
  size_t const have = input_.size(), wanted = std::max(have, std::min(count, kPiece));
  input_ = {buffer, have + ReadFully(*source_, buffer + have, wanted - have)};
  taken_ += input_.size() - have;
  CountWork(input_.size() - have);
}

void Encoder::Put(std::string_view bytes) {
  if (output_.size() + bytes.size() > kPiece) Flush();
  if (bytes.size() >= kPiece) {
    target_->Write(bytes);
  } else {
    output_.append(bytes);
  }
}

void Encoder::Flush() {
  if (!output_.empty()) target_->Write(output_);
  output_.clear();
}

void Encoder::Finish() {
  End();
  Flush();
  target_->Finish();
}

std::string ReadUpTo(size_t limit, Reader& reader) {
  std::string data;
  char piece[kPiece];
  while (size_t const got = reader.Read(piece, sizeof piece)) {
    if (got > limit - data.size()) Fail(EngineError::MemoryLimit);
    data.append(piece, got);
  }
  return data;
}
