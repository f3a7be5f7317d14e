// Protection: what people may do with a document.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// What people may do who open the document with its user password. With the owner password they may do everything. Most
// programs keep to it, though nothing forces them.
enum class Permissions : uint32_t {
  None = 0,                          // nothing but open it
  Open = 0x0001,                     // always added
  Print = 0x0004,                    // on paper, perhaps coarsely
  Modify = 0x0008,                   // what no other permission names
  Copy = 0x0010,                     // taking text and images out of it
  Annotate = 0x0020,                 // adding comments, and filling in forms
  FillForms = 0x0100,                // filling in the form fields that it has, and signing
  ExtractForAccessibility = 0x0200,  // text, for people who cannot see it
  Assemble = 0x0400,                 // adding, turning and removing pages and bookmarks
  PrintHighQuality = 0x0800,         // on paper, with the full resolution of the printer
  Reserved = 0x8000,                 // always added
};

// What a permission is asked for. The owner password grants everything.
enum class PermOperation : int32_t {
  Open = 0,                     // opening it: either password will do; 1 means the same
  Print = 3,                    // printing it: needs Print
  Modify = 4,                   // changing it: needs Modify
  Copy = 5,                     // taking text and images out of it: needs Copy
  Annotate = 6,                 // adding comments: needs Annotate or Modify
  FillForms = 7,                // filling in forms: needs FillForms, Annotate or Modify
  ExtractForAccessibility = 8,  // reading its text to people who cannot see it: needs ExtractForAccessibility or Copy
  ChangeSecurity = 9,           // changing its passwords and permissions: needs the owner password
  Assemble = 10,                // adding, turning and removing pages: needs Assemble or Modify
  PrintHighQuality = 11,        // printing it finely: needs PrintHighQuality and Print
  UsePageContent = 21,          // reading or changing the elements of pages: needs Copy or Modify
};

enum class PermStatus : int16_t {  // Whether something is permitted.
  Granted = 0,
  Denied = -1,
  UnknownObject = 1,
  UnknownOperation = 2,
  AskObject2 = 3,  // never answered
};

// How a document is encrypted.
enum class EncryptionType : int32_t {
  Current = 0,   // as it is now; a document without protection gets AES with 128 bits
  Aes256R5 = 1,  // AES with 256 bits by an early draft: for old programs only
  Aes256R6 = 2,  // AES with 256 bits as in PDF 2.0: the strongest
};

template <>
struct IsFlags<Permissions> : std::true_type {};
