// The bookmarks and page labels of a document.
#include <algorithm>

#include "document/document.h"
#include "engine/api/core.h"
#include "navigation/bookmark.h"
#include "navigation/page_label.h"

CBookmark CDocument::GetBookmarkRoot() const { return {*this, RARuziv::GetBookmarkRoot(GetCoreDocument())}; }

// The search begins at the root that GetBookmarkRoot wraps, with depth handed on as given.
std::unique_ptr<CBookmark> CDocument::FindBookmark(WString const& title, int32_t depth) const {
  return GetBookmarkRoot().FindDescendentBookmark(title, depth);
}

// ---- Page labels ----------------------------------------------------------------------------------------------------

std::vector<CPageLabel> CDocument::GetPageLabels() const {
  CoreDoc const document = GetCoreDocument();
  std::vector<CPageLabel> labels;
  // Each call takes a page and gives back the first and last page of the range around it. With
  // ranges from pages 0 and 4 in a document of 10 pages, the calls give 0 to 3, then 4 to 9; the
  // call for page 10 ends the loop.
  for (int32_t first = 0, last;; first = last + 1) {
    CorePageLabel const label = RARuziv::GetPageLabel(document, first, &first, &last);
    if (last == -1) return labels;
    int32_t length = 0;
    char const* const prefix = RARuziv::GetLabelPrefix(label, &length);
    labels.emplace_back(first, PageLabelStyleFromName(Core::GetAtomText(RARuziv::GetLabelStyle(label))),
                        StringToWString({prefix, size_t(length)}), RARuziv::GetLabelStart(label));
    // The end is inclusive: the next range is looked up at last + 1.
    labels.back().EndPageIndex = last;
  }
}

void CDocument::SetPageLabels(std::vector<CPageLabel> const& labels) {
  CoreDoc const document = GetCoreDocument();
  // Whatever may be refused comes first, so that the old labels are then still there.
  std::vector<CorePageLabel> made;
  for (CPageLabel const& label : labels) {
    bool const isPage = label.StartPageIndex >= 0 && label.StartPageIndex < GetNumPages();
    if (!isPage) Core::Raise(EngineError::BadPage);
    std::string const prefix = WStringToString(label.Prefix);
    // The order of the labels is kept, so that made[i] belongs to labels[i] in the last loop.
    made.push_back(RARuziv::CreatePageLabel(document, Core::MakeAtom(PageLabelStyleName(label.NumberStyle)),
                                            prefix.data(), int32_t(prefix.size()), label.FirstNumberInRange));
  }
  // The old ranges are collected in full before the first is removed, so removing them cannot
  // disturb the walk in GetPageLabels.
  std::vector<CPageLabel> const old = GetPageLabels();
  std::for_each(old.rbegin(), old.rend(),
                [&](CPageLabel const& label) { RARuziv::RemovePageLabel(document, label.StartPageIndex); });
  for (size_t i = 0; i < made.size(); i++) RARuziv::SetPageLabel(document, labels[i].StartPageIndex, made[i]);
}

WString CDocument::FindLabelForPageNum(int32_t page) const {
  char text[256];
  // The engine is offered 255 of the 256 bytes, and the text is taken by the length it returns,
  // not by a terminator.
  int32_t const length = RARuziv::GetPageLabelText(GetCoreDocument(), page, text, sizeof text - 1);
  return StringToWString({text, size_t(length)});
}

int32_t CDocument::FindPageNumForLabel(WString const& label) const {
  std::string const text = WStringToString(label);
  return RARuziv::FindPageLabel(GetCoreDocument(), text.data(), int32_t(text.size()));
}
