/*
 * Turns a password and an encryption dictionary into the key of a file, and runs strings and
 * streams through RC4 or AES with it. Open tries the possible passwords, key lengths and roles
 * until FindKey rebuilds a key that matches the check stored in the entries; Create fills in new
 * entries, in an order where later ones are hashed from earlier ones. KeyFor then derives a key
 * for each object, except for Aes256, which takes the file's key as it is. Strings and whole data
 * share the hasher, ciphers and random vectors in State, while stream readers and writers hold
 * ciphers of their own.
 */
#include "engine/crypto/encryption.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

#include "engine/base/error.h"
#include "engine/codecs/codec.h"
#include "engine/crypto/crypto.h"
#include "engine/crypto/password.h"

using namespace std::string_view_literals;

namespace {

// Padded fills up short passwords from the start of these 32 bytes, and UserCheck encrypts or
// hashes them as known text. The suffix sv keeps the zero bytes inside; without it the view would
// end at the first one.
constexpr std::string_view kPadding =
    "\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
    "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A"sv;
constexpr std::string_view kZeroVector = "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"sv;
constexpr size_t kBlock = Aes::kBlock;

std::array<char, 4> LittleEndian(uint32_t number) {
  return {char(number), char(number >> 8), char(number >> 16), char(number >> 24)};
}
template <size_t size>
std::string_view View(std::array<char, size> const& bytes) {
  return {bytes.data(), size};
}

// ---- Revisions 2 to 4 -----------------------------------------------------------------------------------------------

Secret Padded(std::string_view password) {
  // Always 32 bytes: a password of 6 is followed by the first 26 of kPadding, an empty one gives
  // kPadding itself, and of a longer one the first 32 count.
  Secret padded(size_t{32});
  size_t const length = password.copy(padded.Bytes(), 32);
  kPadding.copy(padded.Bytes() + length, 32 - length);
  return padded;
}

// RC4 once, and from revision 3 on 19 times more with changed keys. Undoing takes the keys the other way round.
enum class Order { Apply, Undo };
Secret Rc4Repeatedly(int revision, Order order, std::string_view key, std::string_view bytes) {
  Secret result(bytes);
  int const last = revision < 3 ? 0 : 19;
  for (int i = 0; i <= last; ++i) {
    Secret changed(key);
    // Each round changes every byte of the key by the round's number: 0 to 19 to apply, 19 to 0 to
    // undo. RC4 is its own inverse for one key, so undoing means meeting the same keys in reverse.
    // For revision 2 the number is 0 and the key stays as it is.
    for (size_t k = 0; k < key.size(); ++k) changed.Bytes()[k] ^= char(order == Order::Apply ? i : last - i);
    Rc4(changed).Run(result, result.Bytes());
  }
  return result;
}

// From revision 3 on the hash is hashed 50 times more, cut to `length`.
Secret HashRepeatedly(int revision, Hasher& hasher, Secret hash, size_t length) {
  for (int i = 0; i < 50 && revision >= 3; ++i) hash = hasher.Hash(Digest::Md5, {hash.First(length)});
  return hash;
}

Secret FileKey(EncryptionEntries const& entries, Hasher& hasher, std::string_view paddedPassword) {
  // The order of the parts is fixed by the format, and a change to any of them gives another key.
  // Permissions of revisions 2 to 4 are protected in this way: with another "P" the check in
  // FindKey fails.
  bool const clearMetadata = entries.revision >= 4 && !entries.encryptMetadata;
  Secret const hash =
      hasher.Hash(Digest::Md5, {paddedPassword, entries.owner, View(LittleEndian(uint32_t(entries.permissions))),
                                entries.fileIdentifier, clearMetadata ? "\xFF\xFF\xFF\xFF"sv : ""sv});
  // The key's length also decides how much of the hash goes into each repetition, so a key of 5
  // bytes is not the start of one of 16 from revision 3 on. Hence Open has to try the lengths one
  // by one.
  size_t const length = size_t(entries.keyLength);
  return HashRepeatedly(entries.revision, hasher, hash, length).First(length);
}

// The key that the user's password is encrypted with in "O".
Secret OwnerKey(EncryptionEntries const& entries, Hasher& hasher, std::string_view paddedPassword) {
  Secret const hash = hasher.Hash(Digest::Md5, {paddedPassword});
  // Unlike in FileKey, all 16 bytes are hashed again whatever the key's length; the cut comes at
  // the end.
  return HashRepeatedly(entries.revision, hasher, hash, 16).First(size_t(entries.keyLength));
}

// "U", without the 16 bytes behind it that mean nothing from revision 3 on.
Secret UserCheck(EncryptionEntries const& entries, Hasher& hasher, std::string_view fileKey) {
  if (entries.revision < 3) return Rc4Repeatedly(entries.revision, Order::Apply, fileKey, kPadding);
  return Rc4Repeatedly(entries.revision, Order::Apply, fileKey,
                       hasher.Hash(Digest::Md5, {kPadding, entries.fileIdentifier}));
}

// ---- Revisions 5 and 6 ----------------------------------------------------------------------------------------------

// "O" and "U": a hash of the password with the first salt; the hash with the second salt encrypts the file's key.
constexpr size_t kHash = 32, kSalt = 8, kCheck = kHash + 2 * kSalt;

// `user` is "U" where the owner's password is hashed, else empty.
Secret HashPassword(int revision, Hasher& hasher, std::string_view password, std::string_view salt,
                    std::string_view user) {
  Secret hash = hasher.Hash(Digest::Sha256, {password, salt, user});
  if (revision < 6) return hash;
  // Room for 64 copies of the longest password, the longest hash (64 bytes, SHA-512) and the 48
  // bytes of "U": 64 * (128 + 64 + 48) = 15360. Longer input would overrun the buffer, so
  // CheckEntries cuts "U" to 48 bytes.
  constexpr size_t kRepeats = 64, kMostBytes = kRepeats * (Secret::kLongest + 64 + kCheck);
  char buffer[kMostBytes];
  Aes aes(Aes::Encrypt);
  // At least 64 rounds, then on until the last encrypted byte is at most the count of rounds done
  // less 32. After 64 rounds a last byte of 32 ends it, and 33 asks for one more. Since a byte is
  // at most 255, 287 rounds are the most.
  for (int round = 0, last = 0; round < 64 || last > round - 32; ++round) {
    size_t size = 0;
    for (std::string_view const part : {std::string_view(password), std::string_view(hash), user}) {
      size += part.copy(buffer + size, part.size());
    }
    // One copy is in place already, so the loop starts at 1. With 64 copies the text is a multiple
    // of 16 bytes whatever the password's length, as Aes, which does not pad, needs.
    for (size_t i = 1; i < kRepeats; ++i) std::memcpy(buffer + i * size, buffer, size);
    std::string_view const text(buffer, size * kRepeats), key = hash;
    // `key` looks into `hash`, so it has to be used before `hash` gets its new value below. The
    // hash has 32 bytes at least, enough for a key and a vector of 16 each.
    aes.Start(key.substr(0, kBlock), key.substr(kBlock, kBlock));
    aes.Run(text, buffer);
    // Adding up the bytes is enough, because 256 leaves 1 when divided by 3, and so does each
    // power of it: the bytes 1, 2 stand for 258, and both 258 and 1 + 2 leave 0.
    int remainder = 0;  // of the first 16 bytes as a number, by 3
    for (size_t i = 0; i < kBlock; ++i) remainder += uint8_t(buffer[i]);
    Digest const digests[] = {Digest::Sha256, Digest::Sha384, Digest::Sha512};
    // `text` still looks at the buffer, which now holds the encrypted bytes. The new hash has 32,
    // 48 or 64 bytes, so the size of the next round's text changes with it.
    hash = hasher.Hash(digests[remainder % 3], {text});
    last = uint8_t(text.back());
  }
  explicit_bzero(buffer, sizeof buffer);
  return hash.First(kHash);
}

// For whole blocks and at most Secret::kLongest bytes, as the result is a Secret. There is no
// padding to add or remove: the callers pass 16 or 32 bytes.
Secret AesOnce(Aes::Direction direction, std::string_view key, std::string_view blocks) {
  Secret result(blocks);
  Aes aes(direction);
  aes.Start(key, kZeroVector);
  aes.Run(blocks, result.Bytes());
  return result;
}

// The file's key, if `check` ("O" or "U") belongs to the password.
std::optional<Secret> Unlock(int revision, Hasher& hasher, std::string_view password, std::string_view check,
                             std::string_view encryptedKey, std::string_view user) {
  auto const hash = [&](size_t salt) {
    return HashPassword(revision, hasher, password, check.substr(salt, kSalt), user);
  };
  // `check` is 32 bytes of hash, then two salts of 8: the one at 32 proves the password, the one
  // at 40 leads to the key that `encryptedKey` is decrypted with. Lock writes the same layout.
  if (!AreSame(hash(kHash), check.substr(0, kHash))) return std::nullopt;
  return AesOnce(Aes::Decrypt, hash(kHash + kSalt), encryptedKey);
}

// From "Perms", since anybody can change "P" without the key. None where somebody has changed that, too.
int32_t CheckedPermissions(EncryptionEntries const& entries, std::string_view fileKey) {
  if (entries.permissionsCheck.size() < kBlock) return 0;
  Secret const check = AesOnce(Aes::Decrypt, fileKey, std::string_view(entries.permissionsCheck).substr(0, kBlock));
  std::string_view const bytes = check;
  // These letters stand at 9 to 11 where the key and the entry belong together; Create puts them
  // there. Anything else gives 0, as does an entry that is too short.
  if (bytes.substr(9, 3) != "adb") return 0;
  uint32_t permissions = 0;
  // The lowest byte comes first, so the loop starts at the highest: FC FF FF FF becomes
  // 0xFFFFFFFC, which is -4.
  for (int i = 3; i >= 0; i--) permissions = permissions << 8 | uint8_t(bytes[size_t(i)]);
  return static_cast<int32_t>(permissions);
}

// A new check and the encrypted key for it.
std::pair<std::string, std::string> Lock(int revision, Hasher& hasher, std::string_view password,
                                         std::string_view fileKey, std::string_view user) {
  // The first salt is for the check and the second for the key, so the hash that can be read in
  // the file does not give away the one that encrypts the key.
  char salts[2 * kSalt];
  FillRandomly(salts, sizeof salts);
  auto const hash = [&](size_t salt) { return HashPassword(revision, hasher, password, {salts + salt, kSalt}, user); };
  return {std::string(hash(0)).append(salts, sizeof salts), std::string(AesOnce(Aes::Encrypt, hash(kSalt), fileKey))};
}

// ---- Opening --------------------------------------------------------------------------------------------------------

void CheckEntries(EncryptionEntries& entries) {
  bool const isNew = entries.revision >= 5;
  if (entries.revision < 2 || entries.revision > 6) Fail(EngineError::UnknownSecurity);
  for (CryptMethod const method : {entries.strings, entries.streams, entries.embeddedFiles}) {
    // None goes with every revision, but Aes256 needs revision 5 or 6, and these take no other
    // method. So KeyFor can hand out the file's key for Aes256 without a look at the revision.
    if (method != CryptMethod::None && (method == CryptMethod::Aes256) != isNew) Fail(EngineError::UnknownSecurity);
  }
  // Extra bytes have to go, since the owner's entry is hashed whole in FileKey and the user's
  // whole in HashPassword. A user entry of 16 to 31 bytes is filled up with zeros from revision 3
  // on, where FindKey compares 16 bytes only.
  auto const cut = [](std::string& text, size_t size, size_t needed) {
    if (text.size() < needed) Fail(EngineError::Damaged);
    text.resize(size);
  };
  cut(entries.owner, isNew ? kCheck : 32, isNew ? kCheck : 32);
  cut(entries.user, isNew ? kCheck : 32, isNew ? kCheck : entries.revision == 2 ? 32 : 16);
  if (isNew) cut(entries.ownerKey, 32, 32);
  if (isNew) cut(entries.userKey, 32, 32);
}

// Dictionaries are careless about the length, but the check tells which one is right. The likeliest first.
std::vector<int> KeyLengths(EncryptionEntries const& entries) {
  if (entries.revision >= 5) return {32};
  int const given = entries.keyLength;
  // Version 4 with 5 given yields 16, 5; version 2 and revision 3 with nothing given yields 16, 5
  // too, as the 0 is dropped below. The list is never empty, because 16 and 5 are always
  // candidates.
  int const likeliest = entries.revision == 2 || entries.version < 2 ? 5 : entries.version == 4 ? 16 : given;
  std::vector<int> lengths;
  for (int const length : {likeliest, given, 16, 5}) {
    bool const isNew = std::find(lengths.begin(), lengths.end(), length) == lengths.end();
    if (isNew && length >= 5 && length <= 16) lengths.push_back(length);
  }
  return lengths;
}

enum class Role { User, Owner };

// The file's key, if the password is that role's.
std::optional<Secret> FindKey(EncryptionEntries const& entries, Hasher& hasher, std::string_view password, Role role) {
  if (entries.revision >= 5) {
    return role == Role::User
               ? Unlock(entries.revision, hasher, password, entries.user, entries.userKey, {})
               : Unlock(entries.revision, hasher, password, entries.owner, entries.ownerKey, entries.user);
  }
  Secret user = Padded(password);
  if (role == Role::Owner) {
    // "O" holds the padded password of the user, encrypted with a key from the owner's. Undoing
    // that gives the user's password, and from here on both roles go the same way. A wrong owner's
    // password gives noise, which fails the check below.
    user = Rc4Repeatedly(entries.revision, Order::Undo, OwnerKey(entries, hasher, user), entries.owner);
  }
  Secret const key = FileKey(entries, hasher, user), check = UserCheck(entries, hasher, key);
  // The check has 32 bytes in revision 2 and 16 later, so its own size tells how much of "U" to
  // compare.
  if (!AreSame(check, std::string_view(entries.user).substr(0, check.Size()))) return std::nullopt;
  return key;
}

// Where version 4 has shorter ones, zeros follow, of which no standard speaks.
Secret WholeKey(EncryptionEntries const& entries, Secret const& key) {
  constexpr size_t kWhole = 16;
  // A key of 5 bytes gets 11 zeros behind it. KeyFor would otherwise make keys of 5 + 5 = 10 bytes
  // from it, which AES cannot take.
  if (entries.version != 4 || key.Size() >= kWhole) return key;
  Secret whole(kWhole);
  std::memset(whole.Bytes(), 0, kWhole);
  std::string_view(key).copy(whole.Bytes(), kWhole);
  return whole;
}

// ---- Data -----------------------------------------------------------------------------------------------------------

// How many bytes the last block holds before its padding. A wrong padding is taken for data.
size_t WithoutPadding(char const* block) {
  size_t const padding = uint8_t(block[kBlock - 1]);
  // A last byte of 3 leaves 13 bytes, and 16 leaves none: a whole block of padding follows data
  // that fills its blocks. With 0 or more than 16 the block is kept whole.
  return padding >= 1 && padding <= kBlock ? kBlock - padding : kBlock;
}

class Rc4Reader : public Reader {
 public:
  Rc4Reader(std::string_view key, std::unique_ptr<Reader> source) : rc4_(key), source_(std::move(source)) {}

