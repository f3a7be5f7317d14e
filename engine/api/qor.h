// PDF objects: creating, reading, changing and copying them in the object store of a document.
//
// A handle names a live object: a change through one shows through all. After its object or document has gone, a handle
// behaves like the null object. Reading never raises, except for GetStore and OpenStream: a stale handle, another type
// or a bad index gives the null object, 0 or an empty text. Writing raises BadObject for them; removing ignores them.
//
// A malformed object is not taken for a missing one: reading it raises Damaged, unless its document suppresses errors.
// Enumerations pass over it, and whole documents are saved, copied and gone through in spite of it.
//
// Null, booleans, names and most numbers may be values inside the handle, which then carry their store's number:
// Destroy ignores them. Numbers of stores and entries are never used again.
//
// `indirect` makes an object with a number of its own. Without a store (a null QorDoc) it makes a direct one, which
// joins the store of the container it is put into. Streams are always indirect.
//
// A container takes the object itself, so that the caller's handle stays live. It takes a copy of a direct object that
// already sits in a container, and of an object of another store: an indirect one gets one copy for all places, as long
// as neither changes. Putting a direct container inside itself raises.
//
// Keys and names are the bytes of a PDF name without "/". Dictionary functions also take a stream and work on its
// dictionary. A new container is empty; `capacity` is a hint.
//
// Numbers that nobody changes are written back with the digits they had in the file.
#pragma once

#include "engine/api/codes_objects.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace Qor {

// ---- Every object ---------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 2, ObjectType(QorObj object)> TypeOf{};
inline constexpr Slot<Table::Qor, 6, QorObj()> NullObject{};

// Indirect objects, dictionaries, arrays and streams: the same object. Direct numbers, names, strings, booleans and
// null: same type and value.
inline constexpr Slot<Table::Qor, 1, Bool16(QorObj a, QorObj b)> AreEqual{};

// 0 when equal (AreEqual), else the sign of a fixed order: by type, then by value or object number.
inline constexpr Slot<Table::Qor, 60, int32_t(QorObj a, QorObj b)> Compare{};

// Equal objects (AreEqual) have equal hashes. Stays the same while the object lives unchanged.
inline constexpr Slot<Table::Qor, 50, int32_t(QorObj object)> GetHash{};

// A new copy on every call, indirect when asked. Within one store, indirect objects it refers to are shared. Into
// another, they are copied too; references to pages become null.
inline constexpr Slot<Table::Qor, 51, QorObj(QorObj object, QorDoc target, Bool16 indirect)> Copy{};

// The object is gone: its handles go stale, references to it read as null. Ignores null.
inline constexpr Slot<Table::Qor, 15, void(QorObj object)> Destroy{};

// ---- Where an object lives ------------------------------------------------------------------------------------------

// Whether it has an object number.
inline constexpr Slot<Table::Qor, 3, Bool16(QorObj object)> IsIndirect{};

// 0 for a direct object. May change when a full save moves the document to its new file.
inline constexpr Slot<Table::Qor, 43, int32_t(QorObj object)> GetNumber{};
inline constexpr Slot<Table::Qor, 44, uint16_t(QorObj object)> GetGeneration{};

// Raises NoObjectStore when there is none: null, stale, or made without a store and not yet put anywhere.
inline constexpr Slot<Table::Qor, 5, QorDoc(QorObj object)> GetStore{};

// The null object for a number not in use.
inline constexpr Slot<Table::Qor, 45, QorObj(QorDoc store, int32_t number)> FindByNumber{};

// Calls the procedure with each indirect object and null, in number order; answers as EnumEntries.
inline constexpr Slot<Table::Qor, 53, Bool16(QorDoc store, CoreEntryProc procedure, void* data)> EnumIndirect{};

// ---- Numbers and booleans -------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 7, QorObj(QorDoc store, Bool16 indirect, int32_t value)> NewInteger{};

