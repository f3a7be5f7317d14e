// The graphic state, as the interpreter keeps it and sinks read it. Cheap to copy, since "q" copies it.
#pragma once

#include <memory>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/color/color.h"
#include "engine/fonts/font.h"
#include "engine/objects/held_object.h"

// What paths and texts are painted with.
inline bool Fills(PaintOp paint) { return Has(paint, PaintOp::Fill) || Has(paint, PaintOp::EvenOddFill); }
inline bool Strokes(PaintOp paint) { return Has(paint, PaintOp::Stroke); }
inline bool Fills(TextRenderMode mode) { return static_cast<int>(mode) % 4 % 2 == 0; }  // half of them clip, too
inline bool Strokes(TextRenderMode mode) { return static_cast<int>(mode) % 4 == 1 || static_cast<int>(mode) % 4 == 2; }

// How lines are drawn, but for their color.
struct LineStyle {
  double width = 1;  // 0: as thin as the device can
  LineCap cap = LineCap::Butt;
  LineJoin join = LineJoin::Miter;
  double miterLimit = 10;
  double dashPhase = 0;
  std::shared_ptr<std::vector<double> const> dashes;  // null: solid
};

// A character of text that clips.
struct ClipGlyph {
  Ref<Font> font;
  FontCode code;
  Matrix matrix;  // of its glyph, at size 1, to the outermost content's space
};

// The clip is the intersection of all parts from the newest to the first; null clips nothing.
struct ClipPart;
using Clip = std::shared_ptr<ClipPart const>;
struct ClipPart {
  Clip before;
  Path path;      // nothing lies inside an empty one
  Matrix matrix;  // the path's space to the outermost content's
  bool isEvenOdd = false;
  std::vector<ClipGlyph> glyphs;  // text, in the place of the path
  Box box;                        // around the whole intersection, in the outermost content's space
  ~ClipPart();                    // without recursion, since clips can be many
};

class GivenEffects;

// What "gs" sets beyond lines, text and intent. Those that have the same share it.
struct Effects {
  double fillOpacity = 1, strokeOpacity = 1;
  BlendMode blendMode = BlendMode::Normal;
  bool alphaIsShape = false, textKnockout = true, strokeAdjust = false;
  bool fillOverprint = false, strokeOverprint = false;
  int overprintMode = 0;
  LastingObject softMask;  // its dictionary; null: none
  Matrix softMaskMatrix;   // the space in which it was set, to the outermost content's
  LastingObject transfer;  // null: none
  LastingObject halftone, blackGeneration, undercolorRemoval;  // null: those of the device
  LastingObject dictionary;                                    // that set all of this; null: none, or several did
  mutable std::shared_ptr<GivenEffects> given;                 // as callers have them, once one has asked
};

struct TextState {
  Ref<Font> font;  // null until "Tf"
  double size = 0;
  double characterSpacing = 0, wordSpacing = 0;
  double scale = 1;  // of widths
  double leading = 0, rise = 0;
  TextRenderMode mode = TextRenderMode::Fill;
};

struct GraphicState {
  Matrix matrix;  // the current space to that of the outermost content, such as the page
  Clip clip;
  Color fill, stroke;                             // DeviceGray black
  std::shared_ptr<DefaultSpaces const> defaults;  // null: none
  LineStyle line;
  double flatness = 0;
  Atom intent = Atom::None;
  std::shared_ptr<Effects const> effects;  // never null
  TextState text;
};
