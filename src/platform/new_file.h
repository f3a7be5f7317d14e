// A file that is written beside its place and then takes it, so that whoever opens the path finds the old file or the
// whole new one.
//
//   NewFile file("/tmp/a.txt");
//   … write to file.Path() …
//   file.TakePlace();
#pragma once

#include <string>

class NewFile {
 public:
  // The path may be a link, or name nothing yet. Where nothing can stand beside it with the same rights, as for devices
  // and in protected folders, the file itself is written.
  explicit NewFile(std::string const& path);
  ~NewFile();  // removes a file that has not taken its place
  NewFile(NewFile const&) = delete;
  NewFile& operator=(NewFile const&) = delete;

  std::string const& Path() const { return temporary_.empty() ? target_ : temporary_; }
  bool TakePlace();  // once it is written and closed; false when that fails

 private:
  std::string target_;
  std::string temporary_;  // empty when there is none
};
