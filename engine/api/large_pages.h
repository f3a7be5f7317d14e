// Memory for pictures. Touching it for the first time takes longer than drawing into it, unless it comes in the large
// pages that only aligned pieces can have, and all at once.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

// For memory of others that is about to be written.
inline void ExpectUse(void* memory, size_t size) {
  constexpr uintptr_t kPage = 1 << 21;
  uintptr_t const begin = (reinterpret_cast<uintptr_t>(memory) + kPage - 1) / kPage * kPage;
  uintptr_t const end = (reinterpret_cast<uintptr_t>(memory) + size) / kPage * kPage;
  if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

// Asks for all pages of a piece at once, which is then written to. What it holds stays. Does nothing for a small one.
inline void TouchAhead(void* memory, size_t size) {
  constexpr uintptr_t kPage = 4096;
  constexpr int kPopulateForWriting = 23;  // systems before Linux 5.14 refuse it, which does no harm
  uintptr_t const begin = reinterpret_cast<uintptr_t>(memory) / kPage * kPage;
  uintptr_t const end = (reinterpret_cast<uintptr_t>(memory) + size + kPage - 1) / kPage * kPage;
  if (size >= 4 * kPage) madvise(reinterpret_cast<void*>(begin), end - begin, kPopulateForWriting);
}

template <class Value>
struct LargePages {
  using value_type = Value;

  LargePages() = default;
  template <class Other>
  LargePages(LargePages<Other> const&) {}

  Value* allocate(size_t count) {
    constexpr size_t kPage = size_t{1} << 21;
    size_t const size = count * sizeof(Value), pages = (size + kPage - 1) / kPage;
    bool const isLarge = size > kPage / 2;
    void* const memory = isLarge ? std::aligned_alloc(kPage, pages * kPage) : std::malloc(size);
    if (!memory) throw std::bad_alloc();
    if (isLarge) {
      madvise(memory, pages * kPage, MADV_HUGEPAGE);
      TouchAhead(memory, size);
    }
    return static_cast<Value*>(memory);
  }
  void deallocate(Value* memory, size_t) { std::free(memory); }
  template <class Other>
  void construct(Other* place) {  // what is resized will be written, so that nothing has to be 0
    ::new (static_cast<void*>(place)) Other;
  }
  template <class Other, class... Arguments>
  void construct(Other* place, Arguments&&... arguments) {
    ::new (static_cast<void*>(place)) Other(std::forward<Arguments>(arguments)...);
  }

  friend bool operator==(LargePages const&, LargePages const&) { return true; }
  friend bool operator!=(LargePages const&, LargePages const&) { return false; }
};

using PictureBytes = std::vector<uint8_t, LargePages<uint8_t>>;
