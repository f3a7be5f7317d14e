/*
 * Creates an empty temporary file in the folder of the target, gives it the target's owner, mode
 * and access list, and later renames it over the target. Whenever the constructor gives up,
 * temporary_ stays empty: Path() then names the target itself, and TakePlace() succeeds without
 * doing anything.
 */
#include "platform/new_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>

namespace {

// Owner, mode and access list of another file.
bool TakeRights(int file, std::string const& from, struct stat const& status) {
  // The owner comes first, since a change of owner may clear the set-user-ID and set-group-ID bits
  // that fchmod sets.
  if (fchown(file, status.st_uid, status.st_gid) || fchmod(file, status.st_mode & 07777)) return false;
  constexpr char kAccessList[] = "system.posix_acl_access";
  char list[4096];
  ssize_t const size = getxattr(from.c_str(), kAccessList, list, sizeof list);
  if (size < 0) return errno == ENODATA || errno == ENOTSUP;
  return !fsetxattr(file, kAccessList, list, size_t(size), 0);
}

std::string NameBeside(std::string const& path) {
  std::random_device random;
  char name[32];
  std::snprintf(name, sizeof name, ".%08x%08x.tmp", random(), random());
  // Without a slash, rfind gives npos, and npos + 1 is 0: the prefix is empty and the name falls
  // in the current folder.
  return path.substr(0, path.rfind('/') + 1) + name;
}

}  // namespace

NewFile::NewFile(std::string const& path) : target_(path) {
  struct stat old;
  bool const isThere = !stat(path.c_str(), &old);
  if (isThere) {
    if (!S_ISREG(old.st_mode) || faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS)) return;
    // A rename would replace the link and not the file behind it.
    std::unique_ptr<char, void (*)(void*)> const behindLinks(realpath(path.c_str(), nullptr), std::free);
    if (!behindLinks) return;
    target_ = behindLinks.get();
  } else if (path.empty() || !lstat(path.c_str(), &old)) {
    return;  // a link to nothing makes the file that it names
  }
  std::string const name = NameBeside(target_);
  int const file = open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, isThere ? 0600 : 0666);
  if (file < 0) return;
  temporary_ = name;
  bool const isAlike = !isThere || TakeRights(file, target_, old);
  close(file);
  if (isAlike) return;
  unlink(name.c_str());
  temporary_.clear();
}

NewFile::~NewFile() {
  if (!temporary_.empty()) unlink(temporary_.c_str());
}

bool NewFile::TakePlace() {
  if (temporary_.empty()) return true;
  // After a failure temporary_ keeps its name, so that the destructor still removes the file.
  if (rename(temporary_.c_str(), target_.c_str())) return false;
  temporary_.clear();
  return true;
}
