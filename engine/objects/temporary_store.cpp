#include "engine/objects/temporary_store.h"

#include "engine/base/thread.h"

ObjectStore& TemporaryStore() {
  struct Holder : ThreadPart {
    std::unique_ptr<ObjectStore> const store = ObjectStore::Create();
  };
  return *Part<Holder>().store;
}
