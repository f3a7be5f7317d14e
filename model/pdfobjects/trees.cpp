#include "pdfobjects/trees.h"

#include "document/document.h"
#include "pdfobjects/enumeration.h"

namespace {

struct Key {
  explicit Key(CPDFString const& string) : bytes(Qor::GetStringBytes(string.GetQorObj(), &length)) {}

  int32_t length = 0;
  char const* const bytes;
};

}  // namespace

CNameTree::CNameTree(CDocument const& document)
    : CNameTree(document, RARuziv::CreateNameTree(document.GetCoreDocument())) {}

std::unique_ptr<CPDFObject> CNameTree::Get(CPDFString const& string) const {
  Key const key(string);
  QorObj value;
  if (!RARuziv::GetName(GetCoreNameTree(), key.bytes, key.length, &value)) return nullptr;
  return MakePDFObject(implementation_->Owner(), value);
}

void CNameTree::Put(CPDFString const& key, CPDFObject const& value) {
  RARuziv::PutName(GetCoreNameTree(), key.GetQorObj(), value.GetQorObj());
}

void CNameTree::Remove(CPDFString const& string) {
  Key const key(string);
  RARuziv::RemoveName(GetCoreNameTree(), key.bytes, key.length);
}

void CNameTree::EnumEntries(CPDFObjectEnumProc& procedure) const {
  Container const owner = implementation_->Owner();
  PDFObjectEnumContext context{procedure, owner};
  RARuziv::EnumNames(GetCoreNameTree(), PDFObjectEnumAdapter, &context);
}

CPDFDict CNameTree::GetPDFDict() const {
  return {implementation_->Owner(), RARuziv::GetNameTreeObject(GetCoreNameTree())};
}

bool CNameTree::SameTypeEquals(CNameTree const& other) const {
  return this == &other || RARuziv::IsSameNameTree(GetCoreNameTree(), other.GetCoreNameTree());
}

CNumberTree::CNumberTree(CDocument const& document)
    : HasImplementation(document, RARuziv::CreateNumberTree(document.GetCoreDocument())) {}

std::unique_ptr<CPDFObject> CNumberTree::Get(int32_t key) const {
  QorObj value;
  if (!RARuziv::GetNumber(implementation_->Get(), key, &value)) return nullptr;
  return MakePDFObject(implementation_->Owner(), value);
}

void CNumberTree::Put(int32_t key, CPDFObject const& value) {
  RARuziv::PutNumber(implementation_->Get(), key, value.GetQorObj());
}

void CNumberTree::Remove(int32_t key) { RARuziv::RemoveNumber(implementation_->Get(), key); }

CPDFDict CNumberTree::GetPDFDict() const {
  return {implementation_->Owner(), RARuziv::GetNumberTreeObject(implementation_->Get())};
}

bool CNumberTree::SameTypeEquals(CNumberTree const& other) const {
  return this == &other || RARuziv::IsSameNumberTree(implementation_->Get(), other.implementation_->Get());
}
