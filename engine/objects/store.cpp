#include "engine/objects/store.h"

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/objects/core.h"
#include "engine/objects/cross_reference.h"
#include "engine/objects/lock.h"
#include "engine/objects/names.h"
#include "engine/objects/repair.h"
#include "engine/objects/stream.h"

using objects::DictionaryNode;
using objects::Entry;
using objects::Node;
using objects::Source;
using objects::Value;

// ---- Opening --------------------------------------------------------------------------------------------------------

namespace {

// What has to wait until the file can be decrypted.
void FinishOpening(StoreCore& core) {
  if (core.facts.wasRepaired) objects::FinishRepair(core);
  bool const hasCatalog = objects::HasCatalog(core);
  // Damaged generations can hide the pages.
  bool const areHidden = core.pagesEntry == kNoEntry && core.entries.HasOldReferences();
  if (hasCatalog && !areHidden) return;
  if (!core.facts.wasRepaired && core.damage == Damage::Repair) {
    objects::ForgetObjects(core);
    objects::RepairAll(core);
  }
  if (!objects::HasCatalog(core)) Fail(EngineError::Damaged);
}

std::unique_ptr<StoreCore> ReadStore(std::shared_ptr<Source> file, Damage damage) {
  auto core = std::make_unique<StoreCore>();
  core->file = std::move(file);
  core->damage = damage;
  bool const hasHeader = objects::ReadFileHeader(*core);
  if (!hasHeader && damage == Damage::Refuse) Fail(EngineError::NotPdf);
  core->isNeeded = damage == Damage::Repair;
  if (!hasHeader || !objects::ReadCrossReferences(*core)) {
    core->entries.Reserve(4096);
    if (!objects::Repair(*core)) Fail(EngineError::Damaged);
    bool const hasAny = !core->foundCatalogs.empty() || !core->foundObjectStreams.empty() || core->entries[0].isRead;
    if (!hasHeader && !hasAny) Fail(EngineError::NotPdf);
  }
  core->lock = objects::ReadLock(*core);
  if (!core->lock) FinishOpening(*core);
  return core;
}

}  // namespace

ObjectStore::ObjectStore(std::unique_ptr<Core> core) : core_(std::move(core)) { core_->owner = this; }
ObjectStore::~ObjectStore() = default;

std::unique_ptr<ObjectStore> ObjectStore::Open(std::unique_ptr<File> file, Damage damage) {
  return std::unique_ptr<ObjectStore>(new ObjectStore(ReadStore(std::make_shared<Source>(std::move(file)), damage)));
}

std::unique_ptr<ObjectStore> ObjectStore::Open(File& file, Damage damage) {
  return std::unique_ptr<ObjectStore>(new ObjectStore(ReadStore(std::make_shared<Source>(file), damage)));
}

std::unique_ptr<ObjectStore> ObjectStore::Create() {
  auto core = std::make_unique<Core>();
  objects::AddToTrailer(*core, core->nodes.NewDictionary(4));
  return std::unique_ptr<ObjectStore>(new ObjectStore(std::move(core)));
}

bool ObjectStore::IsLocked() const { return core_->lock.has_value(); }

bool ObjectStore::Unlock(std::string_view password) {
  if (!core_->lock && !core_->encryption) return true;
  std::optional<Encryption> found =
      Encryption::Open(core_->lock ? *core_->lock : core_->encryption->Entries(), password);
  if (!found) return false;
  if (core_->lock || found->OpenedByOwner()) core_->encryption = std::make_shared<Encryption>(std::move(*found));
  if (std::exchange(core_->lock, std::nullopt)) FinishOpening(*core_);
  return true;
}

std::shared_ptr<Encryption const> const& ObjectStore::FileEncryption() const { return core_->encryption; }

// ---- Everyday -------------------------------------------------------------------------------------------------------

Tolerance::Tolerance(StoreCore& core, Malformed malformed)
    : core_(core), suppressedErrors_(core.suppressErrors), guessed_(core.guesses) {
  if (core.damage == Damage::Refuse) return;
  core.suppressErrors = true;
  core.guesses = malformed == Malformed::Guessed;
}

Tolerance::~Tolerance() {
  core_.suppressErrors = suppressedErrors_;
  core_.guesses = guessed_;
}

ObjectStore* ObjectStore::Find(QorDoc handle) {
  Core* const core = handle.value < objects::kStoreNumbers ? Core::Find(static_cast<uint32_t>(handle.value)) : nullptr;
  return core ? core->owner : nullptr;
}

QorDoc ObjectStore::Handle() const { return core_->Handle(); }

QorObj ObjectStore::Trailer() { return core_->HandOut(EntryId{0}); }

QorObj ObjectStore::Catalog() {
  QorObj const catalog = GetEntry(Trailer(), Names::Root);
  return IsDictionary(catalog) ? catalog : QorObj();
}

