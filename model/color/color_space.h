// Color spaces as callers see them: a handle of the class that their family has.
//
//   std::unique_ptr<CColorSpace> const space = MakeColorSpace(record.space);  // a CCalRGBColorSpace
//   CColor const red(*space, {1, 0, 0});
//
// A space that callers make belongs to no document and can be used in all. One of a document ends with it.
#pragma once

#include <memory>

#include "engine/api/zuridid_write.h"
#include "framework/core_reference.h"
#include "framework/core_text.h"
#include "pdfobjects/object.h"

using CColorSpaceImpl = CoreReferenceImpl<CoreColorSpace>;

class CColorSpace : public HasImplementation<CColorSpaceImpl> {
 public:
  explicit CColorSpace(CoreReference<CoreColorSpace> space);
  CColorSpace(CColorSpace const&) = default;
  virtual ~CColorSpace() = default;

  WString GetName() const { return AtomToWString(GetNameAtom()); }  // of its family: "ICCBased"
  int32_t GetNumComponents() const { return ZURIdidRead::GetComponentCount(GetPDEColorSpace().Get()); }
  std::unique_ptr<CPDFObject> GetPDFObject() const;
  virtual WString ToString() const { return u"[ space = " + GetName() + u" ]"; }

  // Compares two spaces that are mere names; any other one differs even from itself.
  bool SameTypeEquals(CColorSpace const& other) const;

  // Whether the same components are the same color in both.
  bool HasSameColors(CColorSpace const& other) const;

  // ---- For the engine -----------------------------------------------------------------------------------------------

  virtual Atom GetNameAtom() const { return ZURIdidRead::GetFamily(GetPDEColorSpace().Get()); }
  virtual QorObj GetQorObj() const;  // its name or array
  virtual CoreReference<CoreColorSpace> GetPDEColorSpace() const { return AddCoreReference(implementation_->Get()); }

 protected:
  explicit CColorSpace(boost::intrusive_ptr<CColorSpaceImpl> implementation)
      : HasImplementation(std::move(implementation)) {}

  static Container OwnerOf(CoreColorSpace space);
  QorObj Item(int32_t index) const { return Qor::GetItem(GetQorObj(), index); }
  WString Describe(WString const& more) const { return u"[ " + GetName() + more + u" ]"; }
};

// Makes an object of the class of its family, over a reference of its own.
std::unique_ptr<CColorSpace> MakeColorSpace(CoreColorSpace space);

// Makes a space from a name or an array. Raises BadArgument for what is no color space, or contains itself.
std::unique_ptr<CColorSpace> MakeColorSpaceFromQorObj(QorObj object);

// The parameters are the family's record (zuridid_write.h).
template <class Record>
CoreReference<CoreColorSpace> CreateColorSpace(char const* family, Record const& record) {
  void const* const parameters = &record;
  return CoreReference<CoreColorSpace>(ZURIdidWrite::CreateColorSpace(Core::MakeAtom(family), &parameters));
}

// ---- Mere names -----------------------------------------------------------------------------------------------------

// A space without parameters: DeviceGray, DeviceRGB, DeviceCMYK, and for images also DeviceRGBA, Lab and LabA. Any
// thread may use it.
class CNamedColorSpace : public CColorSpace {
 public:
  // Another name fails when somebody asks for more than the name.
  explicit CNamedColorSpace(WString const& name);
  CNamedColorSpace(WString const& name, bool) : CNamedColorSpace(name) {}

  static CNamedColorSpace MakeDeviceGray() { return CNamedColorSpace(u"DeviceGray"); }
  static CNamedColorSpace MakeDeviceRGB() { return CNamedColorSpace(u"DeviceRGB"); }
  static CNamedColorSpace MakeDeviceCMYK() { return CNamedColorSpace(u"DeviceCMYK"); }
  static CNamedColorSpace MakeDeviceRGBA() { return CNamedColorSpace(u"DeviceRGBA"); }

  using CColorSpace::SameTypeEquals;
  bool SameTypeEquals(CNamedColorSpace const& other) const { return ToString() == other.ToString(); }
  WString ToString() const override;  // the name alone

  Atom GetNameAtom() const override { return MakeAtom(ToString()); }
  QorObj GetQorObj() const override;  // only of the first three
  CoreReference<CoreColorSpace> GetPDEColorSpace() const override;
};
