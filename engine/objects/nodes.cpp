/*
 * Makes and frees the nodes of a store, and moves values about within arrays and dictionaries.
 * BlockMemory keeps no sizes, so Free works out from a node's fields the same size that its maker
 * asked for. Arrays can have free places at both ends, and dictionaries keep the places of removed
 * entries until Resize closes them up. Insert, Add and MakeRoom may move the places to another
 * block, after which pointers to values in them are void.
 */
#include "engine/objects/nodes.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/base/names.h"

namespace objects {
namespace {

// Dictionaries of more places have an index behind their keys: 2 × capacity cells, each a place + 1, or 0.
constexpr uint32_t kLargestWithoutIndex = 32;
// Small enough that twice as many cells, and each place + 1, still fit in uint32_t.
constexpr size_t kMostPlaces = size_t{1} << 28;

// Values, keys and index share one block in this order, so this is the size both to take and to
// return.
size_t SizeOfPlaces(uint32_t capacity) {
  size_t const index = capacity > kLargestWithoutIndex ? 2 * sizeof(uint32_t) : 0;
  return capacity * (sizeof(Value) + sizeof(Atom) + index);
}

uint32_t* IndexOf(DictionaryNode const& dictionary) {
  return reinterpret_cast<uint32_t*>(dictionary.Keys() + dictionary.capacity);
}

// With an index, the capacity is a power of two.
uint32_t FirstCell(DictionaryNode const& dictionary, Atom key) {
  // The topmost bits of the product choose the cell: a capacity of 64 has 128 cells, hence a shift
  // by 25 and a result from 0 to 127.
  int const bits = 32 - __builtin_ctz(dictionary.capacity * 2);
  return (static_cast<uint32_t>(key) * 0x9E3779B1u) >> bits;
}

// Reads the key from its place, so that must be written first. The search for a free cell ends
// because at most half of the cells are in use.
void AddToIndex(DictionaryNode& dictionary, uint32_t place) {
  uint32_t const mask = dictionary.capacity * 2 - 1;
  uint32_t* const index = IndexOf(dictionary);
  uint32_t cell = FirstCell(dictionary, dictionary.Keys()[place]);
  while (index[cell]) cell = (cell + 1) & mask;
  index[cell] = place + 1;
}

// Leaves no gap in the cells that a search passes.
void RemoveFromIndex(DictionaryNode& dictionary, uint32_t place) {
  // The key must still be in its place, since the search for its cell starts from it.
  uint32_t const mask = dictionary.capacity * 2 - 1;
  uint32_t* const index = IndexOf(dictionary);
  uint32_t gap = FirstCell(dictionary, dictionary.Keys()[place]);
  while (index[gap] != place + 1) gap = (gap + 1) & mask;
  for (uint32_t cell = (gap + 1) & mask; index[cell]; cell = (cell + 1) & mask) {
    uint32_t const first = FirstCell(dictionary, dictionary.Keys()[index[cell] - 1]);
    // Distances are taken modulo the number of cells, so a run may wrap around the end. With the
    // gap at 5, an entry in cell 7 that starts at 6 stays (1 < 2), while one that starts at 4
    // moves to 5 (3 ≥ 2), and 7 becomes the gap.
    if (((cell - first) & mask) < ((cell - gap) & mask)) continue;  // it would lie before its first cell
    index[gap] = index[cell];
    gap = cell;
  }
  index[gap] = 0;
}

}  // namespace

BlockMemory::~BlockMemory() {
  // Frees whole blocks at once; nodes in them need not be freed one by one, and no destructor of
  // theirs runs.
  for (Link* list : {rooms_, large_}) {
    while (list) {
      Link* const next = list->next;
      std::free(list);
      list = next;
    }
  }
}

void* BlockMemory::TakeNew(size_t size) {
  // A large block stands alone and can go back to the system by itself; small ones share a room
  // that stays until the end.
  bool const isLarge = size > kLargestSmall;
  size_t const blockSize = isLarge ? size : nextRoom_;
  auto* const block = static_cast<Link*>(std::malloc(sizeof(Link) + blockSize));
  if (!block) throw std::bad_alloc();
  Link*& list = isLarge ? large_ : rooms_;
  *block = {list, nullptr};
  if (list) list->previous = block;
  list = block;
  if (isLarge) return block + 1;

  TouchAhead(block, blockSize);
  // Rooms grow from 4 KiB to 256 KiB, each twice the one before.
  nextRoom_ = std::min<size_t>(nextRoom_ * 2, 1 << 18);
  // What was left of the previous room is given up; it was too small for this block.
  room_ = reinterpret_cast<char*>(block + 1) + size;
  roomLeft_ = blockSize - size;
  return block + 1;
}

// The size must be the one given to Take, or the block lands in the list of another size.
void BlockMemory::Return(void* block, size_t size) {
  size = Round(size);
  if (!size) return;
  if (size <= kLargestSmall) {
    // The first bytes of a free block hold the pointer to the next free one of its size, which is
    // why sizes are rounded up to 8.
    std::memcpy(block, &free_[size / 8], sizeof(void*));
    free_[size / 8] = block;
    return;
  }
  Link* const link = static_cast<Link*>(block) - 1;
  if (link->next) link->next->previous = link->previous;
  (link->previous ? link->previous->next : large_) = link->next;
  std::free(link);
}

template <class Kind>
Kind* Nodes::New(Node::Kind kind, size_t extra) {
  // Take does not clear the memory; the braces do so for the node itself, but not for the extra
  // bytes behind it.
  auto* const node = new (memory_.Take(sizeof(Kind) + extra)) Kind{};
  node->kind = kind;
  return node;
}

Value Nodes::MakeReal(std::string_view digits) {
  syntax::Token const token = syntax::Lexer(digits).Next();
  // Only a number that the short form cannot hold costs a node, which keeps its digits as spelled.
  return ShortReal::Fits(token) ? Value::Real(ShortReal(token)) : Value(NewNumber(digits, true));
}

NumberNode* Nodes::NewNumber(std::string_view digits, bool isReal) {
  auto* const node = New<NumberNode>(Node::Kind::Number, digits.size());
  node->isReal = isReal;
  node->size = static_cast<uint32_t>(digits.size());
  std::memcpy(node + 1, digits.data(), digits.size());
  return node;
}

StringNode* Nodes::NewString(std::string_view bytes, bool isHex, std::string_view spelling) {
  if (bytes.size() > INT32_MAX || spelling.size() > INT32_MAX) Fail(EngineError::MemoryLimit);
  // Behind the node lie the bytes, a zero, and the spelling: "Hi" spelled as 4869 takes 2 + 1 + 4.
  // The zero is not part of either size, so Free adds it again.
  auto* const node = New<StringNode>(Node::Kind::String, bytes.size() + 1 + spelling.size());
  node->isHex = isHex;
  node->size = static_cast<uint32_t>(bytes.size());
  node->spelledSize = static_cast<uint32_t>(spelling.size());
  char* const place = reinterpret_cast<char*>(node + 1);
  if (!bytes.empty()) std::memcpy(place, bytes.data(), bytes.size());
  place[bytes.size()] = 0;
  if (!spelling.empty()) std::memcpy(place + bytes.size() + 1, spelling.data(), spelling.size());
  return node;
}

ArrayNode* Nodes::NewArray(size_t capacity) {
  if (capacity > kMostPlaces) Fail(EngineError::MemoryLimit);
  auto* const node = New<ArrayNode>(Node::Kind::Array);
  node->height = 1;
  node->capacity = static_cast<uint32_t>(capacity);
  node->items = capacity ? static_cast<Value*>(memory_.Take(capacity * sizeof(Value))) : nullptr;
  return node;
}

DictionaryNode* Nodes::NewDictionary(size_t capacity) {
  auto* const node = New<DictionaryNode>(Node::Kind::Dictionary);
  node->height = 1;
  if (capacity) Resize(*node, capacity);
  return node;
}

StreamNode* Nodes::NewStream(DictionaryNode* dictionary) {
  auto* const node = New<StreamNode>(Node::Kind::Stream);
  node->dictionary = dictionary;
  node->size = kUnknownSize;
  // One level more than what it holds, as an empty array or dictionary starts with 1.
  node->height = dictionary->height + 1;
  dictionary->parent = node;
  return node;
}

void Nodes::Free(Node* node) {
  switch (node->kind) {
    case Node::Kind::Number:
      return memory_.Return(node, sizeof(NumberNode) + static_cast<NumberNode*>(node)->size);
    case Node::Kind::String: {
      auto* const string = static_cast<StringNode*>(node);
      return memory_.Return(node, sizeof(StringNode) + string->size + 1 + string->spelledSize);
    }
    case Node::Kind::Array: {
      auto* const array = static_cast<ArrayNode*>(node);
      // Comes before the block is returned, since the next array may get the same address.
      searched.Forget(array);
      ReturnPlaces(*array);
      return memory_.Return(node, sizeof(ArrayNode));
    }
    case Node::Kind::Dictionary: {
      auto* const dictionary = static_cast<DictionaryNode*>(node);
      memory_.Return(dictionary->values, SizeOfPlaces(dictionary->capacity));
      return memory_.Return(node, sizeof(DictionaryNode));
    }
    case Node::Kind::Stream:
      return memory_.Return(node, sizeof(StreamNode));
  }
}

void Nodes::ReturnPlaces(ArrayNode const& array) {
  // The block begins where the free places do, not at the first item; capacity counts from the
  // first item on.
  uint32_t const ahead = RoomAhead(array);
  memory_.Return(array.items - ahead, (ahead + size_t{array.capacity}) * sizeof(Value));
}

void Nodes::MoveStart(ArrayNode& array, int32_t by) {
  // Reads the old number before `items` moves, since it lies right before the first item. With 3
  // free places, -1 leaves 2, raises the capacity by one and writes 2 into the new last free
  // place.
  int32_t const ahead = static_cast<int32_t>(RoomAhead(array)) + by;
  array.items += by;
  array.capacity -= by;
  array.hasRoomAhead = ahead > 0;
  if (ahead) array.items[-1] = Value::Integer(ahead);
}

void Nodes::Insert(ArrayNode& array, uint32_t index, Value value) {
  searched.NoteComing(array, value);
  bool isNearStart = index < array.size / 2;
  auto const hasRoom = [&](bool atStart) { return atStart ? array.hasRoomAhead : array.size < array.capacity; };
  if (!hasRoom(isNearStart)) {
    // With no room at either end, a failure to grow must reach the caller. Otherwise the room at
    // the far end will do, at the cost of moving more items.
    if (!hasRoom(!isNearStart)) {
      Grow(array, isNearStart);
    } else if (StatusOf([&] { Grow(array, isNearStart); }) != EngineError::None) {
      isNearStart = !isNearStart;  // without memory: an item that a failed change removed comes back
    }
  }
  if (isNearStart) {
    MoveStart(array, -1);
    std::copy(array.items + 1, array.items + index + 1, array.items);
  } else {
    std::copy_backward(array.items + index, array.end(), array.end() + 1);
  }
  array.items[index] = value;
  array.size++;
}

void Nodes::Grow(ArrayNode& array, bool atStart) {
  // Doubles the array, or adds 4 places to a short one: 3 items get 7 places, 10 get 20. All the
  // new room goes to the one end asked for.
  uint32_t const more = std::max<uint32_t>(4, array.size);
  size_t const capacity = size_t{array.size} + more;
  if (capacity > kMostPlaces) Fail(EngineError::MemoryLimit);
  ArrayNode const old = array;
  // If this raises an error, the array is still as it was.
  array.items = static_cast<Value*>(memory_.Take(capacity * sizeof(Value)));
  array.capacity = static_cast<uint32_t>(capacity);
  array.hasRoomAhead = false;
  if (atStart) MoveStart(array, static_cast<int32_t>(more));
  if (old.size) std::copy(old.begin(), old.end(), array.items);
  // Comes last, as the items and the number of free places are read from the old block.
  ReturnPlaces(old);
}

Value Nodes::Remove(ArrayNode& array, uint32_t index) {
  Value const value = array.items[index];
  bool const isNearStart = index < array.size / 2;
  if (isNearStart) {
    // The items move before the start does, because MoveStart writes its number into the place
    // that the first item leaves.
    std::copy_backward(array.items, array.items + index, array.items + index + 1);
    MoveStart(array, 1);
  } else {
    std::copy(array.items + index + 1, array.end(), array.items + index);
  }
  array.size--;
  return value;
}

Value* Nodes::Find(DictionaryNode const& dictionary, Atom key) {
  // Atom::None marks removed entries, so it must never match as a key.
  if (!dictionary.size || key == Atom::None) return nullptr;
  Atom const* const keys = dictionary.Keys();
  if (dictionary.capacity <= kLargestWithoutIndex) {
    for (uint32_t i = 0; i < dictionary.size; i++) {
      if (keys[i] == key) return &dictionary.values[i];
    }
    return nullptr;
  }
  uint32_t const* const index = IndexOf(dictionary);
  uint32_t const mask = dictionary.capacity * 2 - 1;
  for (uint32_t cell = FirstCell(dictionary, key); index[cell]; cell = (cell + 1) & mask) {
    if (keys[index[cell] - 1] == key) return &dictionary.values[index[cell] - 1];
  }
  return nullptr;
}

void Nodes::Add(DictionaryNode& dictionary, Atom key, Value value) {
  if (dictionary.size == dictionary.capacity) {
    auto const grow = [&] { Resize(dictionary, std::max<size_t>(4, size_t{dictionary.capacity} * 2)); };
    // A full dictionary with nothing removed has to grow. If more than a quarter is removed,
    // closing up is enough: 32 places with 9 removed stay 32, but with 8 they become 64.
    if (!dictionary.removed) {
      grow();
    } else if (dictionary.removed > dictionary.size / 4 || StatusOf(grow) != EngineError::None) {
      Resize(dictionary, dictionary.capacity);  // without memory: an entry that a failed change removed comes back
    }
  }
  uint32_t const place = dictionary.size++;
  dictionary.values[place] = value;
  dictionary.Keys()[place] = key;
  // The key is in its place by now, as AddToIndex needs it.
  if (dictionary.capacity > kLargestWithoutIndex) AddToIndex(dictionary, place);
}

void Nodes::MakeRoom(DictionaryNode& dictionary, size_t count) {
  // The size includes removed entries, so this may ask for more than needed, but not for less.
  size_t const wanted = dictionary.size + count;
  if (wanted > dictionary.capacity) Resize(dictionary, std::max(wanted, size_t{dictionary.capacity} * 2));
}

Value Nodes::Remove(DictionaryNode& dictionary, Atom key) {
  Value* const place = Find(dictionary, key);
  if (!place) return {};
  Value const value = *place;
  *place = {};
  uint32_t const number = static_cast<uint32_t>(place - dictionary.values);
  // Must come before the key is overwritten, which leads to the cell.
  if (dictionary.capacity > kLargestWithoutIndex) RemoveFromIndex(dictionary, number);
  dictionary.Keys()[number] = Atom::None;
  dictionary.removed++;
  return value;
}

// Leaves out the places of removed entries, and asks for no memory when the capacity stays.
void Nodes::Resize(DictionaryNode& dictionary, size_t capacity) {
  if (capacity > kMostPlaces) Fail(EngineError::MemoryLimit);
  if (capacity > kLargestWithoutIndex) {
    // Rounds up to a power of two, as FirstCell and the masks need: 33 gives 64, and 100 gives
    // 128.
    size_t power = kLargestWithoutIndex * 2;
    while (power < capacity) power *= 2;
    capacity = power;
  }
  DictionaryNode const old = dictionary;
  bool const moves = capacity != old.capacity;
  // Nothing has changed yet if this fails, so the dictionary keeps its entries.
  if (moves) dictionary.values = static_cast<Value*>(memory_.Take(SizeOfPlaces(static_cast<uint32_t>(capacity))));
  dictionary.capacity = static_cast<uint32_t>(capacity);
  dictionary.size = dictionary.removed = 0;
  bool const hasIndex = capacity > kLargestWithoutIndex;
  if (hasIndex) std::memset(IndexOf(dictionary), 0, 2 * capacity * sizeof(uint32_t));
  for (uint32_t i = 0; i < old.size; i++) {
    if (old.Keys()[i] == Atom::None) continue;
    // Without a move, old and new places are the same memory. The new place is never beyond i, so
    // no entry is overwritten before it has been read.
    uint32_t const place = dictionary.size++;
    dictionary.values[place] = old.values[i];
    dictionary.Keys()[place] = old.Keys()[i];
    if (hasIndex) AddToIndex(dictionary, place);
  }
  if (moves) memory_.Return(old.values, SizeOfPlaces(old.capacity));
}

bool IsSignature(DictionaryNode const& dictionary) { return Nodes::Find(dictionary, Names::ByteRange); }

uint64_t SizeOf(Value value) {
  Node const* const node = value.AsNode();
  if (!node) return sizeof(Value);
  // Every kind of node counts as much as a dictionary's, and free places are not counted: an array
  // of two integers gives one such node and two values.
  uint64_t size = sizeof(DictionaryNode);
  if (node->kind == Node::Kind::String) size += static_cast<StringNode const*>(node)->size;
  ForEachChild(node, [&size](Value child) { size += SizeOf(child); });
  return size;
}

}  // namespace objects