  size_t Read(char* buffer, size_t count) override {
    count = source_->Read(buffer, count);
    // RC4 goes on where the last call stopped, so exactly the bytes that were read must pass
    // through, once and in order.
    rc4_.Run({buffer, count}, buffer);
    return count;
  }

 private:
  Rc4 rc4_;
  std::unique_ptr<Reader> source_;
};

class Rc4Writer : public Writer {
 public:
  Rc4Writer(std::string_view key, std::unique_ptr<Writer> target) : rc4_(key), target_(std::move(target)) {}

  void Write(std::string_view bytes) override {
    // The caller's bytes must not change, so they are encrypted into this buffer, 4096 at a time:
    // 10000 bytes go out as 4096, 4096 and 1808.
    char encrypted[4096];
    for (; !bytes.empty(); bytes.remove_prefix(std::min(bytes.size(), sizeof encrypted))) {
      std::string_view const part = bytes.substr(0, sizeof encrypted);
      rc4_.Run(part, encrypted);
      target_->Write({encrypted, part.size()});
    }
  }
  void Finish() override { target_->Finish(); }

 private:
  Rc4 rc4_;
  std::unique_ptr<Writer> target_;
};

// The first block is the vector that decryption starts from.
class AesReader : public Decoder {
 public:
  AesReader(std::string_view key, std::unique_ptr<Reader> source) : Decoder(std::move(source)), key_(key) {}

