// What is written to a file from start to end, in large pieces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/file.h"
#include "engine/base/stream.h"

namespace objects {

class Output {
 public:
  // Writes from `position` on. `advance` is called again and again, when all bytes that were given are taken, since the
  // caller it asks may read other objects. It may throw.
  Output(File& file, uint64_t position, std::function<void(uint64_t position)> advance);
  // Makes an output that only counts what is written.
  explicit Output(std::function<void(uint64_t position)> advance = {});

  uint64_t Position() const { return flushed_ + size_; }

  void Write(std::string_view bytes) {
    if (bytes.size() > kPiece - size_) return WriteLarge(bytes);
    std::memcpy(&buffer_[size_], bytes.data(), bytes.size());
    size_ += bytes.size();
  }
  void Write(Reader& data);                                   // to its end
  bool Skip(uint64_t size);                                   // true when it is enough to count
  void Overwrite(uint64_t position, std::string_view bytes);  // what was written before
  void Flush();
  uint64_t HashOfAll();  // of what was written to the file so far

 private:
  static constexpr size_t kPiece = size_t{1} << 18;
  void WriteLarge(std::string_view bytes);
  void Empty();

  File* const file_ = nullptr;
  std::function<void(uint64_t)> const advance_;
  std::unique_ptr<char[]> const buffer_{new char[kPiece]};
  uint64_t flushed_ = 0;  // position of what is in the buffer
  size_t size_ = 0;
  uint64_t hash_ = 0;  // of what has left the buffer
};

void AppendNumber(uint64_t number, std::string& text);

}  // namespace objects
