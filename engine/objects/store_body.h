// The inside of an object store: reading objects, handing them out, and keeping track of changes.
// Only for this folder.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/crypto/encryption.h"
#include "engine/objects/change_log.h"
#include "engine/objects/entries.h"
#include "engine/objects/handle.h"
#include "engine/objects/nodes.h"
#include "engine/objects/object.h"
#include "engine/objects/object_streams.h"
#include "engine/objects/parser.h"
#include "engine/objects/signed_lists.h"
#include "engine/objects/source.h"
#include "engine/objects/store.h"

class LastingObject;

namespace objects {
class ImportMap;
class LeftFile;
class SharedStreams;
class UserTable;

// New objects and data take memory: a reason to look for what nobody can reach any more (held_object.cpp).
class SweepClock {
 public:
  static constexpr uint64_t kObjectCost = 100;  // bytes, at least
  static uint64_t CostOf(Value value);          // of an indirect object; large arrays count as such
  static __thread bool isAnyDue;                // in some store of the thread

  void NoteMade(uint64_t bytes) {
    made_ += bytes;
    if (IsDue()) isAnyDue = true;
  }
  void Hurry() { dueAt_ = 0; }  // with what is made next
  void Ring() { dueAt_ = 0, isAnyDue = true; }
  bool IsDue() const { return made_ >= dueAt_; }
  // The work is in proportion to what is made meanwhile.
  void Restart(uint64_t bytesLeft) { made_ = 0, dueAt_ = std::max(kFirst, bytesLeft), count_++; }
  uint64_t Count() const { return count_; }

 private:
  static constexpr uint64_t kFirst = 1 << 22;

  uint64_t made_ = 0, dueAt_ = kFirst, count_ = 0;
};

// What an Undo needs to take changes back, which wants hardly any memory.
struct FormerState {
  EntryId count;                             // of entries; newer ones just go
  std::vector<std::function<void()>> steps;  // back, the last one first
  std::vector<std::pair<EntryId, Value>> destroyed;
};

}  // namespace objects

class ObjectStore::Body {
 public:
  Body();
  ~Body();
  Body(Body const&) = delete;
  Body& operator=(Body const&) = delete;

  // The calling thread's store of that number, or null.
  static Body* Find(uint32_t number) { return last_.number == number ? last_.body : FindOther(number); }
  static std::vector<Body*> AllOfThread();
  // The thread's store for direct objects that belong to no document yet.
  static Body& Loose();
  bool IsLoose() const { return isLoose_; }

  QorDoc Handle() const {
    QorDoc handle;
    handle.value = number;
    return handle;
  }

  // ---- Reading ------------------------------------------------------------------------------------------------------

  // The value of an indirect object, never a reference. Raises for damage that the store's leniency does not allow.
  objects::Value Read(EntryId id) {
    objects::Entry const& entry = entries[id];
    if (entry.isRead && entry.value.KindOf() != objects::Value::Kind::Reference) return entry.value;
    return ReadFromFile(id);
  }
  objects::Value Follow(objects::Value value) {
    return value.KindOf() == objects::Value::Kind::Reference ? Read(value.AsReference()) : value;
  }
  // An entry of a dictionary; null when it is absent.
  objects::Value Look(objects::DictionaryNode const& dictionary, Atom key) {
    objects::Value const* const place = objects::Nodes::Find(dictionary, key);
    return place ? Follow(*place) : objects::Value();
  }
  bool HasType(objects::Value value, Atom type) {  // whether it is a dictionary that calls itself so
    objects::Node* const node = value.AsNode();
    if (!node || node->kind != objects::Node::Kind::Dictionary) return false;
    return Look(static_cast<objects::DictionaryNode&>(*node), Names::Type) == objects::Value::Name(type);
  }
  bool IsPage(objects::Value value) { return HasType(value, Names::Page) || HasType(value, Names::Pages); }

