// Draws pages into bitmaps.
//
//   PageDrawing drawing;
//   drawing.bitmap = {PageBitmap::Rgb, width, height, rowBytes, pixels};
//   drawing.matrix = …;  // from the page's space, before its rotation, to pixels, whose y runs down
//   DrawPage(document, page, drawing);
#pragma once

#include <functional>

#include "engine/api/codes_drawing.h"
#include "engine/base/geometry.h"
#include "engine/color/color_space.h"
#include "engine/content/paint_place.h"
#include "engine/document/document.h"
#include "engine/editing/appearances.h"

class SharedPictures;  // engine/render/pictures.h

struct PageBitmap {
  enum Format : uint8_t { Gray, Rgb, Bgr, Rgba, Cmyk, Inks } format = Rgb;  // of inks, 0 is none
  int width = 0, height = 0;
  size_t rowBytes = 0;
  uint8_t* pixels = nullptr;
  std::vector<Atom> inks = {};  // one byte for each, in this order; process inks by their names. "None" takes all spot
                                // inks that are not among them, which are mixed of process inks otherwise

  int Channels() const;
};

struct PageDrawing {
  PageBitmap bitmap;
  Matrix matrix;
  std::optional<Box> part;  // in the page's space: the rest stays as it is
  DrawFlags flags = DrawFlags::ClearToPaper;
  SmoothFlags smoothing = SmoothFlags::Text | SmoothFlags::LineArt | SmoothFlags::Images;
  bool areLinesAdjusted = false;
  bool isForPrint = false;      // pictures in place of the page's own things: their thin lines are as dark as others
  bool overprints = true;       // where the page says so, in CMYK and inks
  bool mixesAsPageSays = true;  // in the inks of its group; else in the bitmap's colors
  ColorOutput colors = {};      // without a profile: the working space
  CoreOCContext layers = {};    // null: the document's own state
  std::function<bool(PaintPlace const&)> draws = {};       // which of the page's own things; null: all
  std::function<bool(PaintPlace const&)> leavesClip = {};  // things that are seen whole, since others will clip them
  std::vector<Appearance> const* appearances = nullptr;    // in the place of those that the page has
  bool isPageThere = false;            // in the bitmap, on paper: annotations go upon it, which blend as on paper
  SharedPictures* pictures = nullptr;  // of all drawings of the page that have it
  std::function<void(RenderStage stage, double progress)> report = {};
};

// Raises Cancelled where a CancelScope around it says so.
void DrawPage(Document& document, QorObj page, PageDrawing const& drawing);
