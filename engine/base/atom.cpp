#include "engine/base/atom.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <random>
#include <utility>
#include <vector>

namespace {

constexpr std::string_view kNames[] = {
#define NAME(name) #name,
#include "engine/base/names.inc"
#undef NAME
};

uint64_t Cell(uint32_t hash, uint32_t atom) { return uint64_t{hash} << 32 | atom; }

// Open addressing. A cell holds the hash of a name in its upper half and the atom in its lower half, 0 when free.
class AtomIndex {
 public:
  explicit AtomIndex(size_t size, AtomIndex const* old = nullptr)
      : mask_(size - 1), cells_(new std::atomic<uint64_t>[size]()) {
    if (old) old->ForEach([this](uint64_t cell) { Put(cell); });
  }

  size_t Size() const { return mask_ + 1; }
  size_t Count() const { return count_; }

  // The first one with that hash for which `isName` is true, or 0.
  template <class IsName>
  uint32_t Find(uint32_t hash, IsName isName) const {
    for (size_t i = hash;; i++) {
      uint64_t const cell = cells_[i & mask_].load(std::memory_order_acquire);
      if (!cell) return 0;
      if (cell >> 32 == hash && isName(static_cast<uint32_t>(cell))) return static_cast<uint32_t>(cell);
    }
  }

  // Other threads may be searching meanwhile. There must be room, also for the free cell that ends every search.
  void Put(uint64_t cell) {
    size_t i = cell >> 32;
    while (At(i)) i++;
    cells_[i & mask_].store(cell, std::memory_order_release);
    count_++;
  }

  // Leaves no gap in the cells that a search passes.
  void Remove(uint64_t cell) {
    size_t gap = cell >> 32;
    while (At(gap) != cell) gap++;
    for (size_t i = gap + 1; uint64_t const next = At(i); i++) {
      if (((i - (next >> 32)) & mask_) < ((i - gap) & mask_)) continue;  // it would lie before its first place
      cells_[gap & mask_].store(next, std::memory_order_relaxed);
      gap = i;
    }
    cells_[gap & mask_].store(0, std::memory_order_relaxed);
    count_--;
  }

  template <class Action>
  void ForEach(Action action) const {
    for (size_t i = 0; i <= mask_; i++) {
      if (uint64_t const cell = At(i)) action(cell);
    }
  }

 private:
  uint64_t At(size_t i) const { return cells_[i & mask_].load(std::memory_order_relaxed); }

  size_t const mask_;
  size_t count_ = 0;
  std::unique_ptr<std::atomic<uint64_t>[]> const cells_;
};

// A name as it lies in memory: this head, its bytes, a NUL.
struct Entry {
  static constexpr uint32_t kForever = UINT32_MAX;
  std::atomic<uint32_t> holders;
  uint32_t lastHolder;  // the number of the newest one; 0 once it has let go
  uint32_t const length;

  std::string_view Text() const { return {reinterpret_cast<char const*>(this + 1), length}; }
  bool IsForever() const { return holders.load(std::memory_order_acquire) == kForever; }

  static Entry* New(std::string_view name) {
    if (name.size() > INT32_MAX) throw std::bad_alloc();
    void* const place = ::operator new(sizeof(Entry) + name.size() + 1);
    auto* const entry = new (place) Entry{{0}, 0, static_cast<uint32_t>(name.size())};
    char* const text = reinterpret_cast<char*>(entry + 1);
    name.copy(text, name.size());
    text[name.size()] = 0;
    return entry;
  }
};

// From atoms to entries. Atoms count up and come back only after four billion others, so that one which somebody keeps
// too long names nothing, and not something else. The memory of ranges that are gone serves others.
class Numbers {
 public:
  // Sixteen atoms. Whoever makes and frees them has locked the shard that they are for.
  struct Range {
    std::atomic<uint32_t> number{0};  // the atoms without their lowest bits
    uint16_t given = 0, alive = 0;
    std::atomic<Entry*> entries[16] = {};
  };

  Numbers() : groups_(static_cast<std::atomic<Group*>*>(std::calloc(kGroups, sizeof(std::atomic<Group*>)))) {
    if (!groups_) throw std::bad_alloc();  // its pages of zeros cost nothing until something is written to them
  }

