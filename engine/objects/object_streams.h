// The object streams of a file, decoded when first needed and kept while useful. Only for this folder.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/objects/store.h"

namespace objects {

class ObjectStreams {
 public:
  explicit ObjectStreams(ObjectStore::Body& body) : body_(body) {}

  struct Object {
    uint32_t number;
    uint32_t position, end;  // in the text
  };
  struct Stream {
    uint32_t number;
    std::string text;
    std::vector<Object> objects;                          // in the order of their indexes
    std::unordered_map<uint32_t, uint32_t> indexes = {};  // by number, once an index was wrong
  };

  // Null for a stream that cannot be read without itself. Valid until the next call.
  Stream const* Find(uint32_t number);

  // The text of one object; empty when the stream lacks it, as one that cannot be read does.
  std::string_view Text(uint32_t stream, uint32_t index, uint32_t object);

  bool IsReading(uint32_t number) const {
    return std::find(reading_.begin(), reading_.end(), number) != reading_.end();
  }

  // Sets which streams count as being read, and answers those that did.
  std::vector<uint32_t> SetReading(std::vector<uint32_t> numbers) {
    return std::exchange(reading_, std::move(numbers));
  }

  void Forget() { streams_.clear(); }

 private:
  Stream Read(uint32_t number);

  ObjectStore::Body& body_;
  std::list<Stream> streams_;  // the one used last is the first
  std::vector<uint32_t> reading_;
  std::unordered_set<uint32_t> known_;  // were read before
  uint64_t memory_ = 0;                 // that their objects take
  size_t mostKept_ = size_t{1} << 25;   // bytes; the last stream is kept in any case
};

}  // namespace objects
