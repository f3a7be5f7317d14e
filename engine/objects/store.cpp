/*
 * Opens files as stores of numbered objects, and hands most later work to the Body that holds
 * their state. Opening reads the header and the cross-reference data, falls back on a repair where
 * these are of no use, and then reads the lock. FinishOpening makes sure of a catalog, at once or,
 * for a locked file, when Unlock succeeds. Undo takes work back at its end unless IsDone was
 * called before. Savers ask here for changed entries and their states, then let the store continue
 * after an append or move it to another file.
 */
#include "engine/objects/store.h"

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/cross_reference.h"
#include "engine/objects/damage.h"
#include "engine/objects/lock.h"
#include "engine/objects/overwritten.h"
#include "engine/objects/repair.h"
#include "engine/objects/store_body.h"
#include "engine/objects/stream.h"

using objects::DictionaryNode;
using objects::Entry;
using objects::Node;
using objects::Source;
using objects::Value;

// ---- Opening --------------------------------------------------------------------------------------------------------

namespace {

constexpr char kNeedsRepair[] = "It can only be read when it is repaired.";

// What has to wait until the file can be decrypted.
void FinishOpening(StoreBody& body) {
  // Repair itself ran in ReadStore, before the lock was read; this part had to wait for the
  // decryption.
  if (body.facts.wasRepaired) objects::FinishRepair(body);
  if (objects::HasCatalog(body)) {
    // So that no new object takes the number of one that the cross-reference data leave out.
    Tolerance const tolerance(body, Damage::Accept);
    // Called for its effect on the entries; the answer does not matter here.
    if (body.pagesEntry != kNoEntry) body.IsThere(body.pagesEntry);
    return;
  }
  // Lists that could be read but lead to no catalog are given up here. This happens only with
  // Damage::Repair, and not after a repair, which would find the same again.
  if (!body.facts.wasRepaired && body.damage == Damage::Repair) {
    objects::ForgetObjects(body);
    objects::RepairAll(body);
  }
  // Asked anew, since the repair may have brought a catalog.
  if (!objects::HasCatalog(body)) {
    Fail(EngineError::Damaged, body.damage == Damage::Refuse ? kNeedsRepair : "No pages can be found in it.");
  }
}

std::unique_ptr<StoreBody> ReadLists(std::shared_ptr<Source> file, Damage damage) {
  auto body = std::make_unique<StoreBody>();
  body->file = std::move(file);
  body->end = body->file->Size();
  body->damage = body->openedWith = damage;
  bool const hasHeader = objects::ReadFileHeader(*body);
  if (!hasHeader && damage == Damage::Refuse) Fail(EngineError::NotPdf);
  // Without a header the cross-reference data are not even tried, and ReadStore goes on to the
  // repair.
  body->hasNoLists = !hasHeader || !objects::ReadCrossReferences(*body);
  return body;
}

std::unique_ptr<StoreBody> ReadStore(std::shared_ptr<Source> const& file, Damage damage) {
  auto body = ReadLists(file, damage);
  // With Damage::Refuse nobody looks for such a rest. Else a nonzero end cuts the file there, and
  // the lists are read again into a new body, because the first ones may come from the part that
  // is cut off.
  if (uint64_t const end = damage == Damage::Refuse ? 0 : objects::FindEndBeforeRest(*body)) {
    body->file.reset();
    file->SetSize(end);
    body = ReadLists(file, damage);
    body->facts.hasOldRest = true;
    body->MeetDamage(Damage::Repair, "The rest of another file lies behind its end.");
  }
  if (body->hasNoLists) {
    body->entries.Reserve(4096);
    if (!objects::Repair(*body)) Fail(EngineError::Damaged, kNeedsRepair);
    // A missing header is forgiven when the search has found a catalog, an object stream or a
    // trailer, which is entry 0. With none of these the file is taken for another format.
    bool const hasAny = !body->found.catalogs.empty() || !body->found.objectStreams.empty() || body->entries[0].isRead;
    if (!hasAny && !objects::ReadFileHeader(*body)) Fail(EngineError::NotPdf);
  }
  objects::TakeLostLock(*body);
  body->lock = objects::ReadLock(*body);
  // A locked file stays unfinished until Unlock, as its contents cannot be decrypted yet.
  if (!body->IsLocked()) FinishOpening(*body);
  // Set after FinishOpening, which may have repaired the file. Unlock does the same for a file
  // that was locked.
  body->hasNoLists = body->facts.wasRepaired;
  return body;
}

}  // namespace

