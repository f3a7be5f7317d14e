#include "engine/base/mapping.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "engine/base/error.h"

void TouchHeapAhead() {
  // Once a large block has been freed, the C library takes those up to its size from the heap, and keeps what comes
  // back, such as the pixels of pages that callers ask for one by one.
  constexpr size_t kLargest = 1 << 22, kSize = 1 << 19;
  for (size_t const size : {kLargest, kSize}) {
    void* const volatile block = std::malloc(size);
    if (block && size == kSize) TouchAhead(block, size);
    std::free(block);
  }
}

KeptBytes KeptBytes::Of(std::string bytes) {
  auto const owner = std::make_shared<std::string const>(std::move(bytes));
  return {*owner, owner};
}

KeptBytes KeptBytes::OfFile(std::string const& path) {
  int const file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) {
    RequireAbsence(path);
    return {};
  }
  struct stat about;
  bool const isFile = !fstat(file, &about) && S_ISREG(about.st_mode) && about.st_size > 0;
  size_t const size = isFile ? static_cast<size_t>(about.st_size) : 0;
  void* const memory = isFile ? mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0) : MAP_FAILED;
  close(file);
  if (memory == MAP_FAILED) {
    if (isFile) RequireAbsence(path);
    return {};
  }
  return {{static_cast<char const*>(memory), size}, {memory, [size](void* mapped) { munmap(mapped, size); }}};
}
