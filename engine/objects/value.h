// PDF values as the object store keeps them: 8 bytes each in a container, everything larger in nodes.
//
// The rest of the engine works with handles (object.h). Only what reads, prints or copies whole objects looks here.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/api/types.h"
#include "engine/objects/entry_id.h"
#include "engine/objects/short_real.h"

enum class CryptMethod : uint8_t;
struct StreamData;

namespace objects {

struct Node;

// Null, a boolean, an integer, a name, a short real, a reference, or a node.
class Value {
 public:
  enum class Kind : uint8_t { Node, Integer, Name, Boolean, Reference, Real };

  constexpr Value() = default;
  explicit Value(Node* node) : bits_(reinterpret_cast<uintptr_t>(node)) {}
  static constexpr Value Integer(int32_t value) { return Value(Kind::Integer, static_cast<uint32_t>(value)); }
  static constexpr Value Name(Atom name) { return Value(Kind::Name, static_cast<uint32_t>(name)); }
  static constexpr Value Boolean(bool value) { return Value(Kind::Boolean, value); }
  static constexpr Value Reference(EntryId entry) { return Value(Kind::Reference, entry); }

  static Value Real(ShortReal real) { return Value(Kind::Real, real.Code()); }

  bool IsNull() const { return !bits_; }
  Kind KindOf() const { return static_cast<Kind>(bits_ & 7); }
  Node* AsNode() const { return bits_ & 7 ? nullptr : reinterpret_cast<Node*>(bits_); }  // null for all others

  // Read only values of that kind.
  int32_t AsInteger() const { return static_cast<int32_t>(bits_ >> 32); }
  Atom AsName() const { return static_cast<Atom>(bits_ >> 32); }
  bool AsBoolean() const { return bits_ >> 32; }
  EntryId AsReference() const { return static_cast<EntryId>(bits_ >> 32); }
  ShortReal AsReal() const { return ShortReal(static_cast<uint32_t>(bits_ >> 32)); }

  friend bool operator==(Value a, Value b) { return a.bits_ == b.bits_; }
  friend bool operator!=(Value a, Value b) { return a.bits_ != b.bits_; }

 private:
  constexpr Value(Kind kind, uint32_t payload) : bits_(uint64_t{payload} << 32 | static_cast<uint8_t>(kind)) {}

  uint64_t bits_ = 0;
};
static_assert(sizeof(Value) == 8);

// Containers, strings and streams, and numbers that do not fit into a value. They lie in the memory of their store.
struct Node {
  enum class Kind : uint8_t { Number, String, Array, Dictionary, Stream };

  Kind kind;
  bool isRoot;      // the value of an indirect object
  uint16_t height;  // levels of containers from here down, or more
  uint32_t id;      // of a root: its entry; else the number in its handle, 0 as long as nobody has one
  Node* parent;     // the container or stream it lies in
};

struct NumberNode : Node {
  bool isReal;
  uint32_t size;
  // The digits as they are spelled.
  std::string_view Digits() const { return {reinterpret_cast<char const*>(this + 1), size}; }
};

struct StringNode : Node {
  bool isHex;
  uint32_t size;
  uint32_t spelledSize;
  // Decrypted; a NUL follows.
  std::string_view Bytes() const { return {reinterpret_cast<char const*>(this + 1), size}; }
  // The text as in the file, with its brackets; empty when it is spelled in the ordinary way, or was encrypted.
  std::string_view Spelling() const { return {reinterpret_cast<char const*>(this + 1) + size + 1, spelledSize}; }
};

struct ArrayNode : Node {
  uint32_t size;
  uint32_t capacity : 31;     // from the first item on
  uint32_t hasRoomAhead : 1;  // Nodes::RoomAhead
  Value* items;

  Value* begin() const { return items; }
  Value* end() const { return items + size; }
};

// Entries in the file's order. No value is null. The key of an entry that was removed is Atom::None.
struct DictionaryNode : Node {
  uint32_t size;  // with the removed ones
  uint32_t capacity;
  uint32_t removed;
  Value* values;
  Atom* Keys() const { return reinterpret_cast<Atom*>(values + capacity); }
};

struct StreamNode : Node {
  DictionaryNode* dictionary;
  uint64_t position;      // of the data in the store's file
  mutable uint64_t size;  // there; kUnknownSize until somebody has asked
  StreamData* data;       // what was made or replaced since; null: the data are in the file
  // How the data are encrypted there, once the dictionary may say something else.
  std::optional<CryptMethod> crypt;
};

inline constexpr uint64_t kUnknownSize = UINT64_MAX;

}  // namespace objects
