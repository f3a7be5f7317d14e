// What the object store does with a file, for measuring and looking into damaged files:
//   objects count FILE    opens it and reads the number of pages
//   objects pages FILE    walks the page tree
//   objects all FILE      reads every object
//   objects show FILE     prints every object
//   objects write FILE TARGET [packed|linearized]
//   objects append FILE   appends one change
#include <cstdio>
#include <cstring>
#include <string>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/writing/spelling.h"
#include "engine/writing/writer.h"

namespace {

int CountPages(QorObj node, int levels) {
  static Atom const kids = MakeAtom("Kids");
  QorObj const list = GetEntry(node, kids);
  if (!IsArray(list) || levels > 50) return 1;
  int pages = 0;
  for (int32_t i = 0; i < CountItems(list); i++) pages += CountPages(GetItem(list, i), levels + 1);
  return pages;
}

struct Rules : SpellingRules {
  explicit Rules(ObjectStore const& store) : store(store) {}
  void SpellReference(EntryId entry, std::string& text) const override {
    text += std::to_string(store.NumberOf(entry)) + " " + std::to_string(store.GenerationOf(entry)) + " R";
  }
  ObjectStore const& store;
};

void Write(ObjectStore& store, char const* target, std::string const& how) {
  FileFacts const& facts = store.Facts();
  WriteSettings settings;
  settings.major = facts.major;
  settings.minor = facts.minor;
  settings.objectStreams = how == "packed";
  settings.isLinearized = how == "linearized";
  settings.encryption = store.FileEncryption();
  std::unique_ptr<File> const file = File::OpenOnDisk(target, FileOpenMode::Create);
  WriteWhole(store, *file, settings);
  file->Close();
}

void Append(ObjectStore& store, char const* path) {
  PutEntry(store.Catalog(), MakeAtom("Changed"), NewBoolean({}, true));
  std::unique_ptr<File> const file = File::OpenOnDisk(path, FileOpenMode::Write);
  WriteChanges(store, *file, {});
  file->Close();
}

int Run(std::string const& what, char const* path, char const* target, char const* how) {
  auto const store = ObjectStore::Open(File::OpenOnDisk(path, FileOpenMode::Read), Damage::Repair);
  if (store->IsLocked() && !store->Unlock("")) Fail(EngineError::PasswordNeeded);
  store->SuppressErrors(true);
  if (what == "count") {
    std::printf("%d\n", GetInteger(GetEntry(GetEntry(store->Catalog(), MakeAtom("Pages")), MakeAtom("Count"))));
    return 0;
  }
  if (what == "pages") {
    std::printf("%d\n", CountPages(GetEntry(store->Catalog(), MakeAtom("Pages")), 0));
    return 0;
  }
  if (what == "write") return Write(*store, target, how), 0;
  if (what == "append") return Append(*store, path), 0;
  size_t count = 0;
  for (EntryId entry = 1; entry < store->EntryCount(); entry++) {
    objects::Value const value = store->ValueOf(entry);
    if (value.IsNull()) continue;
    count++;
    if (what != "show") continue;
    std::string text;
    Spell(value, Rules(*store), text);
    std::printf("%u %u obj %s\n", store->NumberOf(entry), store->GenerationOf(entry), text.c_str());
  }
  for (ObjectStore::RecordedError const& error : store->Errors()) std::fprintf(stderr, "%s\n", error.text.c_str());
  std::printf("%zu objects\n", count);
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 3 || (!std::strcmp(arguments[1], "write") && count < 4)) {
    std::fprintf(stderr, "objects count|pages|all|show|write|append FILE [TARGET [packed|linearized]]\n");
    return 2;
  }
  StartThread({});
  Part<Switches>().damage = Damage::Guess;
  try {
    return Run(arguments[1], arguments[2], count > 3 ? arguments[3] : "", count > 4 ? arguments[4] : "");
  } catch (CoreError const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
