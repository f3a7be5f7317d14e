// The start-up exports.
#include <sys/stat.h>

#include <filesystem>

#include "engine/api/core.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"

#define FILLER(name) void Fill##name##Slots();
#include "engine/slot_fillers.inc"
#undef FILLER

// Statics are never destroyed: threads may still work, and finalisers run, while the process ends.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }

namespace {

void FillTables() {
  [[maybe_unused]] static bool const areFilled = [] {
    FillMissingSlots();
#define FILLER(name) Fill##name##Slots();
#include "engine/slot_fillers.inc"
#undef FILLER
    return true;
  }();
}

// The program may change its own folder later.
std::string Folder(char16_t const* path) {
  if (!path || !*path) return {};
  std::string folder = std::filesystem::absolute(PathToUtf8(path)).lexically_normal();
  while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
  return folder;
}

std::vector<std::string> Folders(char16_t const* const* paths, uint32_t count) {
  std::vector<std::string> folders;
  for (uint32_t i = 0; i < count; i++) folders.push_back(Folder(paths[i]));
  return folders;
}

void CheckResource(std::string const& folder) {
  struct stat status;
  if (stat(folder.c_str(), &status) || !S_ISDIR(status.st_mode)) Fail(EngineError::ResourcesMissing);
}

}  // namespace

int32_t VXKLInit(CoreStartRecord const* record) {
  EngineError const status = StatusOf([&] {
    if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
    FillTables();
    StartOptions options;
    options.fontDirectories = Folders(record->fontDirectories, record->fontDirectoryCount);
    options.cmapDirectory = Folder(record->cmapDirectory);
    options.unicodeDirectory = Folder(record->unicodeDirectory);
    options.profileDirectories = Folders(record->profileDirectories, record->profileDirectoryCount);

    // Of the fonts' directories only the first is the engine's own; the others may come and go.
    if (!options.fontDirectories.empty()) CheckResource(options.fontDirectories[0]);
    CheckResource(options.cmapDirectory);
    CheckResource(options.unicodeDirectory);
    for (std::string const& folder : options.profileDirectories) CheckResource(folder);
    StartThread(std::move(options));
  });
  return static_cast<int32_t>(status);
}

int32_t VXKLInitThreadLocalData(uint32_t* key, uint32_t size) {
  if (!key || size > sizeof(CoreThreadBlock) || !IsThreadStarted()) return 0;
  uint32_t const own = ResetCallersBlock();
  // Other threads read it without a lock.
  if (__atomic_load_n(key, __ATOMIC_RELAXED) != own) __atomic_store_n(key, own, __ATOMIC_RELAXED);
  return 1;
}

void const* VXKLGetCoreHFT() {
  FillTables();
  return TableOf(Table::Core);
}
