#include "engine/crypto/crypto.h"

#include <openssl/evp.h>
#include <openssl/provider.h>
#include <openssl/rand.h>

#include <new>
#include <utility>

#include "engine/api/late_library.h"
#include "engine/base/error.h"

namespace {

void Check(bool success) {
  if (!success) Refuse("Encryption by the installed libcrypto");
}

namespace lib {

constexpr LateLibrary kCrypto{"libcrypto.so.3", "Encryption", Refuse};
LATE_FUNCTION(kCrypto, EVP_CIPHER_CTX_free)
LATE_FUNCTION(kCrypto, EVP_CIPHER_CTX_new)
LATE_FUNCTION(kCrypto, EVP_CIPHER_CTX_set_padding)
LATE_FUNCTION(kCrypto, EVP_CIPHER_fetch)
LATE_FUNCTION(kCrypto, EVP_CipherInit_ex2)
LATE_FUNCTION(kCrypto, EVP_CipherUpdate)
LATE_FUNCTION(kCrypto, EVP_DigestFinal_ex)
LATE_FUNCTION(kCrypto, EVP_DigestInit_ex2)
LATE_FUNCTION(kCrypto, EVP_DigestUpdate)
LATE_FUNCTION(kCrypto, EVP_MD_CTX_free)
LATE_FUNCTION(kCrypto, EVP_MD_CTX_get0_md)
LATE_FUNCTION(kCrypto, EVP_MD_CTX_new)
LATE_FUNCTION(kCrypto, EVP_MD_fetch)
LATE_FUNCTION(kCrypto, EVP_MD_get_size)
LATE_FUNCTION(kCrypto, OSSL_LIB_CTX_new)
LATE_FUNCTION(kCrypto, OSSL_PROVIDER_load)
LATE_FUNCTION(kCrypto, RAND_bytes_ex)

}  // namespace lib

// Fetched once, since that takes longer than most texts. A library context of our own does not depend on what the
// process has configured or unloaded.
struct Algorithms {
  Algorithms() : library(lib::OSSL_LIB_CTX_new()) {
    Check(library && lib::OSSL_PROVIDER_load(library, "default"));
    char const* const names[] = {"SHA2-256", "SHA2-384", "SHA2-512"};
    for (size_t i = 0; i < 3; ++i) Check((digests[i] = lib::EVP_MD_fetch(library, names[i], nullptr)));
    Check((aes128 = lib::EVP_CIPHER_fetch(library, "AES-128-CBC", nullptr)));
    Check((aes256 = lib::EVP_CIPHER_fetch(library, "AES-256-CBC", nullptr)));
  }

  OSSL_LIB_CTX* library;
  EVP_MD* digests[3];  // from Digest::Sha256 on
  EVP_CIPHER *aes128, *aes256;
};

Algorithms const& Fetched() {
  static Algorithms const* const algorithms = new Algorithms;  // lives as long as the process
  return *algorithms;
}

uint8_t const* Unsigned(std::string_view bytes) { return reinterpret_cast<uint8_t const*>(bytes.data()); }
uint8_t* Unsigned(char* bytes) { return reinterpret_cast<uint8_t*>(bytes); }

template <class Context>
Context* Made(Context* context) {
  if (!context) throw std::bad_alloc();
  return context;
}

}  // namespace

void FillRandomly(char* bytes, size_t count) {
  Check(lib::RAND_bytes_ex(Fetched().library, Unsigned(bytes), count, 0) == 1);
}

Hasher::~Hasher() {
  if (context_) lib::EVP_MD_CTX_free(context_);
}

void Hasher::Start(Digest digest) {
  md5_.reset();
  if (digest == Digest::Md5) {
    md5_.emplace();
    return;
  }
  if (!context_) context_ = Made(lib::EVP_MD_CTX_new());
  Check(lib::EVP_DigestInit_ex2(context_, Fetched().digests[size_t(digest) - 1], nullptr));
}

void Hasher::Add(std::string_view part) {
  if (md5_) return md5_->Add(part);
  Check(lib::EVP_DigestUpdate(context_, part.data(), part.size()));
}

Secret Hasher::Finish() {
  if (md5_) {
    Secret result(Md5::kSize);
    md5_->Finish(result.Bytes());
    return result;
  }
  Secret result(size_t(lib::EVP_MD_get_size(lib::EVP_MD_CTX_get0_md(context_))));
  Check(lib::EVP_DigestFinal_ex(context_, Unsigned(result.Bytes()), nullptr));
  return result;
}

Secret Hasher::Hash(Digest digest, std::initializer_list<std::string_view> parts) {
  Start(digest);
  for (std::string_view const part : parts) Add(part);
  return Finish();
}

Aes::~Aes() {
  if (context_) lib::EVP_CIPHER_CTX_free(context_);
}

void Aes::Start(std::string_view key, std::string_view vector) {
  if (!context_) context_ = Made(lib::EVP_CIPHER_CTX_new());
  EVP_CIPHER const* const algorithm = key.size() == 32 ? Fetched().aes256 : Fetched().aes128;
  Check(lib::EVP_CipherInit_ex2(context_, algorithm, Unsigned(key), Unsigned(vector), direction_, nullptr));
  Check(lib::EVP_CIPHER_CTX_set_padding(context_, 0));
}

void Aes::Run(std::string_view blocks, char* out) {
  while (!blocks.empty()) {
    int const size = int(blocks.size() < (1 << 30) ? blocks.size() : 1 << 30);
    int made = 0;
    Check(lib::EVP_CipherUpdate(context_, Unsigned(out), &made, Unsigned(blocks), size));
    blocks.remove_prefix(size_t(size));
    out += size;
  }
}

// Both loops are twice as fast with their places in local variables and without a division.

Rc4::Rc4(std::string_view key) {
  for (int i = 0; i < 256; ++i) state_[i] = uint8_t(i);
  uint8_t j = 0;
  size_t inKey = 0;
  for (uint8_t& a : state_) {
    j = uint8_t(j + a + uint8_t(key[inKey]));
    if (++inKey == key.size()) inKey = 0;
    std::swap(a, state_[j]);
  }
}

void Rc4::Run(std::string_view bytes, char* out) {
  uint8_t i = i_, j = j_;
  for (char const byte : bytes) {
    uint8_t const a = state_[++i];
    j = uint8_t(j + a);
    uint8_t const b = state_[j];
    state_[i] = b;
    state_[j] = a;
    *out++ = char(byte ^ state_[uint8_t(a + b)]);
  }
  i_ = i;
  j_ = j;
}
