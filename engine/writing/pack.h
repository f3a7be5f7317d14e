// An object stream in the making.
#pragma once

#include <cstdint>
#include <string>

#include "engine/crypto/encryption.h"
#include "engine/writing/output.h"

namespace objects {

class ObjectPack {
 public:
  explicit ObjectPack(int level) : level_(level) {}  // of Deflate

  uint32_t Count() const { return count_; }
  bool IsFull() const { return count_ == 400 || text_.size() > size_t{1} << 17; }

  // Where the text of the next object is to be appended.
  std::string& Add(uint32_t number);

  // Writes the stream as the object with that number, and begins anew.
  void Write(uint32_t number, Encryption const* encryption, Output& output);

 private:
  int const level_;
  uint32_t count_ = 0;
  std::string numbers_;  // and places
  std::string text_;
};

}  // namespace objects
