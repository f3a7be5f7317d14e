// Files of any file system: the disk, the engine's memory, or a caller's streams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "engine/api/brio_support.h"
#include "engine/api/codes_objects.h"

// What a file was when it was looked at: equal stamps mean that nobody has replaced or changed it since.
struct FileStamp {
  uint64_t device = 0, inode = 0;  // of a file on disk
  uint64_t size = 0;
  int64_t modified = 0;  // nanoseconds
  std::string end;       // its last bytes

  friend bool operator==(FileStamp const& a, FileStamp const& b) {
    return a.device == b.device && a.inode == b.inode && a.size == b.size && a.modified == b.modified && a.end == b.end;
  }
  friend bool operator!=(FileStamp const& a, FileStamp const& b) { return !(a == b); }
};

// One open file. Positions are given with every call; the file keeps none. Failures throw CoreError.
class File {
 public:
  File(CoreFileSystem const* fileSystem, CorePath path, FileOpenMode mode);  // null: the disk
  static std::unique_ptr<File> OpenOnDisk(std::string const& path, FileOpenMode mode);
  ~File();  // closes without reporting
  File(File const&) = delete;
  File& operator=(File const&) = delete;

  uint64_t Size() const;
  FileStamp Stamp() const;
  bool StillHolds(FileStamp const& old) const;  // what it held then, and maybe more behind it
  bool Lock();  // against others who ask for the same, until it is closed; false: somebody else has locked it
  size_t Read(uint64_t position, void* buffer, size_t count) const;  // fewer than `count` only at the end
  void Write(uint64_t position, void const* bytes, size_t count);
  void SetSize(uint64_t size);
  // Nobody needs these bytes any more, which may read as zeros from now on. The space of whole blocks becomes free, the
  // file keeps its size. False when the file system cannot do that.
  bool GiveBack(uint64_t position, uint64_t size);
  void HandOver();  // to the file system
  void Flush();     // to the device
  void Close();     // reports a write that fails at last

  CoreFileSystem const* FileSystem() const { return fileSystem_; }

 private:
  CoreFileSystem const* fileSystem_;
  void* file_ = nullptr;
  bool written_ = false;
};

inline constexpr size_t kSpaceBlock = 1 << 15;

std::string BytesOnDisk(std::string const& path);  // of the whole file
void CopyBytes(File const& from, File& to);        // all of them, to the start

// Both make a new file without a name for a null path that is opened with FileOpenMode::Create.
CoreFileSystem const* DiskFileSystem();
CoreFileSystem const* MemoryFileSystem();

// A path of these two, in UTF-8. Other file systems have paths of their own.
struct CorePathBody {
  std::string text;
};
std::string const& PathText(CorePath path);  // throws BadArgument for null

// ---- Temporary data of the calling thread ---------------------------------------------------------------------------

// A new, empty file, in memory or on disk as the thread has chosen. On disk it has no name any more, so that nothing
// stays behind. Throws MemoryLimit when the thread's store is full.
std::unique_ptr<File> MakeTemporaryFile();

void SetTemporaryFileSystem(CoreFileSystem const* fileSystem);  // of the two above
void SetTemporaryPath(CorePath path);      // a file in the folder to use; null: the system's folder
CorePath TemporaryPath();                  // the same, borrowed
uint64_t TemporaryPlace();                 // changes with either
void SetMemoryFilesLimit(uint64_t bytes);  // for the memory file system; 0: none
bool AreMemoryFilesLarge();                // they take half of what the limit allows

// ---- Files as callers hold them -------------------------------------------------------------------------------------

struct CoreFileBody {
  std::unique_ptr<File> file;
  uint64_t position = 0;
  std::string path = {};  // empty when it has none that the engine understands
};

File& FileOf(CoreFile file);  // throws BadArgument for null
