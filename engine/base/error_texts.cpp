// What callers read of each error. C# programmers read it, too, as the documentation of its code.
#include "engine/base/error.h"

// The texts are literals, so the pointers stay valid and nobody frees them, and CoreError::what()
// can use them without asking for memory. Details such as a path are not included; they travel in
// the CoreError.
char const* ErrorText(EngineError code) {
  switch (code) {
    case EngineError::None:
      // Null as for an unknown code, so callers of this function have to check before they use the
      // text.
      return nullptr;
    // Among others for null handles, stale ones and those of another kind, which CountedOf()
    // raises.
    case EngineError::BadArgument:
      return "a value is not accepted here";
    case EngineError::BadIndex:
      return "there is nothing at this position";
    case EngineError::NoObjectStore:
      return "the object belongs to no document";
    case EngineError::BadDestination:
      return "the destination has an unknown fit type";
    case EngineError::NoDocument:
      return "the document is not open";
    case EngineError::FontSubstituted:
      return "a font is missing and was replaced by another one";
    case EngineError::CannotRead:
      return "the image data cannot be read";
    case EngineError::CannotEmbed:
      return "the font cannot be embedded";
    case EngineError::NotPermitted:
      return "the document's permissions do not allow this";
    case EngineError::FileNotFound:
      return "the file does not exist";
    // RequireAbsence() adds the path and the system's reason as detail when a file could not be
    // opened for a passing cause.
    case EngineError::FileNotReadable:
      return "the file cannot be read";
    case EngineError::WriteFailed:
      return "writing to the file failed";
    case EngineError::FileChanged:
      return "the file is no longer the one that was opened";
    case EngineError::NotPdf:
      return "the file is not a PDF document";
    // MeetsDamage() answers true for this code alone and raises the others again.
    case EngineError::Damaged:
      return "the file is damaged";
    case EngineError::XfaNotAccepted:
      return "documents with XFA forms are not accepted";
    case EngineError::UnknownSecurity:
      return "the document is protected in an unknown way";
    case EngineError::BadPage:
      return "there is no such page";
    case EngineError::BadObject:
      return "the object is gone or of the wrong kind";
    case EngineError::Cancelled:
      return "the operation was cancelled";
    // StatusOf() answers this for std::bad_alloc, too.
    case EngineError::MemoryLimit:
      return "there is not enough memory";
    // Callers get this general text only while the thread has no refusal with a detail; otherwise
    // TextForCaller() names what is not supported.
    case EngineError::Unsupported:
      return "this is not supported";
    case EngineError::ResourcesMissing:
      return "a resource directory is missing";
    case EngineError::PasswordNeeded:
      return "the document needs a password";
    case EngineError::FullSaveNeeded:
      return "changes cannot be appended to this file; save the whole document";
    case EngineError::CharacterMissing:
      return "the font cannot show a character of the text";
    case EngineError::FontMissing:
      return "there is no font of this name";
    case EngineError::NoLibrary:
      return "the thread has no Library";
    case EngineError::WrongThread:
      return "the object belongs to another thread";
    case EngineError::WrongPassword:
      return "the password is wrong, or does not permit this";
    case EngineError::NoPrintServer:
      return "the print server does not answer";
    case EngineError::NoPrinter:
      return "there is no such printer";
    case EngineError::PrinterRefuses:
      return "the printer does not take the job";
  }
  // Values without a case end here. As the switch has no default, compilers can warn when a new
  // code lacks its text.
  return nullptr;
}
