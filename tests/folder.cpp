// Tests run in the build folder, wherever they are started: the names of their files begin there.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace {

[[maybe_unused]] bool const isThere = [] {
  if (chdir(BUILD_FOLDER) == 0) return true;
  perror(BUILD_FOLDER);
  exit(1);
}();

}  // namespace
