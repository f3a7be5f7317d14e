// The standard security handler: from an encryption dictionary and a password to keys, and what the keys do to strings
// and streams. Knows nothing of the object store.
//
//   if (std::optional<Encryption> encryption = Encryption::Open(entries, "")) …  // opens without a password
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/stream.h"

enum class CryptMethod : uint8_t { None, Rc4, Aes128, Aes256 };

// One that streams can name in a filter of their own.
struct NamedCrypt {
  std::string name;
  CryptMethod method;
};

// An encryption dictionary as it stands in a file.
struct EncryptionEntries {
  int version = 0;    // V
  int revision = 0;   // R
  int keyLength = 0;  // bytes; 0 when not given
  int32_t permissions = 0;
  std::string owner, user;        // O, U
  std::string ownerKey, userKey;  // OE, UE
  std::string permissionsCheck;   // Perms
  std::string fileIdentifier;     // the first string of ID
  bool encryptMetadata = true;
  CryptMethod strings = CryptMethod::Rc4;
  CryptMethod streams = CryptMethod::Rc4;
  CryptMethod embeddedFiles = CryptMethod::Rc4;
  std::vector<NamedCrypt> named = {};  // CF; none before version 4

  // Whether everybody can read all but attached files, and streams that name a method.
  bool HidesFilesOnly() const { return strings == CryptMethod::None && streams == CryptMethod::None; }
  NamedCrypt const* Find(std::string_view name) const;
  std::string_view NameOf(CryptMethod method) const;  // "Identity" for none
};

// One thread at a time. The readers and writers that it makes stand on their own.
class Encryption {
 public:
  // Keys for a password (UTF-8), which may be the user's or the owner's; nothing when it is neither. Raises
  // UnknownSecurity for a revision or methods that the PDF standard does not know, Damaged when an entry is too short.
  static std::optional<Encryption> Open(EncryptionEntries entries, std::string_view password);

  // New keys. An empty user password lets everybody open the document; an empty owner password makes the user's count
  // as both. Refuses a password that the revision cannot encode.
  struct Wish {
    int revision = 4;  // 4: AES with 128 bits; 5, 6: with 256 bits
    int32_t permissions = 0;
    std::string_view userPassword, ownerPassword;  // UTF-8
    bool encryptMetadata = true;
    std::string fileIdentifier;
  };
  static Encryption Create(Wish const& wish);

  Encryption(Encryption&&) noexcept;
  ~Encryption();

  EncryptionEntries const& Entries() const;
  bool OpenedByOwner() const;
  void NoteOwner() const;  // whose password is known now, too

  // `number` and `generation` are those of the indirect object that holds the data. Readers and writers may outlive
  // this object.
  std::string DecryptString(std::string_view bytes, uint32_t number, uint32_t generation) const;
  std::string EncryptString(std::string_view bytes, uint32_t number, uint32_t generation) const;
  std::unique_ptr<Reader> DecryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                        std::unique_ptr<Reader> source) const;
  std::unique_ptr<Writer> EncryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                        std::unique_ptr<Writer> target) const;

  // The data of a whole stream at once, which is faster.
  std::string Decrypt(CryptMethod method, std::string_view data, uint32_t number, uint32_t generation) const;
  std::string Encrypt(CryptMethod method, std::string_view data, uint32_t number, uint32_t generation) const;

 private:
  struct State;
  explicit Encryption(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};
