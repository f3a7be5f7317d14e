#include "engine/document/replacement.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "engine/base/error.h"

namespace {

std::string FolderOf(std::string const& path) {
  size_t const slash = path.rfind('/');
  return slash == std::string::npos ? "./" : path.substr(0, slash + 1);
}

[[noreturn]] void FailBySystem() { Fail(EngineError::WriteFailed, SystemReason()); }

std::string FollowLinks(std::string path) {
  constexpr int kMostLinks = 40;
  char link[4096];
  for (int i = 0; i < kMostLinks; i++) {
    ssize_t const size = readlink(path.c_str(), link, sizeof link);
    if (size <= 0) return path;
    path = (*link == '/' ? "" : FolderOf(path)) + std::string(link, size);
  }
  Fail(EngineError::WriteFailed, "the path leads through too many links");
}

}  // namespace

Replacement::Descriptor::~Descriptor() {
  if (value >= 0) close(value);
}

Replacement::Name::~Name() {
  if (!text.empty()) unlink(text.c_str());
}

Replacement::Replacement(std::string const& path) : target_(FollowLinks(path)), folder_(FolderOf(target_)) {
  struct stat old;
  isThere_ = !stat(target_.c_str(), &old);
  if (isThere_ && !S_ISREG(old.st_mode)) Fail(EngineError::WriteFailed, "it is no regular file");
  // Whoever may write to the folder could also replace a file that is protected against writing.
  if (isThere_ && faccessat(AT_FDCWD, target_.c_str(), W_OK, AT_EACCESS)) FailBySystem();
  // Nobody else may read it before it has the rights of the old one.
  unsigned const mode = isThere_ ? 0600 : 0666;
  if (!CreateWithoutName(mode)) CreateWithName(mode);
}

// Such a file vanishes with the process, whatever happens. Not every file system knows them.
bool Replacement::CreateWithoutName(unsigned mode) {
  descriptor_.value = open(folder_.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
  if (descriptor_.value < 0) return false;
  if (StatusOf([&] { file_ = File::OpenOnDisk(ProcessPath(), FileOpenMode::Write); }) == EngineError::None) return true;
  close(descriptor_.value);
  descriptor_.value = -1;
  return false;
}

void Replacement::CreateWithName(unsigned mode) {
  do {
    std::string const name = NewName();
    descriptor_.value = open(name.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, mode);
    if (descriptor_.value >= 0) temporary_.text = name;
  } while (descriptor_.value < 0 && errno == EEXIST);
  if (descriptor_.value < 0) FailBySystem();
  file_ = File::OpenOnDisk(temporary_.text, FileOpenMode::Write);
}

std::string Replacement::NewName() const {
  uint64_t random;
  if (getrandom(&random, sizeof random, 0) != sizeof random) FailBySystem();
  char name[32];
  std::snprintf(name, sizeof name, ".%016llx.tmp", static_cast<unsigned long long>(random));
  return folder_ + name;
}

std::string Replacement::ProcessPath() const { return "/proc/self/fd/" + std::to_string(descriptor_.value); }

void Replacement::TakeOverRights() {
  struct stat old;
  if (stat(target_.c_str(), &old)) return;
  mode_t mode = old.st_mode & 07777;
  int const file = descriptor_.value;
  if (fchown(file, old.st_uid, old.st_gid)) {
    // Only root may give files away. Another group must not gain what was meant for the old one.
    mode &= 0777;
    if (fchown(file, -1, old.st_gid)) mode = (mode & ~070) | (mode & 07) << 3;
  }
  if (fchmod(file, mode)) FailBySystem();
  constexpr char kAccessList[] = "system.posix_acl_access";
  char list[4096];
  ssize_t const size = getxattr(target_.c_str(), kAccessList, list, sizeof list);
  if (size > 0 && fsetxattr(file, kAccessList, list, size, 0)) FailBySystem();
}

// False when there is an old file, or none can be linked here.
bool Replacement::TakeFreePlace() {
  if (isThere_) return false;
  std::string const source = temporary_.text.empty() ? ProcessPath() : temporary_.text;
  return !linkat(AT_FDCWD, source.c_str(), AT_FDCWD, target_.c_str(), AT_SYMLINK_FOLLOW);
}

std::unique_ptr<File> Replacement::Commit() {
  // Waiting for the device would take longer than all else, and there is nothing to lose yet.
  if (TakeFreePlace()) return std::move(file_);
  TakeOverRights();
  file_->Flush();
  if (temporary_.text.empty()) {
    // A link never replaces a file, a new name for one does.
    std::string const name = NewName();
    if (linkat(AT_FDCWD, ProcessPath().c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW)) FailBySystem();
    temporary_.text = name;
  }
  if (rename(temporary_.text.c_str(), target_.c_str())) FailBySystem();
  temporary_.text.clear();
  Descriptor folder;
  folder.value = open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder.value >= 0) fsync(folder.value);
  return std::move(file_);
}
