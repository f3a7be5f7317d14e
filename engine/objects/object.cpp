/*
 * Turns handles into stored values and implements reading, making, changing, comparing and copying
 * on top of that. Resolve reads a handle down to store body, value and entry, while Locate finds
 * only the place, and nearly all other functions start from one of the two. Readers give a default
 * such as 0 or null when the type does not fit. Changes check first, bring the new value into the
 * container's store through TakeIn, record a step for Undo through Remember, and then alter the
 * node and tell the store. Hashes, comparison and the questions about saved state rest on an
 * object's entry or node id, not on the handle.
 */
#include "engine/objects/object.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/objects/arrays.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/objects/inner_changes.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"
#include "engine/syntax/characters.h"

using objects::ArrayNode;
using objects::DictionaryNode;
using objects::Found;
using objects::HandleKind;
using objects::Node;
using objects::NumberNode;
using objects::StreamNode;
using objects::StringNode;
using objects::Value;

namespace objects {

// An indirect object is not read here, so that asking for its number costs nothing and never fails.
Place Locate(QorObj object) {
  uint32_t const payload = PayloadOf(object);
  StoreBody* const body = StoreOf(object) ? StoreBody::Find(StoreOf(object)) : nullptr;
  // A number, name or boolean is packed into the handle, so it has at most a store and no entry.
  if (!body || KindOf(object) != HandleKind::Object) return {body};
  if (payload & kDirect) {
    DirectObjects::Place const place = body->direct.Find(payload & ~kDirect);
    // A node that went to another store leaves a handle to its new place behind, so handles given
    // out earlier still lead to it. The same is done in Resolve.
    if (place.elsewhere) return Locate(place.elsewhere);
    return {place.node ? body : nullptr};
  }
  body->entries.Ask(payload);
  // Entry 0 counts as there without asking whether it is in use; Destroy treats it as the trailer.
  bool const isThere = payload < body->entries.Count() && (!payload || body->entries[payload].IsInUse());
  return isThere ? Place{body, payload} : Place();
}

// The lookup has to come after beforeReading has run, so that the result shows whatever that call
// changed.
Found ResolveToRead(QorObj object) {
  StoreBody* const body = StoreOf(object) ? StoreBody::Find(StoreOf(object)) : nullptr;
  if (body && body->beforeReading) body->beforeReading();
  return Resolve(object);
}

Found Resolve(QorObj object) {
  uint32_t const store = StoreOf(object), payload = PayloadOf(object);
  StoreBody* const body = store ? StoreBody::Find(store) : nullptr;
  // Handles without a store are fine as long as they carry their value; one whose store cannot be
  // found gives an empty result, even for a packed integer.
  if (store && !body) return {};
  switch (KindOf(object)) {
    case HandleKind::Integer:
      return {body, Value::Integer(static_cast<int32_t>(payload))};
    case HandleKind::Name:
      return {body, Value::Name(static_cast<Atom>(payload))};
    case HandleKind::Other:
      // One payload range serves two types: everything below kFalse is a short real, kTrue is
      // true, and whatever else is left reads as false.
      if (payload < kFalse) return {body, Value::Real(ShortReal(payload))};
      return {body, Value::Boolean(payload == kTrue)};
    case HandleKind::Object:
      break;
  }
  if (!body) return {};
  if (!(payload & kDirect)) {
    if (payload >= body->entries.Count()) return {};
    // The entry number goes along with the value, because callers tell an indirect object from a
    // direct one by it.
    return {body, body->Read(payload), payload};
  }
  DirectObjects::Place const place = body->direct.Find(payload & ~kDirect);
  if (place.elsewhere) return Resolve(place.elsewhere);
  return {body, Value(place.node)};
}

}  // namespace objects

