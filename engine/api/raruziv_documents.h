// Documents, their security and their pages. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_errors.h"
#include "engine/api/codes_security.h"
#include "engine/api/codes_services.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// 1 granted, 0 refused, 0xFFFF failed. Passed through Core::MakeCallback. May only call RequestPermission on the
// document.
using CoreAuthorizeProc = Bool16 (*)(CoreDoc document, void* data);

// How to save a document.
struct CoreSaveRecord {
  FIELD(0, uint64_t, size, sizeof(CoreSaveRecord));
  FIELD(8, uint16_t, lowFlags);
  RESERVED(10, 16);
  FIELD(16, CorePath, target);                    // null: the document's own file
  FIELD(24, CoreFileSystem const*, fileSystem);   // of the target
  FIELD(32, CoreProgressRecord const*, monitor);  // or null
  FIELD(40, void*, monitorData);
  FIELD(48, CoreCancelProc, cancel);  // or null
  FIELD(56, void*, cancelData);
  RESERVED(64, 96);
  FIELD(96, int16_t, majorVersion, -1);  // -1 in both keeps the version
  FIELD(98, int16_t, minorVersion, -1);
  FIELD(100, Bool16, keepDates);  // SaveFlags::KeepDates
  RESERVED(102, 128);
  FIELD(128, uint32_t, highFlags);
  RESERVED(132, 144);

  SaveFlags Flags() const { return SaveFlags(lowFlags | highFlags << 16); }
  void SetFlags(SaveFlags flags) {
    lowFlags = uint16_t(flags);
    highFlags = uint32_t(flags) >> 16;
  }
};
static_assert(sizeof(CoreSaveRecord) == 144);

// Security settings. Passwords are UTF-8 with a NUL.
struct CoreSecurityRecord {
  FIELD(0, uint64_t, size, sizeof(CoreSecurityRecord));
  FIELD(8, Bool16, userPasswordIsNew);
  FIELD(10, Bool16, hasUserPassword);
  FIELD(12, char[256], userPassword);  // only opens
  FIELD(268, Bool16, ownerPasswordIsNew);
  FIELD(270, Bool16, hasOwnerPassword);
  FIELD(272, char[256], ownerPassword);  // gives full rights
  FIELD(528, Permissions, permissions);
  FIELD(532, int32_t, keyLength);  // in bytes, 16 or 32
  FIELD(536, int32_t, revision);   // 5 or 6 for 32-byte keys
  FIELD(540, Bool16, encryptMetadata);
  RESERVED(542, 552);
  FIELD(552, int32_t, algorithm);  // 5 for 32-byte keys
  RESERVED(556, 560);
};
static_assert(sizeof(CoreSecurityRecord) == 560);

