// The file behind a store, read in blocks of which some are kept. Only for this folder.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/file.h"
#include "engine/base/stream.h"

namespace objects {

class Source : public std::enable_shared_from_this<Source> {
 public:
  explicit Source(std::unique_ptr<File> file);
  Source(File& file, uint64_t size);
  explicit Source(File& file);  // the caller's, until LetGo
  ~Source();

  uint64_t Size() const { return size_; }
  File const& TheFile() const { return *file_; }
  bool IsOwner() const { return bool(owned_); }

  // Gives at least `count` bytes from `position` on, unless the file ends before. Valid until the next call. Raises
  // FileNotReadable when somebody has cut the file since it was opened, as all reading does.
  std::string_view View(uint64_t position, size_t count);

  // Part of the file as a stream that stays readable after LetGo, and as long as it lives.
  std::unique_ptr<Reader> Open(uint64_t position, uint64_t count);

  void SetSize(uint64_t size);                                        // what lies behind it is no part of the file
  void Own(std::unique_ptr<File> file) { owned_ = std::move(file); }  // the one that it reads

  // The store reads no more. A caller's file may be closed after this; open streams take copies of what is left.
  void LetGo();

 private:
  class Part;
  struct Block {
    uint64_t number;
    size_t size = 0;
    std::unique_ptr<char[]> bytes;
  };
  std::string_view ViewAcross(uint64_t position, size_t count);
  void Read(uint64_t position, char* buffer, size_t count) const;

  std::unique_ptr<File> owned_;
  File* file_;
  uint64_t size_;
  std::vector<Block> blocks_;  // a block may only lie at its number modulo their count
  std::unique_ptr<char[]> span_;
  size_t spanCapacity_ = 0, spanSize_ = 0;
  uint64_t spanPosition_ = 0;
  std::vector<Part*> parts_;  // open ones, of a caller's file
};

}  // namespace objects