 private:
  size_t Produce(char* buffer, size_t room) override {
    if (!started_) {
      Gather(kBlock);
      // Without a whole vector there is nothing to decrypt, and the stream counts as empty.
      if (input_.size() < kBlock) return 0;
      aes_.Start(key_, input_.substr(0, kBlock));
      input_.remove_prefix(kBlock);
      started_ = true;
    }
    // A block that may be the last one waits until another follows it.
    Gather(kPiece);
    // With 80 bytes gathered and room for 64 this is not the end: 64 / 16 - 1 = 3 blocks go out
    // and 32 bytes wait. The next call takes these as the last, and returns 16 bytes and what the
    // padding leaves of the other 16.
    bool const isLast = input_.size() < kPiece && input_.size() <= room;
    size_t const blocks = std::min(input_.size(), room) / kBlock - !isLast;
    if (blocks == 0) return 0;
    aes_.Run(input_.substr(0, blocks * kBlock), buffer);
    // At the end an incomplete block goes as well, so that the next call finds no input and
    // returns 0.
    input_.remove_prefix(isLast ? input_.size() : blocks * kBlock);
    return isLast ? (blocks - 1) * kBlock + WithoutPadding(buffer + (blocks - 1) * kBlock) : blocks * kBlock;
  }

  Aes aes_{Aes::Decrypt};
  Secret key_;
  bool started_ = false;
};

class AesWriter : public Encoder {
 public:
  // The vector goes to the target unencrypted and before any data, where AesReader looks for it.
  AesWriter(std::string_view key, std::unique_ptr<Writer> target) : Encoder(std::move(target)) {
    char vector[kBlock];
    FillRandomly(vector, kBlock);
    aes_.Start(key, {vector, kBlock});
    Put({vector, kBlock});
  }

