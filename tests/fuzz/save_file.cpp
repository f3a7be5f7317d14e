// Opens whatever bytes it gets as a document, changes it, and saves it in one way after the other. What was written
// must open again without repair, and hold the same.
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/writing/writer.h"

namespace {

std::unique_ptr<File> NewFile() { return std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create); }

// All that can be reached from the catalog, as text. Objects have the numbers in which they are met.
class Contents {
 public:
  explicit Contents(ObjectStore& store) {
    Refer(store.Catalog());
    for (size_t i = 0; i < objects_.size(); i++) {
      text_ += "\n" + std::to_string(i) + ": ";
      AddValue(objects_[i]);
    }
  }

  std::string const& Text() const { return text_; }

 private:
  void Add(QorObj object) { IsIndirect(object) && !IsNull(object) ? Refer(object) : AddValue(object); }

  void Refer(QorObj object) {
    auto const [place, isNew] = numbers_.try_emplace(object.value, objects_.size());
    if (isNew) objects_.push_back(object);
    text_ += "#" + std::to_string(place->second) + " ";
  }

  void AddValue(QorObj object) {
    static Atom const length = MakeAtom("Length");
    ObjectType const type = TypeOf(object);
    switch (type) {
      case ObjectType::Integer:
      case ObjectType::Real:
      case ObjectType::Boolean:
        text_ += std::to_string(GetDouble(object) + GetBoolean(object)) + " ";
        break;
      case ObjectType::Name:
        text_.append("/").append(AtomText(GetName(object))) += " ";
        break;
      case ObjectType::String:
        text_.append("(").append(GetString(object)) += ") ";
        break;
      case ObjectType::Array:
        text_ += "[";
        for (int32_t i = 0; i < CountItems(object); i++) Add(GetItem(object, i));
        text_ += "]";
        break;
      case ObjectType::Stream:
        if (StatusOf([&] { AddData(*OpenStream(object, StreamMode::Stored)); }) != EngineError::None)
          text_ += "damaged";
        [[fallthrough]];
      case ObjectType::Dictionary:
        text_ += "<<";
        EnumerateEntries(object, [&](QorObj key, QorObj value) {
          if (IsNull(value) || (type == ObjectType::Stream && GetName(key) == length)) return true;
          AddValue(key);
          Add(value);
          return true;
        });
        text_ += ">>";
        break;
      default:
        text_ += "null ";
    }
  }

  void AddData(Reader& reader) {
    std::string const data = ReadAll(reader);
    text_ += std::to_string(data.size()) + " bytes " + std::to_string(std::hash<std::string>()(data));
  }

  std::string text_;
  std::vector<QorObj> objects_;
  std::unordered_map<uint64_t, size_t> numbers_;
};

// Each time another object takes the place of the last one.
void Change(ObjectStore& store) {
  static Atom const key = MakeAtom("OwnEntry");
  Destroy(GetEntry(store.Catalog(), key));
  PutEntry(store.Catalog(), key, NewDictionary(store.Handle(), Indirect::Yes));
}

void MustHold(File& file, ObjectStore& store) {
  IgnoreFailure([&] {
    std::unique_ptr<ObjectStore> saved;
    if (StatusOf([&] { saved = ObjectStore::Open(file, Damage::Refuse); }) != EngineError::None) std::abort();
    if (saved->IsLocked() && !saved->Unlock("")) std::abort();
    std::string const expected = Contents(store).Text(), found = Contents(*saved).Text();
    if (expected == found) return;
    std::cerr << "expected:" << expected << "\n\nfound:" << found << "\n";
    std::abort();
  });
}

void Save(std::string_view bytes, unsigned way) {
  std::unique_ptr<File> file = NewFile();
  file->Write(0, bytes.data(), bytes.size());
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(std::move(file), Damage::Repair);
  store->SuppressErrors(true);
  if (store->IsLocked() && !store->Unlock("")) return;
  if (!IsDictionary(GetEntry(store->Catalog(), MakeAtom("Pages")))) return;

  Contents const all(*store);  // Damage that shows itself while a file is written could give it parts of two versions.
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
  edits.Apply();
  MustHold(saved, *store);
  store->MoveTo(std::move(file), std::move(facts));
  for (int i = 0; i < 2; i++) {
    Change(*store);
    store->ContinueAfterAppend(WriteChanges(*store, saved, {}));
    MustHold(saved, *store);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (!IsThreadStarted()) StartThread({});
  Part<Switches>().damage = Damage::Guess;  // as files are written
  std::string_view const bytes(reinterpret_cast<char const*>(data), size);
  for (size_t const way : {size_t{0}, size % 16}) {
    IgnoreFailure([&] { Save(bytes, static_cast<unsigned>(way)); });
  }
  return 0;
}
