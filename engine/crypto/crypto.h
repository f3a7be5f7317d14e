// Digests, ciphers and random numbers. From libcrypto, but for MD5 and RC4, which version 3 no longer has ready
// everywhere: files that take no more than these open without it.
#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/crypto/md5.h"

// A short password or key, which leaves no trace in memory.
class Secret {
 public:
  static constexpr size_t kLongest = 128;

  explicit Secret(size_t size = 0) : size_(size) {}  // to be filled through Bytes()
  explicit Secret(std::string_view bytes) : size_(bytes.copy(bytes_, kLongest)) {}
  Secret(Secret const& other) : Secret(std::string_view(other)) {}
  Secret& operator=(Secret const&) = default;
  ~Secret() { explicit_bzero(bytes_, sizeof bytes_); }

  operator std::string_view() const { return {bytes_, size_}; }
  char* Bytes() { return bytes_; }
  size_t Size() const { return size_; }
  Secret First(size_t size) const { return Secret(std::string_view(*this).substr(0, size)); }

 private:
  char bytes_[kLongest];
  size_t size_;
};

// Compares in a time that does not tell where they differ.
inline bool AreSame(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  unsigned char volatile difference = 0;
  for (size_t i = 0; i < a.size(); i++) difference = difference | (a[i] ^ b[i]);
  return difference == 0;
}

void FillRandomly(char* bytes, size_t count);

enum class Digest { Md5, Sha256, Sha384, Sha512 };

// Keep one for many digests.
class Hasher {
 public:
  Hasher() = default;
  ~Hasher();
  Hasher(Hasher const&) = delete;
  Hasher& operator=(Hasher const&) = delete;

  Secret Hash(Digest digest, std::initializer_list<std::string_view> parts);

  // The same for data that comes piece by piece.
  void Start(Digest digest);
  void Add(std::string_view part);
  Secret Finish();

 private:
  std::optional<Md5> md5_;  // in the place of the context
  EVP_MD_CTX* context_ = nullptr;
};

// AES in cipher block chaining mode, without padding. Keep one for many texts.
class Aes {
 public:
  static constexpr size_t kBlock = 16;
  enum Direction { Decrypt, Encrypt };

  explicit Aes(Direction direction) : direction_(direction) {}
  ~Aes();
  Aes(Aes const&) = delete;
  Aes& operator=(Aes const&) = delete;

  void Start(std::string_view key, std::string_view vector);  // 16 or 32 bytes; 16 bytes
  void Run(std::string_view blocks, char* out);               // whole blocks; `out` may be where they are

 private:
  Direction direction_;
  EVP_CIPHER_CTX* context_ = nullptr;
};

class Rc4 {
 public:
  explicit Rc4(std::string_view key);
  ~Rc4() { explicit_bzero(state_, sizeof state_); }
  void Run(std::string_view bytes, char* out);  // `out` may be where they are

 private:
  uint8_t state_[256];
  uint8_t i_ = 0, j_ = 0;
};
