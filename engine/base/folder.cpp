/*
 * Joins the folder's path to the name of each entry but "." and "..", then sorts, since readdir
 * promises no order.
 */
#include "engine/base/folder.h"

#include <dirent.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "engine/base/error.h"

std::vector<std::string> PathsIn(std::string const& folder) {
  struct Close {
    void operator()(DIR* opened) const { closedir(opened); }
  };
  std::unique_ptr<DIR, Close> const opened(opendir(folder.c_str()));
  // If this returns, the loop has nothing to read and the list stays empty.
  if (!opened) RequireAbsence(folder);
  std::vector<std::string> paths;
  while (dirent const* const entry = opened ? readdir(opened.get()) : nullptr) {
    std::string_view const name = entry->d_name;
    if (name != "." && name != "..") paths.push_back(folder + '/' + entry->d_name);
  }
  std::sort(paths.begin(), paths.end());
  return paths;
}
