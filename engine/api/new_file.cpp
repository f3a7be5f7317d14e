#include "engine/api/new_file.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

namespace {

std::string FolderOf(std::string const& path) {
  size_t const slash = path.rfind('/');
  return slash == std::string::npos ? "./" : path.substr(0, slash + 1);
}

// Also that of a link to a file that does not exist yet. Empty when there are too many.
std::string FollowLinks(std::string path) {
  constexpr int kMostLinks = 40;
  char link[4096];
  for (int i = 0; i < kMostLinks; i++) {
    ssize_t const size = readlink(path.c_str(), link, sizeof link);
    if (size <= 0) return path;
    path = (*link == '/' ? "" : FolderOf(path)) + std::string(link, size_t(size));
  }
  return {};
}

std::string NameBeside(std::string const& path) {
  uint64_t random = 0;
  if (getrandom(&random, sizeof random, 0) != sizeof random) return {};
  char name[32];
  std::snprintf(name, sizeof name, ".%016llx.tmp", static_cast<unsigned long long>(random));
  return FolderOf(path) + name;
}

}  // namespace

NewFile::NewFile(std::string const& path) : target_(FollowLinks(path)), path_(path) {
  struct stat old;
  isThere_ = !stat(path.c_str(), &old);
  if (isThere_ && !S_ISREG(old.st_mode)) return;
  if (target_.empty()) {
    error_ = ELOOP;
    return;
  }
  // Whoever may write to the folder could also replace a file that is protected against writing.
  if (isThere_ && faccessat(AT_FDCWD, target_.c_str(), W_OK, AT_EACCESS)) {
    Fail();
    return;
  }
  // Nobody else may read it before it has the rights of the old one.
  unsigned const mode = isThere_ ? 0600 : 0666;
  if (!CreateWithoutName(mode) && !CreateWithName(mode)) Fail();
}

NewFile::~NewFile() {
  if (descriptor_ >= 0) close(descriptor_);
  if (!temporary_.empty()) unlink(temporary_.c_str());
}

bool NewFile::Fail() {
  error_ = errno;
  return false;
}

// Such a file vanishes with the process, whatever happens. Not every file system knows them.
bool NewFile::CreateWithoutName(unsigned mode) {
  std::string way = "/proc/self/fd/";
  way.reserve(32);  // once the file is there, nothing may need memory
  descriptor_ = open(FolderOf(target_).c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
  if (descriptor_ < 0) return false;
  way += std::to_string(descriptor_);
  if (!access(way.c_str(), F_OK)) {
    path_ = std::move(way);
    return true;
  }
  close(descriptor_);
  descriptor_ = -1;
  return false;
}

bool NewFile::CreateWithName(unsigned mode) {
  do {
    std::string name = NameBeside(target_), path = name;
    if (name.empty()) return false;
    descriptor_ = open(name.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, mode);
    if (descriptor_ < 0) continue;
    path_ = std::move(path);
    temporary_ = std::move(name);
  } while (descriptor_ < 0 && errno == EEXIST);
  return descriptor_ >= 0;
}

bool NewFile::TakeOverRights() {
  struct stat old;
  if (stat(target_.c_str(), &old)) return true;
  mode_t mode = old.st_mode & 07777;
  if (fchown(descriptor_, old.st_uid, old.st_gid)) {
    // Only root may give files away. Another group must not gain what was meant for the old one.
    mode &= 0777;
    if (fchown(descriptor_, uid_t(-1), old.st_gid)) mode = (mode & ~070u) | (mode & 07) << 3;
  }
  if (fchmod(descriptor_, mode)) return false;
  constexpr char kAccessList[] = "system.posix_acl_access";
  char list[4096];
  ssize_t const size = getxattr(target_.c_str(), kAccessList, list, sizeof list);
  return size <= 0 || !fsetxattr(descriptor_, kAccessList, list, size_t(size), 0);
}

// False when there is an old file, or none can be linked here.
bool NewFile::TakeFreePlace() {
  return !isThere_ && !linkat(AT_FDCWD, path_.c_str(), AT_FDCWD, target_.c_str(), AT_SYMLINK_FOLLOW);
}

bool NewFile::TakePlace() {
  if (!IsBeside()) return true;
  // Waiting for the device would take longer than all else, and there is nothing to lose yet.
  if (TakeFreePlace()) return true;
  if (!TakeOverRights() || fsync(descriptor_)) return Fail();
  if (temporary_.empty()) {
    // A link never replaces a file, a new name for one does.
    std::string name = NameBeside(target_);
    if (name.empty() || linkat(AT_FDCWD, path_.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW)) return Fail();
    temporary_ = std::move(name);
  }
  std::string const folderName = FolderOf(target_);  // nothing can fail once the file is in its place
  if (rename(temporary_.c_str(), target_.c_str())) return Fail();
  temporary_.clear();
  int const folder = open(folderName.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder >= 0) {
    fsync(folder);
    close(folder);
  }
  return true;
}
