#include "engine/base/atom.h"

#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <random>

namespace {

// A name as it lies in memory: this head, its bytes, a NUL. Never freed.
struct Entry {
  uint32_t length;
  std::string_view Text() const { return {reinterpret_cast<char const*>(this + 1), length}; }
};

// Open addressing. A cell holds the hash in its upper half and the atom + 1 in its lower half, 0 when free. At least
// half of the cells are free, so that every search ends.
struct Index {
  Index(size_t size, Index const* outgrown)
      : mask(size - 1), cells(new std::atomic<uint64_t>[size]()), outgrown(outgrown) {}
  size_t const mask;
  std::unique_ptr<std::atomic<uint64_t>[]> const cells;
  Index const* const outgrown;  // the one before, which other threads may still be reading
};

uint64_t Fold(uint64_t a, uint64_t b) {
  __extension__ using Wide = unsigned __int128;
  Wide const product = static_cast<Wide>(a) * b;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

// Reading takes no lock. Whoever adds a name takes one and publishes in this order: the entry, then its cell.
class AtomTable {
 public:
  AtomTable() : index_(new Index(4096, nullptr)) {
    std::random_device random;
    for (uint64_t& key : keys_) key = (uint64_t{random()} << 32 | random()) | 1;
    Make({});  // the empty name is atom 0
  }

  uint32_t Make(std::string_view name) {
    uint32_t const hash = Hash(name);
    uint32_t const found = Find(*index_.load(std::memory_order_acquire), name, hash);
    return found ? found - 1 : Add(name, hash);
  }

  Entry const* EntryOf(uint32_t atom) const {
    if (atom >= count_.load(std::memory_order_acquire)) return nullptr;
    return Place(atom).load(std::memory_order_acquire);
  }

 private:
  // The keys are secret, so that no file can choose names that all fall on one cell.
  uint32_t Hash(std::string_view name) const {
    uint64_t hash = keys_[0] ^ name.size();
    uint64_t word;
    for (; name.size() >= 8; name.remove_prefix(8)) {
      std::memcpy(&word, name.data(), 8);
      hash = Fold(hash ^ word, keys_[1]);
    }
    word = 0;
    for (char byte : name) word = word << 8 | static_cast<uint8_t>(byte);
    return static_cast<uint32_t>(Fold(hash ^ word, keys_[2]) >> 16);
  }

  // The atom + 1, or 0.
  uint32_t Find(Index const& index, std::string_view name, uint32_t hash) const {
    for (size_t i = hash;; i++) {
      uint64_t const cell = index.cells[i & index.mask].load(std::memory_order_acquire);
      if (!cell) return 0;
      if (cell >> 32 != hash) continue;
      uint32_t const number = static_cast<uint32_t>(cell);
      if (Place(number - 1).load(std::memory_order_relaxed)->Text() == name) return number;
    }
  }

  static void Put(Index const& index, uint64_t cell) {
    size_t i = cell >> 32;
    while (index.cells[i & index.mask].load(std::memory_order_relaxed)) i++;
    index.cells[i & index.mask].store(cell, std::memory_order_release);
  }

  uint32_t Add(std::string_view name, uint32_t hash) {
    std::lock_guard<std::mutex> lock(mutex_);
    Index const* index = index_.load(std::memory_order_relaxed);
    if (uint32_t const found = Find(*index, name, hash)) return found - 1;  // another thread was faster
    uint32_t const atom = count_.load(std::memory_order_relaxed);
    if (name.size() > UINT32_MAX || atom >= kMostAtoms) throw std::bad_alloc();

    if (atom >= index->mask / 2) {
      auto larger = std::make_unique<Index>((index->mask + 1) * 2, index);
      for (size_t i = 0; i <= index->mask; i++) {
        if (uint64_t const cell = index->cells[i].load(std::memory_order_relaxed)) Put(*larger, cell);
      }
      index = larger.release();
      index_.store(index, std::memory_order_release);
    }
    auto& segment = segments_[SegmentOf(atom)];
    if (!segment.load(std::memory_order_relaxed)) {
      segment.store(new std::atomic<Entry const*>[SegmentSize(SegmentOf(atom))](), std::memory_order_release);
    }
    Place(atom).store(NewEntry(name), std::memory_order_release);
    count_.store(atom + 1, std::memory_order_release);
    Put(*index, uint64_t{hash} << 32 | (atom + 1));
    return atom;
  }

  Entry const* NewEntry(std::string_view name) {
    size_t const size = (sizeof(Entry) + name.size() + 1 + alignof(Entry) - 1) / alignof(Entry) * alignof(Entry);
    if (size > roomLeft_) {
      if (size > kRoom / 8) return Write(static_cast<char*>(::operator new(size)), name);
      room_ = static_cast<char*>(::operator new(kRoom));
      roomLeft_ = kRoom;
    }
    Entry const* const entry = Write(room_, name);
    room_ += size;
    roomLeft_ -= size;
    return entry;
  }

  static Entry const* Write(char* place, std::string_view name) {
    auto* const entry = new (place) Entry{static_cast<uint32_t>(name.size())};
    name.copy(place + sizeof(Entry), name.size());
    place[sizeof(Entry) + name.size()] = 0;
    return entry;
  }

  // Atoms count up through segments, each twice as large as the one before, which never move.
  static constexpr uint32_t kFirstSegment = 1024;
  static constexpr uint32_t kMostAtoms = 0x80000000;
  static int SegmentOf(uint32_t atom) { return 31 - __builtin_clz(atom / kFirstSegment + 1); }
  static uint32_t SegmentSize(int segment) { return kFirstSegment << segment; }
  std::atomic<Entry const*>& Place(uint32_t atom) const {
    int const segment = SegmentOf(atom);
    return segments_[segment].load(std::memory_order_acquire)[atom - (SegmentSize(segment) - kFirstSegment)];
  }

  static constexpr size_t kRoom = 1 << 16;

  uint64_t keys_[3];
  std::atomic<Index const*> index_;
  std::atomic<uint32_t> count_{0};
  std::atomic<std::atomic<Entry const*>*> segments_[22] = {};
  std::mutex mutex_;
  char* room_ = nullptr;
  size_t roomLeft_ = 0;
};

// Never destroyed: threads may still run when the process ends.
AtomTable& Atoms() {
  static AtomTable& table = *new AtomTable;
  return table;
}

}  // namespace

Atom MakeAtom(std::string_view name) { return Atom{Atoms().Make(name)}; }

std::string_view AtomText(Atom atom) {
  Entry const* const entry = Atoms().EntryOf(static_cast<uint32_t>(atom));
  return entry ? entry->Text() : std::string_view("", 0);
}
