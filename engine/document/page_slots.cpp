// Pages: finding and changing them, and what needs no look at their content.
#include <algorithm>

#include "engine/api/raruziv_documents.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"

namespace {

// ---- Boxes ----------------------------------------------------------------------------------------------------------

Atom const kBoxes[] = {Names::MediaBox, Names::CropBox, Names::BleedBox, Names::TrimBox, Names::ArtBox};

// Keeps callers from reading or writing other entries of the page through the functions for boxes.
void CheckBoxName(Atom name) {
  if (std::find(std::begin(kBoxes), std::end(kBoxes), name) == std::end(kBoxes)) Fail(EngineError::BadArgument);
}

QorObj NewBox(QorDoc store, FixedRect const* rect) {
  if (!rect) Fail(EngineError::BadArgument);
  // Corners may come in either order: left 200 and right 100 become 100 and 200. The braces
  // matter, since minmax of a list returns values, while with two arguments it would return
  // references to temporaries that are gone after this line.
  auto const [left, right] = std::minmax({FromFixed(rect->left), FromFixed(rect->right)});
  auto const [bottom, top] = std::minmax({FromFixed(rect->bottom), FromFixed(rect->top)});
  return NewBox(store, Box{left, bottom, right, top});
}

std::optional<Box> FindBox(Page& page, Atom name) {
  // No name asks for the part of the page that is seen, which is worked out rather than read from
  // one entry.
  if (name == Atom::None) return VisibleBox(page.document, page.object);
  CheckBoxName(name);
  // In PDF, pages inherit only these two boxes from the nodes above them. The others are looked
  // for in the page alone, and a missing one is not replaced by the crop box.
  bool const isInherited = name == Names::MediaBox || name == Names::CropBox;
  return ReadBox(isInherited ? page.document.Part<Pages>().Attribute(page.object, name) : GetEntry(page.object, name));
}

Bool16 GetBox(Page& page, Atom name, FixedRect* rect) {
  std::optional<Box> const box = FindBox(page, name);
  if (!box) return 0;
  // Callers may pass null just to learn whether there is such a box. When there is none, their
  // rectangle stays untouched.
  if (rect) *rect = {ToFixed(box->left), ToFixed(box->top), ToFixed(box->right), ToFixed(box->bottom)};
  return 1;
}

// ---- Rotation -------------------------------------------------------------------------------------------------------

int16_t Rotation(Page& page) { return static_cast<int16_t>(page.document.Part<Pages>().Rotation(page.object)); }

void SetRotation(Page& page, int16_t degrees) {
  if (degrees % 90) Fail(EngineError::BadArgument, "Pages are turned by multiples of 90 degrees.");
  // The remainder of a negative number is negative in C++, so a full turn is added before the
  // second one: -90 becomes 270, and 450 becomes 90.
  PutEntry(page.object, Names::Rotate, NewInteger(page.document.Store().Handle(), (degrees % 360 + 360) % 360));
}

// ---- Changing the document's pages ----------------------------------------------------------------------------------

CorePage CreatePage(Document& document, int32_t after, FixedRect const* mediaBox) {
  Pages& pages = document.Part<Pages>();
  int32_t const index = IndexAfter(pages, after);
  QorDoc const store = document.Store().Handle();
  // Made before the page, so that a missing rectangle fails before the document gets a new object.
  QorObj const box = NewBox(store, mediaBox);
  QorObj const page = NewDictionary(store, Indirect::Yes);
  PutEntry(page, Names::MediaBox, box);
  // An empty dictionary of its own keeps the page from inheriting resources from the nodes above
  // it.
  PutEntry(page, Names::Resources, NewDictionary(store));
  pages.Insert(index, {page});
  return pages.Acquire(index);
}

}  // namespace

void FillPageSlots() {
  Fill(RARuziv::CountPages, [](CoreDoc doc) {
    Pages& pages = Document::Of(doc).Part<Pages>();
    pages.Has(pages.Count() - 1);  // whoever counts up to the number shall find them all
    // Asked again instead of reusing the number from before the call to Has.
    return pages.Count();
  });
  Fill(RARuziv::AcquirePage, [](CoreDoc doc, int32_t index) {
    Pages& pages = Document::Of(doc).Part<Pages>();
    return pages.Acquire(IndexOfNumber(pages, index));
  });
  Fill(RARuziv::ReleasePage, [](CorePage handle) {
    // A handle that belongs to no page is ignored here, where Page::Of is not used.
    if (Page* const page = Page::Find(handle)) page->document.Part<Pages>().Release(handle);
  });
  Fill(RARuziv::CreatePage, [](CoreDoc doc, int32_t after, FixedRect const* mediaBox) {
    return CreatePage(Document::Of(doc), after, mediaBox);
  });
  Fill(RARuziv::GetPageDocument, [](CorePage page) { return Page::Of(page).document.Handle(); });
  Fill(RARuziv::GetPageIndex, [](CorePage handle) {
    Page& page = Page::Of(handle);
    // The last known index goes along as a hint of where to look, and the answer is kept for the
    // next time.
    page.index = page.document.Part<Pages>().IndexOf(page.object, page.index);
    return page.index;
  });
  Fill(RARuziv::GetPageObject, [](CorePage handle) {
    Page const* const page = Page::Find(handle);
    // Null for a handle without a page.
    return page ? page->object : QorObj();
  });
  Fill(RARuziv::GetPageResources, [](CorePage handle) {
    Page& page = Page::Of(handle);
    // Resources may be inherited, so this can be a dictionary that other pages use too; changing
    // it changes them as well.
    return page.document.Part<Pages>().Attribute(page.object, Names::Resources);
  });

  Fill(RARuziv::GetPageBox, [](CorePage page, Atom name, FixedRect* box) { return GetBox(Page::Of(page), name, box); });
  Fill(RARuziv::SetPageBox, [](CorePage handle, Atom name, FixedRect const* box) {
    Page& page = Page::Of(handle);
    // Here a name is required, unlike in GetPageBox: the visible box is no entry that could be
    // written.
    CheckBoxName(name);
    // Goes into the page itself even if the box was inherited so far, so other pages keep theirs.
    PutEntry(page.object, name, NewBox(page.document.Store().Handle(), box));
  });
  Fill(RARuziv::GetRotation, [](CorePage page) { return Rotation(Page::Of(page)); });
  Fill(RARuziv::SetRotation, [](CorePage page, int16_t degrees) { SetRotation(Page::Of(page), degrees); });
}