  Entry* Find(uint32_t atom) const {  // null for one that does not live
    Group const* const group = groups_[atom / kRange / kGroup].load(std::memory_order_acquire);
    Range const* const range = group ? group->ranges[atom / kRange % kGroup].load(std::memory_order_acquire) : nullptr;
    Entry* const entry = range ? range->entries[atom % kRange].load(std::memory_order_acquire) : nullptr;
    // Another thread may be using the range for other atoms by now, but only if this one was gone.
    return entry && range->number.load(std::memory_order_acquire) == atom / kRange ? entry : nullptr;
  }

  // The range to take from must have one left.
  static uint32_t Add(Range& range, Entry* entry) {
    range.alive++;
    range.entries[range.given].store(entry, std::memory_order_release);
    return range.number * kRange + range.given++;
  }
  static bool IsFull(Range const& range) { return range.given == kRange; }

  void Remove(uint32_t atom) {
    Group* const group = groups_[atom / kRange / kGroup];
    Range* const range = group->ranges[atom / kRange % kGroup];
    range->entries[atom % kRange].store(nullptr, std::memory_order_release);
    if (--range->alive || !IsFull(*range)) return;
    std::lock_guard<std::mutex> lock(mutex_);
    group->ranges[range->number % kGroup] = nullptr;
    unusedRanges_.kept.push_back(range);
    if (--group->used) return;
    groups_[range->number / kGroup] = nullptr;
    unusedGroups_.kept.push_back(group);
  }

  enum class Life { Short, ForEver };  // apart, so that few atoms do not keep much memory
  Range* NewRange(Life life) {
    std::lock_guard<std::mutex> lock(mutex_);
    // With Atom::None in the last one, which is never given out.
    constexpr uint32_t kRanges = kGroups * kGroup - 1;
    uint32_t& next = life == Life::Short ? nextShort_ : nextForEver_;
    for (uint32_t tried = 0; tried < kRanges; tried++) {
      uint32_t const number = next;
      next = (next + 1) % kRanges;
      std::atomic<Group*>& group = groups_[number / kGroup];
      if (!group) group = unusedGroups_.Take();
      std::atomic<Range*>& place = group.load()->ranges[number % kGroup];
      if (place) continue;  // some of them still live
      Range* const range = unusedRanges_.Take();
      range->number.store(number, std::memory_order_release);
      range->given = 0;
      group.load()->used++;
      place.store(range, std::memory_order_release);
      return range;
    }
    throw std::bad_alloc();
  }

 private:
  static constexpr uint32_t kRange = 16, kGroup = 512, kGroups = 1 << 19;
  struct Group {
    uint32_t used = 0;
    std::atomic<Range*> ranges[kGroup] = {};
  };

  // Has room for all that were made: giving one back takes no memory.
  template <class Kind>
  struct Unused {
    Kind* Take() {
      if (!kept.empty()) {
        Kind* const taken = kept.back();
        kept.pop_back();
        return taken;
      }
      if (made == kept.capacity()) kept.reserve(2 * made + 16);
      Kind* const fresh = new Kind;
      made++;
      return fresh;
    }
    std::vector<Kind*> kept;
    size_t made = 0;
  };

