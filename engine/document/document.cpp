/*
 * Keeps the open documents of a thread by handle and carries each from opening through changes and
 * saves to its end. A Document joins an object store with the file it came from and with parts,
 * made on demand, that hold changes of their own. Before the store reads or copies, it calls
 * Settle, which has the parts write those changes into the objects. Additions put entries in for a
 * while and take them back. The stamp taken at opening is compared later to notice that somebody
 * else has changed the file.
 */
#include "engine/document/document.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <filesystem>
#include <unordered_map>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/thread.h"
#include "engine/base/works.h"
#include "engine/crypto/encryption.h"
#include "engine/document/page_additions.h"
#include "engine/document/security.h"
#include "engine/document/stream_target.h"
#include "engine/objects/held_object.h"
#include "engine/objects/spare_objects.h"
#include "engine/objects/temporary_store.h"
#include "engine/objects/whole_objects.h"

namespace {

struct OpenDocuments : ThreadPart {
  std::unordered_map<uint64_t, std::unique_ptr<Document>> byHandle;

  ~OpenDocuments() override {
    while (!byHandle.empty()) byHandle.extract(byHandle.begin());
  }
};

// The flags that callers may set. The engine keeps the others.
constexpr DocumentFlags kCallersFlags = DocumentFlags::NeedsSave | DocumentFlags::RequiresFullSave |
                                        DocumentFlags::DeleteOnClose | DocumentFlags::SuppressErrors |
                                        DocumentFlags::IsEmbedded | DocumentFlags::IsOptimized;

void MakeCatalog(ObjectStore& store) {
  QorDoc const handle = store.Handle();
  QorObj const pages = NewDictionary(handle, Indirect::Yes);
  PutEntry(pages, Names::Type, NewName(handle, Names::Pages));
  PutEntry(pages, Names::Kids, NewArray(handle));
  PutEntry(pages, Names::Count, NewInteger(handle, 0));
  QorObj const catalog = NewDictionary(handle, Indirect::Yes);
  PutEntry(catalog, Names::Type, NewName(handle, Names::Catalog));
  PutEntry(catalog, Names::Pages, pages);
  PutEntry(store.Trailer(), Names::Root, catalog);
}

}  // namespace

// ---- Where a file is ------------------------------------------------------------------------------------------------

FilePlace::FilePlace(CoreFileSystem const* fileSystem, CorePath path)
    : fileSystem_(fileSystem ? fileSystem : DiskFileSystem()) {
  if (fileSystem_ != DiskFileSystem()) {
    // To a caller's file system the path has a meaning of its own, so it is kept as it came.
    callersPath_ = path;
    return;
  }
  // The caller releases the path, and the process may go to another folder.
  path_ = PathText(path);
  std::error_code error;
  std::string absolute = std::filesystem::absolute(path_, error).string();
  // Without an absolute form the path stays as the caller gave it.
  if (!error) path_ = std::move(absolute);
}

std::unique_ptr<File> FilePlace::Open(FileOpenMode mode) const {
  if (!fileSystem_) Fail(EngineError::FileNotFound);
  if (fileSystem_ == DiskFileSystem()) return File::OpenOnDisk(path_, mode);
  // The mode counts for files on disk only.
  return std::make_unique<File>(fileSystem_, callersPath_, FileOpenMode::None);
}

std::string const* FilePlace::DiskPath() const { return fileSystem_ == DiskFileSystem() ? &path_ : nullptr; }

// Compares with links resolved, so that two spellings of one path are the same. A failure leaves
// an empty path, and two of these would be equal, hence the look at both errors. Places in
// callers' file systems are never taken for the same.
bool FilePlace::IsSameAs(FilePlace const& other) const {
  if (!DiskPath() || !other.DiskPath()) return false;
  std::error_code error, otherError;
  std::filesystem::path const path = std::filesystem::weakly_canonical(path_, error);
  return path == std::filesystem::weakly_canonical(other.path_, otherError) && !error && !otherError;
}

// ---- Finding and opening --------------------------------------------------------------------------------------------

Document* Document::Find(CoreDoc handle) {
  auto const& documents = ::Part<OpenDocuments>().byHandle;
  auto const found = documents.find(handle.value);
  return found == documents.end() ? nullptr : found->second.get();
}

Document& Document::Of(CoreDoc handle) {
  Document* const document = Find(handle);
  if (!document) Fail(EngineError::BadArgument);
  return *document;
}

