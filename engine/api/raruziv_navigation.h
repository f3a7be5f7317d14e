// Actions, destinations, file specifications, bookmarks and page labels. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_navigation.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace RARuziv {

// ---- Actions --------------------------------------------------------------------------------------------------------

// Attached to nothing, with "S" only.
inline constexpr Slot<Table::RARuziv, 1, CoreAction(CoreDoc doc, Atom subtype)> CreateAction{};

// A go-to action in `doc`; `destinationDoc` must be the same document.
inline constexpr Slot<Table::RARuziv, 2,
                      CoreAction(CoreDoc doc, CoreViewDestination destination, CoreDoc destinationDoc)>
    CreateGoToAction{};

// A "Launch" or "GoToR" action. A file specification of another document is copied in.
inline constexpr Slot<Table::RARuziv, 3, CoreAction(CoreDoc doc, Atom subtype, CoreFileSpecification file)>
    CreateFileAction{};

// 1 for a dictionary with "S".
inline constexpr Slot<Table::RARuziv, 5, Bool16(CoreAction action)> IsActionValid{};
inline constexpr Slot<Table::RARuziv, 7, Bool16(CoreAction a, CoreAction b)> IsSameAction{};
inline constexpr Slot<Table::RARuziv, 6, Atom(CoreAction action)> GetActionSubtype{};
inline constexpr Slot<Table::RARuziv, 9, QorObj(CoreAction action)> GetActionObject{};

// The action of a dictionary.
inline constexpr Slot<Table::RARuziv, 10, CoreAction(QorObj object)> GetActionFromObject{};

// The "D" entry as it stands: array, name or string, for ResolveDestination. The null object when missing.
inline constexpr Slot<Table::RARuziv, 8, QorObj(CoreAction action)> GetActionDestination{};

// The null object when missing.
inline constexpr Slot<Table::RARuziv, 11, CoreFileSpecification(CoreAction action)> GetActionFile{};

// ---- Destinations ---------------------------------------------------------------------------------------------------

// An indirect array, so that later changes show wherever it is used. `fit` is a FitType; an unknown one raises
// BadDestination. Takes from `rect` the corner or edge that is top left on the rotated page.
inline constexpr Slot<Table::RARuziv, 215,
                      CoreViewDestination(CoreDoc doc, CorePage page, Atom fit, FixedRect const* rect, Fixed zoom,
                                          int32_t reserved)>
    CreateViewDestination{};

// 1 for an array whose page and fit type are good.
inline constexpr Slot<Table::RARuziv, 217, Bool16(CoreViewDestination destination)> IsViewDestinationValid{};

// `page` is -1 when it is none of the document. A number not given reads as kFixedNotGiven. A single coordinate fills
// both of its sides, left and right or top and bottom; on a page rotated by 90 or 270 degrees, "FitH" fills left and
// right, "FitV" top and bottom.
inline constexpr Slot<Table::RARuziv, 218,
                      void(CoreViewDestination destination, int32_t* page, Atom* fit, FixedRect* rect, Fixed* zoom)>
    GetViewDestination{};

// Resolves an array, a name, a string or a dictionary with "D". The null object when the document has no destination of
// that name. An array of another document gives a new one, to the page here that was copied from there; where none ever
// was, to the page of the same number.
inline constexpr Slot<Table::RARuziv, 271, CoreViewDestination(QorObj object, CoreDoc doc)> ResolveDestination{};

// Both answer the live array.
inline constexpr Slot<Table::RARuziv, 219, QorObj(CoreViewDestination destination)> GetViewDestinationObject{};
inline constexpr Slot<Table::RARuziv, 220, QorObj(CoreViewDestination destination)> GetViewDestinationArray{};

// ---- File specifications --------------------------------------------------------------------------------------------

// A dictionary with "F" and "UF". With a base the path is stored relative to it, else absolute.
inline constexpr Slot<Table::RARuziv, 533,
                      CoreFileSpecification(CoreDoc doc, CoreFileSystem const* fileSystem, CorePath path,
                                            CoreFileSystem const* baseFileSystem, CorePath base)>
    CreateFileSpecification{};

// 1 for a string or a dictionary that names a file.
inline constexpr Slot<Table::RARuziv, 257, Bool16(CoreFileSpecification file)> IsFileSpecificationValid{};

