// Digests, ciphers and random numbers. From libnettle, which comes with the first of them.
#pragma once

#include <nettle/aes.h>
#include <nettle/arcfour.h>
#include <nettle/md5.h>
#include <nettle/sha2.h>

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <string_view>

struct nettle_cipher;
struct nettle_hash;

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

void FillRandomly(char* bytes, size_t count);  // 256 at most

enum class Digest { Md5, Sha256, Sha384, Sha512 };

// Keep one for many digests.
class Hasher {
 public:
  Hasher() = default;
  ~Hasher() { explicit_bzero(&context_, sizeof context_); }
  Hasher(Hasher const&) = delete;
  Hasher& operator=(Hasher const&) = delete;

  Secret Hash(Digest digest, std::initializer_list<std::string_view> parts);

  // The same for data that comes piece by piece.
  void Start(Digest digest);
  void Add(std::string_view part);
  Secret Finish();

 private:
  nettle_hash const* algorithm_ = nullptr;
  union {
    md5_ctx md5;
    sha256_ctx sha256;
    sha512_ctx sha512;
  } context_;
};

// AES in cipher block chaining mode, without padding. Keep one for many texts.
class Aes {
 public:
  static constexpr size_t kBlock = AES_BLOCK_SIZE;
  enum Direction { Decrypt, Encrypt };

  explicit Aes(Direction direction) : direction_(direction) {}
  ~Aes() { explicit_bzero(&schedule_, sizeof schedule_); }
  Aes(Aes const&) = delete;
  Aes& operator=(Aes const&) = delete;

  void Start(std::string_view key, std::string_view vector);  // 16 or 32 bytes; 16 bytes
  void Run(std::string_view blocks, char* out);               // whole blocks; `out` may be where they are

 private:
  Direction direction_;
  Secret key_;
  nettle_cipher const* algorithm_ = nullptr;
  union {
    aes128_ctx of128;
    aes256_ctx of256;
  } schedule_;  // of the key
  char vector_[kBlock];
};

class Rc4 {
 public:
  explicit Rc4(std::string_view key);
  ~Rc4() { explicit_bzero(&state_, sizeof state_); }
  void Run(std::string_view bytes, char* out);  // `out` may be where they are

 private:
  arcfour_ctx state_;
};
