// How documents are made and opened.
#include <filesystem>
#include <mutex>
#include <stdexcept>

#include "document/document.h"
#include "engine/api/extensions.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/thread_state.h"
#include "interop/streams.h"
#include "services/xps_convert_params.h"

namespace {

// An error of the engine reaches the caller with the title.
template <class Step>
void OpenAs(ErrorTitle const& title, Step&& step) {
  // A thread without a state has no manager to ask, so the step then runs straight away.
  if (threadState) threadState->manager->RunPendingDisposals();  // documents left to the garbage collector have files
  // The engine's error is caught as a code and thrown again as an exception, so what follows a
  // call of OpenAs runs only if the step succeeded.
  if (CatchCoreError(step) != EngineError::None) throw LastCoreError(title);
}

// The holder owns the document from the moment the engine returns it, so nothing is left open if
// something throws later.
CoreDocumentHolder OpenPath(WString const& path) {
  CoreDocumentHolder document;
  OpenAs(path, [&] { *document.Receive() = RARuziv::OpenDocument(CorePathName(path).Get(), nullptr, {}, true); });
  return document;
}

// ---- With a password -----------------------------------------------------------------------------------------------

// What the engine asks while it opens an encrypted file.
class Authorization {
 public:
  // The password is kept by reference and must outlive this object, which the constructors of
  // CDocument ensure by using the object within one expression.
  Authorization(Password const& password, PermOperation operation) : password_(password), operation_(operation) {}

  // `open` gets the CoreAuthorizeProc and its data. `place` begins the message of a refusal.
  template <class Open>
  CoreDocumentHolder Run(ErrorTitle const& title, std::string const& place, Open&& open) {
    CoreDocumentHolder document;
    // The engine gets `this` as the data for Ask, so the object must stay where it is until the
    // opening is over.
    OpenAs(title,
           [&] { *document.Receive() = open(Core::MakeCallback(nullptr, reinterpret_cast<CoreProc>(Ask)), this); });
    // An error inside Ask was only stored there. It is reported before the status is looked at,
    // because a failed request leaves the status without meaning.
    if (error_ != EngineError::None) throw QuilleryError(error_, title);
    // The two unknown cases come before the test for a missing document; otherwise they would be
    // reported as a wrong password.
    if (status_ == PermStatus::UnknownObject) {
      throw Refusal(place + "Target object unknown for the permisson request.");
    }
    if (status_ == PermStatus::UnknownOperation) {
      throw Refusal(place + "Target operation unknown for the permission request.");
    }
    // No error and yet no document means that the request was answered but not granted.
    if (!document) {
      throw Coded<std::runtime_error>(EngineError::WrongPassword,
                                      place + "Invalid password. Document open request denied!");
    }
    return document;
  }

 private:
  // The engine calls this through a plain function pointer. Errors are therefore kept in error_
  // and signalled by the return value, and Run throws them once the engine has returned.
  static Bool16 Ask(CoreDoc document, void* data) {
    auto& self = *static_cast<Authorization*>(data);
    self.error_ = CatchCoreError([&] {
      self.status_ = RARuziv::RequestPermission(document, RARuziv::kDocumentObject, self.operation_,
                                                self.password_.Text().c_str());
    });
    // There are three answers: 0xFFFF for an error, 1 for a granted request and 0 for any other
    // status.
    return self.error_ != EngineError::None ? 0xFFFF : self.status_ == PermStatus::Granted;
  }

