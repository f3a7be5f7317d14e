// Shows what the library can do, by itself or with a FILE.
#include <cstdio>

#include "framework/exceptions.h"
#include "framework/library.h"

namespace {

// Prints the library's versions and directories in two columns, then throws an error and catches
// it, to show what the log says.
void Show(char const* name, WString const& value) { std::printf("%-20s %s\n", name, WStringToString(value).c_str()); }

}  // namespace

int main() try {
  CLibrary library;
  Show("Library", CLibrary::GetKXEVersion());
  Show("Engine", StringToWString(CLibrary::GetQRVNTVersion()));
  Show("Installed in", CLibrary::GetInstallLocation());
  Show("Resources", CLibrary::GetResourceDirectory());

  std::puts("\nAn error, as the log tells it:");
  // Otherwise the heading could still wait in the buffer while the log writes, and appear below
  // it.
  std::fflush(stdout);
  library.SetLogParams(CLogParams());
  try {
    throw QuilleryError(EngineError::FileNotFound, u"", u"/tmp/報告.pdf");
  } catch (QuilleryError const&) {
  }
} catch (std::exception const& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
