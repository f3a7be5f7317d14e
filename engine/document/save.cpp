/*
 * Carries out one save, from the caller's record to the file that the document goes on with. Write
 * settles the document, chooses layout and version, and then takes one of three routes: append
 * changes to the document's own file, replace a file on disk, or fill a caller's stream. What the
 * save itself changes is gathered in edits_, which the writer reads through settings_ and which is
 * applied to the document only once the file is complete. So the steps that may fail come first,
 * and moving the document to its new file comes last.
 */
#include "engine/document/save.h"

#include <ctime>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/base/works.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/document/replacement.h"
#include "engine/document/stream_target.h"
#include "engine/document/usage_rights.h"
#include "engine/objects/edits.h"
#include "engine/writing/file_parts.h"
#include "engine/writing/writer.h"

namespace {

bool IsEnginesOwn(CoreFileSystem const* fileSystem) {
  return fileSystem == DiskFileSystem() || fileSystem == MemoryFileSystem();
}

std::string TextOf(PdfVersion version) { return std::to_string(version.major) + '.' + std::to_string(version.minor); }

// Procedures of the caller run while a document is written.
struct SaveInProgress : DocumentPart {
  explicit SaveInProgress(Document&) {}
  bool is = false;
};

class Save {
 public:
  Save(Document& document, CoreSaveRecord const& record)
      : document_(document),
        store_(document.Store()),
        record_(record),
        flags_(record.Flags()),
        progress_(record.monitor, record.monitorData, record.cancel, record.cancelData, kSteps),
        edits_(store_) {}

  void Run();

 private:
  void Write();
  void ChooseLayout();
  void CheckVersion(PdfVersion version, PdfVersion header);
  void EditVersion();
  void AppendToOwnFile();
  void SaveToDisk(FilePlace place, bool isOwn);
  void SaveToStream();

  // What the document may go on with.
  struct Written {
    std::shared_ptr<objects::NextFile> next;  // null for a copy
    FileStamp stamp;
  };
  Written Build(File& target);
  void GoOn(std::unique_ptr<File> file, FilePlace place, Written written);

  static constexpr int32_t kSteps = 1000;

