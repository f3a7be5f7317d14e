#include "engine/objects/temporary_store.h"

#include "engine/base/thread.h"
#include "engine/objects/store_body.h"

namespace {

struct Temporary : ThreadPart {
  Temporary() { store->Inside().isTemporary = true; }
  std::unique_ptr<ObjectStore> const store = ObjectStore::Create();
};

}  // namespace

ObjectStore& TemporaryStore() { return *Part<Temporary>().store; }
