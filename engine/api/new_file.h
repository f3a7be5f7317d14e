// A file that is written beside its place and then takes it, so that whoever opens the path finds the old file or the
// whole new one.
//
//   NewFile file("/tmp/a.txt");
//   … write to file.Path() …
//   if (!file.TakePlace()) …
//
// Both libraries have it compiled in.
#pragma once

#include <string>

class NewFile {
 public:
  // The path may be a link, or name nothing yet.
  explicit NewFile(std::string const& path);
  ~NewFile();  // without TakePlace nothing stays behind
  NewFile(NewFile const&) = delete;
  NewFile& operator=(NewFile const&) = delete;

  // False where nothing can stand beside the place, as for devices and in protected folders. Then Path() is the place
  // itself, for those who want to write there all the same; Error() tells why.
  bool IsBeside() const { return descriptor_ >= 0; }
  // Whether writing there loses nothing: it is beside the place, or that is a device.
  bool IsSafe() const { return IsBeside() || !error_; }
  std::string const& Path() const { return path_; }
  // Once all is written, with the rights of an old file. False when that fails, which leaves what was there.
  bool TakePlace();
  int Error() const { return error_; }  // as errno; 0 for a place that is no regular file

 private:
  bool CreateWithoutName(unsigned mode);
  bool CreateWithName(unsigned mode);
  bool TakeFreePlace();
  bool TakeOverRights();
  bool Fail();

  std::string target_;     // behind all links
  std::string path_;       // to write to
  std::string temporary_;  // name of the new file, as long as it has one of its own
  bool isThere_ = false;   // an old file
  int descriptor_ = -1;
  int error_ = 0;
};
