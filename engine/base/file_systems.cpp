// The engine's own file systems, and which of them holds the thread's temporary data.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/thread.h"

namespace {

// DiskFile needs this, but the body needs Temporary, which comes after DiskFile.
std::string TemporaryFolder();

// Positions come with each call, so this keeps none of its own; Opened does. The descriptor is
// given up by Close, not by a destructor.
class DiskFile {
 public:
  // A null path asks for a temporary file, which only Create can bring about.
  DiskFile(CorePathBody const* path, FileOpenMode mode) : isTemporary_(!path) {
    bool const create = Has(mode, FileOpenMode::Create);
    bool const write = create || Has(mode, FileOpenMode::Write);
    if (path) {
      // Without waiting for the other end of a pipe, which is refused below.
      int const flags = (write ? O_RDWR : O_RDONLY) | (create ? O_CREAT | O_TRUNC : 0) | O_CLOEXEC | O_NONBLOCK;
      descriptor_ = TEMP_FAILURE_RETRY(open(path->text.c_str(), flags, 0666));
    } else if (create) {
      std::string name = TemporaryFolder() + "/XXXXXX";
      // mkostemp writes the name it found over the X's, so unlink below gets the real one.
      descriptor_ = mkostemp(name.data(), O_CLOEXEC);
      // The nameless file lives on through its descriptor, and the system frees its space once
      // that is closed, even when the process dies.
      if (descriptor_ >= 0) unlink(name.c_str());
    } else {
      ::Fail(EngineError::FileNotFound);
    }
    if (descriptor_ < 0) {
      // With Create, ENOENT means that a folder on the way is missing, so it goes on to
      // WriteFailed with the system's reason.
      if (errno == ENOENT && !create) ::Fail(EngineError::FileNotFound);
      Fail(write ? EngineError::WriteFailed : EngineError::FileNotReadable);
    }
    struct stat status;
    // A folder opens for reading without an error, and so does a pipe with O_NONBLOCK; only the
    // type tells them apart from files.
    if (fstat(descriptor_, &status) ||
        !(S_ISREG(status.st_mode) || S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode))) {
      // Once the constructor throws, nobody else knows the descriptor.
      close(descriptor_);
      ::Fail(EngineError::FileNotReadable, "it is no regular file");
    }
  }

  void Close() {
    if (isLocked_) SetLock(F_UNLCK);  // a process that is just being started may hold the file too
    // Linux has let go of the descriptor even after EINTR. Closing it again could hit one that
    // another thread has just got.
    if (close(descriptor_) && errno != EINTR) Fail(EngineError::WriteFailed);
  }

  size_t Read(uint64_t position, char* buffer, size_t count) const {
    // May give fewer bytes than asked for, and 0 at the end of the file.
    ssize_t const read = TEMP_FAILURE_RETRY(pread(descriptor_, buffer, count, position));
    if (read < 0) Fail(EngineError::FileNotReadable);
    return read;
  }

  void Write(uint64_t position, char const* bytes, size_t count) {
    while (count) {
      // pwrite may take only a part: of 10 bytes with 4 taken, the next round writes 6 at position
      // + 4.
      ssize_t const written = TEMP_FAILURE_RETRY(pwrite(descriptor_, bytes, count, position));
      // 0 counts as a failure too, or the loop might never end.
      if (written <= 0) Fail(EngineError::WriteFailed);
      position += written;
      bytes += written;
      count -= written;
    }
  }

  uint64_t Size() const {
    struct stat status;
    if (fstat(descriptor_, &status)) Fail(EngineError::FileNotReadable);
    return status.st_size;
  }

  void FillStamp(FileStamp& stamp) const {
    struct stat status;
    if (fstat(descriptor_, &status)) Fail(EngineError::FileNotReadable);
    stamp.device = status.st_dev;
    stamp.inode = status.st_ino;
    // In nanoseconds: 2 s and 5 ns give 2000000005.
    stamp.modified = status.st_mtim.tv_sec * int64_t{1000000000} + status.st_mtim.tv_nsec;
  }

  void SetSize(uint64_t size) {
    if (TEMP_FAILURE_RETRY(ftruncate(descriptor_, size))) Fail(EngineError::WriteFailed);
  }

