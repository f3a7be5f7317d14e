#include "engine/objects/temporary_store.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/thread.h"
#include "engine/base/works.h"
#include "engine/objects/store_body.h"

namespace {

// Numbers of objects are never used again, so that a store cannot serve a thread for ever.
struct TemporaryStores : ThreadPart {
  std::unique_ptr<ObjectStore> current;
  std::vector<std::unique_ptr<ObjectStore>> older;  // somebody still holds something there
};

bool IsHeld(std::unique_ptr<ObjectStore> const& store) {
  StoreBody const& body = store->Inside();
  // Its own document would keep it for ever, with what waits there to be written and with its caches.
  if (body.beforeCopying) Works(body.beforeCopying);
  if (body.beforeSweeping) body.beforeSweeping();
  return body.HasOwned();
}

}  // namespace

ObjectStore& TemporaryStore() {
  std::unique_ptr<ObjectStore>& current = Part<TemporaryStores>().current;
  if (!current) {
    current = ObjectStore::Create();
    current->Inside().isTemporary = true;
  }
  return *current;
}

void RenewTemporaryStore() {
  constexpr EntryId kManyEntries = 1 << 16;
  auto& [current, older] = Part<TemporaryStores>();
  if (current && current->EntryCount() > kManyEntries) older.push_back(std::move(current));
  older.erase(std::partition(older.begin(), older.end(), IsHeld), older.end());
}
