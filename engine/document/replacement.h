// A new file on disk that comes to its place whole and at once, or not at all. Another one may be there.
//
//   Replacement replacement(path);
//   … write to replacement.NewFile() …
//   std::unique_ptr<File> file = replacement.Commit();
#pragma once

#include <memory>
#include <string>

#include "engine/base/file.h"

class Replacement {
 public:
  // The path may be a link, or name nothing yet. Without Commit nothing stays behind.
  explicit Replacement(std::string const& path);

  File& NewFile() { return *file_; }

  // When this returns, the new file is in its place, with the rights of an old one. A failure leaves what was there.
  std::unique_ptr<File> Commit();

 private:
  // Closed and removed at the end.
  struct Descriptor {
    int value = -1;
    Descriptor() = default;
    Descriptor(Descriptor const&) = delete;
    ~Descriptor();
  };
  struct Name {
    std::string text;
    Name() = default;
    Name(Name const&) = delete;
    ~Name();
  };

  bool CreateWithoutName(unsigned mode);
  void CreateWithName(unsigned mode);
  std::string NewName() const;
  std::string ProcessPath() const;  // leads to a file without a name too
  bool TakeFreePlace();
  void TakeOverRights();

  std::string target_;  // behind all links
  std::string folder_;  // with a slash at its end
  bool isThere_;        // an old file
  Name temporary_;      // of the new file, as long as it has one of its own
  Descriptor descriptor_;
  std::unique_ptr<File> file_;
};
