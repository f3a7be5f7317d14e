// Tells a cache whether the objects that it rests on have changed.
#pragma once

#include <unordered_set>
#include <vector>

#include "engine/objects/store.h"

class ObjectWatch {
 public:
  explicit ObjectWatch(ObjectStore& store);

  void Add(QorObj object);  // a direct object: the indirect one that it lies in
  bool HasChanged();        // since it was added
  void Accept();            // the changes so far are known
  void Clear();

 private:
  ObjectStore::Body& store_;
  std::unordered_set<EntryId> entries_;
  size_t seen_;  // of the store's watched changes
  std::vector<EntryId> changed_;
};
