// A new file on disk that comes to its place whole and at once, or not at all. Another one may be there.
//
//   Replacement replacement(path);
//   … write to replacement.Target() …
//   std::unique_ptr<File> file = replacement.Commit();
#pragma once

#include <memory>
#include <string>

#include "engine/api/new_file.h"
#include "engine/base/file.h"

class Replacement {
 public:
  explicit Replacement(std::string const& path);

  File& Target() { return *file_; }

  // Puts the new file in its place before it returns. A failure leaves what was there.
  std::unique_ptr<File> Commit();

 private:
  NewFile place_;
  std::unique_ptr<File> file_;
};
