#include "engine/objects/watch.h"

#include "engine/objects/store_body.h"

ObjectWatch::ObjectWatch(StoreBody const* store)
    : store_(store ? store->number : 0), seen_(store ? store->changes.log.End() : 0) {}

ObjectWatch::ObjectWatch(QorObj object)
    : ObjectWatch([object] {
        StoreBody const* const store = objects::Locate(object).body;
        return store && !store->IsLoose() ? store : nullptr;
      }()) {}

bool ObjectWatch::IsFor(QorObj object) const {
  StoreBody const* const store = objects::Locate(object).body;
  return store && store->number == store_;
}

StoreBody* ObjectWatch::Store() const { return store_ ? StoreBody::Find(store_) : nullptr; }

void ObjectWatch::Add(QorObj object) {
  StoreBody* const store = Store();
  objects::Found const found = objects::Resolve(object);
  if (!store || found.body != store) return;
  EntryId entry = found.entry;
  if (entry == kNoEntry) {
    objects::Node const* node = found.value.AsNode();
    if (!node) return;
    while (node->parent) node = node->parent;
    if (!node->isRoot) return WatchCount(looseCount_, store->changes.LooseCount());
    entry = node->id;
  }
  Read(*store);  // what changed before
  store->entries[entry].isWatched = true;
  entries_.insert(entry);
}

void ObjectWatch::AddWithAll(QorObj object) {
  StoreBody* const store = Store();
  objects::Found const found = objects::Resolve(object);
  if (!store || found.body != store) return;
  Add(object);
  std::vector<objects::Value> waiting = {found.value};
  while (!waiting.empty()) {
    objects::Value const value = waiting.back();
    waiting.pop_back();
    objects::ForEachReference(value, [&](EntryId entry) {
      if (entries_.count(entry)) return;
      objects::Value const other = store->Read(entry);
      if (store->IsPage(other)) return;
      entries_.insert(entry);
      store->entries[entry].isWatched = true;
      waiting.push_back(other);
    });
  }
}

void ObjectWatch::AddAll() {
  if (StoreBody const* const store = Store()) WatchCount(count_, store->changes.Count());
}

// A change that was not accepted yet stays one.
void ObjectWatch::WatchCount(std::optional<uint64_t>& known, uint64_t count) {
  if (!known) known = count;
}

void ObjectWatch::Read(StoreBody const& store) {
  bool const isWhole = store.changes.log.Read(seen_, [this](EntryId entry) {
    if (entries_.count(entry)) changed_.push_back(entry);
  });
  if (!isWhole) changed_.assign(entries_.begin(), entries_.end());
}

bool ObjectWatch::HasChanged() {
  StoreBody const* const store = Store();
  if (!store || isNew_) return true;
  Read(*store);
  return !changed_.empty() || (count_ && *count_ != store->changes.Count()) ||
         (looseCount_ && *looseCount_ != store->changes.LooseCount());
}

void ObjectWatch::Accept() {
  isNew_ = false;
  StoreBody* const store = Store();
  if (!store) return;
  Read(*store);
  for (EntryId const entry : changed_) store->entries[entry].isWatched = true;
  changed_.clear();
  if (count_) count_ = store->changes.Count();
  if (looseCount_) looseCount_ = store->changes.LooseCount();
}

void ObjectWatch::Clear() {
  isNew_ = false;
  if (StoreBody const* const store = Store()) Read(*store);
  entries_.clear();
  changed_.clear();
  count_.reset();
  looseCount_.reset();
}

std::vector<QorObj> ObjectWatch::TakeChanges() {
  std::vector<QorObj> objects;
  if (HasChanged()) {
    if (StoreBody* const store = StoreBody::Find(store_)) {
      for (EntryId const entry : changed_) objects.push_back(store->HandOut(entry));
    }
  }
  Accept();
  return objects;
}
