// Files of any file system: the disk, the engine's memory, or a caller's streams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "engine/api/brio_support.h"

// One open file. Positions are given with every call; the file keeps none. Failures throw CoreError.
class File {
 public:
  File(CoreFileSystem const* fileSystem, CorePath path, uint32_t mode);  // bits of FileOpenMode; null: the disk
  static std::unique_ptr<File> OpenOnDisk(std::string const& path, uint32_t mode);
  ~File();  // closes without reporting
  File(File const&) = delete;
  File& operator=(File const&) = delete;

  uint64_t Size() const;
  size_t Read(uint64_t position, void* buffer, size_t count) const;  // fewer than `count` only at the end
  void Write(uint64_t position, void const* bytes, size_t count);
  void SetSize(uint64_t size);
  void Flush();  // to the device
  void Close();  // reports a write that fails at last

  CoreFileSystem const* FileSystem() const { return fileSystem_; }

 private:
  void Check(int32_t status) const;

  CoreFileSystem const* fileSystem_;
  void* file_ = nullptr;
  bool written_ = false;
};

CoreFileSystem const* DiskFileSystem();
CoreFileSystem const* MemoryFileSystem();

// The path of the disk file system behind a CorePath, in UTF-8.
std::string const& PathText(CorePath path);

// A new, empty file for the calling thread's temporary data, in memory or on disk as the thread has chosen. On disk it
// has no name any more, so that nothing stays behind. Throws MemoryLimit when the thread's store is full.
std::unique_ptr<File> MakeTemporaryFile();
