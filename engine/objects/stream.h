// The data of streams: where they are, decrypted and decoded. Only for this folder.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/held_data.h"
#include "engine/base/stream.h"
#include "engine/codecs/filters.h"
#include "engine/objects/left_data.h"
#include "engine/objects/plain_data.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream_crypt.h"

// What was made or replaced since the file was read. Copies of a stream share it.
struct StreamData {
  std::shared_ptr<HeldData const> held;               // as it is to be stored
  std::shared_ptr<PlainData> plain = nullptr;         // or what will be that
  std::shared_ptr<objects::LeftData> left = nullptr;  // or where it still lies

  uint64_t Size() const { return plain ? plain->Size() : left ? left->Size() : held->size; }  // that it takes
  std::shared_ptr<HeldData const> const& Stored() const { return plain ? plain->Packed() : left ? left->Copy() : held; }
};

namespace objects {

struct Filter {
  std::string_view name;
  FilterParameters parameters;
  DictionaryNode const* entries;  // that say so; null: there are none
};
// What the stream's dictionary says, in the order of decoding. Filters of encryption are left out.
std::vector<Filter> FiltersOf(ObjectStore::Body& body, DictionaryNode const& dictionary);

// How the stream is encrypted in its file. Raises PasswordNeeded where nobody knows the key yet.
CryptMethod CryptMethodOf(ObjectStore::Body& body, StreamNode const& stream);
// Notes where and how the data of a stream lie in the file, before its dictionary says something else.
void KeepPlace(ObjectStore::Body& body, Value value);

// The values of an entry that is one value or an array of them.
std::vector<Value> ListOf(ObjectStore::Body& body, Value const* place);

// Read the data as stored, but decrypted.
uint64_t MostStored(StoreBody& body, StreamNode const& stream);  // bytes that the next one reads, or some more
std::unique_ptr<Reader> OpenStored(ObjectStore::Body& body, StreamNode const& stream);
// The same, independent of the store. Streams share what was made since the file was read.
StreamData HoldStored(ObjectStore::Body& body, StreamNode const& stream);

// Decodes the file's own data in full, such as object streams. Nothing when more than `limit` bytes come out.
std::optional<std::string> DecodeStructure(ObjectStore::Body& body, StreamNode const& stream, bool& isDamaged,
                                           size_t expectedSize, size_t limit);

void CopyAll(Reader& from, Writer& to);
uint64_t SizeOf(Reader& reader, uint64_t most = UINT64_MAX);  // of all that is left, or `most`

// A copy within one store, which shares the data.
StreamNode* CopyStream(ObjectStore::Body& body, StreamNode const& stream);

// Gives a stream new data.
void SetData(ObjectStore::Body& body, StreamNode& stream, StreamData data);

// Packs data that are not packed yet, for whoever looks at what describes them as they are stored.
void SettleData(Found const& stream);

}  // namespace objects
