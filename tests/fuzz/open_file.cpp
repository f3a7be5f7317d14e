// Opens whatever bytes it gets as a document, reads all of it, changes and copies some of it.
#include <cstdint>
#include <string_view>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/objects/raw.h"
#include "engine/objects/store.h"
#include "engine/objects/value.h"

namespace {

// The first bytes of a stream are enough.
void ReadSome(QorObj stream) {
  char buffer[4096];
  std::unique_ptr<Reader> const reader = OpenStream(stream, StreamMode::Decoded);
  for (int i = 0; i < 16 && reader->Read(buffer, sizeof buffer); i++) continue;
}

void Use(ObjectStore& store, ObjectStore& target) {
  RawObject raw;
  EntryId const count = store.EntryCount();
  for (EntryId entry = 1; entry < count; entry++) {
    store.ReadRaw(entry, raw);
    store.ValueOf(entry);
  }
  for (QorObj const object : store.IndirectObjects()) {
    if (TypeOf(object) == ObjectType::Stream) {
      try {
        ReadSome(object);
      } catch (CoreError const&) {
      }
    }
    EnumerateEntries(object, [&](QorObj key, QorObj value) {
      GetHash(value);
      if (GetNumber(object) % 3 == 0) PutEntry(object, GetName(key), NewArray({}));
      return true;
    });
    if (GetNumber(object) % 5 == 0) Destroy(object);
  }
  Copy(store.Catalog(), target.Handle(), Indirect::Yes);
}

void Open(std::string_view bytes, Damage damage) {
  auto file = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  file->Write(0, bytes.data(), bytes.size());
  try {
    auto const store = ObjectStore::Open(std::move(file), damage);
    store->SuppressErrors(true);
    if (store->IsLocked() && !store->Unlock("")) return;
    Use(*store, *ObjectStore::Create());
  } catch (CoreError const&) {
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (!IsThreadStarted()) StartThread({});
  std::string_view const bytes(reinterpret_cast<char const*>(data), size);
  Part<Switches>().damage = size % 2 ? Damage::Guess : Damage::Repair;
  Open(bytes, Damage::Repair);
  if (size % 4 == 0) Open(bytes, Damage::Refuse);
  return 0;
}