namespace {

// Integers and reals come either packed or as a Number node, and both forms get the same type
// here, so callers need not know which one they have.
ObjectType TypeOf(Value value) {
  switch (value.KindOf()) {
    case Value::Kind::Integer:
      return ObjectType::Integer;
    case Value::Kind::Name:
      return ObjectType::Name;
    case Value::Kind::Boolean:
      return ObjectType::Boolean;
    case Value::Kind::Real:
      return ObjectType::Real;
    case Value::Kind::Reference:  // never found
      return ObjectType::Null;
    case Value::Kind::Node:
      break;
  }
  // Null has to be sorted out before the node is dereferenced below.
  if (value.IsNull()) return ObjectType::Null;
  Node const& node = *value.AsNode();
  switch (node.kind) {
    case Node::Kind::Number:
      return static_cast<NumberNode const&>(node).isReal ? ObjectType::Real : ObjectType::Integer;
    case Node::Kind::String:
      return ObjectType::String;
    case Node::Kind::Array:
      return ObjectType::Array;
    case Node::Kind::Dictionary:
      return ObjectType::Dictionary;
    case Node::Kind::Stream:
      return ObjectType::Stream;
  }
  return ObjectType::Null;
}

// Takes all three forms of a number. Nodes keep their digits, which are converted again at each
// call; whatever is no number gives 0.
double NumberOf(Value const& value) {
  if (value.KindOf() == Value::Kind::Integer) return value.AsInteger();
  if (value.KindOf() == Value::Kind::Real) return value.AsReal().Number();
  Node const* const node = value.AsNode();
  if (!node || node->kind != Node::Kind::Number) return 0;
  return syntax::NumberFromDigits(static_cast<NumberNode const*>(node)->Digits());
}

// The answer for other types is Atom::Empty and not Atom::None, which marks removed slots in
// dictionaries.
Atom NameOf(Value value) { return value.KindOf() == Value::Kind::Name ? value.AsName() : Atom::Empty; }

// Gives a view and not a copy, so a caller that wants the bytes for longer than the node has to
// copy them, as SavedString does.
std::string_view BytesOf(Value value) {
  Node const* const node = value.AsNode();
  return node && node->kind == Node::Kind::String ? static_cast<StringNode const*>(node)->Bytes() : "";
}

// A value that lies nowhere yet.
QorObj HandOutNew(StoreBody& body, Value value, Indirect indirect) {
  if (indirect == Indirect::No) return body.HandOut(value);
  // The loose store keeps no numbered objects, so an indirect one needs a real document.
  if (body.IsLoose()) Fail(EngineError::NoObjectStore);
  return body.HandOut(body.AddObject(value));
}

// No document means the loose store, where objects live until a container of some document takes
// them in. The range is checked before the cast to 32 bits, so that too large a value cannot turn
// into the number of another store.
StoreBody& StoreFor(QorDoc store) {
  if (!store) return StoreBody::Loose();
  StoreBody* const body =
      store.value < objects::kStoreNumbers ? StoreBody::Find(static_cast<uint32_t>(store.value)) : nullptr;
  if (!body) Fail(EngineError::BadObject);
  return *body;
}

// The value as it goes into the container, which may move to another store on the way.
Value TakeIn(Found& container, QorObj object, QorObj value) {
  // Decides between storing the value itself, a reference, a moved node or a copy. It may replace
  // `container`, so callers must fetch their node pointer only after this call.
  Found const found = objects::Resolve(value);
  Node* const node = found.value.AsNode();
  // This case comes first because a packed value may have no store at all, and the lines below
  // rely on found.body.
  if (found.entry == kNoEntry && !node) return container.body->TakeIn(found.value);
  if (found.value.IsNull()) {
    // A reference to what cannot be read stays one.
    return found.body == container.body && IsLost(value) ? Value::Reference(found.entry) : Value();
  }

  // What belongs to no document joins the one of the objects that are put into it.
  if (container.body->IsLoose() && !found.body->IsLoose()) {
    // The whole tree has to move, not only the container, since parents and children must lie in
    // the same store.
    Node* root = container.value.AsNode();
    while (root->parent) root = root->parent;
    container.body->MoveTo(*found.body, Value(root));
    // After the move the old result still points into the loose store, so the container is looked
    // up again.
    container = objects::Resolve(object);
  }
  StoreBody& body = *container.body;
  Node* const target = container.Dictionary() ? container.Dictionary() : container.value.AsNode();
  // An indirect object is never put in by value; the container gets a reference. If it belongs to
  // another document, it is brought over first, or copied as a new indirect object when Bring
  // gives nothing.
  if (found.entry != kNoEntry) {
    if (found.body == &body) return Value::Reference(found.entry);
    QorObj const shared = Import(*found.body, body).Bring(value);  // not for pages
    return Value::Reference(objects::Resolve(shared ? shared : Copy(value, GetStore(object), Indirect::Yes)).entry);
  }

  // Counts the target and everything above it. A target directly below its root gives 2 levels, so
  // a node of height 3 makes 5, which must not exceed kMostLevels.
  int levels = 0;
  for (Node const* above = target; above; above = above->parent) {
    // A container put into itself or into something within it would close the chain of parents to
    // a ring, and the loops that climb to the root would never end.
    if (above == node) Fail(EngineError::BadArgument);
    levels++;
  }
  if (levels + node->height > objects::kMostLevels) Fail(EngineError::BadArgument);
  if (found.body == &body) {
    // A node has just one parent, so a value that already lies somewhere is copied: putting item 0
    // of an array at index 1 as well makes a second node.
    if (node->parent) return body.CopyTo(body, found.value);
    body.changes.NoteLoose();  // it lies somewhere from now on
    return found.value;
  }
  if (found.body->IsLoose()) {
    // A free node moves over, which keeps handles to it working, while one that sits in another
    // loose container is copied and stays there.
    return node->parent ? found.body->CopyTo(body, found.value) : found.body->MoveTo(body, found.value);
  }
  // From another document comes a direct copy that has no parent yet, so its value can be placed
  // as it is.
  return objects::Resolve(Copy(value, GetStore(object), Indirect::No)).value;
}

// Whether the value lies at that very place: callers read a container, change it, put it back and go on changing it.
bool IsAt(Value const* place, QorObj value) {
  // Without this test, putting a node back would reach TakeIn, which copies whatever has a parent,
  // and the caller's handle would then belong to a node that no longer lies in the container.
  // Packed values give false and are simply stored again.
  return place && place->AsNode() && *place == objects::Resolve(value).value;
}

// PutItem and InsertItem fail on anything but an array, whereas RemoveItem and ShiftIntegers
// quietly do nothing.
Found FindArray(QorObj array) {
  Found const found = objects::Resolve(array);
  if (!found.Array()) Fail(EngineError::BadObject);
  return found;
}

// Whether nothing else equals it.
bool HasIdentity(Found const& found) {
  // An indirect object is itself even when it is only a number; a direct value without height is
  // judged by its content.
  Node const* const node = found.value.AsNode();
  return found.entry != kNoEntry || (node && node->height);
}

// Before a change of the container, while an Undo wants to know how to take it back: `makeStep` answers how. A step
// must do nothing when the change has failed.
template <class MakeStep>
void Remember(Found const& container, MakeStep makeStep) {
  objects::FormerState* const former = container.body->former;
  // With no Undo waiting, `makeStep` is not even called, so no handles are made and nothing is
  // captured.
  if (!former) return;
  Node const* root = container.value.AsNode();
  while (root->parent) root = root->parent;
  // Steps are kept only for trees that hang on a root whose id lies below former->count; Destroy
  // uses the same limit for entries.
  if (root->isRoot && root->id < former->count) former->steps.push_back(makeStep());
}

void RememberEntry(Found const& found, QorObj dictionary, Atom key) {
  Remember(found, [&] {
    // The old value is taken as a handle before the change. A missing key gives a null handle, and
    // PutEntry removes the key on null, so one kind of step takes back both an added and a
    // replaced entry.
    Value const* const old = objects::Nodes::Find(*found.Dictionary(), key);
    return [=, value = old ? found.body->HandOut(*old) : QorObj()] { PutEntry(dictionary, key, value); };
  });
}

// May be called only where HasIdentity holds, since without an entry the node is used unchecked.
uint64_t Identity(Found const& found) {
  Node const* const node = found.value.AsNode();
  // The dictionary of a stream is another object than the stream.
  uint64_t const id = found.entry != kNoEntry ? found.entry : uint64_t{node->id} | objects::kDirect;
  // The store number fills the upper 32 bits and the entry or node id the lower ones: entry 5 of
  // store 2 gives 0x200000005.
  return uint64_t{found.body->number} << 32 | id;
}

template <class T>
int Sign(T const& a, T const& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

bool HasReferences(Value value) {
  if (value.KindOf() == Value::Kind::Reference) return true;
  bool has = false;
  if (Node const* const node = value.AsNode()) {
    // A stream counts as a reference even if its dictionary has none, so Copy refuses to take one
    // out of a document into the loose store.
    if (node->kind == Node::Kind::Stream) return true;
    objects::ForEachChild(node, [&](Value child) { has = has || HasReferences(child); });
  }
  return has;
}

// Programs write the same text in different encodings, which take more bytes or less.
bool SayTheSame(std::string_view a, std::string_view b) {
  // Decoding is done only for texts of different length; two of equal length have to match byte
  // for byte.
  return a == b || (a.size() != b.size() && DecodeTextString(a) == DecodeTextString(b));
}

template <class T>
bool AreAlike(DictionaryNode const& one, DictionaryNode const& other, T const& areSame) {
  // Removed slots stay in the arrays, so only live entries are counted: size 5 with 2 removed
  // matches size 3 with none. With equal counts, finding each key of `one` in `other` is enough,
  // and the reverse need not be tried.
  if (one.size - one.removed != other.size - other.removed) return false;
  for (uint32_t i = 0; i < one.size; i++) {
    Atom const key = one.Keys()[i];
    // A removed slot is compared with itself, which lets it pass without a special case.
    Value const* const place = key == Atom::None ? &one.values[i] : objects::Nodes::Find(other, key);
    if (!place || !areSame(one.values[i], *place)) return false;
  }
  return true;
}

// With dictionaries, and with which objects they refer to.
bool AreSame(Value a, Value b) {
  Node const *const one = a.AsNode(), *const other = b.AsNode();
  // References have no node and end up here, so two of them are the same only if they name the
  // same entry; what they lead to is not looked at.
  if (!one || !other || one->kind != other->kind) return a == b;
  if (one->kind == Node::Kind::Array) {
    auto const &left = static_cast<ArrayNode const&>(*one), &right = static_cast<ArrayNode const&>(*other);
    return std::equal(left.begin(), left.end(), right.begin(), right.end(), AreSame);
  }
  // One line serves numbers and strings: NumberOf gives 0 for strings and BytesOf gives nothing
  // for numbers, so only the comparison that fits the kind decides.
  if (one->kind != Node::Kind::Dictionary) return NumberOf(a) == NumberOf(b) && BytesOf(a) == BytesOf(b);
  return AreAlike(static_cast<DictionaryNode const&>(*one), static_cast<DictionaryNode const&>(*other), AreSame);
}

bool IsNumber(Value value) { return TypeOf(value) == ObjectType::Integer || TypeOf(value) == ObjectType::Real; }

// However numbers and texts are written, and whatever objects they lie in, but for what dictionaries refer to.
bool HaveSameContent(StoreBody& body, Value a, Value b, bool isInDictionary = false) {
  // References are followed at the top and within arrays, but no more once inside a dictionary.
  // Dictionaries that refer to each other therefore cannot send the comparison round in circles.
  if (!isInDictionary) {
    a = body.Follow(a);
    b = body.Follow(b);
  }
  if (a == b) return true;
  // An integer 1 and a real 1.0 are the same content here, while Compare and AreEqual keep the two
  // types apart.
  if (IsNumber(a) && IsNumber(b)) return NumberOf(a) == NumberOf(b);
  Node const *const one = a.AsNode(), *const other = b.AsNode();
  if (!one || !other || one->kind != other->kind) return false;
  auto const areSame = [&](bool isWithin) {
    return [&body, isWithin](Value left, Value right) { return HaveSameContent(body, left, right, isWithin); };
  };
  switch (one->kind) {
    case Node::Kind::Array: {
      auto const &left = static_cast<ArrayNode const&>(*one), &right = static_cast<ArrayNode const&>(*other);
      // The flag is handed on, so an array inside a dictionary does not start following references
      // again.
      return std::equal(left.begin(), left.end(), right.begin(), right.end(), areSame(isInDictionary));
    }
    case Node::Kind::Dictionary:
      return AreAlike(static_cast<DictionaryNode const&>(*one), static_cast<DictionaryNode const&>(*other),
                      areSame(true));
    default:
      // Numbers are dealt with above, so only strings can still match here. Two separate streams
      // are never the same, whatever their data.
      return one->kind == Node::Kind::String && SayTheSame(BytesOf(a), BytesOf(b));
  }
}

uint32_t Mix(uint64_t value) {
  value = (value ^ value >> 32) * 0x9E3779B97F4A7C15;
  // The upper half is kept because in a product each bit depends only on the input bits at or
  // below its own position, so the high bits mix the most.
  return static_cast<uint32_t>(value >> 32);
}

}  // namespace

// ---- Reading --------------------------------------------------------------------------------------------------------

ObjectType TypeOf(QorObj object) { return TypeOf(objects::Resolve(object).value); }

bool IsReadable(QorObj object) {
  bool isThere = false;
  // `isThere` is set only when the lookup runs to its end, so both a null object and one whose
  // damage stops the reading give false.
  MeetsDamage([&] { isThere = !IsNull(object); });
  return isThere;
}

bool IsLost(QorObj object) {
  // Damage is accepted for the length of this call, so that looking at a broken object gives null
  // instead of failing.
  Tolerance const tolerance(object, Damage::Accept);
  if (!IsNull(object)) return false;
  auto const [body, value, entry] = objects::Resolve(object);
  if (entry == kNoEntry) return false;
  // One that was in the file's lists, and that a repair has looked for in vain, is in use no more.
  objects::Entry const& found = body->entries[entry];
  // An entry in use that could not be read is lost, but one that was read and holds a plain null
  // is not. For entries no longer in use the store itself is asked.
  return found.IsInUse() ? !found.isRead : body->IsLost(entry);
}

bool GetBoolean(QorObj object) {
  Value const value = objects::Resolve(object).value;
  return value.KindOf() == Value::Kind::Boolean && value.AsBoolean();
}

int32_t GetInteger(QorObj object) {
  Value const value = objects::Resolve(object).value;
  if (value.KindOf() == Value::Kind::Integer) return value.AsInteger();
  // Clamped before the cast, as casting a double outside the range of int32_t is undefined:
  // 3000000000 gives 2147483647. Fractions are cut off, so 2.7 gives 2.
  return static_cast<int32_t>(std::clamp<double>(NumberOf(value), INT32_MIN, INT32_MAX));
}

double GetDouble(QorObj object) { return NumberOf(objects::Resolve(object).value); }

Atom GetName(QorObj object) { return NameOf(objects::Resolve(object).value); }

std::string_view GetString(QorObj object) { return BytesOf(objects::Resolve(object).value); }

bool IsHex(QorObj object) {
  StringNode const* const string = objects::Resolve(object).String();
  return string && string->isHex;
}

int32_t CountItems(QorObj array) {
  ArrayNode const* const node = objects::Resolve(array).Array();
  return node ? static_cast<int32_t>(node->size) : 0;
}

QorObj GetItem(QorObj array, int32_t index) {
  Found const found = objects::Resolve(array);
  ArrayNode* const node = found.Array();
  if (!node || index < 0 || static_cast<uint32_t>(index) >= node->size) return {};
  return found.body->HandOut(node->items[index]);
}

int32_t FindItem(QorObj array, QorObj object) {
  Found const found = objects::Resolve(array);
  objects::Place const place = objects::Locate(object);
  ArrayNode const* const node = found.Array();
  if (!node || place.body != found.body) return -1;
  // Indirect items lie in the array as references, so an object with an entry has to be looked for
  // in that form; a direct one is looked for by its value.
  Value const wanted = place.entry == kNoEntry ? objects::Resolve(object).value : Value::Reference(place.entry);
  Value const* const item = found.body->nodes.searched.Find(*node, wanted);
  return item == node->end() ? -1 : static_cast<int32_t>(item - node->begin());
}

QorObj GetEntry(QorObj dictionary, Atom key) {
  Found const found = objects::Resolve(dictionary);
  // Only a question for Length needs SettleData here. EnumerateEntries hands out that key among
  // the others and so calls it for whatever is not an array.
  if (key == Names::Length) objects::SettleData(found);
  DictionaryNode* const node = found.Dictionary();
  Value* const place = node ? objects::Nodes::Find(*node, key) : nullptr;
  return place ? found.body->HandOut(*place) : QorObj();
}

bool HasEntry(QorObj dictionary, Atom key) {
  Found const found = objects::Resolve(dictionary);
  if (key == Names::Length) objects::SettleData(found);
  DictionaryNode* const node = found.Dictionary();
  // A key whose value Look gives as null counts as absent, although GetEntry may still return a
  // handle for it.
  return node && !found.body->Look(*node, key).IsNull();
}

// Atoms are made by the dictionary's own store. Without a store the answer is Atom::None, which
// PutEntry refuses.
Atom KeyIn(QorObj dictionary, std::string_view key) {
  StoreBody* const body = objects::Locate(dictionary).body;
  return body ? body->NewAtom(key) : Atom::None;
}

bool EnumerateEntries(QorObj object, std::function<bool(QorObj key, QorObj value)> const& procedure) {
  Found const found = objects::Resolve(object);
  if (found.Array()) {
    int32_t const count = CountItems(object);  // not those that the procedure adds
    // The count is asked again on each round because the procedure may remove items. Later items
    // then move down: if the first call removes item 0 of three, the next one gets the former item
    // 2.
    for (int32_t i = 0; i < count && i < CountItems(object); i++) {
      QorObj const index = objects::MakeHandle(HandleKind::Integer, 0, static_cast<uint32_t>(i));
      if (!procedure(index, GetItem(object, i))) return false;
    }
    return true;
  }
  objects::SettleData(found);
  DictionaryNode const* const dictionary = found.Dictionary();
  if (!dictionary) return true;
  uint32_t const store = found.body->IsLoose() ? 0 : found.body->number;
  auto const MakeName = [&](Atom key) { return objects::MakeHandle(HandleKind::Name, store, uint32_t(key)); };
  // The keys are copied out first, so the procedure may change the dictionary during the walk;
  // keys it adds are not visited. Sorting by text makes the order independent of how the entries
  // came in.
  std::vector<std::pair<std::string_view, Atom>> keys;
  for (uint32_t i = 0; i < dictionary->size; i++) {
    Atom const key = dictionary->Keys()[i];
    if (key != Atom::None) keys.emplace_back(AtomText(key), key);
  }
  std::sort(keys.begin(), keys.end());
  for (auto const& [text, key] : keys) {
    QorObj const value = GetEntry(object, key);
    // Null when the procedure has removed it meanwhile.
    if (value && !procedure(MakeName(key), value)) return false;
  }
  return true;
}

bool EnumerateItems(QorObj array, std::function<bool(QorObj item)> const& procedure) {
  // The test keeps dictionaries out, which EnumerateEntries would walk as well. For anything but
  // an array the answer is true, as after a complete walk.
  return !IsArray(array) || EnumerateEntries(array, [&](QorObj, QorObj item) { return procedure(item); });
}

// ---- Making ---------------------------------------------------------------------------------------------------------

QorObj NewInteger(QorDoc store, int32_t value, Indirect indirect) {
  return HandOutNew(StoreFor(store), Value::Integer(value), indirect);
}

QorObj NewReal(QorDoc store, std::string_view digits, Indirect indirect) {
  StoreBody& body = StoreFor(store);
  bool const hasPoint = digits.find('.') != std::string_view::npos;  // without one it would come back as an integer
  // The digits "5" are stored as "5.0". The joined string is a temporary that lasts only to the
  // end of this statement.
  return HandOutNew(body, body.nodes.MakeReal(hasPoint ? digits : std::string(digits) + ".0"), indirect);
}

QorObj NewNumber(QorDoc store, std::string_view digits, Indirect indirect) {
  syntax::Token const number = syntax::Lexer(digits).Next();
  // Anything the lexer does not take for an integer keeps its digits as a real.
  return number.IsInteger() ? NewInteger(store, number.Integer(), indirect) : NewReal(store, digits, indirect);
}

QorObj NewBoolean(QorDoc store, bool value, Indirect indirect) {
  return HandOutNew(StoreFor(store), Value::Boolean(value), indirect);
}

QorObj NewName(QorDoc store, Atom name, Indirect indirect) {
  // Atom::None marks removed slots in dictionaries, so it cannot serve as a name.
  if (name == Atom::None) Fail(EngineError::BadArgument);
  StoreBody& body = StoreFor(store);
  return HandOutNew(body, Value::Name(body.TakeIn(name)), indirect);
}

QorObj NewName(QorDoc store, std::string_view name, Indirect indirect) {
  StoreBody& body = StoreFor(store);
  return HandOutNew(body, Value::Name(body.NewAtom(name)), indirect);
}

QorObj NewString(QorDoc store, std::string_view bytes, Indirect indirect) {
  StoreBody& body = StoreFor(store);
  return HandOutNew(body, Value(body.nodes.NewString(bytes, false)), indirect);
}

QorObj NewArray(QorDoc store, Indirect indirect, int32_t capacity) {
  StoreBody& body = StoreFor(store);
  // The capacity is only a hint for the first allocation: -1 becomes 0 and 5000 becomes 1000, and
  // the array can still grow past it.
  ArrayNode* const array = body.nodes.NewArray(std::clamp(capacity, 0, 1000));
  return HandOutNew(body, Value(array), indirect);
}

QorObj NewDictionary(QorDoc store, Indirect indirect, int32_t capacity) {
  StoreBody& body = StoreFor(store);
  DictionaryNode* const dictionary = body.nodes.NewDictionary(std::clamp(capacity, 0, 1000));
  return HandOutNew(body, Value(dictionary), indirect);
}

// ---- Changing -------------------------------------------------------------------------------------------------------

void PutItem(QorObj array, int32_t index, QorObj value) {
  constexpr uint32_t kLargestGap = 100000;
  Found found = FindArray(array);
  uint32_t const place = static_cast<uint32_t>(index);
  // Writing past the end is allowed within a limit: with 3 items, index 100003 is accepted and
  // 100004 fails. The negative test has to come first, since the cast turns a negative index into
  // a huge one.
  if (index < 0 || place > found.Array()->size + kLargestGap) Fail(EngineError::BadIndex);
  if (place < found.Array()->size && IsAt(&found.Array()->items[place], value)) return;
  Value const item = TakeIn(found, array, value);
  ArrayNode& node = *found.Array();
  Remember(found, [&]() -> std::function<void()> {
    // A put beyond the end is taken back by removing items from the end until the old size is
    // reached. If the change failed, the size is still the old one and the step does nothing.
    if (int32_t const size = CountItems(array); index >= size) {
      return [=] {
        while (CountItems(array) > size) RemoveItem(array, size);
      };
    }
    // For a slot that existed, the old value is kept by handle and put back into it.
    return [=, old = found.body->HandOut(node.items[place])] { PutItem(array, index, old); };
  });
  found.body->NoteChange(node);
  while (node.size <= place) found.body->nodes.Insert(node, node.size, {});
  // The search index is told of the new item and of the old one, so that what FindItem asks it
  // agrees with the array.
  found.body->nodes.searched.NoteComing(node, item);
  Value const old = std::exchange(node.items[place], item);
  found.body->nodes.searched.NoteGone(node, old);
  // Let go only after the slot holds the new item, so the array never contains a value that has
  // been given up.
  found.body->LetGo(old);
  StoreBody::Adopt(node, item);
}

void InsertItem(QorObj array, int32_t index, QorObj value) {
  Found found = FindArray(array);
  // An index equal to the size appends. Unlike PutItem, this leaves no gaps.
  if (index < 0 || static_cast<uint32_t>(index) > found.Array()->size) Fail(EngineError::BadIndex);
  Value const item = TakeIn(found, array, value);
  ArrayNode& node = *found.Array();
  Remember(found, [&] {
    // The size from before tells the step whether the insertion took place: it removes the item
    // only if the array has grown since.
    return [=, size = CountItems(array)] {
      if (CountItems(array) > size) RemoveItem(array, index);
    };
  });
  found.body->NoteChange(node);
  found.body->nodes.Insert(node, static_cast<uint32_t>(index), item);
  StoreBody::Adopt(node, item);
}

void RemoveItem(QorObj array, int32_t index) {
  Found const found = objects::Resolve(array);
  ArrayNode* const node = found.Array();
  if (!node || index < 0 || static_cast<uint32_t>(index) >= node->size) return;
  Remember(found, [&] {
    // The item is kept by handle while it still lies in the array, and goes back in only if the
    // array really became shorter.
    return [=, size = CountItems(array), old = found.body->HandOut(node->items[index])] {
      if (CountItems(array) < size) InsertItem(array, index, old);
    };
  });
  found.body->NoteChange(*node);
  Value const old = objects::Nodes::Remove(*node, static_cast<uint32_t>(index));
  found.body->nodes.searched.NoteGone(*node, old);
  found.body->LetGo(old);
}

void ShiftIntegers(QorObj array, int32_t step, int32_t by) {
  Found const found = objects::Resolve(array);
  ArrayNode* const node = found.Array();
  if (!node) return;
  bool isChanged = false;
  // The same call with the sign turned round serves as the step for Undo.
  Remember(found, [&] { return [=] { ShiftIntegers(array, step, -by); }; });
  // Counts from the end, so items left over at the front stay untouched: with 7 items and a step
  // of 3, items 4 and 1 are shifted. `step` has to be at least 1.
  for (int32_t i = CountItems(array) - step; i >= 0; i -= step) {
    Value& item = node->items[i];
    bool const isPlain = item.KindOf() == Value::Kind::Integer;
    // An item that is not a packed integer is read through a handle, which follows references and
    // gives 0 for what is no number. It is then replaced by a direct integer.
    int32_t const old = isPlain ? item.AsInteger() : GetInteger(found.body->HandOut(item));
    if (!isPlain) found.body->LetGo(item);
    // Added in 64 bits and clamped, so 2147483647 plus 1 stays 2147483647 instead of overflowing.
    int64_t const shifted = std::clamp<int64_t>(int64_t{old} + by, INT32_MIN, INT32_MAX);
    item = Value::Integer(static_cast<int32_t>(shifted));
    isChanged = true;
  }
  if (isChanged) found.body->NoteChange(*node);
}

void PutEntry(QorObj dictionary, Atom key, QorObj value) {
  Found found = objects::Resolve(dictionary);
  if (!found.Dictionary()) Fail(EngineError::BadObject);
  if (key == Atom::None) Fail(EngineError::BadArgument);
  if (IsAt(objects::Nodes::Find(*found.Dictionary(), key), value)) return;
  // TakeIn comes before RememberEntry, because it may fail or move the dictionary to another
  // store, and the step has to be recorded with the store that holds it in the end.
  Value const entry = TakeIn(found, dictionary, value);
  RememberEntry(found, dictionary, key);
  // Putting null is the same as removing the key.
  if (entry.IsNull()) return found.body->Remove(*found.Dictionary(), key);
  found.body->Put(*found.Dictionary(), key, entry);
  // The mark sits on the entry, so it exists only for indirect dictionaries. For direct ones
  // HasSetValue asks the list that NoteCallersEntry keeps.
  if (key == Names::V && found.entry != kNoEntry) found.body->entries[found.entry].hasSetValue = true;
}

void RemoveEntry(QorObj dictionary, Atom key) {
  Found const found = objects::Resolve(dictionary);
  DictionaryNode* const node = found.Dictionary();
  if (!node) return;
  RememberEntry(found, dictionary, key);
  found.body->Remove(*node, key);
}

void SetHex(QorObj string, bool hex) {
  Found const found = objects::Resolve(string);
  StringNode* const node = found.String();
  if (!node) Fail(EngineError::BadObject);
  // Setting what is already set must not mark the object as changed.
  if (node->isHex == hex) return;
  Remember(found, [&] { return [=, old = node->isHex] { SetHex(string, old); }; });
  found.body->NoteChange(*node);
  node->isHex = hex;
}

void Destroy(QorObj object) {
  if (objects::KindOf(object) != HandleKind::Object || !object) return;
  objects::Place const place = objects::Locate(object);  // which does not mind damage
  if (!place.body) return;
  StoreBody& body = *place.body;
  if (place.entry != kNoEntry) {
    if (!place.entry) Fail(EngineError::BadObject);  // the trailer
    // Objects that Undo has to bring back are those with an entry below the count in `former`;
    // others are freed at once.
    objects::FormerState* const former = body.former && place.entry < body.former->count ? body.former : nullptr;
    if (former) {
      Tolerance const tolerance(body, Damage::Accept);
      // The object is read in first, as otherwise there might be no value yet to keep for Undo.
      // Damage is accepted, so that a broken object can be destroyed too.
      body.Read(place.entry);
      auto& destroyed = former->destroyed;
      // Room is made before anything changes, so that adding to the list further down cannot fail
      // for lack of memory once the entry has been emptied. A full list of 4 grows to room for 9.
      if (destroyed.capacity() == destroyed.size()) destroyed.reserve(2 * destroyed.size() + 1);
    }
    body.NoteChange(place.entry);
    objects::Entry& entry = body.entries[place.entry];
    Value const old = std::exchange(entry.value, {});
    former ? void(former->destroyed.emplace_back(place.entry, old)) : body.Destroy(old);
    entry.state = objects::Entry::State::Gone;
    entry.isRead = true;
    return;
  }
  Value const value = objects::Resolve(object).value;
  Node* const node = value.AsNode();
  if (!node) return;
  if (Node* const parent = node->parent) {
    if (node->kind == Node::Kind::Number) return;  // as those do that need no node
    // Going through PutItem and RemoveEntry makes sure that the change is noted and that Undo
    // learns of it.
    QorObj const container = body.HandOut(Value(parent));
    if (parent->kind == Node::Kind::Array) {
      auto const& items = static_cast<ArrayNode const&>(*parent);
      // The slot is set to null and not removed, so the other items keep their index: destroying b
      // in [a b c] leaves [a null c].
      PutItem(container, static_cast<int32_t>(std::find(items.begin(), items.end(), value) - items.begin()), {});
    } else if (parent->kind == Node::Kind::Dictionary) {
      auto& entries = static_cast<DictionaryNode&>(*parent);
      auto const index = std::find(entries.values, entries.values + entries.size, value) - entries.values;
      RemoveEntry(container, entries.Keys()[index]);
    } else {  // a stream is never without a dictionary
      body.NoteChange(*parent);
      DictionaryNode* const empty = body.nodes.NewDictionary(0);
      empty->parent = parent;
      static_cast<StreamNode*>(parent)->dictionary = empty;
    }
  }
  // While an Undo is waiting, the node is kept, since a recorded step may hold a handle to it.
  if (!body.former) body.Destroy(value);
}

QorObj NewFromText(std::string_view text) {
  StoreBody& loose = StoreBody::Loose();
  objects::Parser::Rules rules;
  rules.isRelaxed = true;
  size_t position = 0;
  Value value;
  // Text that cannot be parsed gives a null object and no failure. `position` is not looked at
  // afterwards, so it is not checked whether the whole text was used.
  bool const isGood = loose.parser.Parse(text, position, rules, value) == objects::Parser::Outcome::Good;
  return isGood ? loose.HandOut(value) : QorObj();
}

// ---- Identity -------------------------------------------------------------------------------------------------------

bool IsIndirect(QorObj object) { return GetNumber(object); }

int32_t GetNumber(QorObj object) {
  if (!objects::Locate(object).body) objects::Resolve(object);  // which finds what cross-reference data leave out
  objects::Place const place = objects::Locate(object);
  // The object number is a field of the entry and need not be the entry's index.
  return place.entry == kNoEntry ? 0 : static_cast<int32_t>(place.body->entries[place.entry].number);
}

uint16_t GetGeneration(QorObj object) {
  objects::Place const place = objects::Locate(object);
  return place.entry == kNoEntry ? 0 : place.body->entries[place.entry].generation;
}

QorDoc GetStore(QorObj object) {
  StoreBody* const body = objects::Locate(object).body;
  if (!body || body->IsLoose()) Fail(EngineError::NoObjectStore);
  return body->Handle();
}

// Orders by type first, then values without identity before those with one, and only then by
// identity or content. Any two nulls are equal.
int objects::Compare(Found const& left, Found const& right) {
  ObjectType const type = TypeOf(left.value);
  if (int const order = Sign(type, TypeOf(right.value))) return order;
  if (type == ObjectType::Null) return 0;
  if (int const order = Sign(HasIdentity(left), HasIdentity(right))) return order;
  // Two arrays with the same items therefore differ, and an indirect 5 equals neither a direct 5
  // nor another indirect one.
  if (HasIdentity(left)) return Sign(Identity(left), Identity(right));
  switch (type) {
    case ObjectType::Integer:
    case ObjectType::Real:
      return Sign(NumberOf(left.value), NumberOf(right.value));
    case ObjectType::Boolean:
      return Sign(left.value.AsBoolean(), right.value.AsBoolean());
    case ObjectType::Name:
      // Names are compared by text and not by atom, so names from different stores can be equal.
      return Sign(AtomText(NameOf(left.value)), AtomText(NameOf(right.value)));
    default:
      return Sign(BytesOf(left.value), BytesOf(right.value));
  }
}

int Compare(QorObj a, QorObj b) { return Compare(objects::Resolve(a), objects::Resolve(b)); }
bool AreEqual(QorObj a, QorObj b) { return a == b || Compare(a, b) == 0; }

// Has to agree with Compare: whatever is equal there must get the same hash. So it uses the
// identity where there is one, and else the type with the content.
uint32_t GetHash(QorObj object) {
  Found const found = objects::Resolve(object);
  if (HasIdentity(found)) {
    Node const* const node = found.value.AsNode();
    // A direct node that came from another store has a new identity, so the hash noted for it in
    // movedHashes is used instead and does not change with the move.
    auto const moved = found.entry == kNoEntry ? found.body->movedHashes.find(node->id) : found.body->movedHashes.end();
    return moved != found.body->movedHashes.end() ? moved->second : Mix(Identity(found));
  }
  uint64_t const type = static_cast<uint64_t>(TypeOf(found.value));
  switch (TypeOf(found.value)) {
    case ObjectType::Integer:
    case ObjectType::Real:
      return Mix(type ^ std::hash<double>()(NumberOf(found.value)));
    case ObjectType::String:
      return Mix(type ^ std::hash<std::string_view>()(BytesOf(found.value)));
    case ObjectType::Name:
      return Mix(type ^ std::hash<std::string_view>()(AtomText(NameOf(found.value))));
    default:
      // A true boolean flips bit 8 of the type, while false and null leave the type as it is.
      return Mix(type ^ uint64_t{found.value == Value::Boolean(true)} << 8);
  }
}

bool IsNew(QorObj object) {
  auto const [body, entry] = objects::Locate(object);
  // HasChanged has to be asked first: it is false without an entry, and only then may the entry be
  // looked up.
  return HasChanged(object) && !body->entries[entry].wasSaved;
}

bool HasChanged(QorObj object) {
  auto const [body, entry] = objects::Locate(object);
  return entry != kNoEntry && body->entries[entry].state == objects::Entry::State::Changed;
}

bool HasSetValue(QorObj dictionary) {
  auto const [body, entry] = objects::Locate(dictionary);
  // A direct dictionary has no entry to mark, so it counts as set when a caller's change of V has
  // been noted for it.
  if (entry == kNoEntry) return TimeOfCallersEntry(dictionary, Names::V);
  return HasChanged(dictionary) && body->entries[entry].hasSetValue;
}

// The same for all handles of a dictionary, also those from before a container took it in. 0: no document has it.
static uint64_t PlaceOf(QorObj dictionary, Atom key) {
  objects::Place const place = objects::Locate(dictionary);
  Node const* const direct = place.entry == kNoEntry ? objects::Resolve(dictionary).value.AsNode() : nullptr;
  if (!place.body || place.body->IsLoose() || (place.entry == kNoEntry && !direct)) return 0;
  // The upper 32 bits hold the entry, or the node id with the kDirect bit, and the lower ones the
  // key.
  return uint64_t{direct ? objects::kDirect | direct->id : place.entry} << 32 | static_cast<uint32_t>(key);
}

void NoteCallersEntry(QorObj dictionary, Atom key) {
  if (key != Names::V && key != Names::AS) return;
  uint64_t const place = PlaceOf(dictionary, key);
  if (!place) return;
  auto const [body, entry] = objects::Locate(dictionary);
  auto const [found, isFirst] = body->callersEntries.try_emplace(place);
  // Has to run before the entry is changed, as it keeps the hash of the value found at the first
  // call. Later calls only renew the time, so a direct string going from "a" to "b" and back to
  // "a" ends up as unchanged.
  if (isFirst && entry == kNoEntry) found->second.formerly = GetHash(GetEntry(dictionary, key));
  found->second.time = ++body->lastOfCallers;
}

uint32_t TimeOfCallersEntry(QorObj dictionary, Atom key) {
  StoreBody const* const body = objects::Locate(dictionary).body;
  if (!body) return 0;
  // Without a place PlaceOf gives 0, which NoteCallersEntry never stores, so nothing is found and
  // the time is 0.
  auto const found = body->callersEntries.find(PlaceOf(dictionary, key));
  return found == body->callersEntries.end() ? 0 : found->second.time;
}

bool HasChanged(QorObj dictionary, Atom key) {
  auto const [body, entry] = objects::Locate(dictionary);
  // Indirect dictionaries are compared with their saved form. Direct ones have no saved form of
  // their own and rely on the hash that NoteCallersEntry kept.
  if (!body || entry != kNoEntry) return HasChanged(dictionary, std::initializer_list<Atom>{key});
  auto const found = body->callersEntries.find(PlaceOf(dictionary, key));
  return found != body->callersEntries.end() && found->second.formerly != GetHash(GetEntry(dictionary, key));
}

bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path) {
  if (!HasChanged(dictionary)) return false;
  Found const found = objects::Resolve(dictionary);
  Value const saved = found.body->ParseSaved(found.entry);
  auto const entryOf = [path](Value value) {
    for (Atom const key : path) {
      Node* const node = value.AsNode();
      bool const isDictionary = node && node->kind == Node::Kind::Dictionary;
      Value* const place = isDictionary ? objects::Nodes::Find(static_cast<DictionaryNode&>(*node), key) : nullptr;
      // A key that is missing, or a step that does not meet a direct dictionary, gives null for
      // the rest of the path. References on the way are not followed.
      value = place ? *place : Value();
    }
    return value;
  };
  // The comparison has to be over before `saved` is discarded, since it looks at those nodes.
  bool const isSame = HaveSameContent(*found.body, entryOf(saved), entryOf(found.value));
  found.body->parser.Discard(saved);
  return !isSame;
}