  void Write(std::string_view bytes) override {
    while (!bytes.empty()) {
      std::string_view const part = bytes.substr(0, kPiece - held_.size());
      held_.append(part);
      bytes.remove_prefix(part.size());
      // Run takes whole blocks only, so kPiece has to be a multiple of kBlock. `held_` is below
      // kPiece whenever the loop starts over, so each round takes at least one byte.
      if (held_.size() == kPiece) PutHeld();
    }
  }

 private:
  void End() override {
    // From 1 to 16, never 0: 20 bytes held get 12 more, 32 get 16. The reader needs a padding in
    // any case, since it takes the last byte for its length.
    size_t const padding = kBlock - held_.size() % kBlock;
    held_.append(padding, char(padding));
    PutHeld();
  }

  void PutHeld() {
    aes_.Run(held_, held_.data());
    Put(held_);
    held_.clear();
  }

  Aes aes_{Aes::Encrypt};
  std::string held_;
};

// Serves both directions, since RC4 is its own inverse. Each call starts a fresh key stream.
std::string RunRc4(Secret const& key, std::string_view data) {
  std::string result(data.size(), '\0');
  Rc4(key).Run(data, result.data());
  return result;
}

}  // namespace

// ---- Encryption -----------------------------------------------------------------------------------------------------

