#include "pdfobjects/object.h"

#include <stdexcept>
#include <string>

#include "document/document.h"
#include "framework/core_errors.h"
#include "pdfobjects/array.h"
#include "pdfobjects/dictionary.h"
#include "pdfobjects/enumeration.h"
#include "pdfobjects/stream.h"
#include "pdfobjects/values.h"

std::unique_ptr<CPDFObject> MakePDFObject(Container const& owner, QorObj object) {
  switch (Qor::TypeOf(object)) {
    case ObjectType::Null:
      return nullptr;
    case ObjectType::Integer:
      return std::make_unique<CPDFInteger>(owner, object);
    case ObjectType::Real:
      return std::make_unique<CPDFReal>(owner, object);
    case ObjectType::Boolean:
      return std::make_unique<CPDFBoolean>(owner, object);
    case ObjectType::Name:
      return std::make_unique<CPDFName>(owner, object);
    case ObjectType::String:
      return std::make_unique<CPDFString>(owner, object);
    case ObjectType::Dictionary:
      return std::make_unique<CPDFDict>(owner, object);
    case ObjectType::Array:
      return std::make_unique<CPDFArray>(owner, object);
    case ObjectType::Stream:
      return std::make_unique<CPDFStream>(owner, object);
  }
  return std::make_unique<CPDFObject>(owner, object);
}

Container ContainerForQorObj(QorObj object, Container const* otherwise) {
  QorDoc store;
  EngineError error = CatchCoreError([&] { store = Qor::GetStore(object); });
  if (error == EngineError::NoObjectStore) return CurrentLibrary();
  if (error != EngineError::None) RaiseAgain();

  CoreDoc document;
  error = CatchCoreError([&] { document = RARuziv::GetStoreDocument(store); });
  if (error != EngineError::None && error != EngineError::NoDocument) RaiseAgain();
  if (CDocumentImpl* known = CDocumentImpl::Find(document)) return *known;
  return otherwise ? *otherwise : CurrentLibrary();
}

ObjectPlace::ObjectPlace(CDocument const& document)
    : owner(document), store(RARuziv::GetObjectStore(document.GetCoreDocument())) {}

ObjectPlace::ObjectPlace(CPDFObject const& sibling)
    : owner(ContainerForQorObj(sibling.GetQorObj())), store(Qor::GetStore(sibling.GetQorObj())) {}

std::unique_ptr<CDocument> CPDFObject::GetDocument() const { return FindDocument(CoreDocumentOf(GetQorObj())); }

int32_t CPDFObject::GetID() const {
  if (!GetIndirect()) throw Refusal("Attempt to get an ID number for a direct PDFObject");
  return Qor::GetNumber(GetQorObj());
}

uint16_t CPDFObject::GetGeneration() const {
  if (!GetIndirect()) throw Refusal("Attempt to get a generation number for a direct PDFObject");
  return Qor::GetGeneration(GetQorObj());
}

CPDFObject CPDFObject::Clone(ObjectPlace const& target, bool indirect) const {
  return {target.owner, Qor::Copy(GetQorObj(), target.store, indirect)};
}

bool CPDFObject::SameTypeEquals(CPDFObject const& other) const {
  return this == &other || Qor::AreEqual(GetQorObj(), other.GetQorObj());
}

CompareResult CPDFObject::CompareTo(CPDFObject const& other) const {
  int32_t const order = Qor::Compare(GetQorObj(), other.GetQorObj());
  return order < 0 ? CompareResult::Less : order == 0 ? CompareResult::Equal : CompareResult::Greater;
}

bool CPDFObject::EnumPDFObjects(CPDFObjectEnumProc& procedure) const {
  Container const owner = implementation_->Owner();
  PDFObjectEnumContext context{procedure, owner};
  return Qor::EnumEntries(GetQorObj(), PDFObjectEnumAdapter, &context);
}

Bool16 PDFObjectEnumAdapter(QorObj key, QorObj value, void* data) {
  auto const& context = *static_cast<PDFObjectEnumContext*>(data);
  std::unique_ptr<CPDFObject> const keyObject = MakePDFObject(context.owner, key);
  std::unique_ptr<CPDFObject> valueObject;
  EngineError const error = CatchCoreError([&] { valueObject = MakePDFObject(context.owner, value); });
  // A damaged value must not hide those behind it. Whoever gets it by its key learns what is wrong.
  if (error != EngineError::None && error != EngineError::Damaged) RaiseAgain();
  return context.procedure.Call(keyObject.get(), valueObject.get());
}

WString CPDFObject::Describe(char16_t const* kind, WString const& more) const {
  std::string place = "Indirect=false";
  if (GetIndirect()) {
    place = "Indirect=true, ID=" + std::to_string(GetID()) + ", Generation=" + std::to_string(GetGeneration());
  }
  return u"[ " + (kind + (u": " + StringToWString(place))) + more + u" ]";
}
