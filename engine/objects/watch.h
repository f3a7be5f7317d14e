// Tells a cache whether the objects that it rests on have changed. This is how to hear of changes, whoever made them.
//
//   if (!watch_.HasChanged()) return widths_;
//   watch_ = ObjectWatch(font);
//   watch_.Add(font);
//   widths_ = ReadWidths(font);
//   watch_.Accept();  // after a failure on the way, it is read again
//   return widths_;
#pragma once

#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "engine/objects/change_log.h"
#include "engine/objects/store.h"

class ObjectWatch {
 public:
  ObjectWatch() : ObjectWatch(nullptr) {}  // for later
  explicit ObjectWatch(ObjectStore& store) : ObjectWatch(&store.Inside()) {}
  explicit ObjectWatch(QorObj object);  // for objects of the same store; in none yet: they count as changed

  bool IsFor(QorObj object) const;  // whether the object is of that store

  // An indirect object, with all that lies in it but for what it refers to. A direct object stands for the indirect one
  // that it lies in.
  void Add(QorObj object);
  void AddWithAll(QorObj object);  // that it refers to, but for pages
  void AddAll();                   // the objects of the store, old and new ones

  // Any of them, since it was added. Also true as long as nobody has looked, that is, before the first Accept or Clear,
  // and when the store has gone.
  bool HasChanged();
  void Accept();  // the changes so far are known
  void Clear();

  // The objects that were added and have changed, some maybe more than once. Their changes are known then.
  std::vector<QorObj> TakeChanges();

 private:
  explicit ObjectWatch(ObjectStore::Body const* store);
  ObjectStore::Body* Store() const;  // null when it has gone
  void Read(ObjectStore::Body const& store);
  static void WatchCount(std::optional<uint64_t>& known, uint64_t count);

  bool isNew_ = true;
  uint32_t store_;  // its number; 0: none
  std::unordered_set<EntryId> entries_;
  objects::ChangeLog::Position seen_;
  std::vector<EntryId> changed_;  // and not accepted
  // Counts of all changes, and of those to direct objects that lie nowhere, if any of these are watched.
  std::optional<uint64_t> count_, looseCount_;
};
