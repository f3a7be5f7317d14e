// The graphic state, as the interpreter keeps it and sinks read it. Cheap to copy: "q" copies it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/api/codes.h"
#include "engine/base/geometry.h"
#include "engine/colour/color.h"
#include "engine/fonts/font.h"

struct Stroke {
  double width = 1;  // 0: as thin as the device can
  LineCap cap = LineCap::Butt;
  LineJoin join = LineJoin::Miter;
  double miterLimit = 10;
  double dashPhase = 0;
  std::shared_ptr<std::vector<double> const> dashes;  // null: solid
};

// A part of the clip. The clip is the intersection of all parts up to the first; null clips nothing.
struct ClipPart;
using Clip = std::shared_ptr<ClipPart const>;
struct ClipPart {
  Clip before;
  Path path;      // of "W"; empty where text clips
  Matrix matrix;  // the path's space to the outermost content's
  bool isEvenOdd = false;
  std::shared_ptr<Path const> text;  // outlines of the text that clips, in the outermost content's space
  Box box;                           // around the intersection, in that space
};

// What "gs" sets beyond lines and fonts; one for each setting, shared by all who have it.
struct Effects {
  double fillOpacity = 1, strokeOpacity = 1;
  BlendMode blendMode = BlendMode::Normal;
  bool alphaIsShape = false, textKnockout = true, strokeAdjust = false;
  bool fillOverprint = false, strokeOverprint = false;
  int overprintMode = 0;

  // Null: none. The mask's group is drawn where the state's matrix was when "gs" set it.
  struct SoftMask {
    QorObj dictionary;  // "SMask"
    Matrix matrix;
  };
  std::shared_ptr<SoftMask const> softMask;
  QorObj transfer;  // "TR2" or "TR"; null: none
};

struct TextState {
  Ref<Font> font;  // null until "Tf"
  double size = 0;
  double characterSpacing = 0, wordSpacing = 0;
  double scale = 1;  // of widths: "Tz" ÷ 100
  double leading = 0, rise = 0;
  TextRenderMode mode = TextRenderMode::Fill;
};

struct GraphicState {
  Matrix matrix;  // the current space to that of the outermost content, such as the page
  Clip clip;
  Color fill, stroke;  // DeviceGray black
  Stroke line;
  double flatness = 0;
  RenderIntent intent = RenderIntent::RelativeColorimetric;
  std::shared_ptr<Effects const> effects;  // never null
  TextState text;
};