// A real with the shortest text that reads back as the same value; so does NewFloat.
inline constexpr Slot<Table::Qor, 8, QorObj(QorDoc store, Bool16 indirect, Fixed value)> NewFixed{};
inline constexpr Slot<Table::Qor, 79, QorObj(QorDoc store, Bool16 indirect, float value)> NewFloat{};
inline constexpr Slot<Table::Qor, 104, QorObj(QorDoc store, Bool16 indirect, double value)> NewDouble{};
inline constexpr Slot<Table::Qor, 9, QorObj(QorDoc store, Bool16 indirect, Bool16 value)> NewBoolean{};

// A real is cut toward zero; saturates. No number gives 0, here and below.
inline constexpr Slot<Table::Qor, 16, int32_t(QorObj object)> GetInteger{};

// Saturates.
inline constexpr Slot<Table::Qor, 17, Fixed(QorObj object)> GetFixed{};
inline constexpr Slot<Table::Qor, 80, float(QorObj object)> GetFloat{};
inline constexpr Slot<Table::Qor, 106, double(QorObj object)> GetDouble{};

// Exactly 1 or 0.
inline constexpr Slot<Table::Qor, 18, Bool16(QorObj object)> GetBoolean{};

// ---- Names ----------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 95, QorObj(QorDoc store, Bool16 indirect, char const* name)> NewName{};
inline constexpr Slot<Table::Qor, 10, QorObj(QorDoc store, Bool16 indirect, Atom name)> NewNameFromAtom{};

// NUL-terminated block for the caller to free with BrioSupport::Free; `count` may be null.
inline constexpr Slot<Table::Qor, 96, char*(QorObj name, int32_t* count)> CopyNameText{};

// 0 for anything but a name.
inline constexpr Slot<Table::Qor, 19, Atom(QorObj object)> GetNameAtom{};

// ---- Strings --------------------------------------------------------------------------------------------------------

// Copies the bytes; NULs count.
inline constexpr Slot<Table::Qor, 11, QorObj(QorDoc store, Bool16 indirect, char const* bytes, int32_t count)>
    NewString{};

// Decrypted bytes with a NUL behind them, borrowed until the object goes. `count` may be null. Never null.
inline constexpr Slot<Table::Qor, 20, char const*(QorObj object, int32_t* count)> GetStringBytes{};

// Copies what GetStringBytes answers into a block for the caller to free with BrioSupport::Free.
inline constexpr Slot<Table::Qor, 57, char*(QorObj string, int32_t* count)> CopyStringBytes{};

// Whether the string is written in hexadecimal; its bytes stay.
inline constexpr Slot<Table::Qor, 48, void(QorObj string, Bool16 hex)> SetHex{};

// Tells what was set last, else what was found in the file.
inline constexpr Slot<Table::Qor, 49, Bool16(QorObj string)> IsHex{};

// ---- Arrays ---------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 12, QorObj(QorDoc store, Bool16 indirect, int32_t capacity)> NewArray{};
inline constexpr Slot<Table::Qor, 29, int32_t(QorObj array)> CountItems{};

// The null object outside the array.
inline constexpr Slot<Table::Qor, 25, QorObj(QorObj array, int32_t index)> GetItem{};

// Replaces the item. Past the end, nulls fill the gap. Raises BadIndex for a negative index, or a gap of more than
// 100,000 items.
inline constexpr Slot<Table::Qor, 26, void(QorObj array, int32_t index, QorObj value)> PutItem{};

// Inserts before the item at `index`; the length appends. Any other index raises BadIndex.
inline constexpr Slot<Table::Qor, 27, void(QorObj array, int32_t index, QorObj value)> InsertItem{};

// Removes the first item equal to `value` (AreEqual), if any.
inline constexpr Slot<Table::Qor, 28, void(QorObj array, QorObj value)> RemoveItem{};

// Ignores an index outside the array.
inline constexpr Slot<Table::Qor, 52, void(QorObj array, int32_t index)> RemoveItemAt{};

// ---- Dictionaries ---------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 13, QorObj(QorDoc store, Bool16 indirect, int32_t capacity)> NewDictionary{};

// The null object when absent.
inline constexpr Slot<Table::Qor, 85, QorObj(QorObj dictionary, char const* key)> GetByKey{};

