/*
 * Reads and edits the list of elements in a content, and keeps track of who owns it. The content
 * of a page is borrowed from the engine and handed back in Release, while other content is held by
 * a reference. Elements come out through MakeElement with a reference added, so a handle stays
 * valid after its element is removed.
 */
#include "content/content.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "content/text.h"
#include "engine/api/page_pde_content.h"
#include "framework/core_text.h"
#include "optionalcontent/context.h"
#include "page/page.h"

namespace {

// Getter and setter both pass here, so a wrong name is refused even when the setter gets null to
// remove a space.
Atom DefaultSpaceAtom(WString const& name) {
  Require(name == u"DefaultRGB" || name == u"DefaultCMYK" || name == u"DefaultGray",
          "Default color space name must be DefaultRGB or DefaultCMYK or DefaultGray");
  return MakeAtom(name);
}

}  // namespace

// own_ stays null here, which is how Release knows that the content is the page's and must be
// given back.
CContentImpl::CContentImpl(Container const& page, CorePage corePage)
    : Disposable(page), content_(PagePDEContent::AcquireContent(corePage, 0)), page_(corePage) {}

// Clearing content_ keeps a second call from giving the page's content back twice. For content
// held by own_, dropping the reference is enough.
void CContentImpl::Release() {
  if (!own_ && content_) PagePDEContent::ReleaseContent(page_, content_);
  own_ = {};
  content_ = {};
}

CContent::CContent() : CContent(CoreReference<CoreContent>(ZURIdidWrite::CreateContent())) {}
CContent::CContent(CPage const& page) : HasImplementation(page, page.GetCorePage()) {}

std::unique_ptr<CElement> CContent::GetElement(int32_t index) const {
  return MakeElement(AddCoreReference(ZURIdidRead::GetElement(GetCoreContent(), index)));
}

void CContent::AddElement(CElement const& element) {
  ZURIdidWrite::InsertElement(GetCoreContent(), ContentPosition::Last, element.GetPDEElement());
}

void CContent::AddElement(CElement const& element, int32_t index) {
  Require(index >= ContentPosition::First && index <= GetNumElements(),
          "The index supplied for the element to be inserted is outside the range of the Content object.");
  ZURIdidWrite::InsertElement(GetCoreContent(), index, element.GetPDEElement());
}

void CContent::RemoveElement(int32_t index) { ZURIdidWrite::RemoveElement(GetCoreContent(), index); }

void CContent::AddPage(int32_t index, CDocument const& document, CPage const& page, CMatrix const* matrix,
                       std::vector<WString> const* names, int32_t flags, CRect const* box) {
  std::vector<Atom> atoms;
  if (names) {
    for (WString const& name : *names) atoms.push_back(MakeAtom(name));
    // The engine gets a bare pointer without a count, so the list ends with Atom::None. An empty
    // list thus still differs from null, which takes all content.
    atoms.push_back(Atom::None);
  }
  FixedMatrix const coreMatrix = matrix ? matrix->ToCoreMatrix() : FixedMatrix();
  FixedRect const coreBox = box ? box->ToCoreRect() : FixedRect();
  ZURIdidWrite::InsertPage(GetCoreContent(), index, RARuziv::GetObjectStore(document.GetCoreDocument()),
                           page.GetCorePage(), matrix ? &coreMatrix : nullptr, names ? atoms.data() : nullptr,
                           uint32_t(flags), box ? &coreBox : nullptr);
}

CRect CContent::GetBoundingBox() const {
  // Starts inside out, so that min and max let the first box replace it. Boxes from 10 to 50 and
  // from 30 to 90 across give 10 to 90.
  CRect all(FixedRect::Empty());
  auto const add = [&all](CRect const& box) {
    all.LLx = std::min(all.LLx, box.LLx), all.URx = std::max(all.URx, box.URx);
    all.LLy = std::min(all.LLy, box.LLy), all.URy = std::max(all.URy, box.URy);
  };
  CoreContent const content = GetCoreContent();
  FixedRect others = FixedRect::Empty();  // of which callers may ask after each one that they add
  for (int32_t i = 0, count = GetNumElements(); i < count; i++) {
    CoreElement const element = ZURIdidRead::GetElement(content, i);
    if (ZURIdidRead::GetElementType(element) == ElementType::Text) {
      CText const text(AddCoreReference(element));
      for (int32_t run = 0; run < text.GetNumberOfRuns(); run++) add(text.GetBoundingBoxForTextRun(run));
      continue;
    }
    FixedRect box = FixedRect::Empty();
    ZURIdidRead::GetBox(element, &box);
    others = {std::min(others.left, box.left), std::max(others.top, box.top), std::max(others.right, box.right),
              std::min(others.bottom, box.bottom)};
  }
  // With texts alone, others is still inside out and changes nothing.
  add(CRect(others));
  return all;
}

bool CContent::FlattenOptionalContent(COptionalContentContext const& context) {
  return ZURIdidWrite::FlattenOptionalContent(GetCoreContent(), context.GetCoreOCContext());
}

std::unique_ptr<CColorSpace> CContent::GetDefaultColorSpace(WString const& name) const {
  CoreColorSpace const space = ZURIdidRead::GetDefaultColorSpace(GetCoreContent(), DefaultSpaceAtom(name));
  return space ? MakeColorSpace(space) : nullptr;
}

void CContent::SetDefaultColorSpace(WString const& name, CColorSpace const* space) {
  Atom const atom = DefaultSpaceAtom(name);
  if (!space) return ZURIdidWrite::SetDefaultColorSpace(GetCoreContent(), atom, {});
  WString const family = space->GetName();
  // The count below would not catch these: Lab has three components like DefaultRGB, and Indexed
  // has one like DefaultGray.
  Require(family != u"Lab" && family != u"Indexed" && family != u"Pattern",
          "Color space may not be a Lab, Indexed or Pattern color space");
  int32_t const count = name == u"DefaultGray" ? 1 : name == u"DefaultRGB" ? 3 : 4;
  Require(space->GetNumComponents() == count, "Color space must have as many components as the colors it is for");
  auto const core = space->GetPDEColorSpace();
  ZURIdidWrite::SetDefaultColorSpace(GetCoreContent(), atom, core.Get());
}

WString CContent::ToString() const {
  return u"[ " + StringToWString(std::to_string(GetNumElements())) + u" elements ]";
}