  std::atomic<Group*>* const groups_;
  std::mutex mutex_;  // guards the rest, and changes of ranges and groups
  Unused<Range> unusedRanges_;
  Unused<Group> unusedGroups_;
  // The first lap ends soon, so that every process knows how to begin another one.
  uint32_t nextForEver_ = 0, nextShort_ = kGroups * kGroup - 4096;
};

uint64_t Fold(uint64_t a, uint64_t b) {
  __extension__ using Wide = unsigned __int128;
  Wide const product = static_cast<Wide>(a) * b;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

// For one atom more. Gives memory back, too, once most of it is unused.
void MakeRoom(std::unique_ptr<AtomIndex>& index) {
  constexpr size_t kSmallest = 16;
  size_t const count = index ? index->Count() + 1 : 1, size = index ? index->Size() : 0;
  if (count * 3 <= size * 2 && (count * 16 >= size || size == kSmallest)) return;
  size_t newSize = kSmallest;
  while (newSize < count * 2) newSize *= 2;
  index = std::make_unique<AtomIndex>(newSize, index.get());
}

// Names that live for ever are in one index, which is read without a lock. All others are in the index of their shard.
// Whoever adds a name, to either, has locked the shard, so that it gets only one atom.
class AtomTable {
 public:
  AtomTable() : index_(new AtomIndex(1024)) {
    std::random_device random;
    for (uint64_t& key : keys_) key = (uint64_t{random()} << 32 | random()) | 1;
    forever_.emplace_back(index_);
    Shard shard;
    auto const add = [&](std::string_view name) {
      uint32_t const atom = NewAtom(shard, name, Numbers::Life::ForEver);
      EntryOf(atom)->holders = Entry::kForever;
      return atom;
    };
    add({});  // atom 0, which is in no index. Those in Names follow
    for (std::string_view const name : kNames) index_.load()->Put(Cell(Hash(name), add(name)));
  }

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

  Entry* EntryOf(uint32_t atom) const { return numbers_.Find(atom); }

  // 0 for a name that is not there.
  uint32_t Find(AtomIndex const& index, std::string_view name, uint32_t hash) const {
    return index.Find(hash, [&](uint32_t atom) { return EntryOf(atom)->Text() == name; });
  }
  uint32_t FindForever(std::string_view name, uint32_t hash) const {
    return Find(*index_.load(std::memory_order_acquire), name, hash);
  }

  uint32_t AddForever(std::string_view name, uint32_t hash) {
    Shard& shard = ShardOf(hash);
    std::lock_guard<std::mutex> lock(shard.mutex);
    uint32_t const held = shard.index ? Find(*shard.index, name, hash) : 0;
    uint32_t const forever = held ? 0 : FindForever(name, hash);  // when another thread was faster
    return forever ? forever : Keep(shard, held, name, hash);
  }

  // Makes an atom unless there is one. True when the holder has to let go of it, once for every time.
  bool Hold(std::string_view name, uint32_t hash, uint32_t holder, uint32_t& atom) {
    Shard& shard = ShardOf(hash);
    std::lock_guard<std::mutex> lock(shard.mutex);
    MakeRoom(shard.index);
    atom = Find(*shard.index, name, hash);
    if (!atom && (atom = FindForever(name, hash))) return false;
    if (atom && EntryOf(atom)->lastHolder == holder) return false;
    if (IsCommon(shard, name, hash)) {
      atom = Keep(shard, atom, name, hash);
      return false;
    }
    if (!atom) {
      atom = NewAtom(shard, name, Numbers::Life::Short);
      shard.index->Put(Cell(hash, atom));
    }
    Entry& entry = *EntryOf(atom);
    entry.lastHolder = holder;
    entry.holders++;
    return true;
  }

  void LetGo(uint32_t atom, uint32_t holder) {
    Entry* const entry = EntryOf(atom);
    uint32_t const hash = Hash(entry->Text());
    Shard& shard = ShardOf(hash);
    std::lock_guard<std::mutex> lock(shard.mutex);
    if (entry->lastHolder == holder) entry->lastHolder = 0;
    if (entry->IsForever() || --entry->holders) return;
    shard.index->Remove(Cell(hash, atom));
    if (!shard.index->Count()) shard.index.reset();
    numbers_.Remove(atom);
    ::operator delete(entry);
  }

 private:
  struct alignas(64) Shard {
    std::mutex mutex;
    std::unique_ptr<AtomIndex> index;
    Numbers::Range* ranges[2] = {};  // for the next names, by their Life; null: a new one
    struct {
      uint32_t hash, holders;
    } met[64] = {};  // the newest name of each place, and how many have held it since
  };
  Shard& ShardOf(uint32_t hash) { return shards_[hash >> 26]; }

  // Lets a name live for ever that has an atom in this shard, or 0.
  uint32_t Keep(Shard& shard, uint32_t atom, std::string_view name, uint32_t hash) {
    std::lock_guard<std::mutex> lock(mutex_);
    AtomIndex* index = index_.load(std::memory_order_relaxed);
    if (index->Count() >= index->Size() / 2) {
      // Other threads may still be reading the old one.
      index = forever_.emplace_back(std::make_unique<AtomIndex>(index->Size() * 2, index)).get();
      index_.store(index, std::memory_order_release);
    }
    if (atom) {
      shard.index->Remove(Cell(hash, atom));
    } else {
      atom = NewAtom(shard, name, Numbers::Life::ForEver);
    }
    EntryOf(atom)->holders.store(Entry::kForever, std::memory_order_release);
    index->Put(Cell(hash, atom));
    return atom;
  }

  // Names that file after file has, such as "F1", are kept as well, so that nobody has to lock for them. No file can
  // fill the memory with them: they are few and short.
  bool IsCommon(Shard& shard, std::string_view name, uint32_t hash) {
    constexpr uint32_t kManyHolders = 16, kMostCommon = 4096, kLongest = 40;
    auto& met = shard.met[hash % std::size(shard.met)];
    if (met.hash != hash) met = {hash, 0};
    if (++met.holders < kManyHolders || name.size() > kLongest || commonCount_ >= kMostCommon) return false;
    commonCount_++;
    return true;
  }

  uint32_t NewAtom(Shard& shard, std::string_view name, Numbers::Life life) {
    Numbers::Range*& range = shard.ranges[static_cast<int>(life)];
    if (!range) range = numbers_.NewRange(life);
    uint32_t const atom = Numbers::Add(*range, Entry::New(name));
    if (Numbers::IsFull(*range)) range = nullptr;
    return atom;
  }

  uint64_t keys_[3];
  std::atomic<AtomIndex*> index_;
  std::mutex mutex_;                                 // for changing that index
  std::vector<std::unique_ptr<AtomIndex>> forever_;  // it, and those that it has outgrown
  Shard shards_[64];
  std::atomic<uint32_t> commonCount_{0};
  Numbers numbers_;
};

AtomTable& Atoms() {
  static AtomTable table;
  return table;
}

// It comes back after four billion documents.
uint32_t NewHolderNumber() {
  static std::atomic<uint32_t> last{0};
  uint32_t const number = ++last;
  return number ? number : ++last;
}

}  // namespace

Atom MakeAtom(std::string_view name) {
  if (name.empty()) return Atom::Empty;
  AtomTable& atoms = Atoms();
  uint32_t const hash = atoms.Hash(name);
  uint32_t const found = atoms.FindForever(name, hash);
  return Atom{found ? found : atoms.AddForever(name, hash)};
}

Atom KeepAtom(Atom atom) {
  Entry const* const entry = Atoms().EntryOf(static_cast<uint32_t>(atom));
  if (entry && !entry->IsForever()) MakeAtom(entry->Text());
  return atom;
}

std::string_view AtomText(Atom atom) {
  Entry const* const entry = Atoms().EntryOf(static_cast<uint32_t>(atom));
  return entry ? entry->Text() : std::string_view("", 0);
}

AtomHolder::AtomHolder() : number_(NewHolderNumber()) {}

AtomHolder::~AtomHolder() {
  for (Atom const atom : held_) Atoms().LetGo(static_cast<uint32_t>(atom), number_);
}

Atom AtomHolder::Make(std::string_view name) {
  if (name.empty()) return Atom::Empty;
  AtomTable& atoms = Atoms();
  uint32_t const hash = atoms.Hash(name);
  uint64_t& recent = recent_[hash % recent_.size()];
  uint32_t atom = static_cast<uint32_t>(recent);
  if (recent >> 32 == hash && atoms.EntryOf(atom)->Text() == name) return Atom{atom};
  atom = atoms.FindForever(name, hash);
  if (!atom) {
    if (held_.size() == held_.capacity()) held_.reserve(held_.size() * 2 + 16);
    if (atoms.Hold(name, hash, number_, atom)) held_.push_back(Atom{atom});
  }
  recent = Cell(hash, atom);
  return Atom{atom};
}

Atom AtomHolder::Hold(Atom atom) {
  Entry const* const entry = Atoms().EntryOf(static_cast<uint32_t>(atom));
  if (!entry) return Atom::Empty;
  return entry->IsForever() ? atom : Make(entry->Text());
}
