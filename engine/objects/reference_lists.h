// The lists of a file's cross-reference data. They are long, so that each is read where it is needed only.
// Only for this folder.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/objects/entries.h"
#include "engine/objects/source.h"

namespace objects {

class ReferenceLists : public EntrySource {
 public:
  // `start` is added to all positions.
  ReferenceLists(std::shared_ptr<Source> file, uint64_t start) : file_(std::move(file)), start_(start) {}

  // The newest come first: the first list that names a number counts. Each section of the file has its own ones. A list
  // of lines that is not `isEven` has others than 20 bytes long.
  enum class Lines : uint8_t { All, InUse };  // those in use alone
  void BeginSection() { section_ = lists_.size(); }
  void AddTable(uint32_t first, uint32_t count, uint64_t position, bool isEven, Lines lines);
  void AddRecords(uint32_t first, uint32_t count, std::shared_ptr<std::string const> text, size_t position,
                  int const (&widths)[3]);

  uint32_t End() const override { return end_; }
  void Fill(EntryTable& entries, uint32_t first, uint32_t end) override;

  // The number that object 0 names as the first free one.
  uint32_t FirstFree() const { return firstFree_; }

  // The first number of each list but those of the oldest section; of some, when there are very many.
  std::vector<uint32_t> FirstNumbersOfChanges() const;

  // One line, as tolerant as need be. Answers its size, or 0.
  struct Line {
    uint64_t position, generation;
    char kind;
  };
  static size_t ReadLine(std::string_view text, Line& line);

 private:
  struct List {
    uint32_t first, count;
    uint64_t position;                        // in the file, or in the text
    std::shared_ptr<std::string const> text;  // null: lines in the file
    int widths[3];
    bool isEven;
    Lines lines;
  };
  bool FillFromTable(EntryTable& entries, List const& list, uint32_t first, uint32_t end);
  void FillFromUnevenTable(EntryTable& entries, List const& list);
  void FillFromRecords(EntryTable& entries, List const& list, uint32_t first, uint32_t end);
  void FillAll(EntryTable& entries);
  void SetLine(EntryTable& entries, List const& list, uint32_t number, Line const& line);
  void Set(EntryTable& entries, List const& list, uint32_t number, bool isInUse, uint64_t position,
           uint64_t generation);
  uint16_t TrueGeneration(uint32_t number, Entry const& entry) const;

  std::shared_ptr<Source> const file_;
  uint64_t const start_;
  std::vector<List> lists_;
  size_t section_ = 0;  // its first list; it is the oldest section, once all are there
  uint32_t end_ = 0;
  bool isEven_ = true;
  uint32_t firstFree_ = kNoEntry;  // not seen yet
};

}  // namespace objects
