#include "engine/base/folder.h"

#include <dirent.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <new>
#include <string_view>

std::vector<std::string> PathsIn(std::string const& folder) {
  struct Close {
    void operator()(DIR* opened) const { closedir(opened); }
  };
  std::unique_ptr<DIR, Close> const opened(opendir(folder.c_str()));
  if (!opened && errno == ENOMEM) throw std::bad_alloc();
  std::vector<std::string> paths;
  while (dirent const* const entry = opened ? readdir(opened.get()) : nullptr) {
    std::string_view const name = entry->d_name;
    if (name != "." && name != "..") paths.push_back(folder + '/' + entry->d_name);
  }
  std::sort(paths.begin(), paths.end());
  return paths;
}