// Of a changed dictionary. What is read lives as long as `read` looks at it.
template <class Read>
static void ReadSavedEntry(QorObj dictionary, Atom key, Read const& read) {
  Found const found = objects::Resolve(dictionary);
  Value const saved = found.body->ParseSaved(found.entry);
  Node* const node = saved.AsNode();
  bool const isDictionary = node && node->kind == Node::Kind::Dictionary;
  Value const* const place = isDictionary ? objects::Nodes::Find(static_cast<DictionaryNode&>(*node), key) : nullptr;
  // `read` is called even when the key is missing, and then gets null.
  read(place ? found.body->Follow(*place) : Value());
  found.body->parser.Discard(saved);
}

int32_t SavedInteger(QorObj dictionary, Atom key) {
  // What has not changed is still as it was saved, so the saved form need not be parsed again.
  if (!HasChanged(dictionary)) return GetInteger(GetEntry(dictionary, key));
  int32_t integer = 0;
  ReadSavedEntry(dictionary, key, [&integer](Value value) {
    if (TypeOf(value) == ObjectType::Integer) integer = static_cast<int32_t>(NumberOf(value));
  });
  return integer;
}

std::string SavedString(QorObj dictionary, Atom key) {
  if (!HasChanged(dictionary)) return std::string(GetString(GetEntry(dictionary, key)));
  std::string bytes;
  ReadSavedEntry(dictionary, key, [&bytes](Value value) {
    // The bytes are copied here, because the view would point to nodes that ReadSavedEntry
    // discards next.
    if (TypeOf(value) == ObjectType::String) bytes = BytesOf(value);
  });
  return bytes;
}