NamedCrypt const* EncryptionEntries::Find(std::string_view name) const {
  // The result points into `named` and holds until that list changes.
  auto const found = std::find_if(named.begin(), named.end(), [&](NamedCrypt const& one) { return one.name == name; });
  return found == named.end() ? nullptr : &*found;
}

// The first entry with the method wins. A method without an entry is called "Identity", too. The
// view looks into `named`.
std::string_view EncryptionEntries::NameOf(CryptMethod method) const {
  auto const found =
      std::find_if(named.begin(), named.end(), [&](NamedCrypt const& one) { return one.method == method; });
  return method == CryptMethod::None || found == named.end() ? "Identity"sv : found->name;
}

struct Encryption::State {
  EncryptionEntries entries;
  Secret fileKey;
  std::optional<bool> byOwner;  // without a password not known until somebody asks

  Hasher hasher;
  Aes decryptor{Aes::Decrypt}, encryptor{Aes::Encrypt};
  // 256 bytes, the most that FillRandomly takes at once, enough for 16 vectors. `randomUsed`
  // starts at the end, so that the first call of NextVector fills them.
  std::array<char, 16 * kBlock> random;  // vectors to come, since asking for each takes long
  size_t randomUsed = sizeof random;

  // The key that was asked for last: many objects have several strings.
  CryptMethod lastMethod = CryptMethod::None;
  uint32_t lastNumber = 0, lastGeneration = 0;
  Secret lastKey;

