// The pages of a document.
#include "page/page.h"

// The number is asked for on each call and not stored, so it follows every insertion and deletion.
int32_t CDocument::GetNumPages() const { return RARuziv::CountPages(GetCoreDocument()); }

CPage CDocument::GetPage(int32_t index) const { return CPage(*this, index); }
// The media box selects the constructor that makes a new page; GetPage uses the one that takes an
// index alone.
CPage CDocument::CreatePage(int32_t after, CRect const& mediaBox) { return CPage(*this, after, mediaBox); }

void CDocument::DeletePages(int32_t first, int32_t last) {
  RARuziv::DeletePages(GetCoreDocument(), first, last, nullptr, nullptr);
}

void CDocument::MovePage(int32_t after, int32_t page) { RARuziv::MovePage(GetCoreDocument(), after, page); }

// Here the range is a first page and a count, where DeletePages takes a first and a last page.
void CDocument::InsertPages(int32_t after, CDocument const& source, int32_t first, int32_t count, InsertFlags flags) {
  RARuziv::InsertPages(GetCoreDocument(), after, source.GetCoreDocument(), first, count, flags, nullptr, nullptr,
                       nullptr, nullptr);
}

// `start` counts in this document and `first` in the source; one count serves for both.
void CDocument::ReplacePages(int32_t start, CDocument const& source, int32_t first, int32_t count,
                             bool withAnnotations) {
  RARuziv::ReplacePages(GetCoreDocument(), start, source.GetCoreDocument(), first, count, withAnnotations, nullptr,
                        nullptr, nullptr, nullptr);
}

PageMode CDocument::GetPageMode() const { return RARuziv::GetPageMode(GetCoreDocument()); }
void CDocument::SetPageMode(PageMode mode) { RARuziv::SetPageMode(GetCoreDocument(), mode); }
