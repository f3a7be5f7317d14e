#include "tests/engine/failing_memory.h"

#include <cstdlib>
#include <new>

namespace {

constexpr long kNever = -1, kFailed = -2;
thread_local long left = kNever;

}  // namespace

FailingMemory::FailingMemory(long after) { left = after; }
FailingMemory::~FailingMemory() { left = kNever; }
bool FailingMemory::HasFailed() const { return left == kFailed; }

// All tests allocate by these.
void* operator new(size_t size) {
  if (left >= 0 && left-- == 0) {
    left = kFailed;
    throw std::bad_alloc();
  }
  void* const place = std::malloc(size ? size : 1);
  if (!place) throw std::bad_alloc();
  return place;
}
void operator delete(void* place) noexcept { std::free(place); }
void operator delete(void* place, size_t) noexcept { std::free(place); }
