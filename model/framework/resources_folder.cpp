/*
 * Finds the Resources folder, beside the library or two levels above it, and remembers the outcome
 * in one atomic for all threads.
 */
#include "framework/resources_folder.h"

#include <atomic>
#include <filesystem>

#include "platform/system.h"

namespace {

enum class Layout { Unknown, Beside, TwoLevelsAbove };

std::atomic<Layout> layout{Layout::Unknown};

}  // namespace

WString ModuleDirectory() { return StringToWString(LibraryDirectory()); }

WString FindResourcesFolder() {
  if (layout == Layout::Unknown) DecideResourcesLayout();
  return ModuleDirectory() + (layout == Layout::Beside ? u"Resources/" : u"../../Resources/");
}

void DecideResourcesLayout() {
  std::error_code ignored;
  // A failed check counts as no folder beside the library.
  bool const isBeside = std::filesystem::is_directory(LibraryDirectory() + "Resources", ignored);
  layout = isBeside ? Layout::Beside : Layout::TwoLevelsAbove;
}
