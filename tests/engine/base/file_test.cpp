/*
 * Tests files behind one interface: those in a file system of the caller's, those on disk, and
 * temporary ones on disk or in memory. The caller's file system is played by Caller, whose fields
 * limit or falsify what its functions answer. Reads and writes name their position, and failures
 * arrive as errors that carry a code and, on disk, the system's reason. Tests that change the
 * path, file system or limit for temporary files set them back, since later tests share them.
 */
#include "engine/base/file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "engine/api/core.h"
#include "engine/api/quillery.h"
#include "engine/base/text.h"
#include "tests/engine/support.h"

namespace {

// A file system as callers have them, with their faults.
struct Caller {
  std::string bytes;
  uint64_t position = 0;
  // At most this many bytes a call, as with files that answer in pieces.
  uint64_t readsAtMost = UINT64_MAX;
  uint64_t writesAtMost = UINT64_MAX;
  int surplus = 0;  // claims to have read more than it was asked for
  EngineError closes = EngineError::None;
  // The order in which the file was flushed and closed.
  std::string calls;

  static Caller& Of(void* file) { return *static_cast<Caller*>(file); }
  // The path is the Caller itself, and opening hands it on as the file, so that every function
  // finds its state again.
  CorePath Path() { return reinterpret_cast<CorePath>(this); }
};

CoreFileSystem const kCallers = [] {
  CoreFileSystem record;
  record.openFile = [](void* path, FileOpenMode, void** file) {
    *file = path;
    return path ? EngineError::None : EngineError::NotPermitted;
  };
  record.closeFile = [](void* file) {
    Caller::Of(file).calls += "close ";
    return Caller::Of(file).closes;
  };
  record.flush = [](void* file) {
    Caller::Of(file).calls += "flush ";
    return EngineError::None;
  };
  record.setPosition = [](void* file, uint64_t position) {
    // Plays a file system that cannot go beyond 32 bits.
    if (position > UINT32_MAX) return EngineError::WriteFailed;
    Caller::Of(file).position = position;
    return EngineError::None;
  };
  record.setSize = record.setPosition;
  record.getSize = [](void* file, uint64_t* size) {
    *size = Caller::Of(file).bytes.size();
    return EngineError::None;
  };
  record.read = [](void* buffer, uint64_t, uint64_t count, void* file) -> uint64_t {
    Caller& self = Caller::Of(file);
    // Copying from beyond the end of a string throws, so this has to come first.
    if (self.position >= self.bytes.size()) return 0;
    count = self.bytes.copy(static_cast<char*>(buffer), std::min(count, self.readsAtMost), self.position);
    self.position += count;
    // The surplus is only claimed; the position moves by what was really copied.
    return count + self.surplus;
  };
  record.write = [](void const* bytes, uint64_t, uint64_t count, void* file) -> uint64_t {
    Caller& self = Caller::Of(file);
    count = std::min(count, self.writesAtMost);
    // Writing beyond the end fills the gap with zeros: abc at position 2 of an empty file gives
    // two zeros and abc.
    if (self.bytes.size() < self.position + count) self.bytes.resize(self.position + count);
    self.bytes.replace(self.position, count, static_cast<char const*>(bytes), count);
    self.position += count;
    return count;
  };
  return record;
}();

std::string ReadAt(File const& file, uint64_t position, size_t count) {
  std::string bytes(count, '?');
  // Cuts off what was not read, so a short answer shows as a short string.
  bytes.resize(file.Read(position, bytes.data(), count));
  return bytes;
}

TEST(CallersFiles, MayAnswerShortButNotLie) {
  Caller caller;
  caller.bytes = "0123456789";
  caller.readsAtMost = 3;
  File file(&kCallers, caller.Path(), FileOpenMode::None);
  // The eight bytes come as 234, 567 and 89, and the empty answer after them ends the reading
  // without an error.
  EXPECT_EQ("23456789", ReadAt(file, 2, 100));
  EXPECT_EQ("", ReadAt(file, 10, 1));
  // The code comes from the caller's function for positions and passes through unchanged, although
  // this is a read.
  EXPECT_FAILS(WriteFailed, ReadAt(file, uint64_t{1} << 32, 1));
  caller.surplus = 5;
  // Three bytes are read but eight are claimed where four were asked for. Believing that would
  // reach beyond the buffer.
  EXPECT_FAILS(FileNotReadable, ReadAt(file, 0, 4));
  caller.writesAtMost = 2;
  // Unlike a short read, a short write is not continued but fails.
  EXPECT_FAILS(WriteFailed, file.Write(0, "abc", 3));
}

TEST(CallersFiles, ReportWhatFailsAtLast) {
  CoreFile file;
  EXPECT_EQ(EngineError::NotPermitted, BrioSupport::OpenFile(&kCallers, nullptr, FileOpenMode::None, &file));
  // The variable had no value before, so a failed opening has to set it to null.
  EXPECT_EQ(nullptr, file);

  Caller caller;
  ASSERT_EQ(EngineError::None, BrioSupport::OpenFile(&kCallers, caller.Path(), FileOpenMode::None, &file));
  BrioSupport::SetFilePosition(file, 2);
  EXPECT_EQ(3, BrioSupport::WriteFile(file, "abc", 3));
  EXPECT_EQ(5, BrioSupport::GetFilePosition(file));
  caller.closes = EngineError::WriteFailed;
  // What fails on closing may be the loss of data written earlier, so it must reach the caller,
  // and flushing comes first.
  EXPECT_EQ(EngineError::WriteFailed, BrioSupport::CloseFile(file));
  EXPECT_EQ("flush close ", caller.calls);
  EXPECT_EQ(std::string("\0\0abc", 5), caller.bytes);
}

struct Folder {
  // The process number keeps tests that run side by side apart. The last byte is not valid UTF-8,
  // which file names on Linux may contain, so paths must be passed on as bytes.
  Folder() : path(testing::TempDir() + std::to_string(getpid()) + "_\u65E5\u672C\xFF") {
    std::filesystem::create_directory(path);
  }
  ~Folder() { std::filesystem::remove_all(path); }
  std::string const path;
};

TEST(DiskFiles, OpenAsAskedFor) {
  Folder const folder;
  std::string const path = folder.path + "/file", pipe = folder.path + "/pipe";
  auto const read = FileOpenMode::Read, create = FileOpenMode::Create, write = FileOpenMode::Write;
  EXPECT_FAILS(FileNotFound, File::OpenOnDisk(path, read));
  EXPECT_FAILS(FileNotFound, File::OpenOnDisk(path, write));
  EXPECT_FAILS(FileNotReadable, File::OpenOnDisk(folder.path, read));
  EXPECT_FAILS(WriteFailed, File::OpenOnDisk(folder.path + "/none/file", create));
  ASSERT_EQ(0, mkfifo(pipe.c_str(), 0600));
  EXPECT_FAILS(FileNotReadable, File::OpenOnDisk(pipe, read));  // at once, not when somebody writes

  // The file is closed at the end of this line. Opening it for writing then keeps its content,
  // while creating it again, as below, empties it.
  File::OpenOnDisk(path, create)->Write(3, "abc", 3);
  std::unique_ptr<File> const file = File::OpenOnDisk(path, write);
  EXPECT_EQ(std::string("\0\0\0abc", 6), ReadAt(*file, 0, 100));
  file->SetSize(4);
  file->Flush();
  EXPECT_EQ(4u, file->Size());
  EXPECT_FAILS(WriteFailed, File::OpenOnDisk(path, read)->Write(0, "x", 1));
  EXPECT_EQ(0u, File::OpenOnDisk(path, create)->Size());
}

TEST(DiskFiles, FailuresCarryTheSystemsReason) {
  // The last part of the path stands for a file; temporary files go to the folder before it.
  CorePathBody noFolder{"/none/filename"};
  struct {
    std::function<void()> action;
    char const* detail;
  } const cases[] = {
      {[] { File::OpenOnDisk("/dev/full", FileOpenMode::Write)->Write(0, "x", 1); }, "No space left on device"},
      {[] { File::OpenOnDisk("/none/file", FileOpenMode::Create); }, "No such file or directory"},
      {[&] {
         SetTemporaryPath(&noFolder);
         MakeTemporaryFile();
       },
       "temporary file in /none: No such file or directory"},
  };
  for (auto const& c : cases) {
    try {
      c.action();
      // Reached only if the action did not fail at all.
      ADD_FAILURE() << c.detail;
    } catch (CoreError const& error) {
      EXPECT_EQ(c.detail, error.Detail());
    }
  }
  SetTemporaryPath(nullptr);
}

TEST(DiskFiles, PathsGoThereAndBack) {
  // Neither the byte that is no UTF-8 nor the character that takes two units of UTF-16 may be lost
  // on the way there and back.
  std::u16string const text = PathToUtf16("/tmp/\u65E5\u672C \xFF\U0001F600");
  Atom const wide = Core::MakeAtom("WinUnicodePath");
  CorePath const path = BrioSupport::MakePath(nullptr, wide, text.c_str(), nullptr);
  EXPECT_EQ("/tmp/\u65E5\u672C \xFF\U0001F600", PathText(path));
  CoreBlock block = nullptr;
  EXPECT_EQ(EngineError::None, BrioSupport::GetPathText(nullptr, path, wide, &block));
  EXPECT_EQ(text, BrioSupport::ReadPathText(block));
  BrioSupport::FreePathText(nullptr, block);
  BrioSupport::ReleasePath(nullptr, path);
  // A kind of path that is not known gives no path.
  EXPECT_EQ(nullptr, BrioSupport::MakePath(nullptr, Core::MakeAtom("Other"), "x", nullptr));
}

TEST(TemporaryFiles, LeaveNothingInTheirFolder) {
  Folder const folder;
  CorePathBody path{folder.path + "/filename"};
  Quillery::SetTempPath(nullptr, &path);
  std::unique_ptr<File> const one = MakeTemporaryFile(), other = MakeTemporaryFile();
  // Both files are open and usable here, yet have no name in the folder, so nothing is left behind
  // even if the process dies.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
  one->Write(0, "one", 3);
  other->Write(0, "other", 5);
  // Two files made one after the other must not share their content.
  EXPECT_EQ("one", ReadAt(*one, 0, 10));
  EXPECT_EQ(path.text, PathText(Quillery::GetTempPath(nullptr)));

  path.text = folder.path + "/none/filename";
  Quillery::SetTempPath(nullptr, &path);
  EXPECT_FAILS(WriteFailed, MakeTemporaryFile());
  Quillery::SetTempPath(nullptr, nullptr);
  EXPECT_EQ(nullptr, Quillery::GetTempPath(nullptr));
}

TEST(TemporaryFiles, InMemoryKeepToTheLimit) {
  BrioSupport::SetTempFileSystem(BrioSupport::GetMemoryFileSystem());
  BrioSupport::SetMemoryLimit(100000);
  std::unique_ptr<File> one = MakeTemporaryFile();
  std::string const bytes(70000, 'x');
  one->Write(0, bytes.data(), bytes.size());
  // The two writes overlap, so the file has 71000 bytes and stays below the limit. Counted as
  // 140000 it would fail.
  one->Write(1000, bytes.data(), bytes.size());
  EXPECT_EQ(bytes, ReadAt(*one, 1000, 100000));

  std::unique_ptr<File> const other = MakeTemporaryFile();
  EXPECT_FAILS(MemoryLimit, other->Write(0, bytes.data(), bytes.size()));
  EXPECT_FAILS(MemoryLimit, other->SetSize(uint64_t{1} << 60));
  // A write that is refused must not leave the file longer than it was.
  EXPECT_EQ(0u, other->Size());
  // Another thread has a store of its own.
  std::thread([&] {
    ASSERT_EQ(0, StartEngine());
    SetTemporaryFileSystem(MemoryFileSystem());
    // These 120000 bytes are more than the limit set above, which holds only for the thread that
    // set it.
    MakeTemporaryFile()->Write(50000, bytes.data(), bytes.size());
  }).join();

  one->SetSize(10);
  // Growing again must show zeros, not the letters that were there before the file was cut to 10
  // bytes.
  one->SetSize(20);
  EXPECT_EQ("xx" + std::string(10, 0), ReadAt(*one, 8, 100));
  one.reset();
  // The same write failed above; it fits now because the first file gave back its memory.
  other->Write(0, bytes.data(), bytes.size());

  BrioSupport::SetMemoryLimit(0);
  BrioSupport::SetTempFileSystem(nullptr);
  EXPECT_FAILS(BadArgument, SetTemporaryFileSystem(&kCallers));
}

}  // namespace
