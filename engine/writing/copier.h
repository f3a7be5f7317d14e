// Brings objects of a store into a new file, one after the other: as they are spelled where nothing stands against it,
// else printed from their values.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/objects/edits.h"
#include "engine/objects/raw.h"
#include "engine/objects/store.h"
#include "engine/objects/stream_crypt.h"
#include "engine/writing/output.h"
#include "engine/writing/spelling.h"

namespace objects {

// Whether there is a digital signature in it, or room for one. Its object names its own place in the file, so that no
// object stream may take it.
bool HoldsSignature(std::string_view rawText);
bool HoldsSignature(Value value);

// The objects that the store's own encryption dictionary consists of: itself, and its parts when these are objects of
// their own. Nobody could decrypt a file that encrypts them.
std::vector<EntryId> EncryptionObjects(ObjectStore& store);

struct NewPlace {
  uint32_t number = 0;  // 0: the object has gone, references to it become null
  uint16_t generation = 0;
};

// Tells where the objects that others refer to are in the new file.
class NewPlaces {
 public:
  virtual NewPlace Find(EntryId entry) = 0;

 protected:
  ~NewPlaces() = default;
};

class ObjectCopier : private SpellingRules {
 public:
  // `encryption` is that of the new file. Both it and the edits may be null.
  ObjectCopier(ObjectStore& store, NewPlaces& places, std::shared_ptr<Encryption const> encryption, Edits const* edits);

  void UseSameSizes() { printsEncryptedAsHex = true; }    // for what is written twice
  void KeepCryptFilters() { keepsCryptFilters_ = true; }  // see WriteSettings

  // Reads an object. One that is damaged beyond reading becomes null, as for all readers.
  void Take(EntryId entry);
  bool CanBePacked() const;  // into an object stream

  // Writes what was taken as the object at that place.
  DataPlace Write(NewPlace place, Output& output);
  // Fails when the data that were written last had been overwritten in the old file. For whole files, of which nobody
  // would think so.
  void MissOverwritten(DataPlace written) {
    if (written.size) store_.MissOverwritten(entry_, written.size, hasHole_);
  }
  // Appends what was taken, without encryption, as it stands in an object stream.
  void Spell(std::string& text);

  // Whether strings and streams of the entry stay encrypted as they are when it moves to that place.
  bool KeepsKey(EntryId entry, NewPlace place) const;

  // The trailer's entries that go on into the new file. Those that every file makes for itself are left out: "Size",
  // "Prev", "ID" and "Encrypt".
  std::string SpellTrailer();
  // The store's own "Encrypt", for a file that keeps it.
  std::string SpellOldEncrypt();

 private:
  void SpellReference(EntryId entry, std::string& text) const override;
  void SpellRaw(std::string& text) const;
  void SpellValue(std::string& text);
  void ReadValue();
  bool CanCopy(bool encrypts, bool keepsKey) const;
  bool IsEncryptionObject() const;

  DataPlace WriteConverted(NewPlace place, Output& output);
  void SpellEntries(DictionaryNode const& dictionary, std::string& text);
  StreamCrypt CryptOfStream();
  void SpellFilters(DictionaryNode const& dictionary, StreamCrypt const& crypt, std::string& text);
  void CopyFileBytes(uint64_t position, uint64_t size, Output& output);

  ObjectStore& store_;
  NewPlaces& places_;
  std::shared_ptr<Encryption const> const newEncryption_;
  std::vector<EntryId> const encryptionObjects_;  // whose strings are plain

  Edits const* const edits_;

  EntryId entry_ = kNoEntry;
  Edits::Edit const* edit_ = nullptr;
  RawObject raw_;
  bool isRaw_ = false;
  bool hasHole_ = false;  // in its data
  Value value_;
  StreamNode* stream_ = nullptr;
  bool keepsCryptFilters_ = false;
  std::string text_;
};

}  // namespace objects
