// Errors, by number.
#pragma once

#include <cstdint>

// What went wrong: LibraryException.Code, for programs that react to it.
enum class EngineError : uint32_t {
  None = 0,  // only the message tells
  BadArgument = 2,
  BadIndex = 3,                  // no such position in a list
  NoObjectStore = 23,            // the object belongs to no store
  BadDestination = 46,           // fit type is none of the eight
  NoDocument = 68,               // the store belongs to no open document
  FontSubstituted = 0x2007001E,  // recorded, never raised
  CannotRead = 0x40000001,       // image data cannot be read
  CannotEmbed = 0x40000003,      // the font need not or may not be embedded
  NotPermitted = 0x40030028,     // the permissions forbid it
  FileNotFound = 0x40010001,
  FileNotReadable = 0x40010002,
  WriteFailed = 0x40010003,  // also past the 4 GB of a caller's stream
  NotPdf = 0x40010004,
  Damaged = 0x40010005,           // beyond repair, or repair not wanted
  XfaNotAccepted = 0x40010006,    // KXExtras::SetAcceptXFA is off
  UnknownSecurity = 0x40010007,   // not the Standard handler
  BadPage = 0x40010008,           // no such page
  BadObject = 0x40010009,         // wrong type, or gone
  Cancelled = 0x4001000A,         // a cancel procedure answered true
  MemoryLimit = 0x4001000B,       // the temporary store is full
  Unsupported = 0x4001000C,       // the engine cannot do it faithfully
  ResourcesMissing = 0x4001000D,  // a resource directory is missing at start-up
  PasswordNeeded = 0x4001000E,    // to open the document
  FullSaveNeeded = 0x4001000F,    // changes cannot be appended (DocumentFlags::RequiresFullSave)
  CharacterMissing = 0x40010010,  // the font cannot show a character; the text names it
  FileChanged = 0x40010011,       // since the document was opened or saved
  // Codes of the object model, which gives them besides its messages.
  FontMissing = 0x40010012,
  NoLibrary = 0x40010013,
  WrongThread = 0x40010014,
  WrongPassword = 0x40010015,
  NoPrintServer = 0x40010016,   // or it does not answer
  NoPrinter = 0x40010017,       // none of that name, or no default one
  PrinterRefuses = 0x40010018,  // it takes no jobs, or not this one
};

// Whether an error tells nothing of what a file holds: the same may work next time. Nobody takes it for damage.
constexpr bool IsPassing(EngineError code) {
  return code == EngineError::FileNotReadable || code == EngineError::FileChanged || code == EngineError::WriteFailed ||
         code == EngineError::MemoryLimit || code == EngineError::Cancelled;
}