  Document& document_;
  ObjectStore& store_;
  CoreSaveRecord const& record_;
  // Has to stand before isWhole_ and isCopy_: members are initialized in the order of their
  // declaration, and both of those read the flags.
  SaveFlags const flags_;
  bool const isWhole_ = Has(flags_, SaveFlags::Full);
  bool isForOldPrograms_ = false;
  // Saving changes only also starts out as a copy. SaveToDisk takes that back when the target is
  // the document's own file.
  bool isCopy_ = !isWhole_ || Has(flags_, SaveFlags::Copy);  // the document keeps its file
  Progress progress_;
  std::optional<Additions> additions_;
  Edits edits_;
  WriteSettings settings_;
};

void Save::Run() {
  bool& isInProgress = document_.Part<SaveInProgress>().is;
  // A procedure of the caller may start another save of the same document. The check comes before
  // End is made, so the refused inner save does not clear the flag of the outer one.
  if (isInProgress) Refuse("Saving a document that is being saved");
  isInProgress = true;
  // Clears the flag when Write raises, too; otherwise the document could not be saved again.
  struct End {
    bool& isInProgress;
    ~End() { isInProgress = false; }
  } const end{isInProgress};
  Write();
}

void Save::Write() {
  if (store_.Lock()) Fail(EngineError::PasswordNeeded);
  if (!isWhole_ && document_.NeedsFullSave()) Fail(EngineError::FullSaveNeeded);
  document_.Part<Pages>();  // which puts a damaged tree in order
  document_.Settle(Purpose::Saving, flags_);
  isForOldPrograms_ = StandardCheck::beforeSaving(document_);
  additions_.emplace(document_);
  // Comes before EditVersion, which may switch off the streams chosen here and measures the asked
  // version against these settings.
  ChooseLayout();
  EditVersion();
  if (isWhole_) DropUsageRights(store_, edits_);  // which it breaks
  // There is nothing to append. The dates are edited only after this test, since their edits alone
  // would make each such save write something.
  if (!isWhole_ && !record_.target && !store_.IsChanged() && edits_.All().empty()) {
    additions_->Keep();
    return document_.ForgetChanges();
  }
  if (!record_.keepDates) EditDates(document_, std::time(nullptr), edits_);

  // A record without a file system means the disk, just like one that names it.
  bool const isOnDisk = !record_.fileSystem || record_.fileSystem == DiskFileSystem();
  if (record_.target && !isOnDisk) return SaveToStream();
  FilePlace const& own = document_.Source().place;
  FilePlace place = record_.target ? FilePlace(nullptr, record_.target) : own;
  bool const isOwn = !record_.target || place.IsSameAs(own);
  // Appending needs both: the document's own place and changes only. Changes saved to another path
  // go through SaveToDisk, where Build copies the old file first.
  isOwn && !isWhole_ ? AppendToOwnFile() : SaveToDisk(std::move(place), isOwn);
}

void Save::ChooseLayout() {
  FileFacts const& facts = store_.Facts();
  // Uncompressed wins over Compressed when both flags are set, since isPlain is asked first below.
  // For old programs a whole file becomes plain, while appended changes merely ignore the wish for
  // compression and keep to the kind that the file has already.
  bool const isPlain = Has(flags_, SaveFlags::Uncompressed) || (isForOldPrograms_ && isWhole_),
             isCompressed = Has(flags_, SaveFlags::Compressed) && !isForOldPrograms_;
  settings_.objectStreams = !isPlain && (isCompressed || facts.hasObjectStreams);
  settings_.referenceStream = !isPlain && (isCompressed || facts.hasReferenceStream);
  settings_.isLinearized = Has(flags_, SaveFlags::Linearized);
  settings_.encryption = document_.EncryptionToSave();
  settings_.edits = &edits_;
  settings_.progress = [this](double share) {
    // Reach may run the caller's procedures while the writer is in the middle of the objects. A
    // count that differs afterwards means that one of them changed the document, and what is
    // written so far would no longer fit the rest. A share of 0.25 is reported as step 250 of
    // 1000.
    uint64_t const changes = document_.ChangeCount();
    progress_.Reach(static_cast<int32_t>(share * kSteps));
    if (document_.ChangeCount() != changes) Refuse("Changing a document that is being saved");
  };
}

// Raises when the file cannot have the version that is asked for.
void Save::CheckVersion(PdfVersion version, PdfVersion header) {
  if (version.major < 1 || version.major > 2 || version.minor > 9) Fail(EngineError::BadArgument);
  // Appending leaves the old header where it is, and a lower version in the catalog would lose
  // against it. A file with header 1.7 can thus become 1.4 only when it is written whole.
  if (!isWhole_ && version < header) {
    Fail(EngineError::FullSaveNeeded, "the version in the file's header cannot become " + TextOf(version));
  }
  if (!isWhole_) return;
  // What only the old file brings along is left out.
  if (version < PdfVersion{1, 5} && !Has(flags_, SaveFlags::Compressed)) {
    settings_.objectStreams = settings_.referenceStream = false;
  }
  // Set before FactsFor, which works out from these settings the version that the asked one must
  // not fall below.
  settings_.major = version.major;
  settings_.minor = version.minor;
  FileFacts const facts = objects::FactsFor(settings_);
  if (version < PdfVersion{facts.major, facts.minor}) {
    Refuse("PDF " + TextOf(version) + " with this encryption or compression");
  }
}

// The later version of header and catalog counts. Only a whole new file gets another header.
void Save::EditVersion() {
  PdfVersion const old = document_.Version(), header{store_.Facts().major, store_.Facts().minor};
  PdfVersion version = old;
  // A minor version alone is one of PDF 1, unless the document has it.
  if (record_.minorVersion >= 0 && record_.minorVersion != old.minor) version = {1, record_.minorVersion};
  if (record_.majorVersion >= 0) version.major = record_.majorVersion;
  if (record_.majorVersion >= 0 || record_.minorVersion >= 0) CheckVersion(version, header);
  settings_.major = version.major;
  settings_.minor = version.minor;
  // Neither is less, so both are equal, and the catalog can stay as it is.
  if (!(old < version) && !(version < old)) return;

  QorObj const catalog = store_.Catalog();
  // With header 1.4 and version 1.7, appended changes put the name 1.7 into the catalog. In the
  // other cases the header alone tells the version, and an entry left in the catalog could
  // contradict it.
  if (!isWhole_ && header < version) {
    edits_.Put(catalog, Names::Version, NewName({}, MakeAtom(TextOf(version))));
  } else if (HasEntry(catalog, Names::Version)) {
    edits_.Put(catalog, Names::Version, QorObj());
  }
}

Save::Written Save::Build(File& target) {
  document_.CheckFile();
  // Changes are written behind an exact copy of the old file, so the offsets within the old part
  // stay right.
  if (!isWhole_) CopyBytes(*document_.Source().file, target);
  SavedFile saved = (isWhole_ ? WriteWhole : WriteChanges)(store_, target, settings_);
  document_.CheckFile();
  // A copy has no next file. GoOn returns before it would read the null pointer.
  if (isCopy_) return {};
  // Once the file is in its place, nothing may fail any more.
  edits_.MakeRoom();
  return {store_.PrepareToMove(target, std::move(saved)), target.Stamp()};
}

// Runs after the file has reached its place. isCopy_ has not changed since Build, so `next` is
// there whenever the document moves.
void Save::GoOn(std::unique_ptr<File> file, FilePlace place, Written written) {
  if (isCopy_) return;
  additions_->Keep();
  edits_.Apply();
  document_.MoveTo(std::move(file), std::move(written.stamp), std::move(place), *written.next);
}

void Save::SaveToDisk(FilePlace place, bool isOwn) {
  std::string const* const path = place.DiskPath();
  if (!path) Fail(EngineError::BadArgument);
  // Must be set before Build, which prepares the move only when the result is no copy.
  if (isOwn) isCopy_ = false;  // the file it came from is the new one then
  std::unique_ptr<File> const old = isOwn && std::filesystem::exists(*path) ? document_.LockFile() : nullptr;
  Replacement replacement(*path);
  Written written = Build(replacement.Target());
  // Building may take long, so the place is looked at once more right before Commit replaces what
  // is there.
  if (old) document_.CheckPlace(*old);
  GoOn(replacement.Commit(), std::move(place), std::move(written));
}

void Save::SaveToStream() {
  // The document may read its objects from the very stream that is to be filled. The new file is
  // therefore finished elsewhere first, and the document goes on with that temporary file, which
  // has no place of its own.
  std::unique_ptr<File> file = MakeTemporaryFile();
  Written written = Build(*file);
  FillStream(record_.fileSystem, record_.target, *file, document_);
  GoOn(std::move(file), {}, std::move(written));
}

void Save::AppendToOwnFile() {
  DocumentFile const& source = document_.Source();
  std::unique_ptr<File> opened;
  if (source.place.DiskPath()) {
    opened = document_.LockFile();
  } else if (!source.callers || source.isCopied || !IsEnginesOwn(source.file->FileSystem())) {
    Refuse("Saving a document in place that came from a stream");
  }
  File& target = opened ? *opened : *source.file;
  // A file that was not opened anew here must still be the one the document was read from, or the
  // changes would refer to bytes that are not there.
  if (!opened && target.Stamp() != source.stamp) Fail(EngineError::FileChanged);
  document_.ReturnToFile();

  // Undoes a failed append. The size is read when `cut` is made, before the first new byte: a file
  // of 5000 bytes that grew to 5800 is cut back to 5000, and its stamp is renewed because the file
  // has been touched.
  struct Cut {
    Document& document;
    File& file;
    uint64_t const size = file.Size();
    bool isNeeded = true;
    ~Cut() {
      if (!isNeeded) return;
      Works([this] {
        file.SetSize(size);
        document.RenewStamp();
      });
    }
  } cut{document_, target};
  SavedFile saved = WriteChanges(store_, target, settings_);
  // Room for the edits and the next state of the store are prepared while the file can still be
  // cut back.
  edits_.MakeRoom();
  auto const next = store_.PrepareToContinue(std::move(saved));
  target.Flush();
  FileStamp stamp = target.Stamp();
  // From here on the document relies on the appended part, so it must not be cut off any more.
  cut.isNeeded = false;
  additions_->Keep();
  edits_.Apply();
  document_.ContinueAfterAppend(*next, std::move(stamp));
}

}  // namespace

void SaveDocument(Document& document, CoreSaveRecord const& record) { Save(document, record).Run(); }

void FillSaveSlots() {
  Fill(RARuziv::SaveDocument, [](CoreDoc doc, CoreSaveRecord const* record) {
    // A shorter record lacks fields that the save reads. A longer one passes, and what it has
    // beyond the known fields is ignored.
    if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
    SaveDocument(Document::Of(doc), *record);
  });
}