// "UF" before "F".
inline constexpr Slot<Table::RARuziv, 535, void(CoreFileSpecification file, CoreTextHandle path)>
    GetFileSpecificationPath{};
inline constexpr Slot<Table::RARuziv, 256, QorObj(CoreFileSpecification file)> GetFileSpecificationObject{};

// ---- The tree of bookmarks ------------------------------------------------------------------------------------------

// Always valid. A document without bookmarks gets a root, which enters the catalog with its first child.
inline constexpr Slot<Table::RARuziv, 82, CoreBookmark(CoreDoc doc)> GetBookmarkRoot{};

// 1 for a live bookmark, the root included.
inline constexpr Slot<Table::RARuziv, 48, Bool16(CoreBookmark bookmark)> IsBookmarkValid{};
inline constexpr Slot<Table::RARuziv, 62, Bool16(CoreBookmark a, CoreBookmark b)> IsSameBookmark{};
inline constexpr Slot<Table::RARuziv, 63, QorObj(CoreBookmark bookmark)> GetBookmarkObject{};

// The null object when there is none, here and for the next four.
inline constexpr Slot<Table::RARuziv, 49, CoreBookmark(CoreBookmark bookmark)> GetParentBookmark{};
inline constexpr Slot<Table::RARuziv, 50, CoreBookmark(CoreBookmark bookmark)> GetFirstChildBookmark{};
inline constexpr Slot<Table::RARuziv, 51, CoreBookmark(CoreBookmark bookmark)> GetLastChildBookmark{};
inline constexpr Slot<Table::RARuziv, 52, CoreBookmark(CoreBookmark bookmark)> GetNextBookmark{};
inline constexpr Slot<Table::RARuziv, 53, CoreBookmark(CoreBookmark bookmark)> GetPreviousBookmark{};
inline constexpr Slot<Table::RARuziv, 57, Bool16(CoreBookmark bookmark)> HasChildBookmarks{};

// 0 for the root and its children, one more for each level below.
inline constexpr Slot<Table::RARuziv, 54, int32_t(CoreBookmark bookmark)> GetBookmarkIndent{};

// Visible descendants, negative while closed, 0 without children.
inline constexpr Slot<Table::RARuziv, 43, int32_t(CoreBookmark bookmark)> GetBookmarkCount{};

// The first descendant, in reading order, with exactly that title; the null object when none. `depth`: BookmarkDepth.
inline constexpr Slot<Table::RARuziv, 547, CoreBookmark(CoreBookmark bookmark, CoreTextHandle title, int32_t depth)>
    FindBookmark{};

// ---- Making and moving bookmarks ------------------------------------------------------------------------------------

// The new last child.
inline constexpr Slot<Table::RARuziv, 545, CoreBookmark(CoreBookmark bookmark, CoreTextHandle title)>
    CreateChildBookmark{};

// The next sibling; raises for the root.
inline constexpr Slot<Table::RARuziv, 544, CoreBookmark(CoreBookmark bookmark, CoreTextHandle title)>
    CreateNextBookmark{};

// Moves `other`, with its children, before `bookmark`. Raises for itself, an ancestor, the root as `bookmark`, or
// another document.
inline constexpr Slot<Table::RARuziv, 44, void(CoreBookmark bookmark, CoreBookmark other)> AddPreviousBookmark{};

// The same, after `bookmark`.
inline constexpr Slot<Table::RARuziv, 45, void(CoreBookmark bookmark, CoreBookmark other)> AddNextBookmark{};

// The same, as last child of `bookmark`, which may be the root.
inline constexpr Slot<Table::RARuziv, 46, void(CoreBookmark bookmark, CoreBookmark other)> AddChildBookmark{};

// Takes it with its children out of the tree; it stays valid and can be added again.
inline constexpr Slot<Table::RARuziv, 47, void(CoreBookmark bookmark)> UnlinkBookmark{};

// Deletes it with everything below it; their handles go stale. Raises for the root.
inline constexpr Slot<Table::RARuziv, 41, void(CoreBookmark bookmark)> DestroyBookmark{};

// New last child with that title, holding copies of everything below `source`, which may be of another document.
inline constexpr Slot<Table::RARuziv, 546, void(CoreBookmark bookmark, CoreBookmark source, CoreTextHandle title)>
    AddBookmarkSubtree{};

