// The values behind objects, for those who print, copy or save them whole, and what else they need to know of the
// store.
//
//   Spell(objects::ValueOf(object), rules, text);
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/api/types.h"
#include "engine/objects/store.h"
#include "engine/objects/value.h"

namespace objects {

Value ValueOf(QorObj object);                   // read if need be; null when it has gone
Value Follow(ObjectStore& store, Value value);  // what a reference leads to; others as they are
// The value of an entry, or null; and the values of one that has an array of them, or a single one.
Value Look(ObjectStore& store, DictionaryNode const& dictionary, Atom key);
std::vector<Value> ListOf(ObjectStore& store, DictionaryNode const& dictionary, Atom key);

// ObjectStore::StoredSize, or a little more, without decrypting the data.
uint64_t MostStored(ObjectStore& store, StreamNode const& stream);

// Whether the file could only be opened repaired, so that it must be written anew. Damage that shows itself later must
// not count: else whether changes can be appended would depend on what has been read.
bool HasNoLists(ObjectStore& store);
bool IsUnsaved(ObjectStore& store, EntryId entry);  // and not just in memory because the file was repaired meanwhile
uint32_t EndInFile(ObjectStore& store);             // all numbers that the file knows are smaller
constexpr uint32_t kHighestNumber = 8'388'607;      // that other programs accept
void MendReferences(ObjectStore& store);            // if what was read of the cross-reference data proved to be damaged

// What the objects of object streams may take in memory once they are read: a small file could fill it. That is not
// enough memory, and no damage. Writers pack less than half as much, so that readers never refuse it.
uint64_t MostPackedMemory(uint64_t fileSize);
uint64_t PackedMemoryFor(std::string_view object);  // its text

}  // namespace objects
