#include "engine/objects/whole_objects.h"

#include <algorithm>

#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/syntax/characters.h"

namespace objects {

Value ValueOf(QorObj object) { return Resolve(object).value; }
Value Follow(ObjectStore& store, Value value) { return store.Inside().Follow(value); }

Value Look(ObjectStore& store, DictionaryNode const& dictionary, Atom key) {
  return store.Inside().Look(dictionary, key);
}

std::vector<Value> ListOf(ObjectStore& store, DictionaryNode const& dictionary, Atom key) {
  return ListOf(store.Inside(), Nodes::Find(dictionary, key));
}

uint64_t MostStored(ObjectStore& store, StreamNode const& stream) { return MostStored(store.Inside(), stream); }

bool HasNoLists(ObjectStore& store) { return store.Inside().hasNoLists || store.Facts().hasOldRest; }
bool IsUnsaved(ObjectStore& store, EntryId id) {
  Entry const& entry = store.Inside().entries[id];
  return entry.state == Entry::State::Changed && (entry.isListed || !entry.wasSaved);
}
uint32_t EndInFile(ObjectStore& store) { return store.Inside().entries.EndInFile(); }
void MendReferences(ObjectStore& store) { store.Inside().MendReferences(); }

// Deflate makes a thousandth of texts that repeat themselves, but few documents have very much of that.
uint64_t MostPackedMemory(uint64_t fileSize) { return (uint64_t{1} << 28) + 64 * fileSize; }

// A short text can hold very many containers: "[]" alone becomes 40 bytes. A string takes as much as its letters.
uint64_t PackedMemoryFor(std::string_view object) {
  constexpr uint64_t kPlace = 16, kPerToken = 16, kPerNode = 56, kUsual = 2048;
  uint64_t tokens = 0, nodes = 0;
  bool wasSpace = true;
  int level = 0;  // within a string
  for (size_t i = 0; i < object.size(); i++) {
    char const c = object[i];
    if (level) {
      level += (c == '(') - (c == ')');
      i += c == '\\';
      continue;
    }
    bool const isSpace = syntax::IsSpace(c), isNode = c == '(' || c == '[' || c == '<';
    level = c == '(';
    nodes += isNode;
    tokens += wasSpace && !isSpace && !isNode;
    wasSpace = isSpace;
  }
  uint64_t const beside = tokens * kPerToken + nodes * kPerNode;
  return kPlace + object.size() + beside - std::min(beside, kUsual);
}

}  // namespace objects
