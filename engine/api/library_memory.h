// Libraries that get no memory take a file for damaged, or leave something out and go on. Some take it through
// functions of ours, which remember:
//
//   MemoryWatch const memory;
//   Face const face = OpenFace(bytes);
//   memory.Check();  // raises std::bad_alloc
//   if (!face) …     // the font is damaged
//
// Memory that is kept for them is set free then, since some of them fall over what they don't get.
//
// Of the others only errno tells, and in vain where the C library has found memory at its second try, as it does on
// busy threads. So they do their work again when it says that there was none:
//
//   std::string const font = MakeWithMemory([&] { return Subset(program); });
//   if (!WorksWithMemory([&] { return opj_decode(…); })) …  // the picture is damaged
#pragma once

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <utility>

class MemoryWatch {
 public:
  MemoryWatch() : before_(std::exchange(start_, failures_)) {
    if (!reserve_.load(std::memory_order_relaxed)) std::free(reserve_.exchange(std::malloc(kReserve)));
  }
  ~MemoryWatch() { start_ = before_; }
  MemoryWatch(MemoryWatch const&) = delete;
  MemoryWatch& operator=(MemoryWatch const&) = delete;

  // Whether memory has run out since the newest watch was made.
  static bool HasRunOut() { return failures_ != start_; }
  static void Check() {
    if (HasRunOut()) throw std::bad_alloc();
  }

  // Allocates for libraries, which free it with std::free.
  static void* Take(size_t size) { return Resize(nullptr, size); }
  static void* Resize(void* block, size_t size) {
    void* const resized = std::realloc(block, size);
    if (resized || !size) return resized;
    failures_++;
    std::free(reserve_.exchange(nullptr));
    return std::realloc(block, size);
  }

 private:
  static constexpr size_t kReserve = size_t{1} << 20;  // untouched, it takes none of the machine's memory
  static inline std::atomic<void*> reserve_{nullptr};

  static inline thread_local unsigned failures_ = 0, start_ = 0;
  unsigned const before_;
};

// Answers what the action does, unless it has lacked memory.
template <class Action>
auto Watched(Action action) {
  MemoryWatch const memory;
  auto answer = action();
  memory.Check();
  return answer;
}

// Raises std::bad_alloc where there is not so much memory, and besides what small things take, over which some
// libraries fall when they don't get it. The C library asks the system for a block of that size, and gives it back.
inline void RequireMemory(size_t size = 0) {
  constexpr size_t kSmallThings = size_t{1} << 26;
  void* const volatile memory = std::malloc(kSmallThings + size);  // compilers would leave it out
  if (!memory) throw std::bad_alloc();
  std::free(memory);
}

// Whether something may be missing since errno was set to 0.
inline bool MayLackMemory() { return errno == ENOMEM; }

// What is made twice alike lacks nothing, since there was memory in between.
template <class Make>
auto MakeWithMemory(Make make) {
  errno = 0;
  auto made = make();
  for (bool isWhole = !MayLackMemory(); !isWhole;) {
    RequireMemory();
    errno = 0;
    auto again = make();
    isWhole = !MayLackMemory() || again == made;
    made = std::move(again);
  }
  return made;
}

// Calls a library that tells when something fails, but not why. `size` is what it may take.
template <class Attempt>
bool WorksWithMemory(Attempt attempt, size_t size = 0) {
  errno = 0;
  if (attempt()) return true;
  if (!MayLackMemory()) return false;
  RequireMemory(size);
  return attempt();
}
