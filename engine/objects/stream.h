// The data of streams: where they are, decrypted and decoded.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/file.h"
#include "engine/base/stream.h"
#include "engine/codecs/filters.h"
#include "engine/objects/store_body.h"

// Data that were made or replaced since the file was read, as they are to be stored. Never changed, since readers may
// still be at work.
struct HeldData {
  std::string bytes;
  std::shared_ptr<File> file;  // of large data, in the place of `bytes`
  uint64_t position = 0;       // there
  uint64_t size = 0;
};
struct StreamData {
  std::shared_ptr<HeldData const> held;
};

namespace objects {

struct Filter {
  std::string_view name;
  FilterParameters parameters;
  DictionaryNode const* entries;  // that say so; null: there are none
};
// What the stream's dictionary says, in the order of decoding. Filters of encryption are left out.
std::vector<Filter> FiltersOf(ObjectStore::Body& body, DictionaryNode const& dictionary);

// Among the filters of a stream, the one that says how it is encrypted.
struct CryptFilter {
  size_t index;  // in "Filter"
  bool isPlain;  // it is not
};
std::optional<CryptFilter> FindCryptFilter(ObjectStore::Body& body, DictionaryNode const& dictionary);

// How the stream is encrypted in its file, and in a file with that encryption.
CryptMethod CryptMethodOf(ObjectStore::Body& body, StreamNode const& stream);
CryptMethod CryptMethodFor(ObjectStore::Body& body, StreamNode const& stream, EncryptionEntries const& entries);

// As stored, but decrypted.
std::unique_ptr<Reader> OpenStored(ObjectStore::Body& body, StreamNode const& stream);

// For the file's own data, such as object streams: decoded in full, and refused when they are suspiciously large or
// exceed the limit.
std::string DecodeStructure(ObjectStore::Body& body, StreamNode const& stream, bool& isDamaged, size_t expectedSize = 0,
                            size_t limit = SIZE_MAX);

// A temporary file for the large data of one store.
class Spool {
 public:
  std::shared_ptr<File> file;
  uint64_t size = 0;
  bool isInUse = false;  // somebody is writing at its end
};

// Keeps what is written for a stream of the store: in memory, or in its spool when it is much.
class HoldingWriter : public Writer {
 public:
  explicit HoldingWriter(ObjectStore::Body& body) : body_(body) {}
  ~HoldingWriter() override;
  void Write(std::string_view bytes) override;
  std::shared_ptr<HeldData const> Take();

 private:
  ObjectStore::Body& body_;
  std::shared_ptr<HeldData> data_ = std::make_shared<HeldData>();
  std::shared_ptr<Spool> spool_;
};

void CopyAll(Reader& from, Writer& to);
uint64_t SizeOf(Reader& reader, uint64_t most = UINT64_MAX);  // of all that is left, or `most`

// A copy within one store, which shares the data.
StreamNode* CopyStream(ObjectStore::Body& body, StreamNode const& stream);

// Gives a stream new data.
void SetData(ObjectStore::Body& body, StreamNode& stream, std::shared_ptr<HeldData const> data);

}  // namespace objects