  // An object with its header, wherever it stands in the file.
  struct Header {
    uint32_t number = 0;
    uint16_t generation = 0;
    size_t size = 0;   // with the space around it; 0: there is none
    uint64_t end = 0;  // the place behind its value, or a stream's dictionary, once that is parsed
  };
  static Header ReadHeader(std::string_view text);
  enum class Outcome : uint8_t { Good, NoHeader, Malformed };
  Outcome ParseObjectAt(uint64_t position, Header& header, objects::Value& value);
  // What the file has of an object that was changed since, as a value that lies nowhere; null for a new one.
  objects::Value ParseSaved(EntryId id);

  // Finds the end of a stream's data: as its dictionary says when that is right, else where the file shows it.
  uint64_t SizeInFile(objects::StreamNode const& stream);
  bool IsEndOfStream(uint64_t position);
  uint64_t FindEndOfStream(uint64_t position);  // the data's size
  uint64_t FindEndWord(uint64_t position);      // the next "endstream" or "endobj", or the end of the file
  // Counts bytes that were read in vain; false when there were too many. A hostile file could ask for a long search
  // with every object.
  bool MaySearch(uint64_t bytes);

  static constexpr char kLacksChanges[] = "The last changes to the file were not saved completely, and are left out.";
  std::string NameOf(EntryId id) const;  // "Object 12"
  Damage Leniency() const;               // with which it is read now
  void Record(EngineError error, std::string text);
  // Records it once, and raises when reading is less lenient than `needed`.
  void MeetDamage(Damage needed, std::string text);
  // Whether a repair has looked for it in vain, which saw it in lists, or no end of the file.
  bool IsLost(EntryId id) const {
    objects::Entry const& entry = entries[id];
    return entry.IsMissing() && (entry.wasSaved || (facts.isCutOff && !entry.wasFreed));
  }
  void MissLost(EntryId id);               // fails for it while a NoLosses wants that
  [[noreturn]] void MissData(EntryId id);  // of a stream, that something has overwritten
  void MissPieces();
  void MendReferences();  // if what was read of the cross-reference data proved to be damaged
  // Whether a reference to the entry leads to an object. Makes sure that the file has none before it says no; then what
  // was viewed of the file is gone.
  bool IsThere(EntryId id);

  // ---- Handing out --------------------------------------------------------------------------------------------------

  QorObj HandOut(objects::Value value);  // of this store
  QorObj HandOut(EntryId id) {
    entries[id].hasHandle = true;
    return objects::MakeHandle(objects::HandleKind::Object, number, id);
  }

  // ---- Changing -----------------------------------------------------------------------------------------------------

  // Names that values of this store may have. They live as long as the store does.
  Atom NewAtom(std::string_view name) { return isLoose_ ? MakeAtom(name) : names.Make(name); }
  Atom TakeIn(Atom name) { return isLoose_ ? KeepAtom(name) : names.Hold(name); }
  objects::Value TakeIn(objects::Value value) {  // that is no node
    return value.KindOf() == objects::Value::Kind::Name ? objects::Value::Name(TakeIn(value.AsName())) : value;
  }

  // Notes a change before it is made, since there may be no memory to note it.
  void NoteChange(EntryId id);
  void NoteChange(objects::Node const& node);  // of something in it

  // An indirect object. Each new one comes from here; it is no change as long as nothing that is saved leads to it.
  EntryId MakeObject(objects::Value value);
  EntryId AddObject(objects::Value value);                                        // the same, as a change
  void SetValue(EntryId id, objects::Value value);                                // of an entry that has none
  void Put(objects::DictionaryNode& dictionary, Atom key, objects::Value value);  // a value that lies nowhere else
  void Remove(objects::DictionaryNode& dictionary, Atom key);
  static void Adopt(objects::Node& container, objects::Value value);  // tells the value where it lies

  // The value was taken out of its container. What somebody has a handle of lives on.
  void LetGo(objects::Value value);
  // It is gone, with all that lies in it.
  void Destroy(objects::Value value);
  void Forget(EntryId id);  // a new object, as if it had never been. Whoever does that drops it from the changes
  bool HasOwned() const { return !owners.empty() || direct.HasOwned(); }

