// Pictures as text is best recognised in them. Each knows where it lies in the one that the caller gave.
#pragma once

#include <allheaders.h>

#include <memory>
#include <utility>
#include <vector>

#include "ocr/plugin.h"

struct DestroyPix {
  void operator()(Pix* pix) const { pixDestroy(&pix); }
};
using PixHolder = std::unique_ptr<Pix, DestroyPix>;

struct Scan {
  PixHolder gray;  // null when there is nothing to see

  // In the given picture: its upper left corner, and a step of one of its own pixels to the right and down.
  OCRPoint corner{0, 0}, right{1, 0}, down{0, 1};

  double resolution = 300;  // pixels per inch, or what its letters would measure in a book
  bool hasLetters = true;   // as far as one can tell at a glance

  // With other pixels in the same place.
  Scan With(PixHolder pixels) const { return {std::move(pixels), corner, right, down, resolution, hasLetters}; }

  OCRPoint ToPicture(double h, double v) const {
    return {corner.h + h * right.h + v * down.h, corner.v + h * right.v + v * down.v};
  }
};

// Smaller when the picture is larger than Tesseract takes.
Scan ScanOf(ColorView const& picture);
Scan ScanOf(GrayView const& picture);

// Without shadows, with straight lines, and with letters of a good size.
Scan Prepared(Scan const& scan);

// The lines between columns of tables, black on white, and a little wider than they are.
PixHolder UprightLinesIn(Pix* gray, int resolution);

// What part of its letters, as far as one can tell at a glance, lies outside these boxes.
struct PixelBox {
  int left, top, width, height;
};
double ShareOutside(Scan const& scan, std::vector<PixelBox> const& boxes);

// The part of it, from its left to its right side, that has the most letters, as far as one can tell at a glance.
Scan StripWithLetters(Scan const& scan);

// By letters that rise above others or hang below them, as they do in Latin script. Takes a fiftieth of the time of
// reading it.
bool IsUpsideDown(Scan const& scan);

// Turned clockwise by so many quarters, 0 to 3.
Scan Turned(Scan const& scan, int quarters);