Document& Document::Of(QorDoc store) {
  Document* const document = Find(CoreDoc{{store.value}});
  if (!document) Fail(EngineError::NoDocument);
  return *document;
}

Document& Document::Of(QorObj object) { return Of(GetStore(object)); }

Document* Document::Find(QorObj object) {
  Document* document = nullptr;
  IgnoreFailure([&] { document = &Of(object); });
  return document;
}

Document& Document::Add(std::shared_ptr<ObjectStore> store, DocumentFile source) {
  // Read before the store is moved away in the next line.
  uint64_t const handle = store->Handle().value;
  std::unique_ptr<Document> document(new Document(std::move(store), std::move(source)));
  document->Part<Security>();  // remembers what this session may do
  for (auto const add : FirstParts()) add(*document);
  // The document can be found by its handle only from here on, after its first parts have been
  // made.
  return *(::Part<OpenDocuments>().byHandle[handle] = std::move(document));
}

Document& Document::Create() {
  std::unique_ptr<ObjectStore> store = ObjectStore::Create();
  MakeCatalog(*store);
  return Add(std::move(store), {});
}

Document& Document::Temporary() {
  ObjectStore& store = TemporaryStore();
  uint64_t const handle = store.Handle().value;
  if (Document* const known = Find(CoreDoc{{handle}})) return *known;
  if (!store.Catalog()) MakeCatalog(store);
  // The entry is taken out of the map first; the document goes when the function ends.
  store.SetUser({&store, [handle](void*) { auto const closed = ::Part<OpenDocuments>().byHandle.extract(handle); }});
  // The store belongs to somebody else, so the pointer's deleter does nothing.
  return Add({&store, [](ObjectStore*) {}}, {});
}

Document& Document::Open(DocumentFile source, Damage damage) {
  std::unique_ptr<File> file;
  if (!source.callers) file = source.place.Open(FileOpenMode::Read);
  // A plain pointer: the store takes over a file opened here, while a caller's one stays with
  // source.callers.
  source.file = file ? file.get() : &FileOf(source.callers);
  source.stamp = source.file->Stamp();  // first, so that it tells of what others write while the file is read
  std::unique_ptr<ObjectStore> store =
      file ? ObjectStore::Open(std::move(file), damage) : ObjectStore::Open(*source.file, damage);
  return Add(std::move(store), std::move(source));
}

Document& Document::Open(std::unique_ptr<File> file, Damage damage) {
  DocumentFile source;
  source.file = file.get();
  source.stamp = file->Stamp();
  return Add(ObjectStore::Open(std::move(file), damage), std::move(source));
}

Document::Document(std::shared_ptr<ObjectStore> store, DocumentFile source)
    : store_(std::move(store)), source_(std::move(source)) {
  // These functions hold on to this document, so the destructor has to take them back.
  store_->BeforeReading([this] { Settle(Purpose::Reading); });
  store_->BeforeCopying([this] { Settle(Purpose::Copying); });
  store_->BeforeSweeping([this] {
    // By index, here and in the loops below, since a part may add others, which would invalidate
    // iterators.
    for (size_t i = 0; i < parts_.size(); i++) parts_[i]->LetGo();
  });
}

// Only the temporary store knows of owners: to it, whoever keeps the document keeps its catalog.
void Document::Retain() {
  references_++;
  HoldObject(store_->Catalog());
}

void Document::Release() {
  // The last reference is about to go, but objects that outlive the document still need its
  // content. So the parts settle now, while the document can still be found by its handle.
  if (references_ == 1 && LastingObject::AnyIn(*store_)) {
    // Where nothing may be copied, or somebody has written over the file, nothing outlives it.
    hasHeir_ = Works([this] { Settle(Purpose::Copying); });
  }
  if (--references_ > 0) return LetGoOfObject(store_->Catalog());
  // Its handles are stale before it goes.
  auto const self = ::Part<OpenDocuments>().byHandle.extract(Handle().value);
}

