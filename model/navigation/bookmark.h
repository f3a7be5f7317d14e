// The items of a document's outline. Each handle names one, wherever it is moved; the tree itself lives in the
// document.
//
//   CBookmark chapter = document.GetBookmarkRoot().CreateNewChild(page, u"Kapitel 1");
#pragma once

#include <memory>

#include "engine/api/raruziv_navigation.h"
#include "framework/handles.h"
#include "framework/strings.h"

class CAction;
class CColor;
class CPage;
class CPDFDict;
class CViewDestination;

using CBookmarkImpl = CoreHandleImpl<CoreBookmark, RARuziv::IsBookmarkValid>;

class CBookmark : public HasImplementation<CBookmarkImpl> {
 public:
  CBookmark(Container const& document, CoreBookmark bookmark) : HasImplementation(document, bookmark) {}

  // ---- The tree: null where there is no such bookmark ---------------------------------------------------------------

  std::unique_ptr<CBookmark> GetParent() const { return Follow(RARuziv::GetParentBookmark); }
  std::unique_ptr<CBookmark> GetFirstChild() const { return Follow(RARuziv::GetFirstChildBookmark); }
  std::unique_ptr<CBookmark> GetLastChild() const { return Follow(RARuziv::GetLastChildBookmark); }
  std::unique_ptr<CBookmark> GetNext() const { return Follow(RARuziv::GetNextBookmark); }
  std::unique_ptr<CBookmark> GetPrevious() const { return Follow(RARuziv::GetPreviousBookmark); }
  bool HasChildren() const { return RARuziv::HasChildBookmarks(GetCoreBookmark()); }

  // 0 for the root and its children.
  int32_t GetIndent() const { return RARuziv::GetBookmarkIndent(GetCoreBookmark()); }
  // How many are shown below it; negative while it is closed.
  int32_t GetCount() const { return RARuziv::GetBookmarkCount(GetCoreBookmark()); }

  // The first one below with exactly that title, down to so many levels.
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title,
                                                    int32_t depth = BookmarkDepth::AllLevels) const;
  bool SameTypeEquals(CBookmark const& other) const;

  // ---- What it says and does ----------------------------------------------------------------------------------------

  WString GetTitle() const;
  void SetTitle(WString const& title);

  // A device color, kept as RGB; null when it has none. Null cannot be set.
  std::unique_ptr<CColor> GetColor() const;
  void SetColor(CColor const* color);

  BookmarkFlags GetFlags() const { return RARuziv::GetBookmarkFlags(GetCoreBookmark()); }
  void SetFlags(BookmarkFlags flags) { RARuziv::SetBookmarkFlags(GetCoreBookmark(), flags); }
  bool GetOpen() const { return RARuziv::IsBookmarkOpen(GetCoreBookmark()); }  // whether its children are shown
  void SetOpen(bool open) { RARuziv::SetBookmarkOpen(GetCoreBookmark(), open); }

  // Null when there is none. A destination without an action is read as an action that leads there.
  std::unique_ptr<CAction> GetAction() const;
  void SetAction(CAction const* action);  // null removes it

  std::unique_ptr<CViewDestination> GetViewDestination() const;  // of a go-to action; as MakeViewDestination
  CPDFDict GetPDFDict() const;
  WString ToString() const;

  // ---- Changing the tree --------------------------------------------------------------------------------------------
  // What is added moves there with everything below it. None may come below itself or into another document.

  CBookmark CreateNewChild(WString const& title);                     // the last one
  CBookmark CreateNewChild(CPage const& page, WString const& title);  // that leads to the top of the page
  CBookmark CreateNewSibling(WString const& title);                   // the next one
  void AddChild(CBookmark const& other) { RARuziv::AddChildBookmark(GetCoreBookmark(), other.GetCoreBookmark()); }
  void AddNextSibling(CBookmark const& other) { RARuziv::AddNextBookmark(GetCoreBookmark(), other.GetCoreBookmark()); }
  void AddPreviousSibling(CBookmark const& other) {
    RARuziv::AddPreviousBookmark(GetCoreBookmark(), other.GetCoreBookmark());
  }

  // A new last child with that title, and below it copies of what is below the other one, of any document.
  void AddSubtree(CBookmark const& other, WString const& title);

  void Unlink() { RARuziv::UnlinkBookmark(GetCoreBookmark()); }    // takes it out, to be added again
  void Destroy() { RARuziv::DestroyBookmark(GetCoreBookmark()); }  // with everything below it

  CoreBookmark GetCoreBookmark() const { return implementation_->Get(); }

 private:
  CoreDoc GetCoreDocument() const;
  CBookmark Make(CoreBookmark bookmark) const { return {implementation_->Owner(), bookmark}; }
  std::unique_ptr<CBookmark> MakeFound(CoreBookmark bookmark) const;

  template <class Slot>
  std::unique_ptr<CBookmark> Follow(Slot slot) const {
    return MakeFound(slot(GetCoreBookmark()));
  }
};
