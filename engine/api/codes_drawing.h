// Images of pages.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// The engine leaves RegenerateAppearances, ApplyCalibration and CmykOutputProfile to whoever calls it.
enum class DrawFlags : uint32_t {      // What is drawn, and how.
  None = 0,                            // everything is drawn, annotations included, over what the buffer holds
  ClearToPaper = 0x00000001,           // the buffer is filled with white first
  HideAnnotations = 0x00000002,        // annotations are left out
  ForPrinting = 0x00000004,            // the annotations and layers that are meant for paper are drawn
  RegenerateAppearances = 0x00000040,  // annotations without an appearance get one, which stays in the document
  ApplyCalibration = 0x00000080,       // no effect: colors without a profile mean those of the working spaces
  CmykOutputProfile = 0x00000100,      // no effect: page images in CMYK always have the library's own profile
  BlueGreenRed = 0x01000000,           // RGB pixels begin with blue
};

enum class SmoothFlags : uint32_t {  // What is drawn with smooth edges.
  None = 0,                          // all edges are jagged, which is fastest
  Text = 0x1,                        // letters
  LineArt = 0x2,                     // lines and areas
  Images = 0x4,                      // images that are enlarged or shrunk
};

enum class PixelFormat : uint32_t {  // What the bytes of a pixel are.
  Rgb24 = 0x00021808,                // three bytes: blue, green, red
  Argb32 = 0x0026200A,               // four bytes: blue, green, red, alpha
};

enum class RenderWarnings : uint32_t {  // Reasons why a page may not look as it was meant to.
  None = 0,                             // no reason is known
  FormNeedsAppearances = 0x1,           // the form wants viewers to draw its fields again
  RichTextWithoutAppearance = 0x2,      // an annotation has rich text, but does not say what it looks like
  AppearanceCannotBeGenerated = 0x4,    // an annotation has no appearance, and is of a kind that none can be made for
  FontSubstituted = 0x8,                // other fonts replace missing ones; this is known once the page has been drawn
};

// Reported under the name "VXKL".
enum class RenderStage : int32_t {  // How far the drawing of a page has come.
  Begin = 0,                        // nothing has been drawn yet
  Content = 1,                      // the content of the page is drawn
  Annotations = 2,                  // the annotations are drawn
  ColorConversion = 3,              // pixels are converted to the target's profile
  End = 9,                          // all of it has been drawn
};

// The thread's own smoothing (Quillery::SetSmoothing) has other bits than a drawing's.
enum class SmoothSwitches : uint32_t {
  None = 0,
  Text = 0x01,
  LineArt = 0x02,
  Images = 0x10,
};

template <>
struct IsFlags<DrawFlags> : std::true_type {};
template <>
struct IsFlags<SmoothFlags> : std::true_type {};
template <>
struct IsFlags<RenderWarnings> : std::true_type {};
template <>
struct IsFlags<SmoothSwitches> : std::true_type {};
