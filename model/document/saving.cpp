// Saving and closing.
#include <filesystem>
#include <optional>
#include <stdexcept>

#include "document/document.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "interop/callbacks.h"
#include "interop/streams.h"
#include "page/callbacks.h"

namespace {

std::string AbsolutePath(WString const& path) {
  std::string const given = WStringToString(path);
  std::error_code error;
  std::filesystem::path const absolute = std::filesystem::absolute(given, error);
  // If the current folder cannot be determined, the path is used as given.
  return error ? given : absolute.string();
}

}  // namespace

// `name` keeps the caller's spelling; `place` is absolute, so a later change of the current folder
// does not matter.
CDocumentImpl::OwnFile::OwnFile(WString const& path) : name(path), place(AbsolutePath(path)) {}

void CDocumentImpl::SetOwnFile(OwnFile file) noexcept {
  fileName_ = std::move(file.name);
  place_ = std::move(file.place);
}

bool CDocumentImpl::IsOwnFile(WString const& path) const {
  std::error_code error;
  std::string const given = AbsolutePath(path);
  // Equal text is enough even if the file is gone. Otherwise `equivalent` finds the same file
  // under another spelling or through a link; if it fails, the answer is no.
  return HasOwnFile() && (given == place_ || std::filesystem::equivalent(given, place_, error));
}

// `record` names the target; `title` stands before the message of a failure.
void CDocument::Write(SaveFlags flags, CoreSaveRecord record, ErrorTitle const& title, CProgressMonitor* monitor,
                      CCancelProc* cancel, WString const* newName) {
  if (Has(flags, SaveFlags::Linearized) && !Has(flags, SaveFlags::Full)) {
    throw BadInput("Without the flag Full, a document cannot be linearized");
  }
  EmbedOCRFonts();
  // These two flags are kept from the engine's flags: the dates have a field of their own, and
  // closing is done at the end of this method.
  record.SetFlags(flags & ~(SaveFlags::CloseAfterSave | SaveFlags::KeepDates));
  record.keepDates = Has(flags, SaveFlags::KeepDates);
  // A version set by SetMinorVersion waits in pendingVersion_ until it is handed over here.
  record.majorVersion = pendingVersion_->major;
  record.minorVersion = pendingVersion_->minor;
  // The record points into this object, so it is declared outside the `if` to live through the
  // save.
  std::optional<CoreProgressMonitor> progress;
  if (monitor) {
    record.monitor = &progress.emplace(*monitor);
    record.monitorData = &*progress;
  }
  if (cancel) record.cancel = CancelTrampoline;
  record.cancelData = cancel;

  // A procedure of the caller may close the document and delete this handle.
  boost::intrusive_ptr<CDocumentImpl> const document = implementation_.operator->();
  // All that is needed after the save is held in locals, because members must not be touched once
  // this handle may be gone.
  CoreDoc const core = document->CoreDocument();
  std::shared_ptr<CoreFileHolder> const file = document->file;
  std::shared_ptr<Version> const version = pendingVersion_;
  std::optional<CDocumentImpl::OwnFile> newFile;  // made before, since nothing may fail afterwards
  if (newName) newFile.emplace(*newName);
  EngineError const error = CatchCoreError([&] { RARuziv::SaveDocument(core, &record); });
  if (error != EngineError::None) {
    // These errors concern the file being read, so the message names the source and not the
    // target.
    bool const isOfSource =
        error == EngineError::Damaged || error == EngineError::FileNotReadable || error == EngineError::FileChanged;
    throw LastCoreError(isOfSource ? document->FileName().value_or(WString()) : title);
  }
  *version = {};
  // Only a full save that is not a copy moves the document to the new file. A failed save has
  // thrown before this, so it keeps its old name and its pending version.
  if (Has(flags, SaveFlags::Full) && !Has(flags, SaveFlags::Copy)) {
    if (file) *file->Receive() = {};  // the engine has closed it
    if (newFile) document->SetOwnFile(std::move(*newFile));
    ZURIdidWrite::FinishSave(core);
  }
  LogLostStandard(core);
  // Closing goes through the local pointer, which keeps the implementation alive even if the
  // handle was deleted.
  if (Has(flags, SaveFlags::CloseAfterSave)) document->Dispose();
}

void CDocument::Save(SaveFlags flags, WString const& path, CProgressMonitor* monitor, CCancelProc* cancel) {
  CorePathName const target(path);
  bool const isFull = Has(flags, SaveFlags::Full);
  // The test uses IsOwnFile, so another spelling of the same path is accepted.
  if (!isFull && !implementation_->IsOwnFile(path)) {
    throw BadInput("Without the flag Full, a document can only be saved to its own file");
  }
  CoreSaveRecord record;
  if (isFull) record.target = target.Get();
  Write(flags, record, path, monitor, cancel, &path);
}

void CDocument::Save(SaveFlags flags, CProgressMonitor* monitor, CCancelProc* cancel) {
  std::optional<WString> const path = GetFileName();
  // Both are tested because a document may have a name without having a file of its own to save
  // to.
  if (!path || !implementation_->HasOwnFile()) throw Refusal("Document does not have a saved filename");
  Write(flags, {}, *path, monitor, cancel);
}

void CDocument::Save(SaveFlags flags, CDotNetStreamFile* target, CProgressMonitor* monitor, CCancelProc* cancel) {
  if (!target) throw BadInput("There is no stream to save to");
  bool const closes = Has(flags, SaveFlags::CloseAfterSave);
  constexpr SaveFlags kFullCopy = SaveFlags::Full | SaveFlags::Copy;
  if (!closes && (flags & kFullCopy) == kFullCopy && GetCompressionLevel() != CompressionLevel::None) {
    throw Refusal(
        "When writing a compressed Document to a stream, the CloseAfterSave (.NET) or CLOSE_AFTER_SAVE (Java) flag is "
        "required.");
  }
  CoreSaveRecord record;
  record.target = PathOf(target);
  record.fileSystem = GetStreamFileSys();
  // Unless the document is closed afterwards, the stream gets a full copy and the document stays
  // with its present file. Linearized alone thus becomes Linearized, Full and Copy, and passes the
  // check in Write; with CloseAfterSave the caller must give Full.
  Write(closes ? flags : flags | kFullCopy, record, ErrorTitle::Known(u"Saving to stream failed."), monitor, cancel);
}

void CDocument::Close() { implementation_->Dispose(); }