Document::~Document() {
  store_->BeforeReading({});  // the temporary store lives on
  store_->BeforeCopying({});
  store_->BeforeSweeping({});
  std::vector<DocumentPart::Bequest> bequests;
  // Last made, first gone, as a later part may rely on an earlier one. After the first failed
  // bequest hasHeir_ is false and no other part is asked.
  while (!parts_.empty()) {
    hasHeir_ = hasHeir_ && Works([&] { bequests.push_back(parts_.back()->Bequeath()); });
    DocumentPart* const last = parts_.back().get();
    // Taken out of the list before it is destroyed, so that no walk through the parts meets it
    // half gone.
    std::unique_ptr<DocumentPart> part = std::move(parts_.back());
    parts_.pop_back();
    part.reset();
    // Whoever asks for it from now on gets a new one.
    std::replace(partsByNumber_.begin(), partsByNumber_.end(), last, static_cast<DocumentPart*>(nullptr));
  }
  if (hasHeir_) {
    Works([&] {
      // Once the document reads from a copy, the file's stamp says nothing about its bytes, so
      // none is handed on.
      LastingObject::Rescue(*store_, source_.isCopied ? nullptr : &source_.stamp, [&] {
        for (DocumentPart::Bequest const& bequest : bequests) {
          if (bequest) bequest(Temporary());
        }
      });
    });
  }
  // Comes after the rescue, which may still need the file's bytes.
  DeleteFileIfAsked();
}

bool Document::IsFileInItsPlace() const {
  std::string const* const path = source_.place.DiskPath();
  struct stat status;
  // Device and inode tell whether the path still leads to the file that was opened. Another one
  // moved to the same path does not count and is not deleted.
  return path && !stat(path->c_str(), &status) && status.st_dev == source_.stamp.device &&
         status.st_ino == source_.stamp.inode;
}

void Document::DeleteFileIfAsked() {
  if (Has(callersFlags_, DocumentFlags::DeleteOnClose) && IsFileInItsPlace()) unlink(source_.place.DiskPath()->c_str());
}

std::vector<void (*)(Document&)>& Document::FirstParts() {
  // Made at the first call, so that initialisers of other files can add to it whatever their
  // order.
  static std::vector<void (*)(Document&)> parts;
  return parts;
}

int Document::NewPartNumber() {
  // Atomic because the numbers are shared by all threads, while each thread has its own documents.
  static std::atomic<int> count{0};
  return count++;
}

DocumentPart* Document::FindPart(int number) const {
  // Null if the document has not made this part yet.
  return static_cast<size_t>(number) < partsByNumber_.size() ? partsByNumber_[number] : nullptr;
}

DocumentPart* Document::AddPart(int number, std::unique_ptr<DocumentPart> part) {
  // The table only borrows; parts_ owns, in the order of making. Numbers count for all documents,
  // so gaps stay null.
  if (partsByNumber_.size() <= static_cast<size_t>(number)) partsByNumber_.resize(number + 1);
  parts_.push_back(std::move(part));
  return partsByNumber_[number] = parts_.back().get();
}

// ---- Changes that parts keep ----------------------------------------------------------------------------------------

bool Document::HasPendingChanges() const {
  return std::any_of(parts_.begin(), parts_.end(), [](auto const& part) { return part->HasPendingChanges(); });
}

// Parts read objects while they change them, and may need other parts that are new.
template <class Step>
void Document::AskParts(Step step) {
  // A part that reads an object during its step makes the store call Settle again. That inner call
  // ends here instead of going round forever.
  if (isAskingParts_) return;
  isAskingParts_ = true;
  struct End {
    bool& isAsking;
    // Also runs when a step fails; otherwise no part would ever be asked again.
    ~End() { isAsking = false; }
  } const end{isAskingParts_};
  for (size_t i = 0; i < parts_.size(); i++) {
    // One for each part, so that a failing step does not touch what earlier parts have finished.
    Undo undo{*store_};
    step(*parts_[i]);
    undo.IsDone();
  }
}

void Document::Settle(Purpose purpose, SaveFlags flags) {
  // Copying and saving need the bytes of the file, so a file that others have changed stops them
  // before any part writes.
  if (purpose != Purpose::Reading) source_.place.DiskPath() ? CheckFile() : CheckStream(source_);
  // Every purpose starts with a round for reading. In the second round each part can then rely on
  // objects that the others have brought up to date.
  AskParts([](DocumentPart& part) { part.Settle(Purpose::Reading, SaveFlags::None); });
  if (purpose == Purpose::Reading) return;
  AskParts([=](DocumentPart& part) { part.Settle(purpose, flags); });
}

void Document::TellNewContent(QorObj page) {
  for (size_t i = 0; i < parts_.size(); i++) parts_[i]->TakeNewContent(page);
}

void Document::TellPagesMove() {
  for (size_t i = 0; i < parts_.size(); i++) parts_[i]->BeforePagesMove();
}