std::vector<Atom> ChangedKeys(QorObj dictionary) {
  if (!HasChanged(dictionary)) return {};
  Found const found = objects::Resolve(dictionary);
  Value const saved = found.body->ParseSaved(found.entry);
  auto const dictionaryOf = [](Value value) {
    Node* const node = value.AsNode();
    return node && node->kind == Node::Kind::Dictionary ? static_cast<DictionaryNode*>(node) : nullptr;
  };
  DictionaryNode* const before = dictionaryOf(saved);
  DictionaryNode* const now = dictionaryOf(found.value);
  std::vector<Atom> changed;
  // Goes over one dictionary and looks its keys up in the other. The pass over the present one
  // reports added and altered keys, the pass over the saved one only removed keys, so none comes
  // twice: from {A 1, B 2} to {A 3, C 4} the result is A, C, B.
  auto const look = [&](DictionaryNode* one, DictionaryNode* other, bool isNow) {
    for (uint32_t i = 0; one && i < one->size; i++) {
      Atom const key = one->Keys()[i];
      if (key == Atom::None) continue;
      Value const* const place = other ? objects::Nodes::Find(*other, key) : nullptr;
      if (!place || (isNow && !AreSame(*place, one->values[i]))) changed.push_back(key);
    }
  };
  look(now, before, true);
  look(before, now, false);
  found.body->parser.Discard(saved);
  return changed;
}

QorObj Copy(QorObj object, QorDoc target, Indirect indirect) {
  Found const found = objects::ResolveToRead(object);
  StoreBody& to = StoreFor(target);
  // Null stays null even if an indirect object was asked for.
  if (found.value.IsNull()) return {};
  if (!found.body) return HandOutNew(to, found.value, indirect);
  if (StreamNode* const stream = found.Stream(); stream && found.body == &to) {
    // A stream copied within its own store gets an entry of its own in any case; `indirect` plays
    // no part here.
    return to.HandOut(to.AddObject(Value(objects::CopyStream(to, *stream))));
  }
  // References still fit when the copy stays in the same store, and a loose value has none that
  // lead into a document, so the nodes can be copied as they are.
  if (found.body == &to || found.body->IsLoose()) {
    return HandOutNew(to, found.body->CopyTo(to, found.value), indirect);
  }
  // Outside of documents there is nothing that references could lead to.
  if (to.IsLoose()) {
    if (HasReferences(found.value)) Fail(EngineError::BadArgument);
    return HandOutNew(to, found.body->CopyTo(to, found.value), indirect);
  }
  // Between two documents entry numbers mean different objects, so Import has to carry over what
  // the value refers to.
  return Import(*found.body, to).Copy(object, indirect);
}
