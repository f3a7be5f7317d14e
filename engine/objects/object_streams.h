// The object streams of a file, decoded when first needed and kept while useful.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "engine/objects/store.h"

namespace objects {

class ObjectStreams {
 public:
  explicit ObjectStreams(ObjectStore::Core& core) : core_(core) {}

  struct Object {
    uint32_t number;
    uint32_t position, end;  // in the text
  };
  struct Stream {
    uint32_t number;
    std::string text;
    std::vector<Object> objects;  // in the order of their indexes
  };

  // Null when there is no such stream, or it cannot be read. Valid until the next call.
  Stream const* Find(uint32_t number);

  // The text of one object; empty when the stream lacks it.
  std::string_view Text(uint32_t stream, uint32_t index, uint32_t object);

  void Forget() { streams_.clear(); }

 private:
  Stream Read(uint32_t number);

  ObjectStore::Core& core_;
  std::list<Stream> streams_;  // the one used last is the first
  std::vector<uint32_t> reading_;
};

}  // namespace objects
