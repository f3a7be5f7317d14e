#include "tests/failing_memory.h"

#include <dlfcn.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <new>

namespace {

struct Failure {
  int callsLeft;  // until the one that fails; below 0: none does
  bool isLasting, hasHappened;
};
__thread Failure failure = {-1, false, false};

__thread bool listens = false, wasUnheard = false;

void Listen() {
  sigset_t blocked;
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  wasUnheard |= sigismember(&blocked, SIGPWR) == 1;
}

// The address sanitizer asks for memory before it can check anything.
#define UNCHECKED __attribute__((no_sanitize("address", "undefined")))

UNCHECKED bool Fails() {
  if (listens) Listen();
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

// In place of the C library's, for all libraries of the process. Large blocks leave errno as it is where the C library
// gets them at its second try only, so that all tests show that nobody takes that for a failure.
#define TAKES_MEMORY(name, parameters, arguments, bytes)                              \
  extern "C" __attribute__((visibility("default"))) UNCHECKED void* name parameters { \
    static auto* const real = Real(&name, #name);                                     \
    if (Fails()) return nullptr;                                                      \
    void* const made = real arguments;                                                \
    if (bytes >= 100'000) errno = ENOMEM;                                             \
    return made;                                                                      \
  }
#ifndef __SANITIZE_THREAD__  // which cannot do without its own
TAKES_MEMORY(malloc, (size_t size) noexcept, (size), size)
TAKES_MEMORY(calloc, (size_t count, size_t size) noexcept, (count, size), count* size)
TAKES_MEMORY(realloc, (void* block, size_t size) noexcept, (block, size), size)
#endif

bool FailingMemory::Next() {
  static bool const isWhole = std::getenv("EVERY_CALL");
  if (!hasFailed_) return false;
  isLasting_ = !isLasting_;
  if (isLasting_) call_ += isWhole ? 1 : 1 + call_ / first_;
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

std::string OutcomeOf(std::function<void()> const& action) {
  try {
    action();
    return "done";
  } catch (std::exception const& error) {
    std::string const message = error.what();
    bool const isMemory = dynamic_cast<std::bad_alloc const*>(&error) || message.find("enough memory") != message.npos;
    return isMemory ? "no memory" : message;
  }
}

std::string OutcomeWithin(size_t bytes, std::function<void()> const& action) {
  int ends[2];
  if (pipe(ends)) return "no pipe";
  pid_t const process = fork();
  if (!process) {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit limit;
    getrlimit(RLIMIT_AS, &limit);
    rlimit const before = limit;
    limit.rlim_cur = pages * size_t(getpagesize()) + bytes;
    setrlimit(RLIMIT_AS, &limit);
    std::string const outcome = OutcomeOf(action);
    setrlimit(RLIMIT_AS, &before);
    _exit(write(ends[1], outcome.data(), outcome.size()) < 0);
  }
  close(ends[1]);
  char outcome[200];
  ssize_t const size = read(ends[0], outcome, sizeof outcome);
  close(ends[0]);
  waitpid(process, nullptr, 0);
  return size > 0 ? std::string(outcome, size_t(size)) : "died";
}

bool TakesMemoryUnheard(std::function<void()> const& action) {
  listens = true;
  wasUnheard = false;
  action();
  listens = false;
  return wasUnheard;
}
