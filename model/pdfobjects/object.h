// PDF objects as callers see them: a handle for each dictionary, array, number and so on. A change through one handle
// shows through all. A handle belongs to the document of its object and fails once either has gone.
//
//   std::unique_ptr<CPDFObject> value = MakePDFObject(owner, Qor::GetByKey(dictionary, "Kids"));  // a CPDFArray
#pragma once

#include <cstdint>
#include <memory>

#include "engine/api/qor.h"
#include "engine/api/raruziv_documents.h"
#include "framework/handles.h"
#include "framework/strings.h"

class CDocument;
class CPDFObject;
class CPDFObjectEnumProc;

// A handle of the object's kind (CPDFDict for a dictionary); null for the null object.
std::unique_ptr<CPDFObject> MakePDFObject(Container const& owner, QorObj object);

// The owner for whatever is made over an object: its document; where the thread knows none, `otherwise`; else the
// library.
Container ContainerForQorObj(QorObj object, Container const* otherwise = nullptr);

// The document of an object. Raises NoObjectStore or NoDocument when it is in none.
inline CoreDoc CoreDocumentOf(QorObj object) { return RARuziv::GetStoreDocument(Qor::GetStore(object)); }

// The place of a new object: in a document, or in that of another object.
struct ObjectPlace {
  ObjectPlace(CDocument const& document);
  ObjectPlace(CPDFObject const& sibling);

  Container owner;
  QorDoc store;
};

class CPDFObjectImpl : public Disposable {
 public:
  CPDFObjectImpl(Container const& owner, QorObj object)
      : Disposable(owner), object_(object), type_(Qor::TypeOf(object)) {}

  QorObj Object() const { return object_.Get(); }

 private:
  void Release() override { object_.Release(); }
  bool Valid() const override { return type_ != ObjectType::Null && Qor::TypeOf(Object()) == type_; }

  HeldHandle<QorObj> object_;
  ObjectType const type_;
};

class CPDFObject : public HasImplementation<CPDFObjectImpl> {
 public:
  CPDFObject(Container const& owner, QorObj object) : HasImplementation(owner, object) {}
  CPDFObject(CPDFObject const&) = default;
  virtual ~CPDFObject() = default;

  QorObj GetQorObj() const { return implementation_->Object(); }

  // Null when the thread knows no document of the object.
  std::unique_ptr<CDocument> GetDocument() const;

  // Number and generation belong to indirect objects only; asking a direct one throws.
  bool GetIndirect() const { return Qor::IsIndirect(GetQorObj()); }
  int32_t GetID() const;
  uint16_t GetGeneration() const;

  // A copy, indirect like this object unless told otherwise. Callers see it as a plain object, whatever its kind.
  CPDFObject Clone() const { return Clone(*this); }
  CPDFObject Clone(ObjectPlace const& target) const { return Clone(target, GetIndirect()); }
  CPDFObject Clone(ObjectPlace const& target, bool indirect) const;

  // Removes the object from its document. References to it read as null from then on.
  void Destroy() { Qor::Destroy(GetQorObj()); }

  // Whether both are the same container, or the same value.
  bool SameTypeEquals(CPDFObject const& other) const;
  CompareResult CompareTo(CPDFObject const& other) const;
  int32_t GetPDFHashValue() const { return Qor::GetHash(GetQorObj()); }

  // Key and value of a dictionary, index and item of an array.
  bool EnumPDFObjects(CPDFObjectEnumProc& procedure) const;

  WString ToString() const { return Describe(u"PDFObject"); }

 protected:
  WString Describe(char16_t const* kind, WString const& more = {}) const;
};

inline QorObj QorObjOf(CPDFObject const* object) { return object ? object->GetQorObj() : QorObj(); }
