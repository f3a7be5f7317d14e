// Knows a file again when it is opened once more, or the same data that callers have in memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>

#include "engine/document/document.h"

class KnownFile {
 public:
  KnownFile() = default;  // none
  explicit KnownFile(Document& document);

  FileStamp const& Stamp() const { return stamp_; }
  // Device and inode; 0 and the hash of its data where it is not on the disk. Both are 0 for none.
  using Place = std::pair<uint64_t, uint64_t>;
  Place const& Where() const { return place_; }
  explicit operator bool() const { return place_ != Place(); }
  bool IsOpenAs(KnownFile const& again, Document& document) const;  // which that one knows

 private:
  FileStamp stamp_;
  Place place_;
  int64_t changed_ = 0;          // when it was written or replaced last, whatever time it shows; in nanoseconds
  std::optional<size_t> bytes_;  // their hash. Another one may come in its place within the same tick of the clock
};