  // A copy for `target`; without references, unless that is this store.
  objects::Value CopyTo(Body& target, objects::Value value) { return CopyTo(target, value, Handles::Keep); }
  // Moves a value that lies in no container to the other store. Its handles stay live.
  objects::Value MoveTo(Body& target, objects::Value value);

  // ---- Saving (body_saving.cpp) -------------------------------------------------------------------------------------

  bool ReadRaw(EntryId id, RawObject& raw);
  std::shared_ptr<objects::NextFile> PrepareToContinue(SavedFile saved);
  void ContinueAfterAppend(objects::NextFile& next);
  std::shared_ptr<objects::NextFile> PrepareToMove(File& newFile, SavedFile saved);
  void MoveTo(std::unique_ptr<File> newFile, objects::NextFile& next);

  // ---- State --------------------------------------------------------------------------------------------------------

  uint32_t const number;
  ObjectStore* owner = nullptr;  // none for the loose store
  FileFacts facts;
  // The tolerance that callers want, and that those need who are at work (damage.h).
  Damage damage = Damage::Repair, openedWith = Damage::Repair, tolerated = Damage::Refuse;
  bool missesLost = false;                // whatever is tolerated
  std::shared_ptr<objects::Source> file;  // null: made in memory
  uint64_t end = 0;                       // of what counts there; behind it may lie what a save has not finished
  uint64_t linearizedEnd = 0;             // where the file ended when it was linearized
  std::shared_ptr<Encryption const> encryption;
  std::optional<EncryptionEntries> lock;  // of an encrypted file whose key nobody knows
  bool IsLocked() const { return lock && !lock->HidesFilesOnly(); }
  EntryId lockEntry = kNoEntry;  // the encryption dictionary, whose strings are plain

  objects::Nodes nodes;
  objects::EntryTable entries;
  AtomHolder names;
  objects::Parser parser{nodes, entries, names};
  objects::ObjectStreams objectStreams{*this};
  objects::DirectObjects direct;
  bool hasHeldData = false;  // some streams have a StreamData

  struct {  // data that were unpacked to see whether they are good (overwritten.h)
    uint64_t size = 0;
    bool hasRightSum = false;
    EntryId wrongSum = kNoEntry;
  } checked;

  std::function<void()> beforeReading;  // streams, and objects to copy
  std::function<void()> beforeCopying;  // into other stores
  std::function<void()> beforeSweeping;
  // What HeldObjects keep (held_object.cpp).
  bool isTemporary = false;                      // the thread's temporary store
  bool makesSpares = false;                      // spare_objects.h
  std::unordered_map<EntryId, uint32_t> owners;  // how many an indirect object has, if it needs any
  objects::SweepClock sweeps;
  std::unordered_set<LastingObject*> lasting;         // that refer to its objects
  std::shared_ptr<objects::LeftFile const> leftFile;  // while they are rescued: copies leave their data there

  objects::Changes changes;
  struct CallersEntry {
    uint32_t time = 0;
    uint32_t formerly = 0;  // of a direct object: the hash of what it had before
  };
  std::unordered_map<uint64_t, CallersEntry> callersEntries;  // inner_changes.h; by object and key
  uint32_t lastOfCallers = 0;                                 // of these times
  objects::FormerState* former = nullptr;                     // while an Undo includes changes
  std::unique_ptr<objects::UserTable> users;                  // once somebody has asked

  struct {  // what Repair (repair.h) saw on its way, for later: numbers of objects
    std::vector<uint32_t> objectStreams, catalogs;
    bool lacksTrailer = false;
    EntryId cutOff = kNoEntry;                  // an object that the file was cut off in
    uint32_t lock = 0;                          // the encryption dictionary, if no trailer leads to it
    bool isEncrypted = false;                   // as far as the data show
    bool isTakenForText = false;                // by a program that has changed all ends of lines
    std::optional<std::vector<uint32_t>> lost;  // that the cross-reference data leave out, once it was looked
    objects::SignedLists lists;
  } found;

