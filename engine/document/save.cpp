#include "engine/document/save.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <string>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/metadata.h"
#include "engine/document/progress.h"
#include "engine/document/replacement.h"
#include "engine/writing/edits.h"
#include "engine/writing/writer.h"

namespace {

bool IsEnginesOwn(CoreFileSystem const* fileSystem) {
  return fileSystem == DiskFileSystem() || fileSystem == MemoryFileSystem();
}

// Procedures of the caller run while a document is written.
struct SaveInProgress : DocumentPart {
  explicit SaveInProgress(Document&) {}
  bool is = false;
};

// Streams cannot be cut. What is left of a longer old file is blanked, and the end of the new one stands behind it
// again.
void Overwrite(File& stream, File const& file) {
  uint64_t const oldSize = stream.Size();
  CopyBytes(file, stream);
  uint64_t position = file.Size();
  if (oldSize <= position) return;
  std::string end = file.Stamp().end;
  end.erase(0, std::min(end.rfind("startxref"), end.size()));
  end.insert(0, 1, '\n');
  std::string const blanks(size_t{1} << 16, ' ');
  while (position + end.size() < oldSize) {
    size_t const count = static_cast<size_t>(std::min<uint64_t>(blanks.size(), oldSize - end.size() - position));
    stream.Write(position, blanks.data(), count);
    position += count;
  }
  stream.Write(position, end.data(), end.size());
}

// A caller's stream that gets back what it held, unless it is let go.
class Borrowed {
 public:
  Borrowed(File& stream, DocumentFile const& source) : stream_(stream) {
    uint64_t const size = stream.Size();
    if (!size) return;
    if (source.isCopied && source.file->Size() == size && stream.StillHolds(source.stamp)) {
      old_ = source.file;
    } else if (StatusOf([&] { CopyBytes(stream, *(copy_ = MakeTemporaryFile())); }) == EngineError::None) {
      old_ = copy_.get();
    }
  }
  ~Borrowed() {
    try {
      if (old_) Overwrite(stream_, *old_);
    } catch (...) {  // the stream does not take anything any more
    }
  }
  void LetGo() { old_ = nullptr; }

 private:
  File& stream_;
  File const* old_ = nullptr;  // null: it was empty, or cannot be read
  std::unique_ptr<File> copy_;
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
  void EditVersion();
  void AppendToOwnFile();
  void SaveToDisk(FilePlace place);
  void SaveToStream();
  SavedFile Build(File& target);
  void GoOn(std::unique_ptr<File> file, FilePlace place, SavedFile saved);

  static constexpr int32_t kSteps = 1000;

