// The slots of the Qor table, and those of KXExtras for streams and lifetimes.
#include <algorithm>
#include <limits>

#include "engine/api/kx_extras.h"
#include "engine/api/qor.h"
#include "engine/base/atom.h"
#include "engine/base/memory.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/objects/held_object.h"
#include "engine/objects/inner_changes.h"
#include "engine/objects/late_objects.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/objects/store_body.h"

// Puts the object functions into the slots of the Qor table, and those for lifetimes into
// KXExtras. Between the slots and the functions of object.h stand thin lambdas, which turn flags,
// counts and number types into what the engine uses. Where a container is looked into, the call
// goes through Now first; a caller's put or removal of an entry is noted before that. Slots that
// ask a store for something go through StoreOf, which raises when there is none. FillObjectSlots
// has to run before the slots are called.
void FillObjectSlots();

namespace {

Indirect If(Bool16 indirect) { return indirect ? Indirect::Yes : Indirect::No; }
Encoding EncodingFor(int32_t encode) { return encode ? Encoding::ByFilter : Encoding::AsGiven; }

// For slots that cannot work without a store. Those that make objects pass the handle on as it is,
// because a null store has a meaning there.
ObjectStore& StoreOf(QorDoc handle) {
  ObjectStore* const store = ObjectStore::Find(handle);
  if (!store) Fail(EngineError::NoObjectStore);
  return *store;
}

// Saturates instead of wrapping: a size of 3,000,000,000 is told as 2,147,483,647, not as a
// negative count.
int32_t Count(size_t size) { return static_cast<int32_t>(std::min<size_t>(size, INT32_MAX)); }

// The pointer goes into the object's own bytes, so it ends with them. The count may be left out,
// but bytes with a NUL among them cannot be measured without it.
char const* Lend(std::string_view bytes, int32_t* count) {
  if (count) *count = Count(bytes.size());
  return bytes.data();
}

// Unlike Lend, this gives a copy in a block of its own, which does not depend on the object any
// more.
char* HandOver(std::string_view bytes, int32_t* count) {
  if (count) *count = Count(bytes.size());
  return CopyToBlock(bytes);
}

// Casting a double beyond the range of float is undefined in C++, so it is clamped first: 1e300
// becomes about 3.4e38, and -1e300 the negative of it.
float ToFloat(double number) {
  constexpr double kLargest = std::numeric_limits<float>::max();
  return static_cast<float>(std::clamp(number, -kLargest, kLargest));
}

// Anything but a name finds no key.
Atom KeyOf(QorObj name) { return TypeOf(name) == ObjectType::Name ? GetName(name) : Atom::None; }

// Go on with the handle that this answers, not with the one given.
QorObj Now(QorObj container) { return LateObjects::UpToDate(container); }

// The note comes first, so it is there already while the dictionary is brought up to date, and it
// stays when PutEntry raises. A null value removes the entry.
void PutCallersEntry(QorObj dictionary, Atom key, QorObj value) {
  NoteCallersEntry(dictionary, key);
  PutEntry(Now(dictionary), key, value);
}

// A removal is noted just as a new value is, in the same order.
void RemoveCallersEntry(QorObj dictionary, Atom key) {
  NoteCallersEntry(dictionary, key);
  RemoveEntry(Now(dictionary), key);
}

// Removes the first match alone: taking 1 from [1 2 1] leaves [2 1]. Without a match, or for
// anything but an array, nothing happens and nothing is raised.
void RemoveEqualItem(QorObj array, QorObj value) {
  objects::Found const found = objects::Resolve(Now(array)), wanted = objects::Resolve(value);
  objects::ArrayNode const* const node = found.Array();
  if (!node) return;
  auto const isWanted = [&](objects::Value item) {
    // Items that lie in the array itself are compared by value.
    if (item.KindOf() != objects::Value::Kind::Reference) return objects::Compare({found.body, item}, wanted) == 0;
    // A reference to an object that is not there reads as null, so whoever removes null means it
    // too.
    if (wanted.value.IsNull()) return !found.body->IsThere(item.AsReference());
    // Other references match by identity: an indirect object with the same value is another item.
    // The bodies are compared as well, since an entry tells an object only within its own store.
    return found.body == wanted.body && item.AsReference() == wanted.entry;
  };
  objects::Value const* const item = std::find_if(node->begin(), node->end(), isWanted);
  if (item != node->end()) RemoveItem(array, static_cast<int32_t>(item - node->begin()));
}

// Mind the order: the file's array has the permanent part first, while the parameters start with
// the instance. Each of the four pointers may be null. The bytes are lent, not copied. An array
// with one item still answers true, with an instance length of 0.
Bool16 GetFileIdentifier(QorDoc store, char const** instance, char const** permanent, int32_t* instanceLength,
                         int32_t* permanentLength) {
  QorObj const parts = GetEntry(StoreOf(store).Trailer(), Names::ID);
  std::string_view const first = GetString(GetItem(parts, 0)), second = GetString(GetItem(parts, 1));
  if (permanent) *permanent = first.data();
  if (instance) *instance = second.data();
  if (permanentLength) *permanentLength = Count(first.size());
  if (instanceLength) *instanceLength = Count(second.size());
  return CountItems(parts) > 0;
}

// What the file packs its objects in, and the lists of where they lie, are no part of the document: whoever changes all
// streams would lose the objects.
bool IsPacking(QorObj object) {
  // Only streams count: a plain dictionary whose Type has one of these names stays visible.
  if (TypeOf(object) != ObjectType::Stream) return false;
  std::string_view const type = AtomText(GetName(GetEntry(object, Names::Type)));
  return type == "ObjStm" || type == "XRef";
}

// Packing streams look to the caller like a number that is not in use. The store itself still
// finds them.
QorObj FindByNumber(QorDoc store, int32_t number) {
  QorObj const object = StoreOf(store).FindByNumber(number);
  return IsPacking(object) ? QorObj() : object;
}

// Answers what the last call of the procedure gave, or 1 when it was never called. Skipped objects
// do not touch the answer. The key is null here, since indirect objects have none.
Bool16 EnumerateIndirect(QorDoc store, CoreEntryProc procedure, void* data) {
  Bool16 answer = 1;
  for (QorObj const object : StoreOf(store).IndirectObjects()) {
    // Some read as null, are damaged, or were destroyed meanwhile.
    if (!IsReadable(object) || IsPacking(object)) continue;
    // The assignment is meant: a 0 both stops the loop and becomes the answer.
    if (!(answer = procedure(object, {}, data))) break;
  }
  return answer;
}

// EnumerateEntries knows only true and false, so the procedure's own Bool16 is kept beside it and
// given back unchanged. It stays 1 when there is nothing to go through.
Bool16 Enumerate(QorObj object, CoreEntryProc procedure, void* data) {
  Bool16 answer = 1;
  EnumerateEntries(Now(object), [&](QorObj key, QorObj value) { return (answer = procedure(key, value, data)) != 0; });
  return answer;
}

void FillValues() {
  Fill(Qor::TypeOf, [](QorObj object) { return TypeOf(object); });
  Fill(Qor::NullObject, [] { return QorObj(); });
  Fill(Qor::AreEqual, [](QorObj a, QorObj b) { return Bool16{AreEqual(a, b)}; });
  Fill(Qor::Compare, [](QorObj a, QorObj b) { return int32_t{Compare(Now(a), Now(b))}; });
  // The same 32 bits seen as signed: 4,294,967,295 becomes -1. Equal objects still have equal
  // hashes, but a hash can be negative.
  Fill(Qor::GetHash, [](QorObj object) { return static_cast<int32_t>(GetHash(object)); });
  Fill(Qor::Copy, [](QorObj object, QorDoc target, Bool16 indirect) { return Copy(object, target, If(indirect)); });
  Fill(Qor::Destroy, [](QorObj object) { Destroy(object); });

  Fill(Qor::NewInteger,
       [](QorDoc store, Bool16 indirect, int32_t value) { return NewInteger(store, value, If(indirect)); });
  // Fixed, float and double all become decimal digits first, because a real is made from its text.
  Fill(Qor::NewFixed,
       [](QorDoc store, Bool16 indirect, Fixed value) { return NewReal(store, FormatReal(value), If(indirect)); });
  Fill(Qor::NewFloat,
       [](QorDoc store, Bool16 indirect, float value) { return NewReal(store, FormatReal(value), If(indirect)); });
  Fill(Qor::NewDouble,
       [](QorDoc store, Bool16 indirect, double value) { return NewReal(store, FormatReal(value), If(indirect)); });
  Fill(Qor::NewBoolean,
       [](QorDoc store, Bool16 indirect, Bool16 value) { return NewBoolean(store, value, If(indirect)); });
  Fill(Qor::GetInteger, [](QorObj object) { return GetInteger(object); });
  Fill(Qor::GetFixed, [](QorObj object) { return ToFixed(GetDouble(object)); });
  Fill(Qor::GetFloat, [](QorObj object) { return ToFloat(GetDouble(object)); });
  Fill(Qor::GetDouble, [](QorObj object) { return GetDouble(object); });
  Fill(Qor::GetBoolean, [](QorObj object) { return Bool16{GetBoolean(object)}; });

  // The name ends at its first NUL, and the pointer must not be null. A name with a NUL in it has
  // to come as an atom.
  Fill(Qor::NewName, [](QorDoc store, Bool16 indirect, char const* name) {
    return NewName(store, std::string_view(name), If(indirect));
  });
  Fill(Qor::NewNameFromAtom,
       [](QorDoc store, Bool16 indirect, Atom name) { return NewName(store, name, If(indirect)); });
  // Anything but a name has the empty atom, so the copy is an empty text with a count of 0.
  Fill(Qor::CopyNameText, [](QorObj name, int32_t* count) { return HandOver(AtomText(GetName(name)), count); });
  Fill(Qor::GetNameAtom, [](QorObj object) { return GetName(object); });

  Fill(Qor::NewString, [](QorDoc store, Bool16 indirect, char const* bytes, int32_t count) {
    // Without this check the cast would make a huge size of a negative count, and bytes far behind
    // the caller's would be read.
    if (count < 0) Fail(EngineError::BadArgument);
    return NewString(store, {bytes, static_cast<size_t>(count)}, If(indirect));
  });
  Fill(Qor::GetStringBytes, [](QorObj object, int32_t* count) { return Lend(GetString(object), count); });
  Fill(Qor::CopyStringBytes, [](QorObj string, int32_t* count) { return HandOver(GetString(string), count); });
  Fill(Qor::SetHex, [](QorObj string, Bool16 hex) { SetHex(string, hex); });
  Fill(Qor::IsHex, [](QorObj string) { return Bool16{IsHex(string)}; });
}

void FillContainers() {
  Fill(Qor::NewArray,
       [](QorDoc store, Bool16 indirect, int32_t capacity) { return NewArray(store, If(indirect), capacity); });
  Fill(Qor::CountItems, [](QorObj array) { return CountItems(Now(array)); });
  Fill(Qor::GetItem, [](QorObj array, int32_t index) { return GetItem(Now(array), index); });
  Fill(Qor::PutItem, [](QorObj array, int32_t index, QorObj value) { PutItem(Now(array), index, value); });
  Fill(Qor::InsertItem, [](QorObj array, int32_t index, QorObj value) { InsertItem(Now(array), index, value); });
  // This slot removes by value, though the function RemoveItem of object.h removes by index. The
  // slot for an index is RemoveItemAt.
  Fill(Qor::RemoveItem, RemoveEqualItem);
  Fill(Qor::RemoveItemAt, [](QorObj array, int32_t index) { RemoveItem(Now(array), index); });

  Fill(Qor::NewDictionary,
       [](QorDoc store, Bool16 indirect, int32_t capacity) { return NewDictionary(store, If(indirect), capacity); });
  // KeyIn rather than MakeAtom: a key that a caller merely asks for then goes with the document
  // and does not stay for ever.
  Fill(Qor::GetByKey,
       [](QorObj dictionary, char const* key) { return GetEntry(Now(dictionary), KeyIn(dictionary, key)); });
  Fill(Qor::HasKey,
       [](QorObj dictionary, char const* key) { return Bool16{HasEntry(Now(dictionary), KeyIn(dictionary, key))}; });
  Fill(Qor::PutByKey, [](QorObj dictionary, char const* key, QorObj value) {
    PutCallersEntry(dictionary, KeyIn(dictionary, key), value);
  });
  Fill(Qor::RemoveByKey,
       [](QorObj dictionary, char const* key) { RemoveCallersEntry(dictionary, KeyIn(dictionary, key)); });
  Fill(Qor::GetByAtom, [](QorObj dictionary, Atom key) { return GetEntry(Now(dictionary), key); });
  Fill(Qor::PutByAtom, PutCallersEntry);
  // A key object that is not a name becomes Atom::None and so finds nothing.
  Fill(Qor::GetByName, [](QorObj dictionary, QorObj key) { return GetEntry(Now(dictionary), KeyOf(key)); });
  Fill(Qor::HasName, [](QorObj dictionary, QorObj key) { return Bool16{HasEntry(Now(dictionary), KeyOf(key))}; });
  Fill(Qor::PutByName,
       [](QorObj dictionary, QorObj key, QorObj value) { PutCallersEntry(dictionary, KeyOf(key), value); });
  Fill(Qor::RemoveByName, [](QorObj dictionary, QorObj key) { RemoveCallersEntry(dictionary, KeyOf(key)); });
  Fill(Qor::EnumEntries, Enumerate);
}

void FillStreams() {
  // The flag for indirect objects is ignored, as streams in PDF are always indirect. Both integers
  // are ignored too.
  Fill(Qor::NewStream,
       [](QorDoc store, Bool16, CoreStream source, int32_t, Bool16 encode, QorObj dictionary, QorObj parameters,
          int32_t) { return NewStream(store, ReaderOf(source), EncodingFor(encode), dictionary, parameters); });
  Fill(Qor::GetStreamDictionary, [](QorObj stream) { return GetStreamDictionary(stream); });
  Fill(Qor::OpenStream, [](QorObj stream, StreamMode mode) { return HandOut(OpenStream(stream, mode)); });
  // The slot has only 32 bits: a stream of 5,000,000,000 bytes is told as 2,147,483,647.
  Fill(Qor::GetStreamLength,
       [](QorObj stream) { return static_cast<int32_t>(std::min<uint64_t>(GetStreamLength(stream), INT32_MAX)); });
  Fill(Qor::GetStreamPosition, [](QorObj stream) { return GetStreamPosition(stream); });
}

// These go into the other table, KXExtras. EndCall takes no handle, because the sweep is not about
// a single object.
void FillLifetimes() {
  Fill(KXExtras::HoldObject, [](QorObj object) { return Bool16{HoldObject(object)}; });
  Fill(KXExtras::LetGoOfObject, [](QorObj object) { LetGoOfObject(object); });
  Fill(KXExtras::EndCall, [] { SweepObjects(); });
}

void FillStores() {
  Fill(Qor::IsIndirect, [](QorObj object) { return Bool16{IsIndirect(object)}; });
  Fill(Qor::GetNumber, [](QorObj object) { return GetNumber(object); });
  Fill(Qor::GetGeneration, [](QorObj object) { return GetGeneration(object); });
  Fill(Qor::GetStore, [](QorObj object) { return GetStore(object); });
  Fill(Qor::FindByNumber, FindByNumber);
  Fill(Qor::EnumIndirect, EnumerateIndirect);
  Fill(Qor::GetCatalog, [](QorDoc store) { return StoreOf(store).Catalog(); });
  Fill(Qor::GetInfoDictionary, [](QorDoc store) { return StoreOf(store).InfoDictionary(); });
  Fill(Qor::GetFileIdentifier, GetFileIdentifier);
  Fill(Qor::IsCompressed, [](QorDoc store) { return Bool16{StoreOf(store).Facts().hasObjectStreams}; });
  // True for a file with a reference stream but no object streams. With object streams
  // IsCompressed is true instead, so the two are never true together.
  Fill(Qor::IsPartlyCompressed, [](QorDoc store) {
    FileFacts const& facts = StoreOf(store).Facts();
    return Bool16{facts.hasReferenceStream && !facts.hasObjectStreams};
  });
}

}  // namespace

void FillObjectSlots() {
  FillValues();
  FillContainers();
  FillStreams();
  FillLifetimes();
  FillStores();
}