namespace RARuziv {

// ---- Opening and closing --------------------------------------------------------------------------------------------

// Opens a PDF and gives one reference. A file that needs a password raises PasswordNeeded. `repair` 0 raises for
// damaged files instead of mending them. `authorize` is null.
inline constexpr Slot<Table::RARuziv, 66,
                      CoreDoc(CorePath path, CoreFileSystem const* fileSystem, CoreCallback authorize, Bool16 repair)>
    OpenDocument{};

// Works as OpenDocument, but an encrypted file calls `authorize` (a CoreAuthorizeProc) once, during this call, even
// when the empty password opens it. Any answer but 1: returns null and raises nothing.
inline constexpr Slot<Table::RARuziv, 291,
                      CoreDoc(CorePath path, CoreFileSystem const* fileSystem, CoreCallback authorize, void* data,
                              Bool16 repair)>
    OpenDocumentWithPassword{};

// Works as OpenDocument, from an open file, which stays the caller's and must stay open until the document is closed.
inline constexpr Slot<Table::RARuziv, 265, CoreDoc(CoreFile file, CoreCallback authorize, Bool16 repair)>
    OpenDocumentFile{};

// Works as OpenDocumentWithPassword, from an open file.
inline constexpr Slot<Table::RARuziv, 292, CoreDoc(CoreFile file, CoreCallback authorize, void* data, Bool16 repair)>
    OpenDocumentFileWithPassword{};

// Makes a document without pages; one reference.
inline constexpr Slot<Table::RARuziv, 69, CoreDoc()> CreateDocument{};
inline constexpr Slot<Table::RARuziv, 72, void(CoreDoc doc)> RetainDocument{};

// The last reference closes the document, discards unsaved changes and deletes the file if DeleteOnClose is set.
inline constexpr Slot<Table::RARuziv, 73, void(CoreDoc doc)> ReleaseDocument{};

// Gives back one reference, just as ReleaseDocument does.
inline constexpr Slot<Table::RARuziv, 71, void(CoreDoc doc)> CloseDocument{};

// ---- Saving ---------------------------------------------------------------------------------------------------------

// A failure or cancel raises and leaves the old file whole. SaveFlags::Full writes a complete new file. Without it the
// old bytes stay and the changes follow them, in the target or, without a target, in the document's own file. Full
// without Copy: the document reads from the target from then on, and the engine closes the file that it was opened
// from.
inline constexpr Slot<Table::RARuziv, 297, void(CoreDoc doc, CoreSaveRecord const* record)> SaveDocument{};

// ---- State ----------------------------------------------------------------------------------------------------------

// The engine itself sets NeedsSave and IsModified on every change and clears them after a save.
inline constexpr Slot<Table::RARuziv, 74, DocumentFlags(CoreDoc doc)> GetDocumentFlags{};

// Sets the bits of the mask, leaves the others; ClearDocumentFlags clears them.
inline constexpr Slot<Table::RARuziv, 75, void(CoreDoc doc, DocumentFlags mask)> SetDocumentFlags{};
inline constexpr Slot<Table::RARuziv, 263, void(CoreDoc doc, DocumentFlags mask)> ClearDocumentFlags{};
inline constexpr Slot<Table::RARuziv, 76, PageMode(CoreDoc doc)> GetPageMode{};

// An unknown mode raises.
inline constexpr Slot<Table::RARuziv, 77, void(CoreDoc doc, PageMode mode)> SetPageMode{};

// The version in effect: the later of file header and catalog. 1 and 7 for PDF 1.7.
inline constexpr Slot<Table::RARuziv, 81, void(CoreDoc doc, int16_t* major, int16_t* minor)> GetVersion{};

// Errors recorded while the document was read and drawn.
inline constexpr Slot<Table::RARuziv, 570, int32_t(CoreDoc doc)> CountErrors{};

// One recorded error; the text is cut to `size` and NUL-terminated. That of FontSubstituted is exactly what
// BrioSupport::GetErrorText gives.
inline constexpr Slot<Table::RARuziv, 571,
                      void(CoreDoc doc, int32_t index, EngineError* code, char* text, int32_t size)>
    GetError{};

// ---- Information entries --------------------------------------------------------------------------------------------

// Empty when missing.
inline constexpr Slot<Table::RARuziv, 540, void(CoreDoc doc, CoreTextHandle key, CoreTextHandle value)> GetInfo{};

// Keeps the XMP metadata in step. An empty value removes the entry.
inline constexpr Slot<Table::RARuziv, 541, void(CoreDoc doc, CoreTextHandle key, CoreTextHandle value)> SetInfo{};

// Answers the length of an entry in bytes, 0 when missing; fills the buffer unless it is null.
inline constexpr Slot<Table::RARuziv, 104, int32_t(CoreDoc doc, char const* key, char* buffer, int32_t size)>
    GetInfoBytes{};

// ---- The object store -----------------------------------------------------------------------------------------------

// The same value on every call; lives as long as the document.
inline constexpr Slot<Table::RARuziv, 78, QorDoc(CoreDoc doc)> GetObjectStore{};

// No reference is added. Raises NoDocument when the store belongs to no open document.
inline constexpr Slot<Table::RARuziv, 310, CoreDoc(QorDoc store)> GetStoreDocument{};

// ---- Security -------------------------------------------------------------------------------------------------------

// The newest handler set or read; Atom::None for none.
inline constexpr Slot<Table::RARuziv, 532, Atom(CoreDoc doc)> GetSecurityHandler{};

// Atom::None removes encryption. Only "Standard" is known, others raise. This and SetSecurityData take effect with the
// next save; the rights of this session stay.
inline constexpr Slot<Table::RARuziv, 111, void(CoreDoc doc, Atom handler)> SetSecurityHandler{};

// The newest settings, saved or not; null for an unencrypted document.
inline constexpr Slot<Table::RARuziv, 106, CoreSecurityRecord const*(CoreDoc doc)> GetSecurityData{};

// New settings for the handler set, with 128-bit AES, to be filled and given to SetSecurityData. If that never comes,
// the engine frees them.
inline constexpr Slot<Table::RARuziv, 109, CoreSecurityRecord*(CoreDoc doc)> CreateSecurityData{};

// Takes the record over.
inline constexpr Slot<Table::RARuziv, 110, void(CoreDoc doc, CoreSecurityRecord* record)> SetSecurityData{};

// What RequestPermission is asked about. There is no other object.
inline constexpr int32_t kDocumentObject = 1;

// Whether the document's permissions allow an operation. `object` is kDocumentObject. A password, if given, is tried
// first and may widen the session's rights. An unencrypted document grants everything.
inline constexpr Slot<Table::RARuziv, 361,
                      PermStatus(CoreDoc doc, int32_t object, PermOperation operation, char const* password)>
    RequestPermission{};

// ---- Pages ----------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::RARuziv, 83, int32_t(CoreDoc doc)> CountPages{};

// Gives a handle for ReleasePage, once per acquisition. It follows its page when pages move.
inline constexpr Slot<Table::RARuziv, 84, CorePage(CoreDoc doc, int32_t index)> AcquirePage{};
inline constexpr Slot<Table::RARuziv, 138, void(CorePage page)> ReleasePage{};

// A blank page after `after` (PagePosition), acquired as by AcquirePage.
inline constexpr Slot<Table::RARuziv, 85, CorePage(CoreDoc doc, int32_t after, FixedRect const* mediaBox)> CreatePage{};

// No reference is added.
inline constexpr Slot<Table::RARuziv, 139, CoreDoc(CorePage page)> GetPageDocument{};
inline constexpr Slot<Table::RARuziv, 137, int32_t(CorePage page)> GetPageIndex{};

// The page dictionary; stays usable after ReleasePage.
inline constexpr Slot<Table::RARuziv, 140, QorObj(CorePage page)> GetPageObject{};

// Inherited ones included; the null object when there are none.
inline constexpr Slot<Table::RARuziv, 158, QorObj(CorePage page)> GetPageResources{};

// ---- Page properties ------------------------------------------------------------------------------------------------

// Box of that name, such as "CropBox"; 0 when the page has none. MediaBox and CropBox may be inherited; no box stands
// in for another. Atom::None: what viewers show of the page, which always has one.
inline constexpr Slot<Table::RARuziv, 362, Bool16(CorePage page, Atom name, FixedRect* box)> GetPageBox{};

// Written into the page itself.
inline constexpr Slot<Table::RARuziv, 363, void(CorePage page, Atom name, FixedRect const* box)> SetPageBox{};

// 0, 90, 180 or 270 degrees clockwise, inherited values included.
inline constexpr Slot<Table::RARuziv, 142, int16_t(CorePage page)> GetRotation{};

// Raises for anything but a multiple of 90.
inline constexpr Slot<Table::RARuziv, 143, void(CorePage page, int16_t degrees)> SetRotation{};

// Box around everything the page draws; all 0 for a blank page.
inline constexpr Slot<Table::RARuziv, 148, void(CorePage page, FixedRect* bounds)> GetPageBounds{};
inline constexpr Slot<Table::RARuziv, 377, Bool16(CorePage page, TransparencyScope scope)> HasTransparency{};

// ---- Moving pages around --------------------------------------------------------------------------------------------

// Both ends are included. Handles of deleted pages go stale.
inline constexpr Slot<Table::RARuziv, 86,
                      void(CoreDoc doc, int32_t first, int32_t last, CoreProgressRecord const* monitor,
                           void* monitorData)>
    DeletePages{};

// Puts `page` after the page that now has index `after` (PagePosition).
inline constexpr Slot<Table::RARuziv, 87, void(CoreDoc doc, int32_t after, int32_t page)> MovePage{};

// Copies `count` pages with inherited attributes, form fields and the links among them. Source and target may be the
// same document.
inline constexpr Slot<Table::RARuziv, 88,
                      void(CoreDoc doc, int32_t after, CoreDoc source, int32_t first, int32_t count, InsertFlags flags,
                           CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel,
                           void* cancelData)>
    InsertPages{};

// Puts `count` source pages in the place of as many pages from `start` on. `flag` 1: the new pages bring their
// annotations; 0: the old ones stay.
inline constexpr Slot<Table::RARuziv, 89,
                      void(CoreDoc doc, int32_t start, CoreDoc source, int32_t first, int32_t count, Bool16 flag,
                           CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel,
                           void* cancelData)>
    ReplacePages{};

}  // namespace RARuziv
