// Opening and closing documents, their state and their protection.
#include <algorithm>

#include "engine/api/kx_extras.h"
#include "engine/api/raruziv_documents.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/document/containers.h"
#include "engine/document/document.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"

namespace {

// Lets a unique_ptr hold a reference to a document: when Open raises or returns early, the
// reference is given back and the document closes.
struct Releaser {
  void operator()(Document* document) const { document->Release(); }
};

// Looks for one page that can still be found and stops there. Damage is accepted meanwhile, so
// that a lost page is passed over instead of ending the search.
bool HasAny(Pages& pages, ObjectStore& store) {
  Tolerance const tolerance(store, Damage::Accept);
  for (int32_t i = 0; i < pages.Count(); i++) {
    if (!IsLost(pages.At(i))) return true;
  }
  return false;
}

// The way of all four slots that open a document. It is unlocked first, since the checks after
// that read its catalog. Whatever fails on the way closes the document again, and the caller gets
// a handle only for one that passed everything.
CoreDoc Open(DocumentFile source, CoreCallback authorize, void* data, bool repair) {
  std::unique_ptr<Document, Releaser> document(
      &Document::Open(std::move(source), repair ? Damage::Repair : Damage::Refuse));
  CoreDoc const handle = document->Handle();
  ObjectStore& store = document->Store();
  if (store.Lock()) {
    if (authorize) {
      auto const procedure = reinterpret_cast<CoreAuthorizeProc>(authorize.function);
      // An answer other than 1 means that the caller gave up. That is no error: the result is a
      // null handle, and the document closes.
      if (procedure(handle, data) != 1) return {};
    }
    Security& security = document->Part<Security>();
    // The lock is asked for again because the callback has had the handle and may have given a
    // password through RequestPermission. If it is still locked, or there was no callback, one
    // attempt without a password remains.
    if (store.Lock() && security.Request(1, PermOperation::Open, nullptr) != PermStatus::Granted) {
      Fail(EngineError::PasswordNeeded);
    }
  }
  QorObj const catalog = store.Catalog();
  if (!IsDictionary(catalog)) Fail(EngineError::Damaged);
  if (store.HasLostPages() && !HasAny(document->Part<Pages>(), store)) {  // it would be saved as an empty one
    Fail(EngineError::Damaged, "No pages can be found in it.");
  }
  QorObj const form = GetEntry(catalog, Names::AcroForm);
  // A form with XFA is turned away unless the caller has switched its acceptance on. A form that
  // is damaged or missing does not stop the opening.
  if (IsGoodDictionary(form) && HasEntry(form, Names::XFA) && !Part<Switches>().acceptXfa) {
    Fail(EngineError::XfaNotAccepted);
  }
  // From here on the reference belongs to the caller, who gives it back with ReleaseDocument or
  // CloseDocument.
  document.release();
  return handle;
}

DocumentFile FromPlace(CoreFileSystem const* fileSystem, CorePath path) {
  return {nullptr, FilePlace(fileSystem, path), nullptr};
}

// The file has no place that the engine could open again. That `callers` is set tells the document
// who owns it.
DocumentFile FromCaller(CoreFile file) {
  FileOf(file);
  return {nullptr, {}, file};
}

// In the order of the codes.
Atom const kPageModes[] = {Names::UseNone,    Names::UseOutlines, Names::UseThumbs,
                           Names::FullScreen, Names::UseOC,       Names::UseAttachments};

// The position in the table is the code: FullScreen stands at index 3 and gives PageMode(3). An
// entry that is missing or has a name not in the table counts as UseNone.
PageMode GetPageMode(Document& document) {
  Atom const name = GetName(GetEntry(document.Store().Catalog(), Names::PageMode));
  auto const found = std::find(std::begin(kPageModes), std::end(kPageModes), name);
  return found == std::end(kPageModes) ? PageMode::UseNone : PageMode(found - kPageModes);
}

void SetPageMode(Document& document, PageMode mode) {
  // As an unsigned number a negative code becomes a large one, -1 for example 65535, so that one
  // comparison with the size of the table catches both ends.
  size_t const index = static_cast<uint16_t>(mode);
  if (index >= std::size(kPageModes)) Fail(EngineError::BadArgument);
  ObjectStore& store = document.Store();
  PutEntry(store.Catalog(), Names::PageMode, NewName(store.Handle(), kPageModes[index]));
}

// With a NUL, cut between characters.
void CopyText(std::string_view text, char* buffer, int32_t size) {
  if (!buffer || size <= 0) return;
  // One byte is kept for the NUL: a size of 6 leaves room for five bytes of text, or fewer if a
  // character would be split. The copy returns how many it wrote, which is where the NUL goes.
  buffer[CutUtf8(text, static_cast<size_t>(size) - 1).copy(buffer, text.size())] = 0;
}

// These slots share the Security part of the document, which is made at the first call and keeps
// its state until the document closes. A null or stale handle raises in Document::Of before the
// part is touched.
void FillSecuritySlots() {
  Fill(RARuziv::GetSecurityHandler, [](CoreDoc doc) { return Document::Of(doc).Part<Security>().Handler(); });
  Fill(RARuziv::SetSecurityHandler,
       [](CoreDoc doc, Atom handler) { Document::Of(doc).Part<Security>().SetHandler(handler); });
  Fill(RARuziv::GetSecurityData, [](CoreDoc doc) { return Document::Of(doc).Part<Security>().Settings(); });
  Fill(RARuziv::CreateSecurityData, [](CoreDoc doc) { return Document::Of(doc).Part<Security>().NewSettings(); });
  Fill(RARuziv::SetSecurityData,
       [](CoreDoc doc, CoreSecurityRecord* record) { Document::Of(doc).Part<Security>().SetSettings(record); });
  Fill(RARuziv::RequestPermission, [](CoreDoc doc, int32_t object, PermOperation operation, char const* password) {
    return Document::Of(doc).Part<Security>().Request(object, operation, password);
  });
}

}  // namespace

