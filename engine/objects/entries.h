// The indirect objects of a store: where each lies, and its value once it was read. Only for this folder.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/objects/raw.h"
#include "engine/objects/value.h"

namespace objects {

// All zeros is an entry that nothing is known of.
struct Entry {
  enum class State : uint8_t {
    Unknown,         // nothing said so far; references to it read as null
    Free,            // the file says that the number is not in use
    InFile,          // at `position`
    InObjectStream,  // at `index` of the object stream with the number `stream`
    Changed,         // in memory only, as are all objects made since
    Gone,            // destroyed
  };

  static constexpr uint64_t kNowhere = UINT64_MAX;

  union {
    // The place from the file's first byte on. Kept for what has changed. Of a free number: the next one, or kNowhere
    // when the file says that it is in use.
    uint64_t position = 0;
    struct {
      uint32_t stream, index;
    };
  };
  Value value;
  uint32_t number = 0;
  uint16_t generation = 0;
  State state : 4;
  bool wasPacked : 1;  // Changed, and the file still has the older object in an object stream
  bool isRead : 1;
  bool hasHandle : 1;    // somebody may have one
  bool isWatched : 1;    // the next change is noted (import.cpp)
  bool isListed : 1;     // among the changed entries
  bool wasSaved : 1;     // the file has an older object of that number
  bool wasFreed : 1;     // older lists name an object: it was deleted, and did not just get lost
  bool isChecked : 1;    // it is not in use, and the file was searched for it
  bool isNew : 1;        // was never in a file
  bool isSpare : 1;      // goes when nobody can reach it
  bool hasSetValue : 1;  // Changed, and somebody has set its "V"

  Entry()
      : state(State::Unknown),
        wasPacked(false),
        isRead(false),
        hasHandle(false),
        isWatched(false),
        isListed(false),
        wasSaved(false),
        wasFreed(false),
        isChecked(false),
        isNew(false),
        isSpare(false),
        hasSetValue(false) {}
  bool IsInUse() const { return state == State::InFile || state == State::InObjectStream || state == State::Changed; }
  bool IsFromFile() const { return state == State::InFile || state == State::InObjectStream; }
  bool IsMissing() const { return state == State::Unknown || state == State::Free; }
  // One that no object of the file has had, so that it may become another at any time.
  bool HasNewNumber() const { return (state == State::Changed || state == State::Gone) && !wasSaved; }
};
static_assert(sizeof(Entry) == 24);

class EntryTable;

// Knows what a file says of its objects, and tells it when it is needed.
class EntrySource {
 public:
  virtual ~EntrySource() = default;
  virtual uint32_t End() const = 0;  // all numbers are smaller
  // Sets the entries of these numbers, as far as their state is Unknown.
  virtual void Fill(EntryTable& entries, uint32_t first, uint32_t end) = 0;
};

// Entries never move to another id. Most have the id of their first object number, so that no search is needed.
class EntryTable {
 public:
  EntryTable() { Reserve(1); }
  ~EntryTable() { std::free(entries_); }
  EntryTable(EntryTable const&) = delete;
  EntryTable& operator=(EntryTable const&) = delete;

  // Begins anew, with room for numbers below `size`; as long as nobody knows an entry. The source may tell of `most`
  // other numbers.
  void Reserve(uint32_t size, uint32_t most = UINT32_MAX);

  void SetSource(std::unique_ptr<EntrySource> source);
  // Takes the size that the file tells: smaller numbers are not for new objects, whether the source knows them or not.
  void SetSize(uint32_t size);
  void DropSource();
  // Asks for what is known of one number, or of all. Finding an entry by its number does that too.
  void Ask(uint32_t number) {
    if (number < askedUpTo_ && !isAsked_[number / kGroup]) AskForGroup(number / kGroup);
  }
  void AskForAll();
  // Says that the source is damaged; true once it was said, until somebody has looked.
  void NoteDamage() { isDamaged_ = true; }
  bool TakeDamage() { return std::exchange(isDamaged_, false); }

  EntryId Count() const { return count_; }
  Entry& operator[](EntryId id) { return entries_[id]; }  // valid until an entry is added
  Entry const& operator[](EntryId id) const { return entries_[id]; }

  EntryId Find(uint32_t number) {  // kNoEntry when nothing is known of the number
    Ask(number);
    if (number < count_ && entries_[number].number == number) return number;
    return others_.empty() ? kNoEntry : FindOther(number);
  }
  // What the file means by a number. That is never a new object: one that has the number gets another.
  EntryId FindOrAdd(uint32_t number);

  // What a reference leads to; kNoEntry when its number was used again since. Asks for nothing if it can, since the
  // first objects of a file refer to so many others: an entry with its number's id has generation 0, or did not come
  // from the source.
  EntryId Refer(uint32_t number, uint16_t generation) {
    if (!generation && number < askedUpTo_ && !isAsked_[number / kGroup]) return number;
    EntryId const id = FindOrAdd(number);
    // Trailers are read before anything is known of the objects.
    if (generation && entries_[id].state == Entry::State::Unknown) entries_[id].generation = generation;
    return !entries_[id].IsInUse() || entries_[id].generation == generation ? id : kNoEntry;
  }
  // Whether the entry with this id had it as its number when the file was opened, whatever that is now.
  bool HasFirstNumber(EntryId id) const { return id < std::min(reserved_, count_); }
  // Whether a number of which nothing else is said needs no entry to be free.
  bool IsFreeAnyway(uint32_t number) const { return number >= reserved_; }
  // What the source knows. The first that it says of a number counts.
  void Learn(uint32_t number, Entry const& found);
  EntryId AddNew() { return Append(NewNumber()); }
  uint32_t NewNumber();                              // that nobody uses, nor will
  uint32_t EndInFile() const { return endInFile_; }  // all numbers that the file knows are smaller
  void NoteInFile(uint32_t number) { endInFile_ = std::max(endInFile_, number + 1); }

  // New numbers for all entries; 0: it has none any more. They differ. Once they are made, giving them cannot fail.
  class Numbers {
   public:
    explicit Numbers(std::vector<uint32_t> byEntry);

   private:
    friend EntryTable;
    std::vector<uint32_t> byEntry_;
    std::unordered_map<uint32_t, EntryId> others_;
  };
  void Renumber(Numbers numbers);

 private:
  static constexpr uint32_t kGroup = 1024;
  void AskForGroup(uint32_t group);
  EntryId FindOther(uint32_t number) const;
  EntryId Append(uint32_t number);
  void SetNumber(EntryId id, uint32_t number);

  Entry* entries_ = nullptr;
  EntryId count_ = 0;
  EntryId capacity_ = 0;
  uint32_t mostOthers_ = UINT32_MAX;
  EntryId reserved_ = 0;  // below it lie the entries whose id is their number
  uint32_t nextNumber_ = 1, endInFile_ = 1;
  std::unordered_map<uint32_t, EntryId> others_;  // by number, where that is not the id

  std::unique_ptr<EntrySource> source_;
  std::vector<bool> isAsked_;  // by groups of numbers
  bool isDamaged_ = false;
  uint32_t askedUpTo_ = 0;  // from here on, all was asked at the start
};

}  // namespace objects
