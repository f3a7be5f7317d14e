/*
 * Builds marked-content containers and groups and passes their content in and out. Elements fresh
 * from a create call are taken over as they are, while content that the engine merely lends gets a
 * reference of its own, so the CContent can outlive the container's handle.
 */
#include "content/container.h"

#include <stdexcept>

#include "framework/core_text.h"

namespace {

CoreReference<CoreElement> MakeContainer(Atom tag) {
  return CoreReference<CoreElement>(ZURIdidWrite::CreateContainer(tag, nullptr, false));
}

// Both setters pass here, so null is refused before the engine is called. To empty a container,
// give it a CContent without elements.
CoreContent Given(CContent const* content) {
  Require(content, "Attempt to set null Content");
  return content->GetCoreContent();
}

}  // namespace

CContainer::CContainer() : ElementKind(MakeContainer(Atom::None)) {}
CContainer::CContainer(WString const& tag) : ElementKind(MakeContainer(MakeAtom(tag))) {}

std::unique_ptr<CContent> CContainer::GetContent() const {
  return std::make_unique<CContent>(AddCoreReference(ZURIdidRead::GetContainerContent(GetPDEElement())));
}

void CContainer::SetContent(CContent const* content) {
  ZURIdidWrite::SetContainerContent(GetPDEElement(), Given(content));
}

WString CContainer::GetMarkedContentTag() const { return AtomToWString(ZURIdidRead::GetTag(GetPDEElement())); }
void CContainer::SetMarkedContentTag(WString const& tag) { ZURIdidWrite::SetTag(GetPDEElement(), MakeAtom(tag)); }

std::unique_ptr<CPDFDict> CContainer::GetPDFDict() const {
  QorObj properties;
  Bool16 isInline = 0;
  ZURIdidRead::GetProperties(GetPDEElement(), &properties, &isInline);
  // Without properties the object is no dictionary, which gives null. Whether they are inline
  // makes no difference here.
  if (Qor::TypeOf(properties) != ObjectType::Dictionary) return nullptr;
  return std::make_unique<CPDFDict>(ContainerForQorObj(properties), properties);
}

CGroup::CGroup() : ElementKind(CoreReference<CoreElement>(ZURIdidWrite::CreateGroup())) {}

std::unique_ptr<CContent> CGroup::GetContent() const {
  return std::make_unique<CContent>(AddCoreReference(ZURIdidRead::GetGroupContent(GetPDEElement())));
}

void CGroup::SetContent(CContent const* content) { ZURIdidWrite::SetGroupContent(GetPDEElement(), Given(content)); }
