#include "engine/objects/whole_objects.h"

#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"

namespace objects {

Value ValueOf(QorObj object) { return Resolve(object).value; }
Value Follow(ObjectStore& store, Value value) { return store.Inside().Follow(value); }

Value Look(ObjectStore& store, DictionaryNode const& dictionary, Atom key) {
  return store.Inside().Look(dictionary, key);
}

std::vector<Value> ListOf(ObjectStore& store, DictionaryNode const& dictionary, Atom key) {
  return ListOf(store.Inside(), Nodes::Find(dictionary, key));
}

uint64_t MostStored(ObjectStore& store, StreamNode const& stream) {
  return stream.data ? stream.data->Stored()->size : store.Inside().SizeInFile(stream);
}

bool HasNoLists(ObjectStore& store) { return store.Inside().hasNoLists; }

std::optional<SavedObject> PlaceInFile(ObjectStore& store, EntryId id) {
  Entry const& entry = store.Inside().entries[id];
  uint64_t const start = store.Facts().start;
  if (entry.state == Entry::State::InObjectStream) {
    return SavedObject{id, entry.number, entry.generation, entry.stream, true, entry.index, {}};
  }
  if (entry.state != Entry::State::InFile || entry.position < start) return std::nullopt;
  return SavedObject{id, entry.number, entry.generation, entry.position - start, false, 0, {}};
}

uint32_t EndInFile(ObjectStore& store) { return store.Inside().entries.EndInFile(); }
void MendReferences(ObjectStore& store) { store.Inside().MendReferences(); }

}  // namespace objects