namespace {

// What the present Additions have put into the objects, or the last ones, as long as nothing else has changed since.
struct AddedEntries : DocumentPart {
  explicit AddedEntries(Document&) {}

  struct Entry {
    QorObj owner;
    Atom key;
    // Held, as neither has to be in the document all the time: the old value is out while the
    // additions are in, the new one afterwards.
    HeldObject before, value;
  };
  using Pages = std::vector<QorObj>;
  std::vector<Entry> all;
  std::optional<Pages> wish;        // of those who come next: these pages alone
  std::optional<Pages> pages;       // the same of those who came last
  std::optional<uint64_t> changes;  // the document's, when they were taken back or kept
  int users = 0;                    // pages may also be copied while others are
  bool areForSeveral = false;       // of these users
};

}  // namespace

// Counts the user in and does no more. Because the other constructor delegates to this one, the
// destructor also runs when a part fails there, and takes back what had been put in by then.
Additions::Additions(Document& document, None) : document_(document), changes_(document.ChangeCount()) {
  document.Part<AddedEntries>().users++;
}

Additions::Additions(Document& document) : Additions(document, None()) {
  auto& added = document.Part<AddedEntries>();
  // Taken out, so that a wish counts for one use and the next Additions are for all pages again.
  std::optional<AddedEntries::Pages> const wish = std::exchange(added.wish, std::nullopt);
  bool const isFirst = added.users == 1;
  // The entries present are for all pages, so they serve this user, too.
  if (!isFirst && !added.pages) return;
  bool const isSame = std::exchange(added.pages, wish) == wish;
  // Same pages and an unchanged count mean that the parts would come to the same entries. Saving
  // twice in a row thus puts the old ones back without asking anybody.
  if (isFirst && isSame && added.changes == changes_) {
    for (AddedEntries::Entry const& entry : added.all) PutEntry(entry.owner, entry.key, entry.value);
  } else {
    // A further user adds to what the others have put in, so the list must not be cleared under
    // them. Such a mixture fits no single wish and is not used again.
    if (isFirst) added.all.clear();
    added.areForSeveral = !isFirst;
    SpareObjects const spare(document.Store());  // until somebody keeps them
    document.AskParts([this](DocumentPart& part) { part.Add(*this); });
  }
  // Not reached if a part fails; the destructor then does not offer the entries for another use.
  isComplete_ = true;
}

Additions::~Additions() {
  auto& added = document_.Part<AddedEntries>();
  if (--added.users) return;
  // Backwards, because an owner's key may have been put twice: 1 over 0, then 2 over 1. Undone
  // from the end this gives 1, then 0; from the start it would leave 1.
  for (auto entry = added.all.rbegin(); entry != added.all.rend(); ++entry) {
    // Each by itself, so that one failure does not leave the others in the document.
    Works([&] {
      if (!IsNull(entry->owner)) PutEntry(entry->owner, entry->key, entry->before);
    });
  }
  added.changes.reset();
  // Counted after the entries are out, since taking them back changes the count as well.
  if (isComplete_ && !added.areForSeveral) added.changes = document_.ChangeCount();
  // If nothing needed saving when this began, nothing does now: putting in and taking back must
  // not look like a change by the user.
  if (document_.neededNoSave_ == changes_) document_.neededNoSave_ = document_.ChangeCount();
}

void Additions::Put(QorObj owner, Atom key, QorObj value) {
  // The old value has to be read before the new one replaces it.
  document_.Part<AddedEntries>().all.push_back({owner, key, GetEntry(owner, key), value});
  PutEntry(owner, key, value);
}

void Additions::Keep() {
  auto& added = document_.Part<AddedEntries>().all;
  // Entries that stay are real changes, so an earlier promise that no save is needed ends. With
  // the list empty, the destructor takes nothing back.
  if (!added.empty()) document_.neededNoSave_.reset();
  added.clear();
}

PageAdditions::Wish::Wish(Document& document, std::vector<QorObj> pages) {
  document.Part<AddedEntries>().wish = std::move(pages);
}

PageAdditions::PageAdditions(Document& document, std::vector<QorObj> pages)
    : wish_(document, std::move(pages)), additions_(document) {}

std::vector<QorObj> const* PageAdditions::WantedOf(Document& document) {
  std::optional<std::vector<QorObj>> const& pages = document.Part<AddedEntries>().pages;
  // Null stands for all pages.
  return pages ? &*pages : nullptr;
}

