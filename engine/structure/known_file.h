// Knows a file on the disk again when it is opened once more.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "engine/document/document.h"

class KnownFile {
 public:
  KnownFile() = default;  // none
  explicit KnownFile(DocumentFile const& file);

  FileStamp const& Stamp() const { return stamp_; }
  bool IsOpenAs(DocumentFile const& file) const;

 private:
  FileStamp stamp_;
  int64_t changed_ = 0;          // when it was written or replaced last, whatever time it shows; in nanoseconds
  std::optional<size_t> bytes_;  // the hash of all. Another one may come in its place within the same tick of the clock
};
