#include "tests/failing_memory.h"

#include <dlfcn.h>

#include <cerrno>
#include <cstdlib>
#include <new>

namespace {

struct Failure {
  int callsLeft;  // until the one that fails; below 0: none does
  bool isLasting, hasHappened;
};
__thread Failure failure = {-1, false, false};

bool Fails() {
  if (failure.callsLeft < 0 || failure.callsLeft-- > 0) return false;
  if (failure.isLasting) failure.callsLeft = 0;
  failure.hasHappened = true;
  errno = ENOMEM;
  return true;
}

template <class Function>
Function* Real(Function*, char const* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// In place of the C library's, for all libraries of the process.
#define TAKES_MEMORY(name, parameters, arguments)                           \
  extern "C" __attribute__((visibility("default"))) void* name parameters { \
    static auto* const real = Real(&name, #name);                           \
    return Fails() ? nullptr : real arguments;                              \
  }
#ifndef __SANITIZE_THREAD__  // which cannot do without its own
TAKES_MEMORY(malloc, (size_t size) noexcept, (size))
TAKES_MEMORY(calloc, (size_t count, size_t size) noexcept, (count, size))
TAKES_MEMORY(realloc, (void* block, size_t size) noexcept, (block, size))
#endif

bool FailingMemory::Next() {
  static bool const isWhole = std::getenv("EVERY_CALL");
  if (!hasFailed_) return false;
  isLasting_ = !isLasting_;
  if (!isLasting_) call_ += isWhole ? 1 : 1 + call_ / first_;
  return true;
}

std::string FailingMemory::Name() const {
  return "call " + std::to_string(call_) + (isLasting_ ? " and all others" : "");
}

void FailingMemory::Begin() const { failure = {call_ - 1, isLasting_, false}; }

void FailingMemory::End() {
  failure.callsLeft = -1;
  hasFailed_ = failure.hasHappened;
}
