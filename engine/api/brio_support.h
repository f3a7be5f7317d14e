// Memory, files, paths, byte streams and fixed-point numbers.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

enum class EngineError : uint32_t;
enum class FileOpenMode : uint32_t;

// A file system: the disk, the engine's memory, or a caller's streams, where the path is the stream's address. Every
// null file system means the disk. The engine reaches all files through such a record:
//
//   open                 openFile(path, mode, &file)
//   find the length      getSize(file, &length)
//   read or write at p   setPosition(file, p), then read or write; read again for the rest until it answers 0
//   cut or extend        setSize(file, length)
//   close                flush(file) after writing; closeFile(file)
//
// The position is unknown after opening, and the stream being saved to may be the one the document reads from: set it
// before every read and write. Every status but None is an error: OpenFile answers it, all other functions raise it.
// A document reads its file for as long as it is open. All calls run on the calling thread, inside its call of the
// engine. The record itself is never freed.
//
// Callers' streams refuse positions of 4 GB and more with WriteFailed. They cannot be cut: setSize only sets their
// position, so that the engine blanks what a shorter save leaves behind and repeats the end of the file there.
struct CoreFileSystemRecord {
  using Open = EngineError (*)(void* path, FileOpenMode mode, void** file);
  using Simple = EngineError (*)(void* file);
  using Set = EngineError (*)(void* file, uint64_t value);
  using Get = EngineError (*)(void* file, uint64_t* value);
  using GetShort = EngineError (*)(void* file, uint32_t* value);

  FIELD(0, uint64_t, size, sizeof(CoreFileSystemRecord));
  // The engine does not call those with Short in their name; each has a newer twin below.
  FIELD(8, Open, openFileShort);
  FIELD(16, Simple, closeFile);
  FIELD(24, Simple, flush);
  FIELD(32, Set, setPositionShort);
  FIELD(40, GetShort, getPositionShort);
  FIELD(48, Set, setSizeShort);
  FIELD(56, GetShort, getSizeShort);
  // Both answer the bytes read or written; fewer written than asked is a failure.
  FIELD(64, uint64_t (*)(void* buffer, uint64_t itemSize, uint64_t itemCount, void* file), read);
  FIELD(72, uint64_t (*)(void const* bytes, uint64_t itemSize, uint64_t itemCount, void* file), write);
  RESERVED(80, 96);
  FIELD(96, int32_t (*)(), answerZero);  // this and the next four are not called
  RESERVED(104, 120);
  FIELD(120, void* (*)(void* path), copyPath);
  RESERVED(128, 144);
  FIELD(144, void (*)(void* path), releasePath);
  FIELD(152, Atom (*)(), getName);
  FIELD(160, uint32_t (*)(), answerAllBits);
  RESERVED(168, 472);
  FIELD(472, Open, openFile);  // a null path of a stream is an empty stream that swallows writes
  FIELD(480, Set, setPosition);
  FIELD(488, Get, getPosition);
  FIELD(496, Set, setSize);
  FIELD(504, Get, getSize);
  RESERVED(512, 520);
  FIELD(520, uint64_t (*)(), answerAllBits64);  // not called
  RESERVED(528, 536);
};
static_assert(sizeof(CoreFileSystemRecord) == 536);

// The source of a read stream's bytes.
struct CoreReaderRecord {
  FIELD(0, uint32_t, size, sizeof(CoreReaderRecord));
  RESERVED(4, 8);
  FIELD(8, uint32_t (*)(void* buffer, uint32_t count, void* data), read);  // answers the bytes written; 0 is the end
  FIELD(16, void (*)(void* data), release);                                // called once, when the stream closes
  RESERVED(24, 48);
};
static_assert(sizeof(CoreReaderRecord) == 48);

using CoreWriteProc = uint32_t (*)(void const* bytes, uint32_t count, void* data);  // answers the bytes taken
using CoreReleaseProc = void (*)(void* data);