  Password const& password_;
  PermOperation const operation_;
  // It starts as Granted so that a file for which the engine never asks, such as one without
  // encryption, passes the status checks in Run.
  PermStatus status_ = PermStatus::Granted;
  EngineError error_ = EngineError::None;
};

// ---- From XPS ------------------------------------------------------------------------------------------------------

void PutInMap(CoreMap map, char const* key, WString const& text) {
  HXExtra::PutInMap(map, key, HXExtra::TextFromString(text.c_str(), TextFormat::Utf16Machine));
}

CoreDocumentHolder ConvertXps(WString const& path, WString const& settings) {
  std::error_code error;
  // The form with an error code does not throw, so a path that cannot be examined is refused in
  // the same way as a missing file or a folder.
  if (!std::filesystem::is_regular_file(WStringToString(settings), error)) {
    throw Coded<std::runtime_error>(EngineError::FileNotFound, "The specified .joboptions file does not exist!");
  }
  // One conversion runs at a time in the whole process. The mutex is recursive, so a thread that
  // comes here again while it converts does not block itself.
  static std::recursive_mutex onlyOne;
  std::lock_guard const lock(onlyOne);
  CoreHolder<HXExtra::DestroyMap> const map(HXExtra::CreateMap());
  PutInMap(map.Get(), "PDFSettingsLang", u"ENU");
  PutInMap(map.Get(), "PDFSettings", settings);
  if (!DOV2OZU::Start() || !BrioSupport::IsTableReady(CoreTable(Table::DOV2OZU))) {
    throw std::runtime_error("Error initializing XPS converter.");
  }
  // Locals go in reverse order: End runs first, then the map is destroyed, and the lock is
  // released last.
  ScopeGuard const end([] { DOV2OZU::End(); });
  CoreDocumentHolder document;
  DOV2OZU::ConvertXps(map.Get(), nullptr, CorePathName(path).Get(), nullptr, document.Receive(), nullptr);
  // The converter may return without an error and without a document, which counts as a failure
  // here.
  if (!document) throw InternalError("XPS to PDF conversion failed. No document was created.");
  return document;
}

// ---- Streams -------------------------------------------------------------------------------------------------------

ErrorTitle StreamTitle() { return ErrorTitle::Known(u"Error opening document"); }

template <class Open>
boost::intrusive_ptr<CDocumentImpl> OpenStream(CDotNetStreamFile* stream, Open&& open) {
  CoreFileHolder file;
  // Success is judged by the handle; the code is used only for the exception.
  EngineError const error =
      BrioSupport::OpenFile(GetStreamFileSys(), PathOf(stream), FileOpenMode::None, file.Receive());
  if (!file) throw QuilleryError(error, StreamTitle());
  boost::intrusive_ptr<CDocumentImpl> document = CDocumentImpl::For(open(file.Get()));
  // The engine reads from the file for as long as the document is open, so the document takes over
  // its ownership. Up to here the local holder closes it if `open` throws.
  document->file = std::make_shared<CoreFileHolder>(std::move(file));
  return document;
}

}  // namespace

CDocument::CDocument() : CDocument(CoreDocumentHolder(RARuziv::CreateDocument())) {}

CDocument::CDocument(WString const& path) : CDocument(OpenPath(path)) {
  // The path is recorded once opening has succeeded. Save compares with it to tell whether a
  // target is the document's own file.
  implementation_->SetOwnFile(CDocumentImpl::OwnFile(path));
}

// The path also begins the message of a refusal, as in "a.pdf: Invalid password. Document open
// request denied!".
CDocument::CDocument(WString const& path, Password const& password, PermOperation operation, bool repair)
    : CDocument(Authorization(password, operation)
                    .Run(path, WStringToString(path) + ": ", [&](CoreCallback authorize, void* data) {
                      return RARuziv::OpenDocumentWithPassword(CorePathName(path).Get(), nullptr, authorize, data,
                                                               repair);
                    })) {
  implementation_->SetOwnFile(CDocumentImpl::OwnFile(path));
}

CDocument::CDocument(WString const& path, CXPSConvertParams const& parameters)
    : CDocument(ConvertXps(path, parameters.PathToSettingsFile)) {
  // The path names the XPS file and not a PDF, so it is recorded as a source name instead of
  // through SetOwnFile.
  implementation_->SetSourceName(path);
}

CDocument::CDocument(CDotNetStreamFile* stream)
    : CDocument(OpenStream(
          stream, [](CoreFile file) { return CoreDocumentHolder(RARuziv::OpenDocumentFile(file, {}, true)); })) {}

CDocument::CDocument(CDotNetStreamFile* stream, Password const& password, PermOperation operation, bool repair)
    : CDocument(OpenStream(stream, [&](CoreFile file) {
        // A stream has no path to show, so the place is empty and a refusal begins with its own
        // text.
        return Authorization(password, operation).Run(StreamTitle(), {}, [&](CoreCallback authorize, void* data) {
          return RARuziv::OpenDocumentFileWithPassword(file, authorize, data, repair);
        });
      })) {}
