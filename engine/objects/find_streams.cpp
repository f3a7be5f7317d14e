/*
 * Looks for streams with a cheap text search in the first 400 bytes of each object that lies in
 * the file, and hands out only those that pass. Changed objects skip that search.
 */
#include "engine/objects/find_streams.h"

#include <string>

#include "engine/objects/object.h"
#include "engine/objects/store_body.h"

std::vector<QorObj> FindStreams(ObjectStore& store, Atom key, EntryId& next) {
  using State = objects::Entry::State;
  constexpr size_t kStart = 400;  // bytes
  StoreBody& body = store.Inside();
  std::string const name = '/' + std::string(AtomText(key));
  std::vector<QorObj> found;
  if (next <= 1) store.ReadAllReferences();
  for (; next < body.entries.Count(); next++) {
    objects::Entry const& entry = body.entries[next];
    if (entry.state != State::InFile && entry.state != State::Changed) continue;  // object streams have none
    if (entry.state == State::InFile) {
      std::string_view const text = body.file->View(entry.position, kStart).substr(0, kStart);
      // A hit proves little: a search for /W also finds /Width. So HasEntry decides below.
      if (text.find(name) == text.npos || text.find("stream") == text.npos) continue;
    }
    QorObj const object = body.HandOut(next);
    if (TypeOf(object) == ObjectType::Stream && HasEntry(object, key)) found.push_back(object);
  }
  return found;
}
