/*
 * Recognises a document that has been opened before, by its place and stamp and, where these can't
 * settle it, by a hash of its data. The constructor takes the change time from the disk and hashes
 * only data that is in memory or was changed very recently. IsOpenAs then compares two such
 * records and has a missing hash computed when it needs one. HashedFile keeps the hash with the
 * document, so that it is computed again only after the stamp has changed.
 */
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
  // The path may lead to another file by now; the inode tells whether it is still the one that was
  // opened.
  bool const isThere = path && !stat(path->c_str(), &status) && status.st_ino == file.stamp.inode;
  return isThere ? Nanoseconds(status.st_ctim) : 0;
}

// Of large files, parts from all over them, and the end, which tells where their objects are.
size_t HashBytes(File const& file) {
  constexpr uint64_t kBlock = 1 << 16, kMostBlocks = 256;
  uint64_t const size = file.Size(), blocks = (size + kBlock - 1) / kBlock;
  std::string block(std::min(size, kBlock), '\0');
  size_t hash = 0;
  for (uint64_t i = 0; i < std::min(blocks, kMostBlocks); i++) {
    // With 512 blocks (32 MiB), i = 0 gives position 0 and i = 255 gives size - kBlock, so the
    // last read ends exactly at the end of the file.
    uint64_t const position = blocks > kMostBlocks ? (size - kBlock) * i / (kMostBlocks - 1) : i * kBlock;
    hash = hash * 31 + std::hash<std::string_view>()({block.data(), file.Read(position, block.data(), block.size())});
  }
  return hash;
}

// Those who split a document copy from it into many others.
class HashedFile : public DocumentPart {
 public:
  explicit HashedFile(Document& document) : document_(document) {}

  size_t Hash() {
    DocumentFile const& source = document_.Source();
    if (!hash_ || stamp_ != source.stamp) {
      hash_ = HashBytes(*source.file);
      stamp_ = source.stamp;
    }
    return *hash_;
  }

 private:
  Document& document_;
  std::optional<size_t> hash_;
  FileStamp stamp_;
};

}  // namespace

KnownFile::KnownFile(Document& document) : changed_(LastChange(document.Source())) {
  DocumentFile const& file = document.Source();
  bool const isOnDisk = file.stamp.inode;
  // Stays none: without a change time, a file on the disk can't be told from its successor.
  if (!file.file || (isOnDisk && !changed_)) return;
  stamp_ = file.stamp;
  place_ = {stamp_.device, stamp_.inode};
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  constexpr int64_t kLongAgo = 10'000'000'000;
  // Ten seconds after a change, its time alone is enough. A time in the future gives a negative
  // difference and so a hash as well.
  if (!isOnDisk || Nanoseconds(now) - changed_ < kLongAgo) bytes_ = document.Part<HashedFile>().Hash();
  if (!isOnDisk) place_ = {0, *bytes_};
}

bool KnownFile::IsOpenAs(KnownFile const& again, Document& document) const {
  if (!*this || place_ != again.place_ || stamp_ != again.stamp_) return false;
  if (!bytes_) return changed_ == again.changed_;
  return bytes_ == (again.bytes_ ? *again.bytes_ : document.Part<HashedFile>().Hash());
}
