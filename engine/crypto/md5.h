// MD5, which most protected files take, and the checksums of attachments. Without libcrypto, whose loading takes longer
// than opening and drawing such a file.
#pragma once

#include <cstdint>
#include <string_view>

class Md5 {
 public:
  static constexpr size_t kSize = 16;

  ~Md5();
  void Add(std::string_view bytes);
  void Finish(char* digest);

 private:
  void Mix(uint8_t const* block);

  uint32_t state_[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  uint64_t size_ = 0;
  uint8_t block_[64];  // what is left of the last bytes
};