  // The reference may be to `lastKey`, which the next call can overwrite, so whoever needs the key
  // for longer must copy it. Must not be asked for None: `lastMethod` starts with that, and the
  // empty `lastKey` would match object 0.
  Secret const& KeyFor(CryptMethod method, uint32_t number, uint32_t generation) {
    if (method == CryptMethod::Aes256) return fileKey;
    if (method == lastMethod && number == lastNumber && generation == lastGeneration) return lastKey;
    // Three bytes of the number and two of the generation, lowest first: object 258 gives 2, 1, 0.
    char const object[] = {char(number), char(number >> 8), char(number >> 16), char(generation),
                           char(generation >> 8)};
    std::string_view const salt = method == CryptMethod::Aes128 ? "sAlT"sv : ""sv;
    lastKey = hasher.Hash(Digest::Md5, {fileKey, {object, sizeof object}, salt})
                  .First(std::min<size_t>(16, fileKey.Size() + 5));
    lastMethod = method, lastNumber = number, lastGeneration = generation;
    return lastKey;
  }

  std::string_view NextVector() {
    if (randomUsed == sizeof random) {
      FillRandomly(random.data(), sizeof random);
      randomUsed = 0;
    }
    randomUsed += kBlock;
    return {random.data() + randomUsed - kBlock, kBlock};
  }
};