void FillDocumentSlots() {
  FillSecuritySlots();
  Fill(RARuziv::OpenDocument,
       [](CorePath path, CoreFileSystem const* fileSystem, CoreCallback authorize, Bool16 repair) {
         return Open(FromPlace(fileSystem, path), authorize, nullptr, repair);
       });
  Fill(RARuziv::OpenDocumentWithPassword,
       [](CorePath path, CoreFileSystem const* fileSystem, CoreCallback authorize, void* data, Bool16 repair) {
         return Open(FromPlace(fileSystem, path), authorize, data, repair);
       });
  Fill(RARuziv::OpenDocumentFile, [](CoreFile file, CoreCallback authorize, Bool16 repair) {
    return Open(FromCaller(file), authorize, nullptr, repair);
  });
  Fill(RARuziv::OpenDocumentFileWithPassword, [](CoreFile file, CoreCallback authorize, void* data, Bool16 repair) {
    return Open(FromCaller(file), authorize, data, repair);
  });
  Fill(RARuziv::CreateDocument, [] { return Document::Create().Handle(); });
  Fill(RARuziv::RetainDocument, [](CoreDoc doc) { Document::Of(doc).Retain(); });
  // Unlike the other slots, this one ignores a handle that is stale. The engine closes documents
  // itself when it ends on a thread, and callers may still release theirs afterwards; then the
  // thread must not be asked for its documents any more.
  auto const release = [](CoreDoc doc) {
    if (Document* const document = IsThreadStarted() ? Document::Find(doc) : nullptr) document->Release();
  };
  Fill(RARuziv::ReleaseDocument, release);
  Fill(RARuziv::CloseDocument, release);

  Fill(RARuziv::GetDocumentFlags, [](CoreDoc doc) { return Document::Of(doc).Flags(); });
  Fill(RARuziv::SetDocumentFlags, [](CoreDoc doc, DocumentFlags mask) { Document::Of(doc).SetFlags(mask); });
  Fill(RARuziv::ClearDocumentFlags, [](CoreDoc doc, DocumentFlags mask) { Document::Of(doc).ClearFlags(mask); });
  Fill(RARuziv::GetPageMode, [](CoreDoc doc) { return GetPageMode(Document::Of(doc)); });
  Fill(RARuziv::SetPageMode, [](CoreDoc doc, PageMode mode) { SetPageMode(Document::Of(doc), mode); });
  // Either pointer may be null if the caller wants just the other number.
  Fill(RARuziv::GetVersion, [](CoreDoc doc, int16_t* major, int16_t* minor) {
    PdfVersion const version = Document::Of(doc).Version();
    if (major) *major = static_cast<int16_t>(version.major);
    if (minor) *minor = static_cast<int16_t>(version.minor);
  });
  Fill(RARuziv::CountErrors,
       [](CoreDoc doc) { return static_cast<int32_t>(Document::Of(doc).Store().Errors().size()); });
  // Indexes run from 0 to one less than CountErrors says. Code and text are both optional, and a
  // text that is too long for the buffer is cut.
  Fill(RARuziv::GetError, [](CoreDoc doc, int32_t index, EngineError* code, char* text, int32_t size) {
    std::vector<ObjectStore::RecordedError> const& errors = Document::Of(doc).Store().Errors();
    if (index < 0 || static_cast<size_t>(index) >= errors.size()) Fail(EngineError::BadIndex);
    if (code) *code = errors[index].code;
    CopyText(errors[index].text, text, size);
  });

  Fill(RARuziv::GetObjectStore, [](CoreDoc doc) { return Document::Of(doc).Store().Handle(); });
  Fill(RARuziv::GetStoreDocument, [](QorDoc store) { return Document::Of(store).Handle(); });

  Fill(KXExtras::ReplaceStreamData,
       [](QorObj stream, CoreStream source, int32_t, int32_t encode, QorObj dictionary, QorObj parameters, int32_t) {
         Encoding const encoding = encode ? Encoding::ByFilter : Encoding::AsGiven;
         ReplaceStreamData(stream, ReaderOf(source), encoding, dictionary, parameters);
         // The parts are told after the data is replaced, so that edits they hold of the old
         // content are not written over the new. A stream that belongs to no document yet has no
         // parts to tell, hence Find and not Of.
         if (Document* const document = Document::Find(stream)) document->TellNewContent(stream);
       });
  Fill(KXExtras::GetTemporaryDocument, [] { return Document::Temporary().Handle(); });

  // Nothing is kept beside the objects that a save could make outdated.
  Fill(ZURIdidWrite::FinishSave, [](CoreDoc) {});
}