  Document& document_;
  ObjectStore& store_;
  CoreSaveRecord const& record_;
  SaveFlags const flags_;
  bool const isWhole_ = Has(flags_, SaveFlags::Full);
  Progress progress_;
  Edits edits_;
  WriteSettings settings_;
};

void Save::Run() {
  bool& isInProgress = document_.Part<SaveInProgress>().is;
  if (isInProgress) Refuse("Saving a document that is being saved");
  isInProgress = true;
  struct End {
    bool& isInProgress;
    ~End() { isInProgress = false; }
  } const end{isInProgress};
  Write();
}

void Save::Write() {
  if (store_.IsLocked()) Fail(EngineError::PasswordNeeded);
  if (!isWhole_ && document_.NeedsFullSave()) Fail(EngineError::FullSaveNeeded);
  document_.PrepareSave(flags_);
  ChooseLayout();
  EditVersion();
  if (!isWhole_ && !record_.target && !store_.IsChanged() && edits_.All().empty()) {
    return document_.ForgetChanges();
  }
  if (!record_.keepDates) EditDates(document_, std::time(nullptr), edits_);

  if (!record_.target) {
    isWhole_ ? SaveToDisk(document_.Source().place) : AppendToOwnFile();
  } else if (!record_.fileSystem || record_.fileSystem == DiskFileSystem()) {
    SaveToDisk(FilePlace(nullptr, record_.target));
  } else {
    SaveToStream();
  }
}

void Save::ChooseLayout() {
  FileFacts const& facts = store_.Facts();
  bool const isPlain = Has(flags_, SaveFlags::Uncompressed), isCompressed = Has(flags_, SaveFlags::Compressed);
  settings_.objectStreams = !isPlain && (isCompressed || facts.hasObjectStreams);
  settings_.referenceStream = !isPlain && (isCompressed || facts.hasReferenceStream);
  settings_.isLinearized = Has(flags_, SaveFlags::Linearized);
  settings_.encryption = document_.EncryptionToSave();
  settings_.edits = &edits_;
  settings_.progress = [this](double share) {
    uint64_t const changes = document_.ChangeCount();
    progress_.Reach(static_cast<int32_t>(share * kSteps));
    if (document_.ChangeCount() != changes) Refuse("Changing a document that is being saved");
  };
}

// The later version of header and catalog counts. Only a whole new file gets another header.
void Save::EditVersion() {
  PdfVersion const old = document_.Version();
  PdfVersion version = old;
  if (record_.minorVersion >= 0) version = {1, record_.minorVersion};
  if (record_.majorVersion >= 0) version.major = record_.majorVersion;
  bool const isAsked = record_.majorVersion >= 0 || record_.minorVersion >= 0;
  if (isAsked && (version.major < 1 || version.major > 2 || version.minor > 9)) Fail(EngineError::BadArgument);
  settings_.major = version.major;
  settings_.minor = version.minor;
  if (!(old < version) && !(version < old)) return;

  QorObj const catalog = store_.Catalog();
  if (!isWhole_ && PdfVersion{store_.Facts().major, store_.Facts().minor} < version) {
    std::string const text = std::to_string(version.major) + '.' + std::to_string(version.minor);
    edits_.Put(catalog, Names::Version, NewName({}, MakeAtom(text)));
  } else if (HasEntry(catalog, Names::Version)) {
    edits_.Put(catalog, Names::Version, QorObj());
  }
}

SavedFile Save::Build(File& target) {
  if (!isWhole_) CopyBytes(*document_.Source().file, target);
  SavedFile saved = (isWhole_ ? WriteWhole : WriteChanges)(store_, target, settings_);
  document_.CheckFile();
  return saved;
}

void Save::GoOn(std::unique_ptr<File> file, FilePlace place, SavedFile saved) {
  if (!isWhole_ || Has(flags_, SaveFlags::Copy)) return;
  edits_.Apply();
  document_.MoveTo(std::move(file), std::move(place), std::move(saved));
}

void Save::SaveToDisk(FilePlace place) {
  if (!place.DiskPath()) Fail(EngineError::BadArgument);
  Replacement replacement(*place.DiskPath());
  SavedFile saved = Build(replacement.NewFile());
  GoOn(replacement.Commit(), std::move(place), std::move(saved));
}

void Save::SaveToStream() {
  std::unique_ptr<File> file = MakeTemporaryFile();
  SavedFile saved = Build(*file);
  File stream(record_.fileSystem, record_.target, FileOpenMode::None);
  document_.MakeWayFor(stream);
  Borrowed borrowed(stream, document_.Source());
  Overwrite(stream, *file);
  stream.HandOver();
  borrowed.LetGo();
  GoOn(std::move(file), {}, std::move(saved));
}

void Save::AppendToOwnFile() {
  DocumentFile const& source = document_.Source();
  std::unique_ptr<File> opened;
  if (source.place.DiskPath()) {
    EngineError const status = StatusOf([&] { opened = source.place.Open(FileOpenMode::Write); });
    if (status != EngineError::None || !opened->Lock()) Fail(EngineError::WriteFailed);
  } else if (!source.callers || source.isCopied || !IsEnginesOwn(source.file->FileSystem())) {
    Refuse("Saving a document in place that came from a stream");
  }
  File& target = opened ? *opened : *source.file;
  if (target.Stamp() != source.stamp) Fail(EngineError::WriteFailed);
  document_.ReturnToFile();

  struct Cut {
    Document& document;
    File& file;
    uint64_t const size = file.Size();
    bool isNeeded = true;
    ~Cut() {
      if (!isNeeded) return;
      StatusOf([this] {
        file.SetSize(size);
        document.RenewStamp();
      });
    }
  } cut{document_, target};
  SavedFile saved = WriteChanges(store_, target, settings_);
  target.Flush();
  cut.isNeeded = false;
  edits_.Apply();
  document_.ContinueAfterAppend(std::move(saved));
}

}  // namespace

void SaveDocument(Document& document, CoreSaveRecord const& record) { Save(document, record).Run(); }

void FillSaveSlots() {
  Fill(RARuziv::SaveDocument, [](CoreDoc doc, CoreSaveRecord const* record) {
    if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
    SaveDocument(Document::Of(doc), *record);
  });
}