// The way back from the body to its store, by which Find gets from a handle to the store.
ObjectStore::ObjectStore(std::unique_ptr<Body> body) : body_(std::move(body)) { body_->owner = this; }
ObjectStore::~ObjectStore() = default;

std::unique_ptr<ObjectStore> ObjectStore::Open(std::unique_ptr<File> file, Damage damage) {
  return std::unique_ptr<ObjectStore>(new ObjectStore(ReadStore(std::make_shared<Source>(std::move(file)), damage)));
}

std::unique_ptr<ObjectStore> ObjectStore::Open(File& file, Damage damage) {
  return std::unique_ptr<ObjectStore>(new ObjectStore(ReadStore(std::make_shared<Source>(file), damage)));
}

// There is no file behind a new store, so FileBytes gives an empty view. Its trailer is there from
// the start.
std::unique_ptr<ObjectStore> ObjectStore::Create() {
  auto body = std::make_unique<Body>();
  objects::AddToTrailer(*body, body->nodes.NewDictionary(4));
  return std::unique_ptr<ObjectStore>(new ObjectStore(std::move(body)));
}

bool ObjectStore::IsLocked() const { return body_->IsLocked(); }
EncryptionEntries const* ObjectStore::Lock() const { return body_->lock ? &*body_->lock : nullptr; }

// Any password will do for a file without encryption. A store that is already open can be asked
// again: a wrong password changes nothing, and the owner's is noted in the encryption that is in
// use.
bool ObjectStore::Unlock(std::string_view password) {
  if (!body_->lock && !body_->encryption) return true;
  std::optional<Encryption> found =
      Encryption::Open(body_->lock ? *body_->lock : body_->encryption->Entries(), password);
  if (!found) return false;
  if (body_->lock) {
    body_->encryption = std::make_shared<Encryption>(std::move(*found));
  } else if (found->OpenedByOwner()) {
    body_->encryption->NoteOwner();  // and not another one with the same key: savers tell new ones by their address
  }
  // Asked before the lock goes. FinishOpening must run here only for a store that was locked until
  // now, as ReadStore has finished the others that it opened.
  bool const wasLocked = body_->IsLocked();
  body_->lock.reset();
  if (wasLocked) {
    FinishOpening(*body_);
    body_->hasNoLists = body_->facts.wasRepaired;
  }
  return true;
}

std::shared_ptr<Encryption const> const& ObjectStore::FileEncryption() const { return body_->encryption; }

// ---- Everyday -------------------------------------------------------------------------------------------------------

ObjectStore* ObjectStore::Find(QorDoc handle) {
  // The range is checked before the cast, which would cut off the upper bits and could turn a
  // wrong handle into the number of some store.
  Body* const body = handle.value < objects::kStoreNumbers ? Body::Find(static_cast<uint32_t>(handle.value)) : nullptr;
  return body ? body->owner : nullptr;
}

QorDoc ObjectStore::Handle() const { return body_->Handle(); }

QorObj ObjectStore::Trailer() { return body_->HandOut(EntryId{0}); }

QorObj ObjectStore::Catalog() {
  QorObj const catalog = GetEntry(Trailer(), Names::Root);
  // An empty handle also stands for a Root of another type, so callers get a dictionary or
  // nothing.
  return IsDictionary(catalog) ? catalog : QorObj();
}

