// Annotations.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

enum class AnnotationFlags : int32_t {  // How viewers treat an annotation.
  None = 0,                             // viewers show it, but do not print it
  Invisible = 0x001,                    // viewers that do not know its kind leave it out
  Hidden = 0x002,                       // neither shown nor printed
  Print = 0x004,                        // printed with the page
  NoZoom = 0x008,                       // its size stays the same at every zoom
  NoRotate = 0x010,                     // upright when the page is turned
  NoView = 0x020,                       // not shown, but perhaps printed
  ReadOnly = 0x040,                     // people cannot click or change it
  Locked = 0x080,                       // people cannot move or remove it
  ToggleNoView = 0x100,                 // NoView is reversed while the mouse is over it
  LockedContents = 0x200,               // people cannot change its text
};

// Kinds of annotations that have a class of their own. Those of any other kind are a plain `Annotation`.
namespace AnnotationSubtype {
inline constexpr char Line[] = "Line";            // a line, perhaps with arrows
inline constexpr char FreeText[] = "FreeText";    // text on the page
inline constexpr char Square[] = "Square";        // a rectangle
inline constexpr char Circle[] = "Circle";        // an ellipse
inline constexpr char Link[] = "Link";            // a link, which leads to a place or does something
inline constexpr char Polygon[] = "Polygon";      // a closed shape of straight lines
inline constexpr char PolyLine[] = "PolyLine";    // several straight lines, end to end
inline constexpr char Ink[] = "Ink";              // lines drawn by hand
inline constexpr char Highlight[] = "Highlight";  // text marked as with a highlighter
inline constexpr char Underline[] = "Underline";  // underlined text
inline constexpr char Redact[] = "Redact";        // a mark over what is to be removed for good
}  // namespace AnnotationSubtype

// The place of an annotation among those of its page. A negative number, or one past the end, is the last place.
namespace AnnotationPosition {
inline constexpr int32_t Last = -2;  // after all others, and so on top of them
}  // namespace AnnotationPosition

// How the border of an annotation is drawn. These are the names in PDF files.
namespace BorderStyle {
inline constexpr char Solid[] = "S";       // a solid line; the default
inline constexpr char Dashed[] = "D";      // a dashed line
inline constexpr char Bevelled[] = "B";    // as if raised from the page; drawn as a solid line
inline constexpr char Inset[] = "I";       // as if pressed into the page; drawn as a solid line
inline constexpr char Underlined[] = "U";  // a line at the bottom only; drawn as a solid line all around
}  // namespace BorderStyle

enum class LineEndingStyle : int32_t {  // What is drawn where a line ends.
  Square = 0,                           // a square, filled with `InteriorColor`
  Circle = 1,                           // a circle, filled with `InteriorColor`
  Diamond = 2,                          // a diamond, filled with `InteriorColor`
  OpenArrow = 3,                        // an arrow of two lines
  ClosedArrow = 4,                      // an arrow with a closed head, filled with `InteriorColor`
  Butt = 5,                             // a short line across
  ReverseOpenArrow = 6,                 // an arrow of two lines that points back
  ReverseClosedArrow = 7,               // an arrow with a closed head that points back, filled with `InteriorColor`
  Slash = 8,                            // a short line across that leans
  None = 9,                             // nothing
};

enum class LinkHighlightMode : int32_t {  // How a link looks while it is clicked.
  None = 0,     // it does not change; also read when the file does not say, and viewers then show `Invert`
  Invert = 1,   // its colors are reversed
  Outline = 2,  // its border is reversed
  Push = 3,     // as if pressed into the page
};

enum class TextAlign : int16_t {  // Where lines of text stand.
  Left = 0,                       // lines begin on the left
  Center = 1,                     // in the middle
  Right = 2,                      // lines end on the right
};

template <>
struct IsFlags<AnnotationFlags> : std::true_type {};
