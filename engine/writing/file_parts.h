// What all ways of writing a file have in common.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>

#include "engine/objects/store.h"
#include "engine/writing/copier.h"
#include "engine/writing/references.h"
#include "engine/writing/writer.h"

namespace objects {

// Turns positions in the new file into the share of the work that is done.
class ShareOfWork {
 public:
  // `expected` are the bytes that will be written, as far as one can tell.
  ShareOfWork(std::function<void(double share)> const& progress, uint64_t expected)
      : progress_(progress), expected_(expected) {}

  void operator()(uint64_t written) const {
    if (progress_) progress_(0.99 * std::min(1.0, static_cast<double>(written) / static_cast<double>(expected_ + 1)));
  }

 private:
  std::function<void(double share)> const& progress_;
  uint64_t expected_;
};

uint64_t SizeOfChanges(ObjectStore& store);  // in bytes, roughly

// The lowest version that knows all that the settings ask for, or the one they name.
FileFacts FactsFor(WriteSettings const& settings);
std::string SpellHeader(FileFacts const& facts);

// "ID" and "Encrypt" for the trailer. The first part of the identifier stays for the life of a document, the second is
// new: random unless it is given. The file's `encryptionNumber` is that of a new encryption dictionary; 0: the store's
// own goes on, or there is none.
std::string SpellIdentity(ObjectStore& store, ObjectCopier& copier, SavedFile& file, std::string_view second = {});
// A second part for files that are not encrypted, so that the same content makes the same file.
std::string DigestOf(Output& written, std::string_view trailer);
std::string SpellEncryption(uint32_t number, EncryptionEntries const& entries);  // the object

// A row for each number from `first` up to `last`. `saved` has its objects at their numbers.
ReferenceRows RowsOf(std::vector<SavedObject> const& saved, size_t first, size_t last);

}  // namespace objects
