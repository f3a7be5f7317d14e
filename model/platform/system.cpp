#include "platform/system.h"

#include <dlfcn.h>
#include <syslog.h>

#include <filesystem>

namespace {

std::string FindLibraryDirectory() {
  Dl_info info;
  if (!dladdr(reinterpret_cast<void*>(&FindLibraryDirectory), &info)) return "./";
  std::error_code ignored;
  return std::filesystem::absolute(info.dli_fname, ignored).parent_path() / "";
}

// Never destroyed: threads may still run when the process ends.
std::string const& libraryDirectory = *new std::string(FindLibraryDirectory());

}  // namespace

std::string const& LibraryDirectory() { return libraryDirectory; }

// The identity given to openlog belongs to the program, so the source stands in the text.
void WriteSystemLog(char const* source, std::string const& line) {
  syslog(LOG_USER | LOG_ERR, "%s: %s", source, line.c_str());
}
