#include "engine/base/mapping.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

void TouchAhead(void* memory, size_t size) {
  constexpr uintptr_t kPage = 4096;
  constexpr int kPopulateForWriting = 23;  // systems before Linux 5.14 refuse it, which does no harm
  uintptr_t const begin = reinterpret_cast<uintptr_t>(memory) / kPage * kPage;
  uintptr_t const end = (reinterpret_cast<uintptr_t>(memory) + size + kPage - 1) / kPage * kPage;
  if (size > kPage) madvise(reinterpret_cast<void*>(begin), end - begin, kPopulateForWriting);
}

void TouchHeapAhead() {
  constexpr size_t kSize = 1 << 19;
  // Once a large block has been freed, the C library takes those up to its size from the heap, and keeps what comes back.
  for (size_t const size : {2 * kSize, kSize}) {
    void* volatile const block = std::malloc(size);
    if (block && size == kSize) TouchAhead(block, size);
    std::free(block);
  }
}

std::shared_ptr<MappedFile const> MappedFile::Open(std::string const& path) {
  int const file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return nullptr;
  struct stat about;
  void* memory = MAP_FAILED;
  if (!fstat(file, &about) && S_ISREG(about.st_mode) && about.st_size > 0) {
    memory = mmap(nullptr, about.st_size, PROT_READ, MAP_PRIVATE, file, 0);
  }
  close(file);
  if (memory == MAP_FAILED) return nullptr;
  return std::make_shared<MappedFile const>(memory, about.st_size);
}

MappedFile::~MappedFile() { munmap(memory_, size_); }
