// Libraries that get no memory take a file for damaged, or leave something out and go on. The C library remembers:
//
//   MemoryWatch const memory;
//   Face const face = OpenFace(bytes);
//   memory.Check();  // raises std::bad_alloc
//   if (!face) …     // the font is damaged
#pragma once

#include <sys/mman.h>

#include <cerrno>
#include <cstddef>
#include <new>

class MemoryWatch {
 public:
  MemoryWatch() : before_(depth_++ ? errno : 0) { errno = 0; }
  ~MemoryWatch() {
    depth_--;
    if (before_ == ENOMEM) errno = ENOMEM;  // for the one around it
  }
  MemoryWatch(MemoryWatch const&) = delete;
  MemoryWatch& operator=(MemoryWatch const&) = delete;

  // Since the newest one was made.
  static bool HasRunOut() { return errno == ENOMEM; }
  static void Check() {
    if (HasRunOut()) throw std::bad_alloc();
  }

 private:
  static inline thread_local int depth_ = 0;
  int const before_;
};

// Before the call of a library that falls over a lack of memory: raises std::bad_alloc where there is not so much.
inline void RequireMemory(size_t size) {
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  munmap(memory, size);
}
