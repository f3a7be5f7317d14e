// The memory of a store's nodes, and what arrays and dictionaries do with their places. Knows nothing of handles,
// owners and changes: that is the store's business (store_body.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "engine/objects/searched_arrays.h"
#include "engine/objects/value.h"

namespace objects {

// Hands out small blocks from large ones. What is given back serves the next block of the same size.
class BlockMemory {
 public:
  BlockMemory() = default;
  ~BlockMemory();
  BlockMemory(BlockMemory const&) = delete;
  BlockMemory& operator=(BlockMemory const&) = delete;

  void* Take(size_t size);  // not cleared
  void Return(void* block, size_t size);

 private:
  struct Link {
    Link* next;
    Link* previous;
  };
#ifdef __SANITIZE_ADDRESS__
  static constexpr size_t kLargestSmall = 0;  // so that it sees who uses a block that has been given back
#else
  static constexpr size_t kLargestSmall = 1024;
#endif
  static size_t Round(size_t size) { return (size + 7) & ~size_t{7}; }
  void* TakeNew(size_t size);

  char* room_ = nullptr;
  size_t roomLeft_ = 0;
  size_t nextRoom_ = 4096;
  void* free_[kLargestSmall / 8 + 1] = {};
  Link* rooms_ = nullptr;
  Link* large_ = nullptr;
};

inline void* BlockMemory::Take(size_t size) {
  size = Round(size);
  if (size <= kLargestSmall) {
    if (void* const block = free_[size / 8]) {
      std::memcpy(&free_[size / 8], block, sizeof(void*));
      return block;
    }
    if (size <= roomLeft_) {
      char* const block = room_;
      room_ += size;
      roomLeft_ -= size;
      return block;
    }
  }
  return TakeNew(size);
}

class Nodes {
 public:
  // A value for a number as it is spelled; the spelling must be one that Read… below understands.
  Value MakeReal(std::string_view digits);
  NumberNode* NewNumber(std::string_view digits, bool isReal);
  // An empty spelling stands for the ordinary one.
  StringNode* NewString(std::string_view bytes, bool isHex, std::string_view spelling = {});
  ArrayNode* NewArray(size_t capacity);
  DictionaryNode* NewDictionary(size_t capacity);
  StreamNode* NewStream(DictionaryNode* dictionary);  // becomes the dictionary's parent

  // The block of one node and its places; not what lies in it, nor a stream's data.
  void Free(Node* node);

  // Both move no more than half of the items, so that the first ones come and go as fast as the last ones.
  void Insert(ArrayNode& array, uint32_t index, Value value);
  static Value Remove(ArrayNode& array, uint32_t index);

  static Value* Find(DictionaryNode const& dictionary, Atom key);  // null when absent
  void Add(DictionaryNode& dictionary, Atom key, Value value);     // a key that is absent
  void MakeRoom(DictionaryNode& dictionary, size_t count);         // so that adding so many more cannot fail
  static Value Remove(DictionaryNode& dictionary, Atom key);       // null when absent

  SearchedArrays searched;  // hears what comes into arrays here; who takes something out tells it

 private:
  template <class Kind>
  Kind* New(Node::Kind kind, size_t extra = 0);
  void Resize(DictionaryNode& dictionary, size_t capacity);
  // The free places before the first item. The last of them holds their number.
  static uint32_t RoomAhead(ArrayNode const& array) { return array.hasRoomAhead ? array.items[-1].AsInteger() : 0; }
  static void MoveStart(ArrayNode& array, int32_t by);
  void Grow(ArrayNode& array, bool atStart);
  void ReturnPlaces(ArrayNode const& array);

  BlockMemory memory_;
};

// A digital signature, whose "Contents" is never encrypted.
bool IsSignature(DictionaryNode const& dictionary);

// Calls the procedure with each value that lies directly in the node.
template <class Procedure>
void ForEachChild(Node const* node, Procedure procedure) {
  if (node->kind == Node::Kind::Array) {
    for (Value& item : *static_cast<ArrayNode const*>(node)) procedure(item);
  } else if (node->kind == Node::Kind::Dictionary) {
    auto const* const dictionary = static_cast<DictionaryNode const*>(node);
    for (uint32_t i = 0; i < dictionary->size; i++) {
      if (dictionary->Keys()[i] != Atom::None) procedure(dictionary->values[i]);
    }
  } else if (node->kind == Node::Kind::Stream) {
    Value value(static_cast<StreamNode const*>(node)->dictionary);
    procedure(value);
  }
}

// The memory that a value takes with all that lies in it, roughly; without the data of streams.
uint64_t SizeOf(Value value);

// Calls the procedure with the entry of every reference in the value.
template <class Procedure>
void ForEachReference(Value value, Procedure const& procedure) {
  if (value.KindOf() == Value::Kind::Reference) return procedure(value.AsReference());
  if (Node const* const node = value.AsNode()) {
    ForEachChild(node, [&](Value child) { ForEachReference(child, procedure); });
  }
}

}  // namespace objects