// There are two signs: the entry of the pages is known but leads to nothing, or the file was
// repaired and the Kids of its pages still list something.
bool ObjectStore::HasLostPages() {
  Tolerance const tolerance(*this, Damage::Accept);
  if (body_->pagesEntry != kNoEntry && !body_->IsThere(body_->pagesEntry)) return true;
  if (!body_->facts.wasRepaired) return false;
  QorObj const pages = GetEntry(GetEntry(Catalog(), Names::Pages), Names::Kids);
  return IsArray(pages) && CountItems(pages) > 0;
}

QorObj ObjectStore::InfoDictionary() {
  Tolerance const tolerance(*this, Damage::Accept);
  QorObj const info = GetEntry(Trailer(), Names::Info);
  if (IsDictionary(info)) return info;
  // Nothing has changed yet: looking at a document must not write to it.
  EntryId const id = body_->MakeObject(Value(body_->nodes.NewDictionary(0)));
  // By this mark StateOf calls the entry unused, and IsThere and IndirectObjects pass over it, so
  // the placeholder does not look like a change.
  body_->emptyInfo = id;
  auto& trailer = static_cast<DictionaryNode&>(*body_->entries[0].value.AsNode());
  // A value of another type may still stand under Info; it leaves the trailer before the reference
  // takes its key.
  body_->LetGo(objects::Nodes::Remove(trailer, Names::Info));
  body_->nodes.Add(trailer, Names::Info, Value::Reference(id));
  return body_->HandOut(id);
}

QorObj ObjectStore::FindByNumber(int32_t number) {
  if (number <= 0) return {};
  // Both steps come before Find, so that it sees the entries in their final state.
  body_->entries.Ask(static_cast<uint32_t>(number));
  body_->MendReferences();
  EntryId const id = body_->entries.Find(static_cast<uint32_t>(number));
  // The entry of the lock is kept from callers as if it did not exist.
  bool const isHidden = id == kNoEntry || id == body_->lockEntry;
  return !isHidden && body_->entries[id].IsInUse() ? body_->HandOut(id) : QorObj();
}

// Like FindByNumber, but also finds an object that is gone; one in use under the number comes
// first.
QorObj ObjectStore::FindFormer(int32_t number) {
  if (QorObj const object = FindByNumber(number)) return object;
  EntryId const id = number > 0 ? body_->entries.Find(static_cast<uint32_t>(number)) : kNoEntry;
  return id != kNoEntry && body_->entries[id].state == Entry::State::Gone ? body_->HandOut(id) : QorObj();
}

QorObj ObjectStore::FindFirst(int32_t number) {
  // Takes the number itself as the place in the table, without a search, which holds only where
  // HasFirstNumber agrees.
  EntryId const id = number > 0 && body_->entries.HasFirstNumber(static_cast<uint32_t>(number)) ? number : kNoEntry;
  if (id == kNoEntry) return {};
  Entry const& entry = body_->entries[id];
  return entry.IsInUse() || entry.state == Entry::State::Gone ? body_->HandOut(id) : QorObj();
}

std::vector<QorObj> ObjectStore::IndirectObjects() {
  std::vector<std::pair<uint32_t, EntryId>> found;
  ReadAllReferences();
  // Starts at 1, because entry 0 is the trailer, which is no indirect object.
  for (EntryId id = 1; id < body_->entries.Count(); id++) {
    Entry const& entry = body_->entries[id];
    if (entry.IsInUse() && id != body_->emptyInfo && id != body_->lockEntry) found.emplace_back(entry.number, id);
  }
  // The entries need not lie in the order of their numbers. Pairs sort by number first and by
  // entry second.
  std::sort(found.begin(), found.end());
  std::vector<QorObj> handles;
  handles.reserve(found.size());
  for (auto const& [number, id] : found) handles.push_back(body_->HandOut(id));
  return handles;
}

FileFacts const& ObjectStore::Facts() const { return body_->facts; }
bool ObjectStore::IsChanged() const { return !body_->changes.AreSaved(); }
uint64_t ObjectStore::ChangeCount() const { return body_->changes.Count(); }
uint64_t ObjectStore::SweepCount() const { return body_->sweeps.Count(); }

