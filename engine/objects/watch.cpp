#include "engine/objects/watch.h"

#include "engine/objects/store_body.h"

ObjectWatch::ObjectWatch(ObjectStore& store) : store_(store.Inside()), seen_(store_.watchedChanges.size()) {}

void ObjectWatch::Add(QorObj object) {
  objects::Found const found = objects::Resolve(object);
  if (found.body != &store_) return;
  EntryId entry = found.entry;
  if (entry == kNoEntry) {
    objects::Node const* node = found.value.AsNode();
    while (node && node->parent) node = node->parent;
    if (!node || !node->isRoot) return;
    entry = node->id;
  }
  HasChanged();  // notes what changed before
  store_.entries[entry].isWatched = true;
  entries_.insert(entry);
}

bool ObjectWatch::HasChanged() {
  for (; seen_ < store_.watchedChanges.size(); seen_++) {
    EntryId const entry = store_.watchedChanges[seen_];
    if (entries_.count(entry)) changed_.push_back(entry);
  }
  return !changed_.empty();
}

void ObjectWatch::Accept() {
  HasChanged();
  for (EntryId const entry : changed_) store_.entries[entry].isWatched = true;
  changed_.clear();
}

void ObjectWatch::Clear() {
  HasChanged();
  entries_.clear();
  changed_.clear();
}
