// How a stream is encrypted in a file with a given encryption, and what its filters must say there.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "engine/crypto/encryption.h"
#include "engine/objects/store.h"
#include "engine/objects/value.h"

namespace objects {

struct StreamCrypt {
  CryptMethod method = CryptMethod::None;
  std::optional<size_t> outdated = {};  // the filter that names how it was encrypted before
  std::string_view name = {};           // for a filter that it needs; empty: none is missing
};
enum class HasFilters : bool { No, Yes };

// Null entries: the file has no encryption.
StreamCrypt CryptFor(ObjectStore::Body& body, DictionaryNode const& dictionary, EncryptionEntries const* entries,
                     HasFilters hasFilters = HasFilters::Yes);
inline StreamCrypt CryptFor(ObjectStore& store, DictionaryNode const& dictionary, EncryptionEntries const* entries,
                            HasFilters hasFilters) {
  return CryptFor(store.Inside(), dictionary, entries, hasFilters);
}

}  // namespace objects
