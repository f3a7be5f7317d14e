// Attached files and the portfolio that shows them. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_navigation.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// One field of a portfolio.
struct CoreFieldRecord {
  FIELD(0, uint64_t, size, sizeof(CoreFieldRecord));
  FIELD(8, Atom, key);        // Atom::None to look up by index
  FIELD(12, int32_t, order);  // in the schema
  FIELD(16, Atom, subtype);   // "S", "D", "N", "F", "Desc", "ModDate", "CreationDate", "Size"
  RESERVED(20, 24);
  FIELD(24, CoreTextHandle, name);  // as displayed
  FIELD(32, Bool16, isVisible);
  FIELD(34, Bool16, isEditable);
  RESERVED(36, 40);
};
static_assert(sizeof(CoreFieldRecord) == 40);

struct CoreSortRecord {
  FIELD(0, Atom, key);  // of the field
  FIELD(4, Bool16, isAscending);
  RESERVED(6, 8);
};
static_assert(sizeof(CoreSortRecord) == 8);

struct CoreCollectionViewRecord {
  FIELD(0, uint64_t, size, sizeof(CoreCollectionViewRecord));
  FIELD(8, CollectionView, view);
  RESERVED(10, 20);
  FIELD(20, CollectionSplit, split);
  RESERVED(22, 32);
};
static_assert(sizeof(CoreCollectionViewRecord) == 32);

namespace RARuziv {

// ---- Attachments ----------------------------------------------------------------------------------------------------

// Embeds a file, named by the last part of its path; the caller enters it in the name tree. The filters become the
// stream's "Filter". Reads the file at once and leaves closing it to the caller.
inline constexpr Slot<Table::RARuziv, 575,
                      CoreAttachment(QorDoc store, CoreFile file, Atom const* filters, int32_t filterCount,
                                     QorObj parameters, void* reserved1, void* reserved2, void* reserved3)>
    CreateAttachment{};

// Replaces the contents, size, date and checksum; the name stays. Leaves closing the file to the caller.
inline constexpr Slot<Table::RARuziv, 576,
                      void(CoreAttachment attachment, CoreFile file, void* reserved1, void* reserved2, void* reserved3)>
    UpdateAttachment{};

// Writes the decoded contents from the start of the file; leaves it open.
inline constexpr Slot<Table::RARuziv, 577, void(CoreAttachment attachment, CoreFile file)> WriteAttachment{};

// Takes a file specification dictionary; raises for a broken one.
inline constexpr Slot<Table::RARuziv, 578, CoreAttachment(QorObj object)> GetAttachmentFromObject{};
inline constexpr Slot<Table::RARuziv, 579, QorObj(CoreAttachment attachment)> GetAttachmentObject{};

// 1 while its file specification lives and has an embedded file.
inline constexpr Slot<Table::RARuziv, 574, Bool16(CoreAttachment attachment)> IsAttachmentValid{};

// A new text, for HXExtra::DestroyText.
inline constexpr Slot<Table::RARuziv, 584, CoreTextHandle(CoreAttachment attachment)> GetAttachmentName{};

// Bytes of the decoded contents; 0x7FFFFFFF at most.
inline constexpr Slot<Table::RARuziv, 581, int32_t(CoreAttachment attachment)> GetAttachmentSize{};

// ---- Values of portfolio fields -------------------------------------------------------------------------------------

// 0 when the attachment has no text under that key.
inline constexpr Slot<Table::RARuziv, 587, Bool16(CoreAttachment attachment, Atom key, CoreTextHandle value)>
    GetItemText{};
inline constexpr Slot<Table::RARuziv, 585, void(CoreAttachment attachment, Atom key, CoreTextHandle value)>
    SetItemText{};

// 0 when the attachment has no number under that key.
inline constexpr Slot<Table::RARuziv, 592, Bool16(CoreAttachment attachment, Atom key, float* value)> GetItemNumber{};
inline constexpr Slot<Table::RARuziv, 591, void(CoreAttachment attachment, Atom key, float value)> SetItemNumber{};

// ---- The portfolio --------------------------------------------------------------------------------------------------

// Null when there is none.
inline constexpr Slot<Table::RARuziv, 598, CoreCollection(CoreDoc doc)> GetCollection{};

// The same, but makes a missing one.
inline constexpr Slot<Table::RARuziv, 599, CoreCollection(CoreDoc doc)> CreateCollection{};

// The attached files stay.
inline constexpr Slot<Table::RARuziv, 600, void(CoreDoc doc)> RemoveCollection{};

// 1 while the document has it.
inline constexpr Slot<Table::RARuziv, 597, Bool16(CoreCollection collection)> IsCollectionValid{};
inline constexpr Slot<Table::RARuziv, 604, void(CoreCollection collection, CoreCollectionViewRecord const* view)>
    SetCollectionView{};

// Answers the number of sort keys; fills at most `capacity` records. Null and 0 only count.
inline constexpr Slot<Table::RARuziv, 601, int32_t(CoreCollection collection, CoreSortRecord* keys, int32_t capacity)>
    GetSort{};

// 0 keys remove the sort order.
inline constexpr Slot<Table::RARuziv, 602, void(CoreCollection collection, CoreSortRecord const* keys, int32_t count)>
    SetSort{};

// ---- Its fields -----------------------------------------------------------------------------------------------------

// Belongs to the collection. A missing one is made.
inline constexpr Slot<Table::RARuziv, 605, CoreCollectionSchema(CoreCollection collection)> GetSchema{};

// Does nothing.
inline constexpr Slot<Table::RARuziv, 606, void(CoreCollectionSchema schema)> ReleaseSchema{};
inline constexpr Slot<Table::RARuziv, 607, int32_t(CoreCollectionSchema schema)> CountFields{};

// Looks up by key, or by index when the key is Atom::None; 0 when not found. Fills the name into the text that the
// record brings.
inline constexpr Slot<Table::RARuziv, 608, Bool16(CoreCollectionSchema schema, CoreFieldRecord* field)> GetField{};

// Adds or replaces; copies the name. A subtype of Atom::Empty raises.
inline constexpr Slot<Table::RARuziv, 609, void(CoreCollectionSchema schema, CoreFieldRecord const* field)> AddField{};

// A missing key is no error.
inline constexpr Slot<Table::RARuziv, 610, void(CoreCollectionSchema schema, Atom key)> RemoveField{};

}  // namespace RARuziv