// ---- State ----------------------------------------------------------------------------------------------------------

PdfVersion Document::Version() {
  PdfVersion const header{store_->Facts().major, store_->Facts().minor};
  // "1.7"
  std::string_view const text = AtomText(GetName(GetEntry(store_->Catalog(), Names::Version)));
  size_t const point = text.find('.');
  if (point == std::string_view::npos) return header;
  char const* const end = text.data() + text.size();
  PdfVersion catalog;
  // Each number must reach up to its end, so "1.x" or "1.7a" leaves the header's version.
  if (std::from_chars(text.data(), text.data() + point, catalog.major).ptr != text.data() + point) return header;
  if (std::from_chars(text.data() + point + 1, end, catalog.minor).ptr != end) return header;
  // The catalog can only raise the version: 1.7 wins over a header with 1.4, 1.3 does not.
  return header < catalog ? catalog : header;
}

DocumentFlags Document::Flags() {
  DocumentFlags flags = callersFlags_;
  auto const add = [&flags](bool condition, DocumentFlags flag) {
    if (condition) flags |= flag;
  };
  bool const isPending = HasPendingChanges(), isChanged = store_->IsChanged() || Part<Security>().IsChanged();
  add(isPending || isChanged, DocumentFlags::IsModified);
  // Changes in the objects ask for a save unless the count is still the one noted when NeedsSave
  // was cleared. Pending ones always do, as they are not in that count yet.
  add(isPending || (isChanged && (!neededNoSave_ || *neededNoSave_ != ChangeCount())), DocumentFlags::NeedsSave);
  add(NeedsFullSave(), DocumentFlags::RequiresFullSave);

  FileFacts const& facts = store_->Facts();
  add(facts.wasRepaired || facts.hasOldRest || facts.lacksChanges, DocumentFlags::WasRepaired);
  add(facts.isLinearized, DocumentFlags::IsLinearized);
  add(facts.isLinearized && !facts.isAppendedTo && !isNotOptimized_, DocumentFlags::IsOptimized);

  PdfVersion const version = Version();
  add(version.major > 1, DocumentFlags::MajorVersionIsNewerThanCurrentLibrary);
  add(version.major == 1 && version.minor > 7, DocumentFlags::MinorVersionIsNewerThanCurrentLibrary);
  add(version < PdfVersion{1, 7}, DocumentFlags::VersionIsOlderThanCurrentLibrary);
  return flags;
}

void Document::SetFlags(DocumentFlags mask) {
  callersFlags_ |= mask & kCallersFlags;
  if (Has(mask, DocumentFlags::IsOptimized)) isNotOptimized_ = false;
  if (Has(mask, DocumentFlags::SuppressErrors)) store_->SuppressErrors(true);
}

void Document::ClearFlags(DocumentFlags mask) {
  if (Has(mask, DocumentFlags::NeedsSave)) {
    // Brings pending changes into the objects first. Otherwise they would be counted later and ask
    // for the save that the caller has just waived.
    Settle(Purpose::Reading);
    neededNoSave_ = ChangeCount();
  }
  callersFlags_ &= ~mask;
  if (Has(mask, DocumentFlags::IsOptimized)) isNotOptimized_ = true;
  if (Has(mask, DocumentFlags::SuppressErrors)) store_->SuppressErrors(false);
}

uint64_t Document::ChangeCount() { return store_->ChangeCount() + Part<Security>().ChangeCount(); }

// ---- Saving ---------------------------------------------------------------------------------------------------------

bool Document::NeedsFullSave() {
  // Without a file there is nothing to append to.
  return !source_.file || isFileOutlawed_ || objects::HasNoLists(*store_) || Part<Security>().IsChanged() ||
         Has(callersFlags_, DocumentFlags::RequiresFullSave);
}

std::shared_ptr<Encryption const> const& Document::EncryptionToSave() { return Part<Security>().ToSave(); }

void Document::ContinueAfterAppend(objects::NextFile& next, FileStamp stamp) {
  store_->ContinueAfterAppend(next);
  source_.stamp = std::move(stamp);
  ForgetChanges();
}

