// The standard security handler: from an encryption dictionary and a password to keys, and what the keys do to strings
// and streams. Knows nothing of the object store.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/stream.h"

enum class CryptMethod : uint8_t { None, Rc4, Aes128, Aes256 };

// An encryption dictionary as it stands in a file.
struct EncryptionEntries {
  int version = 0;    // V
  int revision = 0;   // R
  int keyLength = 0;  // bytes
  int32_t permissions = 0;
  std::string owner, user;        // O, U
  std::string ownerKey, userKey;  // OE, UE
  std::string permissionsCheck;   // Perms
  std::string fileIdentifier;     // the first string of ID
  bool encryptMetadata = true;
  CryptMethod strings = CryptMethod::Rc4;
  CryptMethod streams = CryptMethod::Rc4;
  CryptMethod embeddedFiles = CryptMethod::Rc4;
};

class Encryption {
 public:
  // Keys for a password (UTF-8), which may be the user's or the owner's; nothing when it is neither.
  static std::optional<Encryption> Open(EncryptionEntries entries, std::string_view password);

  // New keys. An empty user password lets everybody open the document; an empty owner password makes the user's count
  // as both. Refuses a password that the revision cannot encode.
  struct Wish {
    CryptMethod method = CryptMethod::Aes128;
    int revision = 4;  // 4, or 5 and 6 for Aes256
    int32_t permissions = 0;
    std::string userPassword, ownerPassword;
    bool encryptMetadata = true;
    std::string fileIdentifier;
  };
  static Encryption Create(Wish const& wish);

  EncryptionEntries const& Entries() const { return entries_; }
  bool OpenedByOwner() const { return byOwner_; }

  // `number` and `generation` are those of the indirect object that holds the data.
  std::string DecryptString(std::string_view bytes, uint32_t number, uint32_t generation) const;
  std::string EncryptString(std::string_view bytes, uint32_t number, uint32_t generation) const;
  std::unique_ptr<Reader> DecryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                        std::unique_ptr<Reader> source) const;
  std::unique_ptr<Writer> EncryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                        std::unique_ptr<Writer> target) const;

 private:
  EncryptionEntries entries_;
  std::string key_;
  bool byOwner_ = false;
};