Encryption::Encryption(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Defined here, as the destructor is, because unique_ptr needs the whole State to delete it, and
// the header only declares it. An object that was moved from has no state and can only be
// destroyed.
Encryption::Encryption(Encryption&&) noexcept = default;
Encryption::~Encryption() = default;

EncryptionEntries const& Encryption::Entries() const { return state_->entries; }

bool Encryption::OpenedByOwner() const {
  std::optional<bool>& byOwner = state_->byOwner;
  // Unknown only where Open succeeded with an empty password as the user's. The answer is kept,
  // and `keyLength` is still the one that fitted then.
  if (!byOwner) byOwner = FindKey(state_->entries, state_->hasher, "", Role::Owner).has_value();
  return *byOwner;
}

void Encryption::NoteOwner() const { state_->byOwner = true; }

std::optional<Encryption> Encryption::Open(EncryptionEntries entries, std::string_view password) {
  CheckEntries(entries);
  std::vector<int> const lengths = KeyLengths(entries);
  auto state = std::make_unique<State>();
  // The lengths had to be found before the entries move away.
  state->entries = std::move(entries);
  for (Secret const& possible : PossiblePasswords(password, state->entries.revision)) {
    // Most files open without a password. Whether the owner has none either takes long to find out, and few ask.
    bool const isEmpty = possible.Size() == 0;
    Role const first = isEmpty ? Role::User : Role::Owner, second = isEmpty ? Role::Owner : Role::User;
    for (int const length : lengths) {
      // FindKey reads the length from the entries, so the one that fits stays there for later.
      state->entries.keyLength = length;
      for (Role const role : {first, second}) {
        std::optional<Secret> const key = FindKey(state->entries, state->hasher, possible, role);
        if (!key) continue;
        state->fileKey = WholeKey(state->entries, *key);
        // Here "P" is not part of the key's hash as in older revisions, so the encrypted copy
        // replaces it.
        if (state->entries.revision >= 5) state->entries.permissions = CheckedPermissions(state->entries, *key);
        // A password that is not empty was tried as the owner's first, so a match as the user's
        // means that it is not the owner's.
        if (!isEmpty || role == Role::Owner) state->byOwner = role == Role::Owner;
        return Encryption(std::move(state));
      }
    }
  }
  return std::nullopt;
}

Encryption Encryption::Create(Wish const& wish) {
  if (wish.revision < 4 || wish.revision > 6) Fail(EngineError::BadArgument);
  auto state = std::make_unique<State>();
  EncryptionEntries& entries = state->entries;
  Hasher& hasher = state->hasher;
  bool const isNew = wish.revision >= 5;
  entries.version = isNew ? 5 : 4;
  entries.revision = wish.revision;
  entries.keyLength = isNew ? 32 : 16;
  entries.permissions = wish.permissions;
  entries.fileIdentifier = wish.fileIdentifier;
  entries.encryptMetadata = wish.encryptMetadata;
  entries.strings = entries.streams = entries.embeddedFiles = isNew ? CryptMethod::Aes256 : CryptMethod::Aes128;
  entries.named = {{"StdCF", entries.streams}};
  state->byOwner = true;

  Secret const user = EncodePassword(wish.userPassword, wish.revision);
  Secret const owner = wish.ownerPassword.empty() ? user : EncodePassword(wish.ownerPassword, wish.revision);
  // The same password for both is allowed if it was given twice. Refused are different ones that
  // are equal once encoded.
  if (!wish.ownerPassword.empty() && wish.ownerPassword != wish.userPassword && AreSame(owner, user)) {
    Fail(EngineError::BadArgument, "The password of the user would have all rights, since only the first " +
                                       std::string(isNew ? "127 bytes" : "32 characters") +
                                       " of passwords count, and the owner's has the same ones.");
  }
  if (!isNew) {
    // The order matters: FileKey hashes "O", and UserCheck needs the file's key. The permissions,
    // identifier and metadata flag are hashed as well and were set above.
    entries.owner = Rc4Repeatedly(wish.revision, Order::Apply, OwnerKey(entries, hasher, Padded(owner)), Padded(user));
    state->fileKey = FileKey(entries, hasher, Padded(user));
    entries.user = UserCheck(entries, hasher, state->fileKey);
    entries.user.resize(32);
    return Encryption(std::move(state));
  }
  state->fileKey = Secret(size_t(entries.keyLength));
  FillRandomly(state->fileKey.Bytes(), size_t(entries.keyLength));
  std::tie(entries.user, entries.userKey) = Lock(wish.revision, hasher, user, state->fileKey, {});
  // After the user's, because the owner's hashes include all 48 bytes of the new "U".
  std::tie(entries.owner, entries.ownerKey) = Lock(wish.revision, hasher, owner, state->fileKey, entries.user);
  // The permissions once more, where nobody can change them without the key.
  std::string check(View(LittleEndian(uint32_t(wish.permissions))));
  // Makes one block with the lines around it: 4 bytes of permissions, 4 of FF, the flag with
  // "adb", and 4 random ones. CheckedPermissions relies on these places.
  check += "\xFF\xFF\xFF\xFF";
  check += wish.encryptMetadata ? "Tadb" : "Fadb";
  check += state->NextVector().substr(0, 4);
  entries.permissionsCheck = AesOnce(Aes::Encrypt, state->fileKey, check);
  return Encryption(std::move(state));
}

std::string Encryption::DecryptString(std::string_view bytes, uint32_t number, uint32_t generation) const {
  CryptMethod const method = state_->entries.strings;
  bool const isAes = method == CryptMethod::Aes128 || method == CryptMethod::Aes256;
  // An empty one may come without padding, as a vector alone. Text that was never encrypted has more letters than that.
  constexpr int kFewestLetters = 12;
  // Random bytes are letters in 95 of 256 cases, about 6 of 16, so 12 or more point to plain text,
  // as does the mark of UTF-16 in front. Such a string is returned unchanged below, being shorter
  // than two blocks.
  bool const isVector =
      bytes.size() == kBlock && bytes.substr(0, 2) != "\xFE\xFF" &&
      std::count_if(bytes.begin(), bytes.end(), [](char c) { return c >= ' ' && c <= '~'; }) < kFewestLetters;
  if (isAes && isVector) return {};
  // Some writers leave a few strings as they are.
  if (isAes && (bytes.size() < 2 * kBlock || bytes.size() % kBlock != 0)) return std::string(bytes);
  return Decrypt(method, bytes, number, generation);
}

std::string Encryption::EncryptString(std::string_view bytes, uint32_t number, uint32_t generation) const {
  return Encrypt(state_->entries.strings, bytes, number, generation);
}

std::string Encryption::Decrypt(CryptMethod method, std::string_view data, uint32_t number, uint32_t generation) const {
  if (method == CryptMethod::None) return std::string(data);
  Secret const& key = state_->KeyFor(method, number, generation);
  if (method == CryptMethod::Rc4) return RunRc4(key, data);
  // Bytes behind the last whole block are ignored: of 50 bytes, 48 count, 16 for the vector and 32
  // for the text. Fewer than two blocks hold no text.
  size_t const size = data.size() / kBlock * kBlock;
  if (size < 2 * kBlock) return {};
  std::string result(size - kBlock, '\0');
  state_->decryptor.Start(key, data.substr(0, kBlock));
  state_->decryptor.Run(data.substr(kBlock, result.size()), result.data());
  result.resize(result.size() - kBlock + WithoutPadding(result.data() + result.size() - kBlock));
  return result;
}

std::string Encryption::Encrypt(CryptMethod method, std::string_view data, uint32_t number, uint32_t generation) const {
  if (method == CryptMethod::None) return std::string(data);
  Secret const& key = state_->KeyFor(method, number, generation);
  if (method == CryptMethod::Rc4) return RunRc4(key, data);
  size_t const padding = kBlock - data.size() % kBlock;
  std::string result;
  result.reserve(kBlock + data.size() + padding);
  // The vector stays readable in front, and the rest is encrypted where it stands: 20 bytes of
  // data become 16 + 20 + 12 = 48.
  result.append(state_->NextVector()).append(data).append(padding, char(padding));
  state_->encryptor.Start(key, std::string_view(result).substr(0, kBlock));
  state_->encryptor.Run(std::string_view(result).substr(kBlock), result.data() + kBlock);
  return result;
}

std::unique_ptr<Reader> Encryption::DecryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                                  std::unique_ptr<Reader> source) const {
  if (method == CryptMethod::None) return source;
  Secret const& key = state_->KeyFor(method, number, generation);
  // Both readers take over the key when they are made, so they do not depend on `lastKey` or on
  // this object afterwards.
  if (method == CryptMethod::Rc4) return std::make_unique<Rc4Reader>(key, std::move(source));
  return std::make_unique<AesReader>(key, std::move(source));
}

std::unique_ptr<Writer> Encryption::EncryptStream(CryptMethod method, uint32_t number, uint32_t generation,
                                                  std::unique_ptr<Writer> target) const {
  if (method == CryptMethod::None) return target;
  Secret const& key = state_->KeyFor(method, number, generation);
  if (method == CryptMethod::Rc4) return std::make_unique<Rc4Writer>(key, std::move(target));
  return std::make_unique<AesWriter>(key, std::move(target));
}
