#include "engine/structure/known_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>

namespace {

int64_t Nanoseconds(timespec const& time) { return int64_t{time.tv_sec} * 1000000000 + time.tv_nsec; }

// 0 when nobody can tell.
int64_t LastChange(DocumentFile const& file) {
  std::string const* const path = file.place.DiskPath();
  struct stat status;
  bool const isThere = path && !stat(path->c_str(), &status) && status.st_ino == file.stamp.inode;
  return isThere ? Nanoseconds(status.st_ctim) : 0;
}

size_t HashBytes(File const& file) {
  std::string block(1 << 20, '\0');
  size_t hash = 0;
  for (uint64_t position = 0; size_t const count = file.Read(position, block.data(), block.size()); position += count) {
    hash = hash * 31 + std::hash<std::string_view>()({block.data(), count});
  }
  return hash;
}

}  // namespace

KnownFile::KnownFile(DocumentFile const& file) : changed_(LastChange(file)) {
  bool const isOnDisk = file.stamp.inode;
  if (!file.file || (isOnDisk && !changed_)) return;
  stamp_ = file.stamp;
  place_ = {stamp_.device, stamp_.inode};
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  constexpr int64_t kLongAgo = 10'000'000'000;
  if (!isOnDisk || Nanoseconds(now) - changed_ < kLongAgo) bytes_ = HashBytes(*file.file);
  if (!isOnDisk) place_ = {0, *bytes_};
}

bool KnownFile::IsOpenAs(KnownFile const& again, DocumentFile const& file) const {
  if (!*this || place_ != again.place_ || stamp_ != again.stamp_) return false;
  if (!bytes_) return changed_ == again.changed_;
  return bytes_ == (again.bytes_ ? *again.bytes_ : HashBytes(*file.file));
}
