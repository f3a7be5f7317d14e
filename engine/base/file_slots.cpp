// Paths, file systems and files.
#include "engine/api/quillery.h"
#include "engine/base/atom.h"
#include "engine/base/file.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"

// Made by GetPathText and deleted by FreePathText; pointers from ReadPathText live as long as it
// does.
struct CoreBlockBody {
  std::u16string text;
};

namespace {

// Null counts as the disk, as it does in File's constructor.
bool IsOwn(CoreFileSystem const* fileSystem) {
  return !fileSystem || fileSystem == DiskFileSystem() || fileSystem == MemoryFileSystem();
}

// `kind` alone decides how the untyped text is read: UTF-16 is converted, narrow text is taken as
// it is. Both have to end with a zero.
CorePath MakePath(CoreFileSystem const* fileSystem, Atom kind, void const* text) {
  static Atom const wide = MakeAtom("WinUnicodePath"), narrow = MakeAtom("Cstring");
  if (!IsOwn(fileSystem) || !text) Fail(EngineError::BadArgument);
  if (kind == wide) return new CorePathBody{PathToUtf8(static_cast<char16_t const*>(text))};
  if (kind == narrow) return new CorePathBody{static_cast<char const*>(text)};
  Fail(EngineError::BadArgument);
}

// The position or count that a caller gave.
uint64_t NotNegative(int64_t number) {
  // Without this, -1 would become 18446744073709551615 as an unsigned position.
  if (number < 0) Fail(EngineError::BadArgument);
  return number;
}

}  // namespace

// Puts the procedures for paths, file systems and files into their slots. Those that answer a
// status catch failures with StatusOf(); the others let a CoreError out to the frame around the
// slot.
void FillFileSlots() {
  Fill(BrioSupport::MakePath, [](CoreFileSystem const* fileSystem, Atom kind, void const* text, void*) {
    return MakePath(fileSystem, kind, text);
  });
  Fill(BrioSupport::ReleasePath, [](CoreFileSystem const*, CorePath path) { delete path; });
  Fill(BrioSupport::GetPathText, [](CoreFileSystem const*, CorePath path, Atom kind, CoreBlock* text) {
    // `*text` is set only on success, so after a failure it holds what the caller had there.
    return StatusOf([&] {
      if (!text || kind != MakeAtom("WinUnicodePath")) Fail(EngineError::BadArgument);
      *text = new CoreBlockBody{PathToUtf16(PathText(path))};
    });
  });
  Fill(BrioSupport::FreePathText, [](void*, CoreBlock text) { delete text; });
  Fill(BrioSupport::ReadPathText, [](CoreBlock text) { return text ? text->text.c_str() : u""; });

  Fill(BrioSupport::GetDefaultFileSystem, &DiskFileSystem);
  Fill(BrioSupport::GetMemoryFileSystem, &MemoryFileSystem);
  Fill(BrioSupport::SetMemoryLimit, [](uint32_t limit) { SetMemoryFilesLimit(limit); });
  Fill(BrioSupport::SetTempFileSystem, &SetTemporaryFileSystem);
  Fill(Quillery::SetTempPath, [](CoreFileSystem const*, CorePath path) { SetTemporaryPath(path); });
  Fill(Quillery::GetTempPath, [](CoreFileSystem const*) { return TemporaryPath(); });

  Fill(BrioSupport::OpenFile, [](CoreFileSystem const* fileSystem, CorePath path, FileOpenMode mode, CoreFile* file) {
    // Checked ahead of StatusOf(), because the result is set to null first and stays so when
    // opening fails.
    if (!file) return EngineError::BadArgument;
    *file = nullptr;
    // The path's text is kept only for the engine's own file systems: the path of another one need
    // not be a CorePathBody, and reading it as one would go wrong.
    return StatusOf([&] {
      std::string const text = path && IsOwn(fileSystem) ? PathText(path) : std::string();
      *file = new CoreFileBody{std::make_unique<File>(fileSystem, path, mode), 0, text};
    });
  });
  Fill(BrioSupport::CloseFile, [](CoreFile file) {
    // Owned from the start, so the body goes even when Close() reports a failure. Null is accepted
    // and answers None.
    std::unique_ptr<CoreFileBody> const closed(file);
    return StatusOf([&] {
      if (closed) closed->file->Close();
    });
  });
  Fill(BrioSupport::SetFilePosition, [](CoreFile file, int64_t position) {
    // Called for its check alone: it raises BadArgument for null before the next line uses the
    // pointer.
    FileOf(file);
    file->position = NotNegative(position);
  });
  Fill(BrioSupport::GetFilePosition, [](CoreFile file) {
    FileOf(file);
    return static_cast<int64_t>(file->position);
  });
  Fill(BrioSupport::SetFileSize, [](CoreFile file, int64_t size) { FileOf(file).SetSize(NotNegative(size)); });
  Fill(BrioSupport::GetFileSize, [](CoreFile file) { return static_cast<int64_t>(FileOf(file).Size()); });
  Fill(BrioSupport::ReadFile, [](CoreFile file, void* buffer, int32_t count) {
    size_t const read = FileOf(file).Read(file->position, buffer, NotNegative(count));
    // Moves by what was read, not by what was asked for: 100 bytes wanted with 30 left move it by
    // 30.
    file->position += read;
    return static_cast<int32_t>(read);
  });
  Fill(BrioSupport::WriteFile, [](CoreFile file, void const* bytes, int32_t count) {
    // A negative count is raised before anything is written. A failed write raises too, and the
    // position stays where it was.
    FileOf(file).Write(file->position, bytes, NotNegative(count));
    file->position += count;
    return count;
  });
  // On disk this does not wait for the device, as HandOver() flushes only other file systems.
  Fill(BrioSupport::FlushFile, [](CoreFile file) { FileOf(file).HandOver(); });
}