// Whether the key is there with a value that is not null.
inline constexpr Slot<Table::Qor, 86, Bool16(QorObj dictionary, char const* key)> HasKey{};

// Replaces an older value. Putting the null object removes the key: a PDF makes no difference.
inline constexpr Slot<Table::Qor, 87, void(QorObj dictionary, char const* key, QorObj value)> PutByKey{};

// An absent key is no error.
inline constexpr Slot<Table::Qor, 88, void(QorObj dictionary, char const* key)> RemoveByKey{};

// The same with an atom as the key.
inline constexpr Slot<Table::Qor, 21, QorObj(QorObj dictionary, Atom key)> GetByAtom{};
inline constexpr Slot<Table::Qor, 22, void(QorObj dictionary, Atom key, QorObj value)> PutByAtom{};

// The same with a name object as the key.
inline constexpr Slot<Table::Qor, 81, QorObj(QorObj dictionary, QorObj key)> GetByName{};
inline constexpr Slot<Table::Qor, 82, Bool16(QorObj dictionary, QorObj key)> HasName{};
inline constexpr Slot<Table::Qor, 83, void(QorObj dictionary, QorObj key, QorObj value)> PutByName{};
inline constexpr Slot<Table::Qor, 84, void(QorObj dictionary, QorObj key)> RemoveByName{};

// Calls the procedure with key name and value for each entry of a dictionary or stream in key order, with index and
// item for an array. It may change the object; its answer 0 stops. Answers the last answer, 1 when there was none.
inline constexpr Slot<Table::Qor, 4, Bool16(QorObj object, CoreEntryProc procedure, void* data)> EnumEntries{};

// ---- Streams --------------------------------------------------------------------------------------------------------

// Reads `source` to its end at once (`start` and `length` are -1) and leaves closing it to the caller. `encode` 1
// encodes the data as the dictionary's "Filter" asks and raises for a filter it cannot write; 0 takes them as encoded.
// Copies the entries of `dictionary`, which may be null; `filterParameters` become "DecodeParms".
inline constexpr Slot<Table::Qor, 14,
                      QorObj(QorDoc store, Bool16 indirect, CoreStream source, int32_t start, Bool16 encode,
                             QorObj dictionary, QorObj filterParameters, int32_t length)>
    NewStream{};

// The live dictionary.
inline constexpr Slot<Table::Qor, 31, QorObj(QorObj stream)> GetStreamDictionary{};

// Readable also after the document has closed; for BrioSupport::CloseStream. Raises for anything but a stream.
inline constexpr Slot<Table::Qor, 32, CoreStream(QorObj stream, StreamMode mode)> OpenStream{};

// The bytes that OpenStream delivers as StreamMode::Decoded, whatever "Length" says. Saturates. 0 when it refuses.
inline constexpr Slot<Table::Qor, 30, int32_t(QorObj stream)> GetStreamLength{};

// Offset of the data in the file; -1 for a stream made since.
inline constexpr Slot<Table::Qor, 33, int64_t(QorObj stream)> GetStreamPosition{};

// ---- Documents ------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::Qor, 34, QorObj(QorDoc store)> GetCatalog{};

// A missing one is made, but written only when it has entries.
inline constexpr Slot<Table::Qor, 35, QorObj(QorDoc store)> GetInfoDictionary{};

// The two strings of the file's "ID": `permanent` is the first, `instance` the second. 0 when the file has none.
// Borrowed bytes; unwanted pointers are null.
inline constexpr Slot<Table::Qor, 59,
                      Bool16(QorDoc store, char const** instance, char const** permanent, int32_t* instanceLength,
                             int32_t* permanentLength)>
    GetFileIdentifier{};

// Whether the file it was read from has object streams.
inline constexpr Slot<Table::Qor, 75, Bool16(QorDoc store)> IsCompressed{};

// Whether that file has a cross-reference stream but no object streams.
inline constexpr Slot<Table::Qor, 76, Bool16(QorDoc store)> IsPartlyCompressed{};

}  // namespace Qor