// Forgets the new objects from `entryCount` on. The changes then drop entries that are no longer
// listed, so that a saver does not meet them.
void ObjectStore::TakeBack(EntryId entryCount) {
  for (EntryId id = entryCount; id < body_->entries.Count(); id++) {
    if (body_->entries[id].isNew && body_->entries[id].IsInUse()) body_->Forget(id);
  }
  body_->changes.Drop([this](EntryId id) { return !body_->entries[id].isListed; });
  body_->changes.Note();
}

void ObjectStore::WhenUndone(std::function<void()> step) {
  // Outside an Undo that includes changes, the step is dropped, as nobody would run it.
  if (body_->former) body_->former->steps.push_back(std::move(step));
}

// Entries from this count on are those made during the work.
Undo::Undo(ObjectStore& store) : store_(store), count_(store.EntryCount()) {}

void Undo::IncludeChanges() {
  StoreBody& body = store_.Inside();
  // The inner Undo then has no former state of its own: it takes back its new objects only, and
  // the outer one restores the changes.
  if (body.former) return;  // that of the work around this one
  former_ = std::make_unique<objects::FormerState>();
  former_->count = count_;
  body.former = former_.get();
}

void Undo::IsDone() {
  isDone_ = true;
  if (!former_) return;
  StoreBody& body = store_.Inside();
  // Taken off the body before the values go for good, since from here on there is nothing to
  // return to. Without IncludeChanges this point is not reached.
  body.former = nullptr;
  for (auto const& [id, value] : former_->destroyed) body.Destroy(value);
  former_ = {};
}

Undo::~Undo() {
  if (isDone_) return;
  if (former_) {
    StoreBody& body = store_.Inside();
    body.former = nullptr;
    // Destroyed values return before the steps run, so that a step finds the objects it works on.
    for (auto const& [id, value] : former_->destroyed) {
      body.entries[id].value = value;
      body.entries[id].state = objects::Entry::State::Changed;
    }
    // The last change is undone first: three steps run as 2, 1, 0, and none at all for an empty
    // list. A failing step neither stops the others nor leaves the destructor as an exception.
    for (size_t i = former_->steps.size(); i-- > 0;) IgnoreFailure([&] { former_->steps[i](); });
  }
  // New objects go last, as the steps may still need them.
  store_.TakeBack(count_);
}

void ObjectStore::BeforeReading(std::function<void()> step) { body_->beforeReading = std::move(step); }

void ObjectStore::BeforeCopying(std::function<void()> step) { body_->beforeCopying = std::move(step); }
void ObjectStore::BeforeSweeping(std::function<void()> step) { body_->beforeSweeping = std::move(step); }

std::vector<ObjectStore::RecordedError> const& ObjectStore::Errors() const { return body_->errors; }
// Returns to the mode that the file was opened with, not to the one before the call.
void ObjectStore::SuppressErrors(bool suppress) { body_->damage = suppress ? Damage::Accept : body_->openedWith; }

// ---- Saving ---------------------------------------------------------------------------------------------------------

EntryId ObjectStore::EntryCount() const { return body_->entries.Count(); }

ObjectStore::EntryState ObjectStore::StateOf(EntryId entry) const {
  if (entry == body_->emptyInfo) return EntryState::Unused;
  // The state may still be unknown until the table is asked, so this must precede the switch.
  body_->entries.Ask(entry);
  switch (body_->entries[entry].state) {
    case Entry::State::Unknown:
      return EntryState::Unused;
    case Entry::State::InFile:
    case Entry::State::InObjectStream:
      return EntryState::InFile;
    case Entry::State::Changed:
      return EntryState::Changed;
    case Entry::State::Free:
    case Entry::State::Gone:
      break;
  }
  // Free and Gone entries are the same to callers.
  return EntryState::Gone;
}

bool ObjectStore::IsThere(EntryId entry) { return entry != body_->emptyInfo && body_->IsThere(entry); }

uint32_t ObjectStore::NumberOf(EntryId entry) const { return body_->entries[entry].number; }
uint16_t ObjectStore::GenerationOf(EntryId entry) const { return body_->entries[entry].generation; }

