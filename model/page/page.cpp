/*
 * Creates or acquires pages and passes calls on them to the engine. Both constructors put the
 * engine's page into a CorePageHolder, and the other methods of CPage reach it through
 * GetCorePage. Boxes are converted between CRect and the engine's FixedRect on the way. GetContent
 * asks the document for permission before it hands out content.
 */
#include "page/page.h"

#include <stdexcept>

#include "content/content.h"
#include "engine/api/core.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/raruziv_layers.h"
#include "optionalcontent/context.h"

// An emptied holder passes as valid; what fails is a page still held whose object has become null.
bool CPageImpl::Valid() const { return !page_ || Qor::TypeOf(RARuziv::GetPageObject(page_.Get())) != ObjectType::Null; }

CPage::CPage(CDocument const& document, int32_t index)
    : HasImplementation(document, CorePageHolder(RARuziv::AcquirePage(document.GetCoreDocument(), index))) {}

CPage::CPage(CDocument const& document, int32_t after, CRect const& mediaBox)
    : HasImplementation(document, [&] {
        // The box needs a name here because CreatePage takes its address.
        FixedRect const box = mediaBox.ToCoreRect();
        return CorePageHolder(RARuziv::CreatePage(document.GetCoreDocument(), after, &box));
      }()) {}

int32_t CPage::GetPageNumber() const { return RARuziv::GetPageIndex(GetCorePage()); }

int32_t CPage::GetRotation() const { return RARuziv::GetRotation(GetCorePage()); }
// The remainder is taken before narrowing so that it fits 16 bits: 450 becomes 90, while -90 stays
// -90 because % keeps the sign.
void CPage::SetRotation(int32_t degrees) { RARuziv::SetRotation(GetCorePage(), int16_t(degrees % 360)); }

std::unique_ptr<CRect> CPage::GetBox(char const* name) const {
  FixedRect box;
  if (!RARuziv::GetPageBox(GetCorePage(), Core::MakeAtom(name), &box)) return nullptr;
  return std::make_unique<CRect>(box);
}

void CPage::SetBox(char const* name, CRect const* rect) {
  if (!rect) throw Refusal("Not currently possible to remove a box from a page");
  FixedRect const box = rect->ToCoreRect();
  RARuziv::SetPageBox(GetCorePage(), Core::MakeAtom(name), &box);
}

CRect CPage::GetBBox() const {
  FixedRect box;
  RARuziv::GetPageBounds(GetCorePage(), &box);
  return CRect(box);
}

CContent CPage::GetContent() const {
  CoreDoc const document = RARuziv::GetPageDocument(GetCorePage());
  PermStatus const status =
      RARuziv::RequestPermission(document, RARuziv::kDocumentObject, PermOperation::UsePageContent, nullptr);
  // Any status but Granted ends here, before a CContent is made.
  if (status != PermStatus::Granted) Core::Raise(EngineError::NotPermitted);
  return CContent(*this);
}

void CPage::UpdateContent() { PagePDEContent::WriteContent(GetCorePage(), 0); }

bool CPage::HasTransparency(bool withAnnotations) const {
  return RARuziv::HasTransparency(
      GetCorePage(), withAnnotations ? TransparencyScope::WithAnnotations : TransparencyScope::ContentOnly);
}

bool CPage::FlattenOptionalContent() {
  // With no context from the caller, the document's own decides what is hidden.
  CoreDoc const document = RARuziv::GetPageDocument(GetCorePage());
  return RARuziv::FlattenPageContent(GetCorePage(), RARuziv::GetDocumentContext(document));
}

bool CPage::FlattenOptionalContent(COptionalContentContext const& context) {
  return RARuziv::FlattenPageContent(GetCorePage(), context.GetCoreOCContext());
}

CPDFDict CPage::GetPDFDict() const { return {implementation_->Owner(), RARuziv::GetPageObject(GetCorePage())}; }