  bool GiveBack(uint64_t position, uint64_t size) {
    // The range then reads as zeros and the file keeps its size. False where the file system
    // cannot do this.
    return !fallocate(descriptor_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, position, size);
  }

  // .NET locks what it reads with flock, which must not stand in the way. Some file systems know no locks.
  bool Lock() {
    isLocked_ = SetLock(F_WRLCK);
    // False only when somebody else holds the lock. After other failures isLocked_ stays false, so
    // Close has nothing to undo.
    return isLocked_ || (errno != EAGAIN && errno != EACCES);
  }

  void Flush() {
    if (fsync(descriptor_) && errno != EINVAL) Fail(EngineError::WriteFailed);  // EINVAL: a device that cannot
  }

 private:
  // With the reason of the system. Callers know which file is theirs, but not where the others are.
  [[noreturn]] void Fail(EngineError code) const {
    // Taken first, since looking for the folder below may change errno.
    std::string const reason = SystemReason();
    ::Fail(code, isTemporary_ ? "temporary file in " + TemporaryFolder() + ": " + reason : reason);
  }

  bool SetLock(short type) {
    // Zeros in the other fields mean the whole file, however long it grows, and the l_pid of 0
    // that F_OFD_SETLK demands.
    struct flock lock {};
    lock.l_type = type;
    // Such a lock belongs to this opening of the file, not to the process, so a second opening in
    // the same process is refused as well.
    return !fcntl(descriptor_, F_OFD_SETLK, &lock);
  }

  int descriptor_ = -1;
  bool const isTemporary_;
  bool isLocked_ = false;
};

// What the memory files of one thread hold together. They may outlive the engine's end on the thread.
struct MemoryUse {
  // Counts whole filled blocks in bytes, not the sizes of the files; null blocks cost nothing.
  std::atomic<uint64_t> held{0};
  std::atomic<uint64_t> limit{0};  // 0: none
};

struct Temporary : ThreadPart {
  CoreFileSystem const* fileSystem = DiskFileSystem();
  std::unique_ptr<CorePathBody> path;
  std::shared_ptr<MemoryUse> const memory = std::make_shared<MemoryUse>();
  uint64_t places = 0;  // where temporary files have gone so far
};

class MemoryFile {
 public:
  // No name leads to a memory file, so the path is ignored and opening without Create fails.
  MemoryFile(CorePathBody const*, FileOpenMode mode) : use_(Part<Temporary>().memory) {
    if (!Has(mode, FileOpenMode::Create)) Fail(EngineError::FileNotFound);
  }
  // Takes the remaining blocks off the thread's count.
  ~MemoryFile() { GiveBack(0, blocks_.size() * kSpaceBlock); }
  void Close() {}

  size_t Read(uint64_t position, char* buffer, size_t count) const {
    if (position >= size_) return 0;
    count = std::min(count, size_ - position);
    Visit(position, count, [&](size_t block, size_t start, size_t size) {
      if (blocks_[block]) {
        std::memcpy(buffer, &blocks_[block][start], size);
      } else {
        std::memset(buffer, 0, size);
      }
      buffer += size;
    });
    return count;
  }

  void Write(uint64_t position, char const* bytes, size_t count) {
    // Keeps position + count from wrapping round to a small number.
    if (position > SIZE_MAX - count) Fail(EngineError::MemoryLimit);
    if (position + count > size_) SetSize(position + count);
    Visit(position, count, [&](size_t block, size_t start, size_t size) {
      // The block is null after GiveBack, and filling it again may exceed the limit.
      if (!blocks_[block]) Fill(block);
      std::memcpy(&blocks_[block][start], bytes, size);
      bytes += size;
    });
  }

  uint64_t Size() const { return size_; }

  void SetSize(uint64_t size) {
    // Also keeps the rounding up below from overflowing.
    if (size > PTRDIFF_MAX) Fail(EngineError::MemoryLimit);
    size_t const blocks = (size + kSpaceBlock - 1) / kSpaceBlock, before = blocks_.size();
    if (blocks > before) {
      // Asks for all new blocks at once, so that a refusal comes before anything has changed.
      CheckLimit(blocks - before);
      blocks_.resize(blocks);
      for (size_t i = before; i < blocks; i++) Fill(i);
    } else {
      // Must come before the resize, which would free the blocks without lowering `held`.
      GiveBack(blocks * kSpaceBlock, (before - blocks) * kSpaceBlock);
      blocks_.resize(blocks);
    }
    // What lies behind the end is zero, for when the file grows again.
    size_t const end = size % kSpaceBlock;
    // When a file shrinks from 100 bytes to 40, those from 40 on are cleared. A nonzero `end`
    // means there is a last block; if it is null, it is zero already.
    if (size < size_ && end && blocks_.back()) std::memset(&blocks_.back()[end], 0, kSpaceBlock - end);
    size_ = size;
  }

