// Memory for pictures. Touching it for the first time takes longer than drawing into it. So it comes in the large pages
// that only aligned pieces can have, all at once, and what one picture gives back goes to the next.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

// Asks for large pages for memory that is about to be written.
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

// Whether a piece has been written to already, as far as one look tells: at the last page that is all its own, since
// the heap grows upwards, and what follows a piece may have been written to for itself.
inline bool IsTouched(void const* memory, size_t size) {
  constexpr uintptr_t kPage = 4096;
  uintptr_t const begin = reinterpret_cast<uintptr_t>(memory), end = (begin + size) / kPage * kPage;
  unsigned char isResident = 1;
  return end < begin + kPage || (!mincore(reinterpret_cast<void*>(end - kPage), 1, &isResident) && isResident & 1);
}

// Prepares for all of a piece to be written that may be new, or new in part: asks for what has not been touched, and
// for no more, since asking again makes the next use of a page slow.
inline void ExpectWriting(void* memory, size_t size) {
  constexpr uintptr_t kPage = 4096, kPages = 512;
  ExpectUse(memory, size);
  uintptr_t const end = (reinterpret_cast<uintptr_t>(memory) + size) / kPage * kPage;
  for (uintptr_t at = (reinterpret_cast<uintptr_t>(memory) + kPage - 1) / kPage * kPage; at < end;) {
    unsigned char isResident[kPages];
    uintptr_t const count = std::min((end - at) / kPage, kPages);
    if (mincore(reinterpret_cast<void*>(at), count * kPage, isResident)) return;
    for (uintptr_t i = 0, next; i < count; i = next + 1) {
      next = i;
      while (next < count && !(isResident[next] & 1)) next++;
      TouchAhead(reinterpret_cast<void*>(at + i * kPage), (next - i) * kPage);
    }
    at += count * kPage;
  }
}

// Pieces of memory that have been written to, and that nobody has at the moment. Each returns to where it came from,
// whichever library lets go of it.
class IdlePieces {
 public:
  static constexpr size_t kPage = size_t{1} << 21;

  void* Take(size_t size) {
    Piece* piece = Find(size + sizeof(Piece));
    if (!piece) {
      size_t const whole = (size + sizeof(Piece) + kPage - 1) / kPage * kPage;
      piece = static_cast<Piece*>(Map(whole));
      madvise(static_cast<void*>(piece), whole, MADV_HUGEPAGE);
      TouchAhead(piece, size + sizeof(Piece));
      piece->home = this;
      piece->size = whole;
    }
    return piece + 1;
  }

  static void GiveBack(void* memory) {
    Piece* const piece = static_cast<Piece*>(memory) - 1;
    piece->home->Keep(piece);
  }

 private:
  struct alignas(64) Piece {  // in front of the memory
    IdlePieces* home;
    Piece* next;
    size_t size;
  };

  // Aligned to large pages. The heap has no place for such pieces where others were before.
  static void* Map(size_t size) {
    void* const area = mmap(nullptr, size + kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (area == MAP_FAILED) throw std::bad_alloc();
    char* const begin = static_cast<char*>(area);
    size_t const before = -reinterpret_cast<uintptr_t>(area) % kPage;
    if (before) munmap(begin, before);
    munmap(begin + before + size, kPage - before);
    return begin + before;
  }

  Piece* Find(size_t size) {
    std::lock_guard<std::mutex> const lock(mutex_);
    for (Piece** place = &newest_; *place; place = &(*place)->next) {
      Piece* const piece = *place;
      if (piece->size < size || piece->size / 2 > std::max(size, kPage)) continue;
      *place = piece->next;
      return piece;
    }
    return nullptr;
  }

  void Keep(Piece* piece) {
    constexpr size_t kMost = size_t{1} << 25;  // a page at 300 pixels per inch
    if (piece->size > kMost) return void(munmap(piece, piece->size));
    Piece* surplus;
    {
      std::lock_guard<std::mutex> const lock(mutex_);
      piece->next = newest_;
      newest_ = piece;
      size_t kept = 0;
      Piece** place = &newest_;
      while (*place && kept + (*place)->size <= kMost) {
        kept += (*place)->size;
        place = &(*place)->next;
      }
      surplus = std::exchange(*place, nullptr);
    }
    while (surplus) {
      Piece* const last = std::exchange(surplus, surplus->next);
      munmap(last, last->size);
    }
  }

  std::mutex mutex_;
  Piece* newest_ = nullptr;
};
inline IdlePieces idlePieces;

template <class Value>
struct LargePages {
  using value_type = Value;

  LargePages() = default;
  template <class Other>
  LargePages(LargePages<Other> const&) {}

  Value* allocate(size_t count) {
    void* const memory = IsLarge(count) ? idlePieces.Take(count * sizeof(Value)) : std::malloc(count * sizeof(Value));
    if (!memory) throw std::bad_alloc();
    return static_cast<Value*>(memory);
  }
  void deallocate(Value* memory, size_t count) { IsLarge(count) ? IdlePieces::GiveBack(memory) : std::free(memory); }
  static constexpr bool IsLarge(size_t count) { return count * sizeof(Value) > IdlePieces::kPage / 2; }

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
