// A PDF document. It belongs to the thread that opened it; everything obtained from it ends with it.
//
//   CDocument const document(u"/tmp/in.pdf");
//   document.GetRoot().Get(u"Pages");
#pragma once

#include <memory>
#include <optional>

#include "engine/api/brio_support.h"
#include "framework/handles.h"
#include "framework/scope_guard.h"
#include "pdfobjects/dictionary.h"

class CDotNetStreamFile;
class CPDFObjectEnumProc;
struct CXPSConvertParams;

using CoreFileHolder = CoreHolder<BrioSupport::CloseFile>;

// One for each document of the engine that the thread has open, known by it.
class CDocumentImpl : public Disposable {
 public:
  // The one that there is, or a new one.
  static boost::intrusive_ptr<CDocumentImpl> For(CoreDocumentHolder document);

  // Null when the thread has not opened that document.
  static CDocumentImpl* Find(CoreDoc document);

  CDocumentImpl(Container const& library, CoreDocumentHolder document);

  CoreDoc CoreDocument() const { return document_.Get(); }

  std::optional<WString> fileName;  // of the file that it is saved to
  std::optional<WString> password;  // with which it was opened
  CoreFileHolder file;              // the caller's stream that it reads from

 private:
  void Release() override;

  CoreDocumentHolder document_;
  uint64_t const call_;  // that opened it
};

class CDocument : public HasImplementation<CDocumentImpl> {
 public:
  // ---- Making and opening one (opening.cpp) -------------------------------------------------------------------------

  CDocument();  // without pages

  explicit CDocument(WString const& path);

  // With a password that must permit the operation. Without `repair`, a damaged file is refused.
  CDocument(WString const& path, WString const& password, PermOperation operation, bool repair);

  // From an XPS file.
  CDocument(WString const& path, CXPSConvertParams const& parameters);

  // From a stream, which the document reads until it is closed.
  explicit CDocument(CDotNetStreamFile* stream);
  CDocument(CDotNetStreamFile* stream, WString const& password, PermOperation operation, bool repair);

  explicit CDocument(CoreDocumentHolder document) : CDocument(CDocumentImpl::For(std::move(document))) {}
  explicit CDocument(boost::intrusive_ptr<CDocumentImpl> implementation)
      : HasImplementation(std::move(implementation)) {}

  CoreDoc GetCoreDocument() const { return implementation_->CoreDocument(); }

  // ---- Its objects --------------------------------------------------------------------------------------------------

  CPDFDict GetRoot() const;  // the catalog

  // The indirect object of that number; null when there is none.
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;

  // All indirect objects, each without a value.
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure) const;
};

// Null when the thread has not opened that document.
std::unique_ptr<CDocument> FindDocument(CoreDoc document);