QorObj ObjectStore::InfoDictionary() {
  Tolerance const tolerance(*this, Malformed::Guessed);
  QorObj const info = GetEntry(Trailer(), Names::Info);
  if (IsDictionary(info)) return info;
  // Nothing has changed yet: looking at a document must not write to it.
  EntryId const id = core_->entries.AddNew();
  DictionaryNode* const dictionary = core_->nodes.NewDictionary(0);
  dictionary->height = 1;
  core_->SetValue(id, Value(dictionary));
  core_->entries[id].state = Entry::State::Changed;
  core_->emptyInfo = id;
  auto& trailer = static_cast<DictionaryNode&>(*core_->entries[0].value.AsNode());
  core_->LetGo(objects::Nodes::Remove(trailer, Names::Info));
  core_->nodes.Add(trailer, Names::Info, Value::Reference(id));
  return core_->HandOut(id);
}

QorObj ObjectStore::FindByNumber(int32_t number) {
  if (number <= 0) return {};
  core_->entries.Ask(static_cast<uint32_t>(number));
  core_->MendReferences();
  EntryId const id = core_->entries.Find(static_cast<uint32_t>(number));
  return id != kNoEntry && core_->entries[id].IsInUse() ? core_->HandOut(id) : QorObj();
}

std::vector<QorObj> ObjectStore::IndirectObjects() {
  std::vector<std::pair<uint32_t, EntryId>> found;
  ReadAllReferences();
  for (EntryId id = 1; id < core_->entries.Count(); id++) {
    Entry const& entry = core_->entries[id];
    if (entry.IsInUse() && id != core_->emptyInfo) found.emplace_back(entry.number, id);
  }
  std::sort(found.begin(), found.end());
  std::vector<QorObj> handles;
  handles.reserve(found.size());
  for (auto const& [number, id] : found) handles.push_back(core_->HandOut(id));
  return handles;
}

FileFacts const& ObjectStore::Facts() const { return core_->facts; }
bool ObjectStore::IsChanged() const { return !core_->changed.empty() && core_->changeCount != core_->savedCount; }
uint64_t ObjectStore::ChangeCount() const { return core_->changeCount; }

void ObjectStore::TakeBack(EntryId entryCount) {
  for (EntryId id = entryCount; id < core_->entries.Count(); id++) {
    if (core_->entries[id].IsInUse()) Destroy(core_->HandOut(id));
    core_->entries[id].isListed = false;
  }
  std::vector<EntryId>& changed = core_->changed;
  changed.erase(std::remove_if(changed.begin(), changed.end(), [=](EntryId id) { return id >= entryCount; }),
                changed.end());
}

std::vector<ObjectStore::RecordedError> const& ObjectStore::Errors() const { return core_->errors; }
void ObjectStore::SuppressErrors(bool suppress) { core_->suppressErrors = suppress; }

// ---- Saving ---------------------------------------------------------------------------------------------------------

EntryId ObjectStore::EntryCount() const { return core_->entries.Count(); }

ObjectStore::EntryState ObjectStore::StateOf(EntryId entry) const {
  if (entry == core_->emptyInfo) return EntryState::Unused;
  core_->entries.Ask(entry);
  switch (core_->entries[entry].state) {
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
  return EntryState::Gone;
}

uint32_t ObjectStore::NumberOf(EntryId entry) const { return core_->entries[entry].number; }
uint16_t ObjectStore::GenerationOf(EntryId entry) const { return core_->entries[entry].generation; }

std::vector<EntryId> ObjectStore::ChangedEntries() const {
  std::vector<EntryId> entries = core_->changed;
  std::sort(entries.begin(), entries.end(), [this](EntryId a, EntryId b) { return NumberOf(a) < NumberOf(b); });
  return entries;
}

bool ObjectStore::WasSaved(EntryId entry) const {
  core_->entries.Ask(entry);
  return core_->entries[entry].wasSaved || core_->entries[entry].IsFromFile();
}

void ObjectStore::ReadAllReferences() {
  core_->entries.AskForAll();
  core_->MendReferences();
}

uint32_t ObjectStore::NewNumber() { return core_->entries.NewNumber(); }

Value ObjectStore::ValueOf(EntryId entry) {
  core_->entries.Ask(entry);
  return core_->Read(entry);
}

std::unique_ptr<Reader> ObjectStore::OpenStoredData(objects::StreamNode const& stream) {
  return objects::OpenStored(*core_, stream);
}

uint64_t ObjectStore::StoredSize(objects::StreamNode const& stream) {
  if (stream.data) return stream.data->held->size;
  if (objects::CryptMethodOf(*core_, stream) == CryptMethod::None) return core_->SizeInFile(stream);
  return objects::SizeOf(*objects::OpenStored(*core_, stream));
}

std::string_view ObjectStore::FileBytes(uint64_t position, size_t count) {
  return core_->file ? core_->file->View(position, count).substr(0, count) : std::string_view();
}

bool ObjectStore::ReadRaw(EntryId entry, RawObject& raw) { return core_->ReadRaw(entry, raw); }

void ObjectStore::ContinueAfterAppend(SavedFile saved) {
  core_->file->Refresh();
  core_->Continue(saved);
}

void ObjectStore::MoveTo(std::unique_ptr<File> file, SavedFile saved) {
  core_->MoveTo(std::make_shared<Source>(std::move(file)), saved);
}

void ObjectStore::ReadFrom(std::unique_ptr<File> copy) {
  std::exchange(core_->file, std::make_shared<Source>(std::move(copy)))->LetGo();
}
