/*
 * Wraps the engine's color spaces in objects of the class for their family. MakeColorSpace looks
 * the family up in a table, and a space made from a name or array takes the same path once the
 * engine has created it. Most classes hold a counted engine handle. A named space holds just its
 * name, so it overrides what would read the handle and has the engine create a space when one is
 * asked for.
 */
#include "color/color_space.h"

#include <stdexcept>
#include <string_view>

#include "color/calibrated_spaces.h"
#include "color/special_spaces.h"
#include "framework/library.h"

namespace {

QorObj ObjectOf(CoreColorSpace space) {
  QorObj object;
  ZURIdidRead::GetColorSpaceObject(space, &object);
  return object;
}

template <class T>
std::unique_ptr<CColorSpace> Make(CoreColorSpace space) {
  return std::make_unique<T>(AddCoreReference(space));
}

// Takes the family name and nothing else from the handle, so the result adds no reference to the
// space.
std::unique_ptr<CColorSpace> MakeNamed(CoreColorSpace space) {
  return std::make_unique<CNamedColorSpace>(AtomToWString(ZURIdidRead::GetFamily(space)));
}

constexpr struct {
  std::string_view family;
  std::unique_ptr<CColorSpace> (*make)(CoreColorSpace space);
} kKinds[] = {
    {"DeviceGray", MakeNamed},
    {"DeviceRGB", MakeNamed},
    {"DeviceCMYK", MakeNamed},
    {"DeviceRGBA", MakeNamed},
    {"ICCBased", Make<CICCBasedColorSpace>},
    {"Separation", Make<CSeparationColorSpace>},
    {"DeviceN", Make<CDeviceNColorSpace>},
    {"Indexed", Make<CIndexedColorSpace>},
    {"CalGray", Make<CCalGrayColorSpace>},
    {"CalRGB", Make<CCalRGBColorSpace>},
    {"Lab", Make<CLabColorSpace>},
};

class CNamedColorSpaceImpl : public CColorSpaceImpl {
 public:
  // The handle stays empty and the name is the whole state; whatever reads the handle of the base
  // class must therefore be overridden.
  CNamedColorSpaceImpl(Container const& owner, WString name) : CoreReferenceImpl(owner, {}), name_(std::move(name)) {}

  WString const& Name() const { return name_; }

 private:
  WString const name_;
};

[[noreturn]] void Refuse(WString const& name) { throw Refusal("No support for color space: " + WStringToString(name)); }

}  // namespace

std::unique_ptr<CColorSpace> MakeColorSpace(CoreColorSpace space) {
  std::string_view const family = Core::GetAtomText(ZURIdidRead::GetFamily(space));
  for (auto const& kind : kKinds) {
    if (family == kind.family) return kind.make(space);
  }
  // A family outside the table still gets a working object, with the common methods and none of
  // its own.
  return Make<CColorSpace>(space);
}

std::unique_ptr<CColorSpace> MakeColorSpaceFromQorObj(QorObj object) {
  // Holds the new space until the return; the object made from it has added a reference by then,
  // or copied the name.
  CoreReference<CoreColorSpace> const space(ZURIdidWrite::CreateColorSpaceFromObject(&object));
  return MakeColorSpace(space.Get());
}

CColorSpace::CColorSpace(CoreReference<CoreColorSpace> space)
    : HasImplementation(OwnerOf(space.Get()), std::move(space)) {}

Container CColorSpace::OwnerOf(CoreColorSpace space) { return ContainerForQorObj(ObjectOf(space)); }

std::unique_ptr<CPDFObject> CColorSpace::GetPDFObject() const {
  QorObj const object = GetQorObj();
  return MakePDFObject(ContainerForQorObj(object), object);
}

QorObj CColorSpace::GetQorObj() const { return ObjectOf(implementation_->Get()); }

bool CColorSpace::SameTypeEquals(CColorSpace const& other) const {
  auto const isName = [](CColorSpace const& space) { return dynamic_cast<CNamedColorSpace const*>(&space) != nullptr; };
  return isName(*this) && isName(other) && ToString() == other.ToString();
}

bool CColorSpace::HasSameColors(CColorSpace const& other) const {
  // Goes through the virtual getter, so a named space takes part with an engine space made for
  // this call, which is released after the comparison.
  return ZURIdidRead::HaveSameColors(GetPDEColorSpace().Get(), other.GetPDEColorSpace().Get());
}

// ---- Mere names -----------------------------------------------------------------------------------------------------

CNamedColorSpace::CNamedColorSpace(WString const& name)
    : CColorSpace(Disposable::New<CNamedColorSpaceImpl>(CGlobal(), name)) {}

WString CNamedColorSpace::ToString() const { return WrappedSharedPtr<CNamedColorSpaceImpl>(implementation_)->Name(); }

QorObj CNamedColorSpace::GetQorObj() const {
  WString const name = ToString();
  // DeviceRGBA, Lab and LabA do get an engine space below, but a PDF file has no bare name for
  // them.
  if (name != u"DeviceGray" && name != u"DeviceRGB" && name != u"DeviceCMYK") Refuse(name);
  return Qor::NewName(GetLibraryTempStore(), false, WStringToString(name).c_str());
}

CoreReference<CoreColorSpace> CNamedColorSpace::GetPDEColorSpace() const {
  WString const name = ToString();
  for (char16_t const* known : {u"DeviceGray", u"DeviceRGB", u"DeviceCMYK", u"DeviceRGBA", u"Lab", u"LabA"}) {
    if (name == known) return CoreReference<CoreColorSpace>(ZURIdidWrite::CreateNamedColorSpace(MakeAtom(name)));
  }
  Refuse(name);
}
