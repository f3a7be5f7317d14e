// Errors, interned names, and the start of the engine on a thread.
//
// Errors: a function of the engine that fails "raises": it records the error and calls the handler that the thread's
// caller installed last, which throws a C++ exception through the engine. Without a handler the failed function answers
// 0, null or nothing. Whatever raises leaves its document as it was. Functions that release, free, close or destroy
// never raise, unless they say so. Nothing is ever thrown through the frames of a C library.
//
// Start: a thread calls VXKLInit, VXKLInitThreadLocalData and VXKLGetCoreHFT, in this order, then fetches the other
// tables (kTableOffers) with MakeAtom and GetTable. Quillery::EndThread ends the engine on the thread; it may start
// again. A thread that exits without that still calls the engine while the system cleans up after it.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

enum class EngineError : uint32_t;

using CoreErrorHandler = void (*)();  // never returns

namespace Core {

// ---- Errors ---------------------------------------------------------------------------------------------------------

// Makes `code` the thread's current error and calls the handler installed last. Never returns: with no handler it
// throws an exception of the engine's own. None raises the last error again, with all that is known of it.
inline constexpr NoReturnSlot<Table::Core, 1, EngineError> Raise{};

// Handlers nest; each thread has its own stack. `reserved` is null.
inline constexpr Slot<Table::Core, 2, void(void* reserved, CoreErrorHandler handler)> PushErrorHandler{};

// Removes the handler installed last; with none left, does nothing. Raising removes no handler: whoever pushes pops,
// once, on every path.
inline constexpr Slot<Table::Core, 3, void()> PopErrorHandler{};

// Code of the last error raised on this thread. Readable in the handler and after it has thrown, until the next raise;
// None before the first.
inline constexpr Slot<Table::Core, 4, EngineError()> GetError{};

// What is known of that error besides its text, such as the system's reason or the name of a font. UTF-8, never null,
// owned by the engine until the thread's next error.
inline constexpr Slot<Table::Core, 11, char const*()> GetErrorDetail{};

// ---- Names ----------------------------------------------------------------------------------------------------------

// Equal bytes give the same atom, on every thread, for the life of the process. Atom::None is never given out.
inline constexpr Slot<Table::Core, 5, Atom(char const* name)> MakeAtom{};

// The name's bytes, NUL-terminated, owned by the engine for ever. An unknown atom, Atom::None too, gives an empty text,
// never null.
inline constexpr Slot<Table::Core, 7, char const*(Atom atom)> GetAtomText{};

// ---- Callbacks ------------------------------------------------------------------------------------------------------

// Wraps a procedure for the functions that take a callback. One that is never freed leaks nothing. `reserved` is null.
inline constexpr Slot<Table::Core, 8, CoreCallback(void* reserved, CoreProc function)> MakeCallback{};
inline constexpr Slot<Table::Core, 9, void(CoreCallback callback)> FreeCallback{};

// ---- Tables ---------------------------------------------------------------------------------------------------------

// The table when the engine offers that version or a newer one, else null. Never raises.
inline constexpr Slot<Table::Core, 10, void const*(Atom name, uint32_t version)> GetTable{};

}  // namespace Core

// ---- Start ----------------------------------------------------------------------------------------------------------

// What the engine needs to know at its start. It copies all of it. Texts are NUL-terminated, lists are arrays of them.
struct CoreStartRecord {
  FIELD(0, uint64_t, size, sizeof(CoreStartRecord));
  FIELD(8, uint32_t, flags);  // no bit has an effect
  RESERVED(12, 24);
  FIELD(24, char16_t const* const*, fontDirectories);  // searched in this order
  FIELD(32, uint32_t, fontDirectoryCount);
  RESERVED(36, 88);
  FIELD(88, char16_t const*, cmapDirectory);
  FIELD(96, char16_t const*, unicodeDirectory);
  FIELD(104, uint32_t, libraryDirectoryCount);
  RESERVED(108, 112);
  FIELD(112, char16_t const* const*, libraryDirectories);  // one, the directory of the caller's own library
  FIELD(120, uint32_t, profileDirectoryCount);
  RESERVED(124, 128);
  FIELD(128, char16_t const* const*, profileDirectories);
  RESERVED(136, 144);
};
static_assert(sizeof(CoreStartRecord) == 144);

// A thread's tables as the object model keeps them. The engine only provides the memory.
struct CoreThreadBlock {
  struct Entry {
    FIELD(0, void const*, table);
    FIELD(8, uint32_t, version);
    RESERVED(12, 16);
  };
  FIELD(0, Entry[16], tables);              // by Table; entry 14 is empty
  FIELD(256, void const* [3], extensions);  // VEZudozizur, DOV2OZU, PDFProcessor
  RESERVED(280, 440);
};
static_assert(sizeof(CoreThreadBlock) == 440);

// The tables, with the names and the versions under which the engine offers them and its callers ask for them.
struct CoreTableOffer {
  Table table;
  char const* name;
  uint32_t version;
};
inline constexpr CoreTableOffer kTableOffers[] = {
    {Table::Core, "Core", 0x50000},
    {Table::BrioSupport, "BrioSupport", 0x80000},
    {Table::Quillery, "Quillery", 0x60000},
    {Table::Qor, "Qor", 0x60000},
    {Table::RARuziv, "RARuziv", 0x60000},
    {Table::ZURIdidRead, "ZURIdidRead", 0x60000},
    {Table::ZURIdidWrite, "ZURIdidWrite", 0x60000},
    {Table::PDSysFont, "PDSysFont", 0x40000},
    {Table::PagePDEContent, "PagePDEContent", 0x60000},
    {Table::PDSWrite, "PDSWrite", 0x60000},  // no function of this one and the next is ever called
    {Table::PDSRead, "PDSRead", 0x60000},
    {Table::HXExtra, "HXExtra", 0x60000},
    {Table::PDMetadata, "PDMetadata", 0x60000},
    {Table::BrioColorHFT, "BrioColorHFT", 0x60000},
    {Table::KXExtras, "KXExtras", 0x90001},
    {Table::VEZudozizur, "QZRT:VEZudozizur", 1},
    {Table::DOV2OZU, "QZRT:DOV2OZU", 1},
    {Table::PDFProcessor, "QZRT:PDFProcessor", 1},
};

extern "C" {

// Starts the engine for the calling thread, afresh where it is already started. 0 is success, anything else a
// StartupStatus or EngineError.
[[gnu::visibility("default")]] int32_t VXKLInit(CoreStartRecord const* record);

// Gives the thread a zero-filled block of `size` bytes and writes the key to it, a pthread_key_t. Non-zero is success.
// One key serves the process; it is written only when `*key` differs, so threads may read it without a lock. The block
// stays until the thread exits, also after the engine's end; a new start clears it.
[[gnu::visibility("default")]] int32_t VXKLInitThreadLocalData(uint32_t* key, uint32_t size);

// The Core table, the same for every thread.
[[gnu::visibility("default")]] void const* VXKLGetCoreHFT();

}  // extern "C"
