/*
 * Gathers bytes in one buffer of fixed size and hands them to the file when it is full. The
 * position covers what has left the buffer and what still waits in it. Without a file the same
 * steps merely count, so a caller can measure a text by writing it.
 */
#include "engine/writing/output.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace objects {

Output::Output(File& file, uint64_t position, std::function<void(uint64_t position)> advance)
    : file_(&file), advance_(std::move(advance)), flushed_(position) {}

Output::Output(std::function<void(uint64_t position)> advance) : advance_(std::move(advance)) {}

void Output::Empty() {
  if (size_ && file_) {
    file_->Write(flushed_, buffer_.get(), size_);
    hash_ = (hash_ ^ std::hash<std::string_view>()({buffer_.get(), size_})) * 0x9E3779B97F4A7C15;
  }
  flushed_ += size_;
  size_ = 0;
}

void Output::Flush() {
  Empty();
  if (advance_) advance_(flushed_);
}

uint64_t Output::HashOfAll() {
  Empty();
  return hash_;
}

void Output::WriteLarge(std::string_view bytes) {
  while (!bytes.empty()) {
    size_t const count = std::min(bytes.size(), kPiece - size_);
    std::memcpy(&buffer_[size_], bytes.data(), count);
    size_ += count;
    bytes.remove_prefix(count);
    if (size_ == kPiece) Empty();
  }
  if (advance_) advance_(flushed_);
}

void Output::Write(Reader& data) {
  for (;;) {
    if (size_ == kPiece) Flush();
    size_t const read = data.Read(&buffer_[size_], kPiece - size_);
    if (!read) return;
    size_ += read;
  }
}

// False tells the caller to write the bytes itself. The buffer must be empty before flushed_
// jumps, since that is the position of its first byte.
bool Output::Skip(uint64_t size) {
  if (file_) return false;
  Flush();
  flushed_ += size;
  return true;
}

// The range must lie within what was written, but may straddle the buffer's start: with flushed_
// at 100, five bytes for 98 go two to the file and three to the buffer.
void Output::Overwrite(uint64_t position, std::string_view bytes) {
  if (position < flushed_) {
    size_t const count = static_cast<size_t>(std::min<uint64_t>(bytes.size(), flushed_ - position));
    if (file_) file_->Write(position, bytes.data(), count);
    position += count;
    bytes.remove_prefix(count);
  }
  std::memcpy(&buffer_[position - flushed_], bytes.data(), bytes.size());
}

void AppendNumber(uint64_t number, std::string& text) {
  char digits[20];
  text.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
}

}  // namespace objects
