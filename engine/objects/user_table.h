// All references of a store, the other way round: from an object to its users (users.h). Only for this folder.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/objects/change_log.h"
#include "engine/objects/raw.h"
#include "engine/objects/store.h"

namespace objects {

class UserTable {
 public:
  explicit UserTable(ObjectStore::Body& body) : body_(body) {}
  std::vector<EntryId> UsersOf(EntryId target);

 private:
  struct Use {
    EntryId target, user;
    uint32_t reading;  // of the user
    friend bool operator<(Use const& a, Use const& b) { return a.target < b.target; }
  };

  void Refresh();
  void Read(EntryId user, uint32_t reading);
  bool ReadRaw(EntryId user);
  uint32_t ReadingOf(EntryId user) const {
    auto const found = readings_.find(user);
    return found == readings_.end() ? 0 : found->second;
  }
  bool IsCurrent(Use const& use) const { return use.reading == ReadingOf(use.user); }

  ObjectStore::Body& body_;
  ChangeLog::Position seen_ = 0;
  EntryId end_ = 0;                                 // all below were read
  std::unordered_map<EntryId, uint32_t> readings_;  // how often users were read again
  std::vector<Use> uses_;                           // those of older readings do not count
  size_t sorted_ = 0;                               // of them, from the first
  RawObject raw_;
};

}  // namespace objects
