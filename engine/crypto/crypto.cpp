/*
 * Provides digests, AES in CBC mode and RC4 through the Nettle library, which is looked up while
 * the program runs, and random bytes from the system. Hasher and Aes pick their algorithm from one
 * shared table and keep its state in themselves, so Start must come before Add, Finish or Run. Rc4
 * has its key from the start.
 */
#include "engine/crypto/crypto.h"

#include <nettle/cbc.h>
#include <nettle/nettle-meta.h>
#include <unistd.h>

#include "engine/api/late_library.h"
#include "engine/base/error.h"

namespace {

namespace lib {

constexpr LateLibrary kNettle{"libnettle.so.8", "libnettle8", "Cryptography", Refuse};
LATE_FUNCTION(kNettle, nettle_arcfour_crypt)
LATE_FUNCTION(kNettle, nettle_arcfour_set_key)
LATE_FUNCTION(kNettle, nettle_cbc_aes128_encrypt)
LATE_FUNCTION(kNettle, nettle_cbc_aes256_encrypt)
LATE_FUNCTION(kNettle, nettle_cbc_decrypt)

}  // namespace lib

// Where the library keeps the functions of each algorithm.
struct Tables {
  template <class Table>
  static Table const* Find(char const* name) {
    return static_cast<Table const*>(lib::kNettle.Find(name));
  }

  // Indexed by the value of Digest, so the order here must match that of its values.
  nettle_hash const* const digests[4] = {Find<nettle_hash>("nettle_md5"), Find<nettle_hash>("nettle_sha256"),
                                         Find<nettle_hash>("nettle_sha384"), Find<nettle_hash>("nettle_sha512")};
  nettle_cipher const* const aes128 = Find<nettle_cipher>("nettle_aes128");
  nettle_cipher const* const aes256 = Find<nettle_cipher>("nettle_aes256");
};

Tables const& Found() {
  // Filled at the first call and not when the program starts, and just once even if several
  // threads come here together.
  static Tables const tables;
  return tables;
}

uint8_t const* Unsigned(std::string_view bytes) { return reinterpret_cast<uint8_t const*>(bytes.data()); }
uint8_t* Unsigned(char* bytes) { return reinterpret_cast<uint8_t*>(bytes); }

}  // namespace

void FillRandomly(char* bytes, size_t count) {
  // The system gives at most 256 bytes in one call, so a larger count is refused, too.
  if (getentropy(bytes, count)) Refuse("Encryption without random numbers from the system");
}

void Hasher::Start(Digest digest) {
  algorithm_ = Found().digests[size_t(digest)];
  algorithm_->init(&context_);
}

void Hasher::Add(std::string_view part) { algorithm_->update(&context_, part.size(), Unsigned(part)); }

Secret Hasher::Finish() {
  Secret result(size_t{algorithm_->digest_size});
  // Nettle also resets the context here.
  algorithm_->digest(&context_, result.Size(), Unsigned(result.Bytes()));
  return result;
}

Secret Hasher::Hash(Digest digest, std::initializer_list<std::string_view> parts) {
  Start(digest);
  for (std::string_view const part : parts) Add(part);
  return Finish();
}

void Aes::Start(std::string_view key, std::string_view vector) {
  // Copied before the key is compared: a new message under the same key still needs its own
  // vector. It must have kBlock bytes, as a shorter one leaves old bytes behind it.
  vector.copy(vector_, kBlock);
  if (key == std::string_view(key_)) return;  // a key takes longer than most strings
  // A key of 32 bytes means AES-256. Any other is taken for AES-128, which reads 16.
  algorithm_ = key.size() == AES256_KEY_SIZE ? Found().aes256 : Found().aes128;
  (direction_ == Decrypt ? algorithm_->set_decrypt_key : algorithm_->set_encrypt_key)(&schedule_, Unsigned(key));
  key_ = Secret(key);
}

void Aes::Run(std::string_view blocks, char* out) {
  // Nettle leaves the last encrypted block in the vector, so a further call goes on where this one
  // ended. The input must consist of whole blocks.
  uint8_t* const vector = Unsigned(vector_);
  if (direction_ == Decrypt) {
    lib::nettle_cbc_decrypt(&schedule_, algorithm_->decrypt, kBlock, vector, blocks.size(), Unsigned(out),
                            Unsigned(blocks));
  } else if (algorithm_->key_size == AES256_KEY_SIZE) {
    lib::nettle_cbc_aes256_encrypt(&schedule_.of256, vector, blocks.size(), Unsigned(out), Unsigned(blocks));
  } else {
    lib::nettle_cbc_aes128_encrypt(&schedule_.of128, vector, blocks.size(), Unsigned(out), Unsigned(blocks));
  }
}

Rc4::Rc4(std::string_view key) { lib::nettle_arcfour_set_key(&state_, key.size(), Unsigned(key)); }

void Rc4::Run(std::string_view bytes, char* out) {
  // Moves the key stream on, so parts must come in order. The same call encrypts and decrypts.
  lib::nettle_arcfour_crypt(&state_, bytes.size(), Unsigned(out), Unsigned(bytes));
}
