#include "engine/objects/users.h"

#include <algorithm>
#include <unordered_set>

#include "engine/base/error.h"
#include "engine/objects/damage.h"
#include "engine/objects/held_object.h"
#include "engine/objects/store_body.h"
#include "engine/objects/user_table.h"

namespace objects {

std::vector<EntryId> UserTable::UsersOf(EntryId target) {
  Refresh();
  std::vector<EntryId> users;
  auto const add = [&](Use const& use) {
    bool const isThere = !use.user || body_.entries[use.user].IsInUse();
    if (use.target == target && isThere && IsCurrent(use)) users.push_back(use.user);
  };
  auto const sortedEnd = uses_.begin() + sorted_;
  auto const [first, last] = std::equal_range(uses_.begin(), sortedEnd, Use{target, 0, 0});
  std::for_each(first, last, add);
  std::for_each(sortedEnd, uses_.end(), add);
  std::sort(users.begin(), users.end());
  users.erase(std::unique(users.begin(), users.end()), users.end());
  return users;
}

void UserTable::Refresh() {
  std::vector<EntryId> changed;
  if (!body_.changes.log.Read(seen_, [&](EntryId id) { changed.push_back(id); })) {
    changed.clear();
    uses_.clear();
    sorted_ = end_ = 0;
  }
  body_.entries.AskForAll();
  body_.MendReferences();
  for (EntryId const id : changed) {
    if (id < end_) Read(id, ++readings_[id]);
  }
  while (end_ < body_.entries.Count()) {
    EntryId const id = end_++;
    Read(id, ReadingOf(id));
  }
  // A few may stay behind the others. They are looked through each time.
  if (uses_.size() - sorted_ < 1000 + sorted_ / 100) return;
  auto const drop = [this](size_t first, size_t last) {
    auto const isOld = [this](Use const& use) { return !IsCurrent(use); };
    uses_.erase(std::remove_if(uses_.begin() + first, uses_.begin() + last, isOld), uses_.begin() + last);
  };
  drop(sorted_, uses_.size());
  std::sort(uses_.begin() + sorted_, uses_.end());
  size_t const added = uses_.size() - sorted_;
  drop(0, sorted_);
  std::inplace_merge(uses_.begin(), uses_.end() - added, uses_.end());
  sorted_ = uses_.size();
}

void UserTable::Read(EntryId user, uint32_t reading) {
  body_.entries[user].isWatched = true;
  if (user && !body_.entries[user].IsInUse()) return;
  auto const add = [&](EntryId target) { uses_.push_back({target, user, reading}); };
  if (ReadRaw(user)) {
    for (RawMark const& mark : raw_.marks) {
      if (mark.kind != RawMark::Kind::String && mark.target != kNoEntry) add(mark.target);
    }
    return;
  }
  MeetsDamage([&] { ForEachReference(body_.Read(user), add); });  // what nobody can read refers to nothing
}

bool UserTable::ReadRaw(EntryId user) {
  Tolerance const tolerance(body_, Damage::Accept);  // what is lost must not hide the rest
  return body_.ReadRaw(user, raw_);
}

// Only what has changed can refer to an object that was never in a file.
static std::vector<EntryId> UsersOfNew(StoreBody& body, EntryId target) {
  std::vector<EntryId> users;
  for (EntryId const user : body.changes.Entries()) {
    if (user && !body.entries[user].IsInUse()) continue;
    bool isUser = false;
    ForEachReference(body.Read(user), [&](EntryId id) { isUser = isUser || id == target; });
    if (isUser) users.push_back(user);
  }
  std::sort(users.begin(), users.end());
  return users;
}

static std::vector<EntryId> UsersOf(StoreBody& body, EntryId target) {
  constexpr size_t kFew = 1000;  // are read sooner than the file
  if (!body.users && body.entries[target].isNew && body.changes.Entries().size() < kFew)
    return UsersOfNew(body, target);
  if (!body.users) body.users = std::make_unique<UserTable>(body);
  return body.users->UsersOf(target);
}

}  // namespace objects

std::vector<QorObj> UsersOf(QorObj object) {
  objects::Place const place = objects::Locate(object);
  if (place.entry == kNoEntry) {
    objects::Node const* root = place.body ? objects::Resolve(object).value.AsNode() : nullptr;
    while (root && root->parent) root = root->parent;
    return root && root->isRoot ? std::vector<QorObj>{place.body->HandOut(EntryId{root->id})} : std::vector<QorObj>();
  }
  std::vector<QorObj> users;
  for (EntryId const user : objects::UsersOf(*place.body, place.entry)) users.push_back(place.body->HandOut(user));
  return users;
}

std::vector<QorObj> LastingIn(ObjectStore& store) {
  std::unordered_set<uint64_t> known;
  std::vector<QorObj> objects;
  for (LastingObject const* const lasting : store.Inside().lasting) {
    if (known.insert(lasting->Get().value).second) objects.push_back(lasting->Get());
  }
  return objects;
}
