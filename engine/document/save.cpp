#include "engine/document/save.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <string>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/tables.h"
#include "engine/document/metadata.h"
#include "engine/document/names.h"
#include "engine/document/progress.h"
#include "engine/document/replacement.h"
#include "engine/objects/edits.h"
#include "engine/objects/writer.h"

namespace {

bool IsEnginesOwn(CoreFileSystem const* fileSystem) {
  return fileSystem == DiskFileSystem() || fileSystem == MemoryFileSystem();
}

// Streams cannot be cut. What is left of a longer old file is blanked, and the end of the new one stands behind it
// again.
void Overwrite(File& stream, File const& file, uint64_t startXref) {
  uint64_t const oldSize = stream.Size();
  CopyBytes(file, stream);
  uint64_t position = file.Size();
  if (oldSize <= position) return;
  std::string const end = "\nstartxref\n" + std::to_string(startXref) + "\n%%EOF\n";
  std::string const blanks(size_t{1} << 16, ' ');
  while (position + end.size() < oldSize) {
    size_t const count = static_cast<size_t>(std::min<uint64_t>(blanks.size(), oldSize - end.size() - position));
    stream.Write(position, blanks.data(), count);
    position += count;
  }
  stream.Write(position, end.data(), end.size());
}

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
  if (store_.IsLocked()) Fail(EngineError::PasswordNeeded);
  if (!isWhole_ && document_.NeedsFullSave()) Fail(EngineError::FullSaveNeeded);
  ChooseLayout();
  EditVersion();
  if (!isWhole_ && !record_.target && !store_.IsChanged() && edits_.All().empty()) {
    // There is nothing to append.
    return document_.ContinueAfterAppend({store_.Facts(), {}, store_.FileEncryption(), {}});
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
  settings_.progress = [this](double share) { progress_.Reach(static_cast<int32_t>(share * kSteps)); };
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
  if (isWhole_) return WriteWhole(store_, target, settings_);
  CopyBytes(*document_.Source().file, target);
  return WriteChanges(store_, target, settings_);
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
  // The document may come from the same stream, even when another object stands for it.
  File const* const source = document_.Source().file;
  bool const readsStream = source && !IsEnginesOwn(source->FileSystem());
  if (readsStream) document_.LeaveFile();

  File stream(record_.fileSystem, record_.target, FileOpenMode::None);
  File const* const old = readsStream ? document_.Source().file : nullptr;
  struct Restore {
    File& stream;
    File const* old;  // what the stream holds, as far as one can tell
    uint64_t startXref;
    ~Restore() {
      try {
        if (old) Overwrite(stream, *old, startXref);
      } catch (...) {  // the stream does not take anything any more
      }
    }
  } restore{stream, old && old->Size() == stream.Size() ? old : nullptr, store_.Facts().startXref};
  Overwrite(stream, *file, saved.facts.startXref);
  stream.HandOver();
  restore.old = nullptr;
  GoOn(std::move(file), {}, std::move(saved));
}

void Save::AppendToOwnFile() {
  DocumentFile const& source = document_.Source();
  // Either there is a path to it, or the caller holds it open. A copy in the temporary store is neither.
  bool const isHeld = source.callers && &FileOf(source.callers) == source.file;
  if (!(source.place || isHeld) || !IsEnginesOwn(source.file->FileSystem())) {
    Refuse("Saving a document in place that came from a stream");
  }
  std::unique_ptr<File> opened;
  if (source.place && StatusOf([&] { opened = source.place.Open(FileOpenMode::Write); }) != EngineError::None) {
    Fail(EngineError::WriteFailed);
  }
  File& target = opened ? *opened : *source.file;
  if (target.Stamp() != source.stamp) Fail(EngineError::WriteFailed);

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
