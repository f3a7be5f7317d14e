#include "document/document.h"

#include "framework/library.h"
#include "pdfobjects/enumeration.h"

boost::intrusive_ptr<CDocumentImpl> CDocumentImpl::For(CoreDocumentHolder document) {
  if (CDocumentImpl* known = Find(document.Get())) return known;
  return Disposable::New<CDocumentImpl>(CurrentLibrary(), std::move(document));
}

CDocumentImpl* CDocumentImpl::Find(CoreDoc document) {
  if (!threadState) return nullptr;
  auto const found = threadState->documents.find(document);
  return found == threadState->documents.end() ? nullptr : found->second;
}

CDocumentImpl::CDocumentImpl(Container const& library, CoreDocumentHolder document)
    : Disposable(library), document_(std::move(document)), call_(CLibraryImpl::Current()->LastCall()) {
  threadState->documents[document_.Get()] = this;
}

void CDocumentImpl::Release() {
  threadState->documents.erase(document_.Get());
  ocrFonts.clear();
  struct Closed {
    std::shared_ptr<CoreFileHolder> file;
    CoreDocumentHolder document;  // goes first
  };
  auto closed = std::make_shared<Closed>(Closed{std::move(file), std::move(document_)});
  if (CLibraryImpl* library = CLibraryImpl::Current()) library->DestroyAfterUse(std::move(closed), call_);
}

std::unique_ptr<CDocument> FindDocument(CoreDoc document) {
  CDocumentImpl* const known = CDocumentImpl::Find(document);
  return known ? std::make_unique<CDocument>(known) : nullptr;
}

CPDFDict CDocument::GetRoot() const { return {*this, Qor::GetCatalog(RARuziv::GetObjectStore(GetCoreDocument()))}; }

std::unique_ptr<CPDFObject> CDocument::FindPDFObjectByID(int32_t number) const {
  return MakePDFObject(*this, Qor::FindByNumber(RARuziv::GetObjectStore(GetCoreDocument()), number));
}

bool CDocument::EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure) const {
  Container const owner = *this;
  PDFObjectEnumContext context{procedure, owner};
  return Qor::EnumIndirect(RARuziv::GetObjectStore(GetCoreDocument()), PDFObjectEnumAdapter, &context);
}