// ---- Every bookmark -------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::RARuziv, 542, void(CoreBookmark bookmark, CoreTextHandle title)> GetBookmarkTitle{};
inline constexpr Slot<Table::RARuziv, 543, void(CoreBookmark bookmark, CoreTextHandle title)> SetBookmarkTitle{};

// The null object when there is none. A bookmark with only "Dest" answers a new go-to action, not stored anywhere.
inline constexpr Slot<Table::RARuziv, 60, CoreAction(CoreBookmark bookmark)> GetBookmarkAction{};

// Writes "A" and removes "Dest". An action of another document is copied in.
inline constexpr Slot<Table::RARuziv, 61, void(CoreBookmark bookmark, CoreAction action)> SetBookmarkAction{};

// Removes "A" and "Dest".
inline constexpr Slot<Table::RARuziv, 365, void(CoreBookmark bookmark)> RemoveBookmarkAction{};

// Whether its children are shown; 0 without children.
inline constexpr Slot<Table::RARuziv, 58, Bool16(CoreBookmark bookmark)> IsBookmarkOpen{};

// Corrects the counts above, too.
inline constexpr Slot<Table::RARuziv, 59, void(CoreBookmark bookmark, Bool16 open)> SetBookmarkOpen{};

// 0 when it has no color.
inline constexpr Slot<Table::RARuziv, 372, Bool16(CoreBookmark bookmark, CoreColorValueRecord* color)>
    GetBookmarkColor{};

// Stored as RGB, converted if need be.
inline constexpr Slot<Table::RARuziv, 373, void(CoreBookmark bookmark, CoreColorValueRecord const* color)>
    SetBookmarkColor{};
inline constexpr Slot<Table::RARuziv, 374, BookmarkFlags(CoreBookmark bookmark)> GetBookmarkFlags{};
inline constexpr Slot<Table::RARuziv, 375, void(CoreBookmark bookmark, BookmarkFlags flags)> SetBookmarkFlags{};

// ---- Page labels ----------------------------------------------------------------------------------------------------

// The label whose range holds the page, with the range's ends, both included. `last` is -1 without labels, or when
// there is no such page. Pages before the first label of a faulty file form a decimal range.
inline constexpr Slot<Table::RARuziv, 336, CorePageLabel(CoreDoc doc, int32_t page, int32_t* first, int32_t* last)>
    GetPageLabel{};

// Writes the label, at most `size` bytes and a NUL, cut between characters; answers the length. Without labels: the
// page number from 1. Empty when there is no such page.
inline constexpr Slot<Table::RARuziv, 342, int32_t(CoreDoc doc, int32_t page, char* buffer, int32_t size)>
    GetPageLabelText{};

// Index of the first page with that label text, -1 when none.
inline constexpr Slot<Table::RARuziv, 343, int32_t(CoreDoc doc, char const* label, int32_t length)> FindPageLabel{};

// Makes a label for SetPageLabel. `style` as GetLabelStyle answers it; an unknown one raises.
inline constexpr Slot<Table::RARuziv, 337,
                      CorePageLabel(CoreDoc doc, Atom style, char const* prefix, int32_t length, int32_t start)>
    CreatePageLabel{};

// Starts a range at the page; it ends before the next label.
inline constexpr Slot<Table::RARuziv, 338, void(CoreDoc doc, int32_t page, CorePageLabel label)> SetPageLabel{};

// Removes the label that starts there, if any.
inline constexpr Slot<Table::RARuziv, 339, void(CoreDoc doc, int32_t page)> RemovePageLabel{};

// "D", "R", "r", "A", "a", or "None" for a label without style.
inline constexpr Slot<Table::RARuziv, 333, Atom(CorePageLabel label)> GetLabelStyle{};

// NUL-terminated; belongs to the label. Length 0 without one.
inline constexpr Slot<Table::RARuziv, 334, char const*(CorePageLabel label, int32_t* length)> GetLabelPrefix{};

// Number of the range's first page, 1 when not given.
inline constexpr Slot<Table::RARuziv, 335, int32_t(CorePageLabel label)> GetLabelStart{};

}  // namespace RARuziv