namespace BrioSupport {

// ---- Memory ---------------------------------------------------------------------------------------------------------

// A block for Free, not cleared. Null when memory is short; never raises.
inline constexpr Slot<Table::BrioSupport, 1, void*(uint64_t size)> Allocate{};

// Frees any block or array that the engine gave to its caller. Ignores null; never raises.
inline constexpr Slot<Table::BrioSupport, 3, void(void* block)> Free{};

// ---- Errors ---------------------------------------------------------------------------------------------------------

// Writes the text of the code, cut to fit and NUL-terminated, and answers `buffer`. Unknown code: an empty text and
// null. The same code always gives the same text, except for Unsupported, which names what was last refused on this
// thread.
inline constexpr Slot<Table::BrioSupport, 4, char const*(EngineError code, char* buffer, uint32_t size)> GetErrorText{};

// Replaces `text` with the text of the code; empty for an unknown one.
inline constexpr Slot<Table::BrioSupport, 121, void(EngineError code, CoreTextHandle text)> ReadErrorText{};

// ---- Paths ----------------------------------------------------------------------------------------------------------

// `kind` "WinUnicodePath": `text` is char16_t; "Cstring": UTF-8. Folders are separated by "/". Does not touch the disk.
// `reserved` is null.
inline constexpr Slot<Table::BrioSupport, 52,
                      CorePath(CoreFileSystem const* fileSystem, Atom kind, void const* text, void* reserved)>
    MakePath{};

// Ignores null.
inline constexpr Slot<Table::BrioSupport, 25, void(CoreFileSystem const* fileSystem, CorePath path)> ReleasePath{};

// A new block with the path's text of that kind, for FreePathText.
inline constexpr Slot<Table::BrioSupport, 90,
                      EngineError(CoreFileSystem const* fileSystem, CorePath path, Atom kind, CoreBlock* text)>
    GetPathText{};

// `reserved` is null.
inline constexpr Slot<Table::BrioSupport, 91, void(void* reserved, CoreBlock text)> FreePathText{};

// NUL-terminated; valid until the block is freed.
inline constexpr Slot<Table::BrioSupport, 92, char16_t const*(CoreBlock text)> ReadPathText{};

// ---- File systems ---------------------------------------------------------------------------------------------------

// Files on disk.
inline constexpr Slot<Table::BrioSupport, 21, CoreFileSystem const*()> GetDefaultFileSystem{};

// Files in memory; nothing reaches the disk.
inline constexpr Slot<Table::BrioSupport, 109, CoreFileSystem const*()> GetMemoryFileSystem{};

// Bytes that this thread's memory file system may hold; 0 is no limit. Writing beyond it raises MemoryLimit.
inline constexpr Slot<Table::BrioSupport, 118, void(uint32_t limit)> SetMemoryLimit{};

// Chooses the place of this thread's temporary files; null is the disk.
inline constexpr Slot<Table::BrioSupport, 108, void(CoreFileSystem const* fileSystem)> SetTempFileSystem{};

// ---- Files: positions and sizes are in bytes ------------------------------------------------------------------------

// Opens a file. On failure `*file` is null; never raises. `path` goes to the file system as it is and may be released
// after the call. A file open for writing can be read back. FileOpenMode::None leaves it to the file system.
inline constexpr Slot<Table::BrioSupport, 26,
                      EngineError(CoreFileSystem const* fileSystem, CorePath path, FileOpenMode mode, CoreFile* file)>
    OpenFile{};

// Answers the code of a write that failed at last; never raises. After a full save has moved a document to a new file,
// the engine itself closes the file that it was opened from.
inline constexpr Slot<Table::BrioSupport, 29, EngineError(CoreFile file)> CloseFile{};
inline constexpr Slot<Table::BrioSupport, 30, void(CoreFile file, int64_t position)> SetFilePosition{};

// Gives the place where the next read or write begins.
inline constexpr Slot<Table::BrioSupport, 31, int64_t(CoreFile file)> GetFilePosition{};

// Cuts the file, or extends it with zeros.
inline constexpr Slot<Table::BrioSupport, 32, void(CoreFile file, int64_t size)> SetFileSize{};
inline constexpr Slot<Table::BrioSupport, 33, int64_t(CoreFile file)> GetFileSize{};

// Bytes read: fewer than `count` only at the end, then 0. Raises when reading fails.
inline constexpr Slot<Table::BrioSupport, 34, int32_t(CoreFile file, void* buffer, int32_t count)> ReadFile{};

// Writes all bytes and answers `count`, or raises.
inline constexpr Slot<Table::BrioSupport, 35, int32_t(CoreFile file, void const* bytes, int32_t count)> WriteFile{};

// Raises when the file system reports a failure.
inline constexpr Slot<Table::BrioSupport, 36, void(CoreFile file)> FlushFile{};

// ---- Streams --------------------------------------------------------------------------------------------------------

// Reads a copy of the bytes.
inline constexpr Slot<Table::BrioSupport, 41, CoreStream(void const* bytes, uint32_t count)> OpenMemoryStream{};

// Reads what the procedures deliver until they answer 0; a short answer is not the end. The record may go after the
// call.
inline constexpr Slot<Table::BrioSupport, 83, CoreStream(CoreReaderRecord const* procedures, void* clientData)>
    OpenReaderStream{};

// Items read: fewer than asked only at the end, then 0. Raises on bad data. `itemSize` is always 1.
inline constexpr Slot<Table::BrioSupport, 43,
                      int32_t(void* buffer, uint32_t itemSize, uint32_t itemCount, CoreStream stream)>
    ReadStream{};

// Hands each chunk to `write`.
inline constexpr Slot<Table::BrioSupport, 55,
                      CoreStream(CoreWriteProc write, CoreReleaseProc release, void* clientData)>
    OpenWriterStream{};

// Writes into an open file, which stays open when the stream is closed. `reserved` is 0.
inline constexpr Slot<Table::BrioSupport, 56, CoreStream(CoreFile file, uint32_t reserved)> OpenFileStream{};

// Ends a stream of either kind and calls its release procedure once. A write stream writes what is left first and may
// raise; it is closed all the same.
inline constexpr Slot<Table::BrioSupport, 45, void(CoreStream stream)> CloseStream{};

// ---- Numbers and geometry -------------------------------------------------------------------------------------------

// The inverse of DoubleToFixed within float precision.
inline constexpr Slot<Table::BrioSupport, 110, float(Fixed value)> FixedToFloat{};

// Rounds to the nearest; saturates, so that negative infinity gives kFixedNotGiven. NaN gives 0.
inline constexpr Slot<Table::BrioSupport, 111, Fixed(double value)> DoubleToFixed{};

// a ÷ b, rounded; saturates, also when b is 0.
inline constexpr Slot<Table::BrioSupport, 13, Fixed(Fixed a, Fixed b)> DivideFixed{};

// `result` and `point` may be the same.
inline constexpr Slot<Table::BrioSupport, 18,
                      void(FixedPoint* result, FixedMatrix const* matrix, FixedPoint const* point)>
    TransformPoint{};

// The matrix that applies `first`, then `second`.
inline constexpr Slot<Table::BrioSupport, 126,
                      void(DoubleMatrix* result, DoubleMatrix const* second, DoubleMatrix const* first)>
    MultiplyMatrix{};

// ---- Tables ---------------------------------------------------------------------------------------------------------

// Whether the extension table's own Start has succeeded.
inline constexpr Slot<Table::BrioSupport, 57, Bool16(void const* table)> IsTableReady{};

// The version under which the engine offers the table; 0xFFFFFFFF for anything else.
inline constexpr Slot<Table::BrioSupport, 103, uint32_t(void const* table)> GetTableVersion{};

}  // namespace BrioSupport
