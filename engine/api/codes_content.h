// Page content and its elements.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine/api/flags.h"

enum class PaintOp : uint32_t {  // How a path is painted.
  None = 0,                      // not at all, as for a clip
  Stroke = 0x1,                  // along its lines
  Fill = 0x2,                    // inside, overlaps included (non-zero winding)
  EvenOddFill = 0x4,             // inside, where every second overlap is a hole; wins over Fill
};

enum class LineCap : int32_t {  // How lines end.
  Butt = 0,                     // right at the end point
  Round = 1,                    // with half a circle around the end point
  Square = 2,                   // with half a square beyond the end point
};

enum class LineJoin : int32_t {  // How lines meet.
  Miter = 0,                     // with a corner, up to the miter limit
  Round = 1,                     // with a part of a circle
  Bevel = 2,                     // with the corner cut off
};

enum class TextRenderMode : int32_t {  // What is done with letters. New ones clip only what has them in its `Clip`.
  Fill = 0,                            // they are filled; the default
  Stroke = 1,                          // their outlines are drawn
  FillStroke = 2,                      // they are filled, and their outlines are drawn
  Invisible = 3,                       // nothing is seen; the text can be found and copied
  FillClip = 4,                        // they are filled, and clip what follows
  StrokeClip = 5,                      // their outlines are drawn, and they clip what follows
  FillStrokeClip = 6,                  // they are filled, their outlines are drawn, and they clip what follows
  Clip = 7,                            // they only clip what follows
};

// Which fields of a text state are set.
enum class TextStateMarks : uint32_t {
  None = 0,
  CharacterSpacing = 0x01,
  WordSpacing = 0x02,
  RenderMode = 0x04,
  FontSize = 0x08,
  HScale = 0x10,
  TextRise = 0x20,
};

// Which fields of a graphic state are set.
enum class GraphicStateMarks : uint32_t {
  None = 0,
  FillColor = 0x003,
  StrokeColor = 0x00C,
  Dash = 0x010,
  Width = 0x020,
  MiterLimit = 0x040,
  Flatness = 0x080,
  LineCap = 0x100,
  LineJoin = 0x200,
  RenderIntent = 0x400,
};

enum class CloneFlags : uint32_t {  // What a copy of an element takes along.
  None = 0,                         // its graphic state, and the clip that it shares
  NoGraphicState = 0x1,             // only itself: painted in black, without a clip
  CopyClipping = 0x2,               // a clip of its own, which can be changed alone
};

// The element of a `Content` after which another one goes. `Text.AddRun` and `Clip.AddElement` insert before the index.
namespace ContentPosition {
inline constexpr int32_t First = -1;         // before all others; `Text.AddRun` and `Clip.AddElement` refuse it
inline constexpr int32_t Last = 0x7FFFFFFE;  // after all others; `Content.AddElement` refuses it: leave the index out
}  // namespace ContentPosition

// How colors mix with what is beneath them.
enum class BlendMode : int32_t {
  Compatible = 0,   // the same as Normal
  Normal = 1,       // the color covers what is beneath
  Multiply = 2,     // darker, as two slides over each other
  Screen = 3,       // lighter, as two slides from two projectors
  Difference = 4,   // the darker color is taken from the lighter one
  Darken = 5,       // the darker of both stays
  Lighten = 6,      // the lighter of both stays
  ColorDodge = 7,   // what is beneath gets brighter where the color is bright
  ColorBurn = 8,    // what is beneath gets darker where the color is dark
  Exclusion = 9,    // like Difference, with less contrast
  HardLight = 10,   // Multiply where the color is dark, Screen where it is light
  Overlay = 11,     // Multiply where the backdrop is dark, Screen where it is light
  SoftLight = 12,   // darker or lighter, as under a soft lamp
  Luminosity = 13,  // its brightness, with the hue and saturation beneath
  Hue = 14,         // its hue, with the saturation and brightness beneath
  Saturation = 15,  // its saturation, with the hue and brightness beneath
  Color = 16,       // its hue and saturation, with the brightness beneath
  Other = 17,       // any other mode of a document; setting it throws
};

// Names as PDF files spell them, by BlendMode.
inline constexpr std::string_view kBlendModeNames[] = {
    "Compatible", "Normal",    "Multiply", "Screen",    "Difference", "Darken", "Lighten",    "ColorDodge", "ColorBurn",
    "Exclusion",  "HardLight", "Overlay",  "SoftLight", "Luminosity", "Hue",    "Saturation", "Color"};

constexpr BlendMode BlendModeOf(std::string_view name) {
  int32_t mode = 0;
  while (mode < int32_t(BlendMode::Other) && kBlendModeNames[mode] != name) mode++;
  return BlendMode(mode);
}

enum class ElementType : int32_t {  // A kind of element.
  None = 0,                         // a null or stale handle
  Text = 1,
  Path = 2,
  Image = 3,
  Form = 4,
  PostScript = 5,
  Other = 6,
  Container = 12,
  Shading = 16,
  Group = 17,
  TextRun = 30,
};

// Each is followed by its coordinates.
enum class PathOperator : int32_t {
  MoveTo = 0,     // x y
  LineTo = 1,     // x y
  CurveTo = 2,    // x1 y1 x2 y2 x3 y3
  CurveToV = 3,   // x2 y2 x3 y3, from the current point
  CurveToY = 4,   // x1 y1 x3 y3, into the end point
  Rect = 5,       // x y width height
  ClosePath = 6,  // none
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

// What an index into a text counts.
enum class TextSelector : uint32_t {
  None = 0,
  Run = 0x01,
  Character = 0x02,
  InContentSpace = 0x04,  // added to a distance: not in the run's own space
  OwnSpace = 0x10,        // added to a box: without the run's matrix
};

template <>
struct IsFlags<PaintOp> : std::true_type {};
template <>
struct IsFlags<TextStateMarks> : std::true_type {};
template <>
struct IsFlags<GraphicStateMarks> : std::true_type {};
template <>
struct IsFlags<CloneFlags> : std::true_type {};
template <>
struct IsFlags<TextSelector> : std::true_type {};
