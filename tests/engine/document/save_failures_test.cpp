// A save in which each call of the system fails once, or is the last one of the process, or gets no memory.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdarg>

#include "engine/api/qor.h"
#include "tests/engine/save_support.h"
#include "tests/failing_memory.h"

namespace {

// The replaced functions below share this one fault. It picks the call to go wrong by its number,
// counted over those functions together, and keeps the name of the one it hit.
struct Fault {
  int at = 0;  // number of the call; 0: none
  bool kills = false;
  int calls = 0;  // so far
  char const* call = "";
};
Fault fault;

bool Fails(char const* call) {
  // With 0 the count stands still and nothing fails. With 3 the first two calls go through, the
  // third fails and the fourth goes through again, so a save can still clean up after the failure.
  if (!fault.at || ++fault.calls != fault.at) return false;
  fault.call = call;
  return true;
}

template <class Function>
Function* Real(Function*, char const* name) {
  // RTLD_NEXT finds the definition after this program's own, where a plain call by name would end
  // up in the replacement again. The first parameter only lends its type.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// In place of the C library's.
#define CALL(Result, name, error, parameters, arguments) \
  extern "C" Result name parameters {                    \
    static auto* const real = Real(&name, #name);        \
    if (!Fails(#name)) return real arguments;            \
    if (fault.kills) raise(SIGKILL);                     \
    errno = error;                                       \
    return -1;                                           \
  }
CALL(ssize_t, pread, EIO, (int file, void* bytes, size_t count, off_t at), (file, bytes, count, at))
CALL(int, fstat, EIO, (int file, struct stat* status) noexcept, (file, status))
CALL(int, ftruncate, EIO, (int file, off_t size) noexcept, (file, size))
CALL(int, fsync, EIO, (int file), (file))
CALL(int, fchmod, EPERM, (int file, mode_t mode) noexcept, (file, mode))
CALL(int, linkat, EACCES, (int from, char const* old, int to, char const* name, int flags) noexcept,
     (from, old, to, name, flags))
CALL(int, rename, EACCES, (char const* from, char const* to) noexcept, (from, to))

extern "C" int open(char const* path, int flags, ...) {
  static auto* const real = Real(&open, "open");
  va_list arguments;
  va_start(arguments, flags);
  mode_t const mode = va_arg(arguments, mode_t);
  va_end(arguments);
  if (!Fails("open")) return real(path, flags, mode);
  if (fault.kills) raise(SIGKILL);
  errno = EMFILE;
  return -1;
}

extern "C" ssize_t pwrite(int file, void const* bytes, size_t count, off_t at) {
  static auto* const real = Real(&pwrite, "pwrite");
  if (!Fails("pwrite")) return real(file, bytes, count, at);
  // Half of the bytes do reach the file, as when a disk fills up: of 4096 the first 2048 are
  // written, yet the caller hears of a failure.
  real(file, bytes, count / 2, at);
  if (fault.kills) raise(SIGKILL);
  errno = ENOSPC;
  return -1;
}

namespace {

struct Way {
  char const* name;
  SaveFlags flags;
  char const* target;  // null: the document's own file
} const kWays[] = {
    {"whole", SaveFlags::Full, "own.pdf"},
    {"appended", SaveFlags::None, nullptr},
    {"over another file", SaveFlags::Full, "other.pdf"},
    {"to a new file", SaveFlags::Full, "new.pdf"},
};

// A document whose objects are mostly still in its file, and one of them only known to its caller.
class Saving {
 public:
  explicit Saving(Way const& way) : way_(way), target_(folder / (way.target ? way.target : "own.pdf")) {
    WriteFile(folder / "own.pdf", SomePdf(kPadding));
    WriteFile(folder / "other.pdf", SomePdf(10));
    before = ReadFile(target_);
    names = folder.Names();
    document_ = std::make_unique<TestDocument>(OpenOnDisk(folder / "own.pdf"));
    QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(*document_));
    filler_ = Qor::GetByKey(catalog, "Filler");
    // The catalog loses the stream while filler_ keeps its handle, so a whole save has no use for
    // it there. ExpectWhole then checks that its length can still be had after the old file was
    // replaced.
    Qor::RemoveByKey(catalog, "Filler");
    SetTitle(*document_, "New");
  }

  // False when that many calls were not made.
  bool Run(int at, bool kills) {
    Target const target = way_.target ? Target(way_.flags, target_) : Target(way_.flags);
    // Armed only now, so that the calls made by the constructor do not count. The assignment also
    // puts the count back to 0.
    fault = {at, kills};
    status = StatusOf([&] { Save(*document_, target); });
    bool const isHit = fault.calls >= at;
    fault.at = 0;
    return isHit;
  }

  void ExpectWhole() {
    // A call may fail without the save failing, so no status is demanded here, only that it agrees
    // with whether the document still has something to save.
    EXPECT_EQ(status != EngineError::None, NeedsSave(*document_));
    EXPECT_EQ("New", Title(*document_));
    EXPECT_EQ(kPadding, Qor::GetStreamLength(filler_));
    if (status != EngineError::None) {
      EXPECT_TRUE(before == ReadFile(target_));
      EXPECT_EQ(names, folder.Names());
    }
    // It can go on as if nothing had happened.
    Run(0, false);
    EXPECT_EQ(EngineError::None, status);
    EXPECT_EQ("New", TitleOf(target_));
    SetTitle(*document_, "Newer");
    Save(*document_, {SaveFlags::None});
    EXPECT_EQ("Newer", TitleOf(target_));
  }

  // Without the process that was saving.
  void ExpectOldOrNew() {
    std::string const after = ReadFile(target_);
    bool const isNew = !after.empty() && TitleOf(target_) == "New";
    if (!isNew) {
      // An append cut short may leave a tail behind the old bytes, so only the beginning is
      // compared. For a new file, before is empty and this holds for whatever is there.
      EXPECT_TRUE(before == after.substr(0, before.size()));
      EXPECT_EQ(after.empty() ? "" : "Old", after.empty() ? "" : TitleOf(target_));
    }
    // One more name is allowed: the new file itself, or one that the killed process had no chance
    // to remove.
    EXPECT_LE(folder.Names().size(), names.size() + 1);
  }

  static constexpr int kPadding = 200'000;
  // Stands before target_ and document_, which are made from its path, and so also outlives them.
  Folder const folder;
  std::string before;
  std::set<std::string> names;
  EngineError status = EngineError::None;

 private:
  Way const& way_;
  std::string const target_;
  std::unique_ptr<TestDocument> document_;
  QorObj filler_;
};

TEST(Save, EveryCallOfTheSystemMayFail) {
  for (Way const& way : kWays) {
    for (int at = 1;; at++) {
      Saving saving(way);
      if (!saving.Run(at, false)) {
        EXPECT_LT(10, at);  // so the calls do come here
        break;
      }
      SCOPED_TRACE(std::string(way.name) + ", " + std::to_string(at) + " " + fault.call);
      saving.ExpectWhole();
    }
  }
}

TEST(Save, EveryCallOfTheSystemMayBeTheLast) {
  for (Way const& way : kWays) {
    for (int at = 1;; at++) {
      Saving saving(way);
      pid_t const process = fork();
      // The child gets here only if fewer calls were made than at, as the signal ends it
      // otherwise. _exit skips the destructors, so the folder stays for the parent to look at.
      if (!process) _exit(!saving.Run(at, true));
      int status;
      ASSERT_EQ(process, waitpid(process, &status, 0));
      if (WIFEXITED(status)) break;
      SCOPED_TRACE(std::string(way.name) + ", " + std::to_string(at));
      saving.ExpectOldOrNew();
    }
  }
}

TEST(Save, MemoryMayRunOutAtAnyTime) {
  for (Way const& way : kWays) {
    for (FailingMemory memory(10); memory.Next();) {
      SCOPED_TRACE(std::string(way.name) + ", " + memory.Name());
      Saving saving(way);
      // Only the save runs short of memory. The setup before it and the checks after it get what
      // they need.
      memory.During([&] { saving.Run(0, false); });
      saving.ExpectWhole();
    }
  }
}

}  // namespace
