// An object stream in the making.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/crypto/encryption.h"
#include "engine/writing/output.h"

namespace objects {

class ObjectPack {
 public:
  explicit ObjectPack(int level) : level_(level) {}  // of Deflate

  uint32_t Count() const { return count_; }
  bool IsFull() const { return count_ == 400 || text_.size() > size_t{1} << 17; }

  // Takes the text of the next object. False when readers might refuse to unpack as much as that makes in all, from a
  // file that has `fileSize` bytes so far.
  bool Add(uint32_t number, std::string_view text, uint64_t fileSize);

  // Writes the stream as the object with that number, and begins anew.
  void Write(uint32_t number, Encryption const* encryption, Output& output);

 private:
  int const level_;
  uint32_t count_ = 0;
  std::string numbers_;  // and places
  std::string text_;
  uint64_t memory_ = 0;  // for all that was packed
};

}  // namespace objects