// Sorted by number, while ChangedObjects keeps the order of the changes.
std::vector<EntryId> ObjectStore::ChangedEntries() const {
  std::vector<EntryId> entries = body_->changes.Entries();
  std::sort(entries.begin(), entries.end(), [this](EntryId a, EntryId b) { return NumberOf(a) < NumberOf(b); });
  return entries;
}

std::vector<QorObj> ObjectStore::ChangedObjects() {
  std::vector<QorObj> objects;
  for (EntryId const entry : body_->changes.Entries()) {
    // Leaves out the trailer, which is entry 0, and objects that are gone by now.
    if (entry && StateOf(entry) == EntryState::Changed) objects.push_back(body_->HandOut(entry));
  }
  return objects;
}

bool ObjectStore::WasSaved(EntryId entry) const {
  body_->entries.Ask(entry);
  return body_->entries[entry].wasSaved || body_->entries[entry].IsFromFile();
}

void ObjectStore::ReadAllReferences() {
  body_->entries.AskForAll();
  body_->MendReferences();
}

void ObjectStore::MissPieces() { body_->MissPieces(); }

uint32_t ObjectStore::NewNumber() { return body_->entries.NewNumber(); }

Value ObjectStore::ValueOf(EntryId entry) {
  body_->entries.Ask(entry);
  return body_->Read(entry);
}

std::unique_ptr<Reader> ObjectStore::OpenStoredData(objects::StreamNode const& stream) {
  return objects::OpenStored(*body_, stream);
}

// Tries the cheapest way first: the size of held data, then that in the file. Encrypted data have
// to be opened and counted, because their length in the file can differ from the decrypted one.
uint64_t ObjectStore::StoredSize(objects::StreamNode const& stream) {
  if (stream.data) return stream.data->Stored()->size;
  if (objects::CryptMethodOf(*body_, stream) == CryptMethod::None) return body_->SizeInFile(stream);
  return objects::SizeOf(*objects::OpenStored(*body_, stream));
}

std::string_view ObjectStore::FileBytes(uint64_t position, size_t count) {
  // A view may hold more than was asked for, so it is cut to `count`. It lasts only until the next
  // view of the file.
  return body_->file ? body_->file->View(position, count).substr(0, count) : std::string_view();
}

bool ObjectStore::ReadRaw(EntryId entry, RawObject& raw) { return body_->ReadRaw(entry, raw); }

void ObjectStore::MissOverwritten(EntryId stream, uint64_t size, bool hasHole) {
  objects::MissOverwritten(*body_, stream, size, hasHole);
}

std::shared_ptr<objects::NextFile> ObjectStore::PrepareToContinue(SavedFile saved) {
  return body_->PrepareToContinue(std::move(saved));
}

void ObjectStore::ContinueAfterAppend(objects::NextFile& next) { body_->ContinueAfterAppend(next); }

void ObjectStore::ContinueAfterAppend(SavedFile saved) { ContinueAfterAppend(*PrepareToContinue(std::move(saved))); }

std::shared_ptr<objects::NextFile> ObjectStore::PrepareToMove(File& file, SavedFile saved) {
  return body_->PrepareToMove(file, std::move(saved));
}

void ObjectStore::MoveTo(std::unique_ptr<File> file, objects::NextFile& next) { body_->MoveTo(std::move(file), next); }

void ObjectStore::MoveTo(std::unique_ptr<File> file, SavedFile saved) {
  // Prepared while `file` is still held here; the next line gives it away.
  std::shared_ptr<objects::NextFile> const next = PrepareToMove(*file, std::move(saved));
  MoveTo(std::move(file), *next);
}

void ObjectStore::ReadFrom(std::unique_ptr<File> copy) {
  // The new source is in place before the old one lets go. Streams still open on a caller's file
  // then copy their rest, so the caller may close it afterwards. The store must have a file
  // already.
  std::exchange(body_->file, std::make_shared<Source>(std::move(copy)))->LetGo();
}