  bool hasNoLists = false;  // the cross-reference data were so bad that nothing could be read before their repair

  EntryId emptyInfo = kNoEntry;  // an information dictionary that nobody has filled yet
  std::vector<RecordedError> errors;
  EntryId catalogEntry = kNoEntry, pagesEntry = kNoEntry;

  // The length asked for last, since callers ask more than once.
  struct KnownLength {
    objects::StreamNode const* stream = nullptr;
    uint64_t changeCount = 0;
    uint64_t length = 0;
  } knownLength;

  std::unique_ptr<objects::SharedStreams> shared;                             // those that came from other stores
  std::unordered_map<uint32_t, std::unique_ptr<objects::ImportMap>> imports;  // by the number of the source's store
  std::unordered_map<uint32_t, uint32_t> movedHashes;  // of direct containers that came from the loose store

 private:
  struct Last {
    uint32_t number;
    Body* body;
  };
  static __thread Last last_;  // the store found last
  static Body* FindOther(uint32_t number);

  uint32_t ForgetMoved();
  objects::Value ReadFromFile(EntryId id);
  bool ReadOnce(EntryId id);
  bool IsNeeded(EntryId id) const;
  Outcome ParseInObjectStream(EntryId id, objects::Value& value);
  Outcome Parse(std::string_view text, size_t& position, objects::Parser::Rules rules, objects::Value& value,
                bool& isTooShort);
  enum class Handles : uint8_t { Keep, Move };
  objects::Value CopyTo(Body& target, objects::Value value, Handles handles);
  void GiveUp(objects::Node& node, Body& target, objects::Node const& copy);

  bool ReadRawInFile(EntryId id, RawObject& raw);
  bool ReadRawInStream(EntryId id, RawObject& raw);
  bool FindRawSize(EntryId id, RawObject& raw);
  void PlaceInFile(SavedObject const& saved);
  void ReadWhole(EntryId id);
  std::vector<bool> ReadUnsaved(std::vector<bool> const& isSaved);
  void KeepInMemory(objects::NextFile const& next);
  void Continue(SavedFile const& saved);
  void PrepareIdentity(objects::NextFile& next);
  void TakeIdentity(objects::NextFile& next);

  bool isLoose_ = false;
  bool isMalformed_ = false;  // what was parsed last, whether or not it could be guessed
  uint32_t nextSweep_ = 4096;
  uint64_t searched_ = 0;
  std::unordered_set<std::string> recorded_;  // texts of errors
  struct Search {
    uint64_t from = 1, found = 0;
  } lastSearch_;  // for the end of a stream
};

using StoreBody = ObjectStore::Body;

namespace objects {

// An object as its handle finds it. Without a store when there is none or it has gone.
struct Found {
  ObjectStore::Body* body = nullptr;
  Value value;
  EntryId entry = kNoEntry;  // of an indirect object

  template <class Kind>
  Kind* As(Node::Kind kind) const {
    Node* const node = value.AsNode();
    return node && node->kind == kind ? static_cast<Kind*>(node) : nullptr;
  }
  ArrayNode* Array() const { return As<ArrayNode>(Node::Kind::Array); }
  StringNode* String() const { return As<StringNode>(Node::Kind::String); }
  StreamNode* Stream() const { return As<StreamNode>(Node::Kind::Stream); }
  DictionaryNode* Dictionary() const {  // also of a stream
    StreamNode* const stream = Stream();
    return stream ? stream->dictionary : As<DictionaryNode>(Node::Kind::Dictionary);
  }
};
Found Resolve(QorObj object);
Found ResolveToRead(QorObj object);  // after ObjectStore::BeforeReading's step
int Compare(Found const& a, Found const& b);

// The same without reading the object.
struct Place {
  ObjectStore::Body* body = nullptr;
  EntryId entry = kNoEntry;
};
Place Locate(QorObj object);

}  // namespace objects
