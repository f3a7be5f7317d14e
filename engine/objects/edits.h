// What a new file has and its store has not, such as the date of the save. So a save that fails, or that only makes a
// copy, leaves no trace in the document.
//
//   Edits edits(store);
//   edits.Put(info, kModDate, NewString({}, now));
//   settings.edits = &edits;
//   auto const next = store.PrepareToMove(*file, WriteWhole(store, *file, settings));
//   edits.MakeRoom();
//   edits.Apply();
//   store.MoveTo(std::move(file), *next);  // unless it was only a copy
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/objects/value.h"

class Edits {
 public:
  explicit Edits(ObjectStore& store) : store_(store) {}
  ~Edits();
  Edits(Edits const&) = delete;
  Edits& operator=(Edits const&) = delete;

  // Sets an entry of an indirect dictionary or a stream. A null value removes the entry. The value is copied.
  void Put(QorObj dictionary, Atom key, QorObj value);
  void PutData(QorObj stream, std::string data);  // which no filter encodes

  // Makes the changes in the store, right before it goes on with the new file, which has the new data of streams. That
  // cannot fail once there is room for them.
  void MakeRoom();
  void Apply();

  // An edit as writers need it. Values are null for entries that are removed.
  struct Edit {
    std::vector<std::pair<Atom, objects::Value>> entries;
    std::optional<std::string> data;

    bool Has(Atom key) const;
  };
  void Put(EntryId entry, Atom key, objects::Value value);  // a copy of that value of the store
  Edit const* Find(EntryId entry) const;                    // null when it stays as it is
  std::unordered_map<EntryId, Edit> const& All() const { return edits_; }

 private:
  void TakeOver(EntryId entry, Atom key, objects::Value value);  // that lies nowhere else

  ObjectStore& store_;
  std::unordered_map<EntryId, Edit> edits_;
};
