// Destinations, actions, bookmarks, page labels and portfolios.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// How a destination fits its page into the window. These are the names in PDF files.
namespace FitType {
inline constexpr char XYZ[] = "XYZ";      // the window begins at `Left` and `Top`, with a zoom
inline constexpr char Fit[] = "Fit";      // the whole page fits into the window
inline constexpr char FitH[] = "FitH";    // the page fits by its width, and the window begins at `Top`
inline constexpr char FitV[] = "FitV";    // the page fits by its height, and the window begins at `Left`
inline constexpr char FitR[] = "FitR";    // the area between the four sides fits
inline constexpr char FitB[] = "FitB";    // the box around everything on the page fits
inline constexpr char FitBH[] = "FitBH";  // the box of `FitB` fits by its width, and the window begins at `Top`
inline constexpr char FitBV[] = "FitBV";  // the box of `FitB` fits by its height, and the window begins at `Left`
}  // namespace FitType

// Names of the actions that have a class of their own.
namespace ActionSubtype {
inline constexpr char GoTo[] = "GoTo";      // goes to a place in the document
inline constexpr char GoToR[] = "GoToR";    // goes to a place in another PDF file
inline constexpr char Launch[] = "Launch";  // opens a file of any kind
inline constexpr char URI[] = "URI";        // opens an address on the web
}  // namespace ActionSubtype

// How the title of a bookmark is set.
enum class BookmarkFlags : int32_t {
  None = 0,      // plain letters
  ITALIC = 0x1,  // italic letters
  BOLD = 0x2,    // bold letters
};

// How many levels of bookmarks are searched; 1 for the direct children alone.
namespace BookmarkDepth {
inline constexpr int32_t AllLevels = -1;  // all of them
}  // namespace BookmarkDepth

// How the pages of a range are numbered.
enum class PageLabelStyle : int32_t {
  Decimal = 0,       // 1, 2, 3
  UpperRoman = 1,    // I, II, III
  LowerRoman = 2,    // small ones: i, ii, iii
  UpperLetters = 3,  // A, B, C, and AA after Z
  LowerLetters = 4,  // small ones: a, b, c, and aa after z
  None = 5,          // no number, only the prefix
};

// What a field of a portfolio shows: its own value, or a property of the file.
enum class CollectionSchemaFieldSubtype : int32_t {
  Text = 0,          // a text of its own
  Date = 1,          // a date of its own
  Number = 2,        // a number of its own
  FileName = 3,      // the name of the file
  Description = 4,   // the description of the file
  ModDate = 5,       // when the file was changed
  CreationDate = 6,  // when the file was created
  Size = 7,          // the size of the file
};

// How viewers show the files of a portfolio.
enum class CollectionView : uint16_t {
  Details = 0,  // a table with a line for each file
  Tile = 1,     // small images
  Hidden = 2,   // hidden at first
};

// How viewers divide their window between a portfolio and a file in it.
enum class CollectionSplit : uint16_t {
  Unchanged = 0,   // as it was
  Horizontal = 1,  // one above the other
  Vertical = 2,    // side by side
  None = 3,        // only one of them is seen
};

template <>
struct IsFlags<BookmarkFlags> : std::true_type {};