  void Flush() {}

  bool GiveBack(uint64_t position, uint64_t size) {
    // Only blocks that lie wholly in the range go: the start is rounded up, the end down. From
    // position 1, a size of two blocks frees just block 1.
    size_t const end = std::min<size_t>((position + size) / kSpaceBlock, blocks_.size());
    for (size_t i = (position + kSpaceBlock - 1) / kSpaceBlock; i < end; i++) {
      // Null blocks are passed over, so giving back the same range twice lowers the count once.
      if (blocks_[i]) use_->held -= kSpaceBlock;
      blocks_[i].reset();
    }
    return true;
  }

 private:
  void CheckLimit(size_t blocks) const {
    uint64_t const limit = use_->limit;
    if (limit && use_->held + blocks * kSpaceBlock > limit) Fail(EngineError::MemoryLimit);
  }

  void Fill(size_t block) {
    CheckLimit(1);
    // make_unique clears the array, so a new block reads as zeros. It is counted only after the
    // memory was there.
    blocks_[block] = std::make_unique<char[]>(kSpaceBlock);
    use_->held += kSpaceBlock;
  }

  template <class Visitor>
  void Visit(uint64_t position, size_t count, Visitor visitor) const {
    // Cuts the range at block borders: 30 bytes from 10 before the end of block 0 become 10 bytes
    // there and 20 at the start of block 1.
    while (count) {
      size_t const start = position % kSpaceBlock, size = std::min(count, kSpaceBlock - start);
      visitor(position / kSpaceBlock, start, size);
      position += size;
      count -= size;
    }
  }

  std::shared_ptr<MemoryUse> const use_;
  std::vector<std::unique_ptr<char[]>> blocks_;  // null: zeros
  size_t size_ = 0;
};

template <class Kind>
struct Opened {
  // What the void pointers of the record point to. File casts its own pointer to this type too, so
  // both must agree.
  Kind file;
  uint64_t position = 0;
};

// The record through which all files of one kind are reached. Failures are thrown, since a status has no detail.
template <class Kind>
CoreFileSystem MakeFileSystem() {
  using Self = Opened<Kind>;
  CoreFileSystem record;
  // When the constructor of Kind throws, `new` frees the memory and `*file` is not set.
  record.openFile = [](void* path, FileOpenMode mode, void** file) {
    *file = new Self{Kind(static_cast<CorePathBody*>(path), mode)};
    return EngineError::None;
  };
  record.closeFile = [](void* file) {
    // Owns the object first, so that it is freed even when Close throws.
    std::unique_ptr<Self> const self(static_cast<Self*>(file));
    self->file.Close();
    return EngineError::None;
  };
  record.flush = [](void* file) {
    static_cast<Self*>(file)->file.Flush();
    return EngineError::None;
  };
  record.setPosition = [](void* file, uint64_t position) {
    static_cast<Self*>(file)->position = position;
    return EngineError::None;
  };
  record.getPosition = [](void* file, uint64_t* position) {
    *position = static_cast<Self*>(file)->position;
    return EngineError::None;
  };
  record.setSize = [](void* file, uint64_t size) {
    static_cast<Self*>(file)->file.SetSize(size);
    return EngineError::None;
  };
  record.getSize = [](void* file, uint64_t* size) {
    *size = static_cast<Self*>(file)->file.Size();
    return EngineError::None;
  };
  record.read = [](void* buffer, uint64_t itemSize, uint64_t itemCount, void* file) -> uint64_t {
    Self& self = *static_cast<Self*>(file);
    size_t const read = self.file.Read(self.position, static_cast<char*>(buffer), itemSize * itemCount);
    // Moves by what was really read. The result counts bytes, not items: 3 items of 4 bytes give
    // up to 12.
    self.position += read;
    return read;
  };
  record.write = [](void const* bytes, uint64_t itemSize, uint64_t itemCount, void* file) -> uint64_t {
    Self& self = *static_cast<Self*>(file);
    self.file.Write(self.position, static_cast<char const*>(bytes), itemSize * itemCount);
    // Reached only when everything was written; a failing Write leaves the position alone.
    self.position += itemSize * itemCount;
    return itemSize * itemCount;
  };
  return record;
}

