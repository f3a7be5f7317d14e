// What the object store reads of a file, for looking into damaged ones:
//   objects pages FILE    walks the page tree
//   objects all FILE      reads every object
//   objects show FILE     prints every object
#include <cstdio>
#include <string>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/writing/spelling.h"

namespace {

// Opens a file with repair switched on, then either counts the leaves of its page tree or goes
// through all entries by number, reading each value and perhaps spelling it out. Pages are counted
// by descending from the catalog, not by believing the /Count entries. A node without an array of
// kids is one page; so is whatever lies more than 50 levels deep, which ends the descent in a tree
// that contains itself.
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
  // Values refer to others by entry, while the file's own notation wants number and generation,
  // such as "7 0 R".
  void SpellReference(EntryId entry, std::string& text) const override {
    text += std::to_string(store.NumberOf(entry)) + " " + std::to_string(store.GenerationOf(entry)) + " R";
  }
  ObjectStore const& store;
};

int Run(std::string const& what, char const* path) {
  auto const store = ObjectStore::Open(File::OpenOnDisk(path, FileOpenMode::Read), Damage::Repair);
  if (store->IsLocked() && !store->Unlock("")) Fail(EngineError::PasswordNeeded);
  store->SuppressErrors(true);
  if (what == "pages") {
    std::printf("%d\n", CountPages(GetEntry(store->Catalog(), MakeAtom("Pages")), 0));
    return 0;
  }
  size_t count = 0;
  for (EntryId entry = 1; entry < store->EntryCount(); entry++) {
    objects::Value const value = store->ValueOf(entry);
    // Null entries are neither counted nor printed, so the total can be less than the number of
    // entries.
    if (value.IsNull()) continue;
    count++;
    if (what != "show") continue;
    std::string text;
    Spell(value, Rules(*store), text);
    std::printf("%u %u obj %s\n", store->NumberOf(entry), store->GenerationOf(entry), text.c_str());
  }
  // Comes after the loop, since reading the values may record errors, too.
  for (ObjectStore::RecordedError const& error : store->Errors()) std::fprintf(stderr, "%s\n", error.text.c_str());
  std::printf("%zu objects\n", count);
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 3) {
    std::fprintf(stderr, "objects pages|all|show FILE\n");
    return 2;
  }
  StartThread({});
  Part<Switches>().damage = Damage::Guess;
  try {
    return Run(arguments[1], arguments[2]);
  } catch (CoreError const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
