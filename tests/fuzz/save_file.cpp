// Opens whatever bytes it gets as a document and saves it in one way after the other. What was written must open again.
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/thread.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/objects/writer.h"

namespace {

std::unique_ptr<File> NewFile() { return std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create); }

// Each time another object takes the place of the last one.
void Change(ObjectStore& store) {
  static Atom const key = MakeAtom("OwnEntry");
  Destroy(GetEntry(store.Catalog(), key));
  PutEntry(store.Catalog(), key, NewDictionary(store.Handle(), Indirect::Yes));
}

void MustOpen(File& file) {
  if (StatusOf([&] { ObjectStore::Open(file, Damage::Refuse); }) != EngineError::None) std::abort();
}

void Save(std::string_view bytes, unsigned way) {
  std::unique_ptr<File> file = NewFile();
  file->Write(0, bytes.data(), bytes.size());
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(std::move(file), Damage::Repair);
  if (store->IsLocked() && !store->Unlock("")) return;
  if (!IsDictionary(GetEntry(store->Catalog(), MakeAtom("Pages")))) return;

  Edits edits(*store);
  WriteSettings settings;
  settings.edits = &edits;
  settings.objectStreams = way & 1;
  settings.isLinearized = way & 2;
  if (way & 4) settings.encryption = store->FileEncryption();
  if (way & 8) Change(*store);
  file = NewFile();
  File& saved = *file;
  SavedFile facts = WriteWhole(*store, saved, settings);
  MustOpen(saved);
  edits.Apply();
  store->MoveTo(std::move(file), std::move(facts));
  for (int i = 0; i < 2; i++) {
    Change(*store);
    store->ContinueAfterAppend(WriteChanges(*store, saved, {}));
    MustOpen(saved);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (!IsThreadStarted()) StartThread({});
  std::string_view const bytes(reinterpret_cast<char const*>(data), size);
  for (size_t const way : {size_t{0}, size % 16}) {
    StatusOf([&] { Save(bytes, static_cast<unsigned>(way)); });
  }
  return 0;
}