std::string TemporaryFolder() {
  if (CorePath const path = Part<Temporary>().path.get()) {
    // "/a/b" gives "/a" and "b" gives ".". "/b" gives an empty text, which still works with the
    // slash that DiskFile appends.
    size_t const end = path->text.rfind('/');
    return end == std::string::npos ? "." : path->text.substr(0, end);
  }
  char const* const folder = secure_getenv("TMPDIR");
  return folder && *folder ? folder : "/tmp";
}

}  // namespace

CoreFileSystem const* DiskFileSystem() {
  // Made once, so its address identifies the kind; the methods of File compare it before they
  // cast.
  static CoreFileSystem const fileSystem = MakeFileSystem<DiskFile>();
  return &fileSystem;
}

FileStamp File::Stamp() const {
  FileStamp stamp;
  stamp.size = Size();
  if (fileSystem_ == DiskFileSystem()) static_cast<Opened<DiskFile> const*>(file_)->file.FillStamp(stamp);
  char end[64];
  // The last 64 bytes, or all of a shorter file: with 10 bytes it reads from 0. Read's result is
  // the length to keep.
  stamp.end.assign(end, Read(stamp.size - std::min<uint64_t>(stamp.size, sizeof end), end, sizeof end));
  return stamp;
}

bool File::StillHolds(FileStamp const& old) const {
  FileStamp const now = Stamp();
  // A file that has grown passes when its old last bytes are still in their old place: with 100
  // bytes before, the 64 from 36 on.
  if (now.size <= old.size) return now == old;  // what is written anew may well end as before
  std::string end(old.end.size(), '\0');
  return Read(old.size - end.size(), end.data(), end.size()) == end.size() && end == old.end;
}

// Files of other systems count as locked, though nothing is done.
bool File::Lock() { return fileSystem_ != DiskFileSystem() || static_cast<Opened<DiskFile>*>(file_)->file.Lock(); }

bool File::GiveBack(uint64_t position, uint64_t size) {
  if (fileSystem_ == DiskFileSystem()) return static_cast<Opened<DiskFile>*>(file_)->file.GiveBack(position, size);
  return fileSystem_ == MemoryFileSystem() && static_cast<Opened<MemoryFile>*>(file_)->file.GiveBack(position, size);
}

CoreFileSystem const* MemoryFileSystem() {
  static CoreFileSystem const fileSystem = MakeFileSystem<MemoryFile>();
  return &fileSystem;
}

std::unique_ptr<File> MakeTemporaryFile() {
  return std::make_unique<File>(Part<Temporary>().fileSystem, nullptr, FileOpenMode::Create);
}

void SetTemporaryFileSystem(CoreFileSystem const* fileSystem) {
  if (!fileSystem) fileSystem = DiskFileSystem();
  // Checked before anything is set, so a refused call leaves the old choice.
  if (fileSystem != DiskFileSystem() && fileSystem != MemoryFileSystem()) Fail(EngineError::BadArgument);
  Part<Temporary>().fileSystem = fileSystem;
  // Counts even when the choice is the same; whoever kept the old number then takes a new file.
  Part<Temporary>().places++;
}

void SetTemporaryPath(CorePath path) {
  // A copy, so the caller keeps its own. What TemporaryPath gave before is no longer valid.
  Part<Temporary>().path = path ? std::make_unique<CorePathBody>(*path) : nullptr;
  Part<Temporary>().places++;
}

uint64_t TemporaryPlace() { return Part<Temporary>().places; }
CorePath TemporaryPath() { return Part<Temporary>().path.get(); }

bool AreMemoryFilesLarge() {
  MemoryUse const& use = *Part<Temporary>().memory;
  // True from half the limit on; without a limit, never.
  return use.limit && use.held >= use.limit / 2;
}
void SetMemoryFilesLimit(uint64_t bytes) { Part<Temporary>().memory->limit = bytes; }
