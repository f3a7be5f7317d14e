// PDF objects as the engine reads and changes them. These functions are also the slots of the Qor table, whose header
// (engine/api/qor.h) tells what handles are and how long they live.
//
//   QorObj resources = GetEntry(page, kResources);
//   for (int32_t i = 0; i < CountItems(box); i++) side[i] = GetDouble(GetItem(box, i));
//
// Reading a handle that is null, gone or of another type gives null, 0 or an empty text. Only damage in the file
// raises: whoever took a malformed object for a missing one would lose it. Those who would rather go on say so first
// (damage.h).
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/codes_objects.h"
#include "engine/api/types.h"
#include "engine/base/stream.h"

enum class FlateEnd : uint8_t;  // engine/codecs/filters.h

// ---- Reading --------------------------------------------------------------------------------------------------------

ObjectType TypeOf(QorObj object);
inline bool IsNull(QorObj object) { return TypeOf(object) == ObjectType::Null; }
inline bool IsDictionary(QorObj object) { return TypeOf(object) == ObjectType::Dictionary; }
inline bool IsArray(QorObj object) { return TypeOf(object) == ObjectType::Array; }

bool GetBoolean(QorObj object);
int32_t GetInteger(QorObj object);  // a real is cut toward zero; saturates
double GetDouble(QorObj object);
// Atom::Empty for anything but a name. Lives as long as the object's document, unless KeepAtom lets it live for ever.
Atom GetName(QorObj object);
// Decrypted, with a NUL behind them; borrowed until the object goes.
std::string_view GetString(QorObj object);
bool IsHex(QorObj object);

int32_t CountItems(QorObj array);
QorObj GetItem(QorObj array, int32_t index);
int32_t FindItem(QorObj array, QorObj object);  // the first that is this very object; -1: none

// False for null, and for a damaged object, which does not raise here: for those who go through many.
bool IsReadable(QorObj object);
// Whether the file has it, but it reads as null however leniently it is read.
bool IsLost(QorObj object);

// Gives an entry of a dictionary or of a stream's dictionary.
QorObj GetEntry(QorObj dictionary, Atom key);
bool HasEntry(QorObj dictionary, Atom key);  // with a value that is not null
// A key to use with that dictionary. It lives as long as the document, while those of MakeAtom live for ever.
Atom KeyIn(QorObj dictionary, std::string_view key);

// Key and value of each entry by the order of the keys' bytes, or index and item of an array. The procedure may change
// the object; false stops, and is the answer then.
bool EnumerateEntries(QorObj object, std::function<bool(QorObj key, QorObj value)> const& procedure);
// The same for lists alone: damaged files may have a dictionary in the place of one.
bool EnumerateItems(QorObj array, std::function<bool(QorObj item)> const& procedure);

// ---- Making and changing --------------------------------------------------------------------------------------------

// A new object is empty or holds a copy of what is given. With a null store it is a direct one that joins the store of
// the container it is put into.
enum class Indirect : bool { No, Yes };

QorObj NewInteger(QorDoc store, int32_t value, Indirect indirect = Indirect::No);
QorObj NewReal(QorDoc store, std::string_view digits, Indirect indirect = Indirect::No);    // as FormatReal makes them
QorObj NewNumber(QorDoc store, std::string_view digits, Indirect indirect = Indirect::No);  // an integer if it is whole
QorObj NewBoolean(QorDoc store, bool value, Indirect indirect = Indirect::No);
QorObj NewName(QorDoc store, Atom name, Indirect indirect = Indirect::No);
QorObj NewName(QorDoc store, std::string_view name, Indirect indirect = Indirect::No);
QorObj NewString(QorDoc store, std::string_view bytes, Indirect indirect = Indirect::No);
QorObj NewArray(QorDoc store, Indirect indirect = Indirect::No, int32_t capacity = 0);
QorObj NewDictionary(QorDoc store, Indirect indirect = Indirect::No, int32_t capacity = 0);

// A direct object as PDF spells it. What is malformed is guessed, references become null. Whoever does not put it into
// a container destroys it.
QorObj NewFromText(std::string_view text);

// All of these raise BadObject for a handle that is null, gone or of another type, except for removing. A container
// takes the object itself, or a copy when the object is of another store or lies in a container already.
void PutItem(QorObj array, int32_t index, QorObj value);
void InsertItem(QorObj array, int32_t index, QorObj value);
void RemoveItem(QorObj array, int32_t index);
void PutEntry(QorObj dictionary, Atom key, QorObj value);  // null removes the entry
void RemoveEntry(QorObj dictionary, Atom key);
void SetHex(QorObj string, bool hex);

// Its handles go stale, references to it read as null.
void Destroy(QorObj object);

// ---- Identity -------------------------------------------------------------------------------------------------------

bool IsIndirect(QorObj object);
int32_t GetNumber(QorObj object);       // 0 for a direct object
uint16_t GetGeneration(QorObj object);  // the same
QorDoc GetStore(QorObj object);         // raises NoObjectStore when it has none

// Indirect objects and containers: the same object. All others: the same type and value.
bool AreEqual(QorObj a, QorObj b);
int Compare(QorObj a, QorObj b);  // 0 when equal; a fixed order
uint32_t GetHash(QorObj object);  // the same for equal objects

// Tell what is new since the document was opened or saved: whether an indirect object was made, whether it was made or
// changed, and whether an entry of one has got another value.
bool IsNew(QorObj object);
bool HasChanged(QorObj object);
bool HasChanged(QorObj dictionary, Atom key);
std::vector<Atom> ChangedKeys(QorObj dictionary);  // those of removed entries, too

// A new copy. Indirect objects it refers to are shared within a store; into another one they are copied too, each once,
// but references to pages become null (import.h can map them).
QorObj Copy(QorObj object, QorDoc target, Indirect indirect);

// ---- Streams --------------------------------------------------------------------------------------------------------

// Data are stored as given, with the entries of `dictionary` (may be null), or encoded first as its "Filter" asks.
enum class Encoding : bool { AsGiven, ByFilter };
QorObj NewStream(QorDoc store, Reader& data, Encoding encoding, QorObj dictionary = {}, QorObj parameters = {});

// A null dictionary keeps the entries that do not describe the data; the entries of another one are put over them.
void ReplaceStreamData(QorObj stream, Reader& data, Encoding encoding, QorObj dictionary = {}, QorObj parameters = {});

// The same for data that are to be packed.
QorObj NewFlateStream(QorDoc store, std::string_view data, QorObj dictionary = {});
void ReplaceWithFlate(QorObj stream, std::string_view data);

QorObj GetStreamDictionary(QorObj stream);

// Goes on working after the document has closed. Raises BadObject for anything but a stream. Data that are damaged end
// where they cannot be read any more; `end` tells it then of Flate data.
std::unique_ptr<Reader> OpenStream(QorObj stream, StreamMode mode, FlateEnd* end = nullptr);
// What StreamMode::Decoded delivers, all at once. Nothing for data that are damaged, as far as they tell, or that are
// more than `limit`.
std::optional<std::string> ReadWhole(QorObj stream, size_t limit);
// Bytes that StreamMode::Decoded delivers; none when OpenStream refuses. What has to be decoded is counted up to
// INT32_MAX.
uint64_t GetStreamLength(QorObj stream);
int64_t GetStreamPosition(QorObj stream);  // in the file; -1 when made since