void Document::MoveTo(std::unique_ptr<File> file, FileStamp stamp, FilePlace place, objects::NextFile& next) {
  File* const newFile = file.get();
  store_->MoveTo(std::move(file), next);
  // Frees the caller's old stream at the end of the function, when the store already reads from
  // the new file.
  std::unique_ptr<CoreFileBody> const closed(source_.callers);
  std::string const *const oldPath = source_.place.DiskPath(), *const newPath = place.DiskPath();
  // Saving over the same path keeps the wish to delete on closing, which then concerns the new
  // file. For another path the old file goes now, while source_ still has its place and stamp.
  if (oldPath && (!newPath || *oldPath != *newPath)) {
    // What was to be deleted is the old file.
    DeleteFileIfAsked();
    callersFlags_ &= ~DocumentFlags::DeleteOnClose;
  }
  // Keeps the stamp of the very first file; later moves leave it alone.
  if (!std::exchange(hasMoved_, true)) firstFile_ = std::move(source_.stamp);
  source_ = {newFile, std::move(place), nullptr, std::move(stamp)};
  isFileOutlawed_ = false;
  ForgetChanges();
}

void Document::RenewStamp() {
  std::string const* const path = source_.place.DiskPath();
  struct stat status;
  if (!path || stat(path->c_str(), &status)) return;
  // Nanoseconds, and the time alone: size and identity stay those that were recorded.
  source_.stamp.modified = status.st_mtim.tv_sec * int64_t{1000000000} + status.st_mtim.tv_nsec;
}

void Document::CheckFile() const {
  // A document that reads from its own copy does not care what happens to the file.
  if (!source_.file || source_.isCopied) return;
  if (!source_.file->StillHolds(source_.stamp)) Fail(EngineError::FileChanged);
}

void Document::CheckFileOnDisk() const {
  if (!source_.place.DiskPath() || source_.isCopied || source_.file->StillHolds(source_.stamp)) return;
  // Forgives a new modification time: the old stamp gets the present one, and the file fails only
  // if something else differs as well.
  FileStamp touched = source_.stamp;
  touched.modified = source_.file->Stamp().modified;
  if (!source_.file->StillHolds(touched)) Fail(EngineError::FileChanged);
}

void Document::CheckPlace(File const& file) const {
  if (!IsFileInItsPlace() || file.Stamp() != source_.stamp) Fail(EngineError::FileChanged);
}

std::unique_ptr<File> Document::LockFile() const {
  std::unique_ptr<File> file = source_.place.Open(FileOpenMode::Write);
  if (!file->Lock()) Fail(EngineError::WriteFailed, "somebody else is writing to it");
  // Checked under the lock, as somebody may have written to the file or replaced it before the
  // lock was obtained.
  CheckPlace(*file);
  return file;
}

void Document::MakeWayFor(File const& stream) {
  uint64_t const size = stream.Size();
  // An empty stream has no bytes that a document could lose.
  if (!size) return;
  for (auto const& [handle, document] : ::Part<OpenDocuments>().byHandle) {
    DocumentFile const& source = document->source_;
    if (source.isCopied || !(source.callers || source.place)) continue;
    // Two stream objects can stand for one stream. What others read may not even be open any more: then they say so.
    bool const isOwnStream = document.get() == this && source.file->FileSystem() != DiskFileSystem();
    bool const mayBeSame = source.stamp.size == size && source.file->StillHolds(source.stamp);
    // Whoever reads from the stream gets a copy before it is overwritten. This goes through all
    // documents of the thread, not just the one being saved.
    if (isOwnStream || mayBeSame) document->LeaveFile();
  }
}

void Document::LeaveFile() {
  std::unique_ptr<File> copy = MakeTemporaryFile();
  CopyBytes(*source_.file, *copy);
  File* const newFile = copy.get();
  // The store changes over only after everything is copied, so a failure while copying leaves it
  // with the old file.
  store_->ReadFrom(std::move(copy));
  source_.file = newFile;
  source_.isCopied = true;
}

void Document::ReturnToFile() {
  if (!source_.isCopied) return;
  // Opened before anything is changed; if that fails, the document goes on reading from its copy.
  std::unique_ptr<File> file = source_.place.Open(FileOpenMode::Read);
  File* const newFile = file.get();
  store_->ReadFrom(std::move(file));
  source_.file = newFile;
  source_.isCopied = false;
}

void Document::ForgetChanges() {
  // DeleteOnClose and the other flags of the caller outlast a save.
  callersFlags_ &= ~(DocumentFlags::NeedsSave | DocumentFlags::RequiresFullSave);
  isNotOptimized_ = false;
  neededNoSave_.reset();
  Part<Security>().ForgetChanges();
}
