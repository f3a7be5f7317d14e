// Pictures without the samples that lie in an area of the page.
//
//   QorObj const blanked = BlankImage(store, image, state.matrix, {area});
#pragma once

#include "engine/images/image.h"
#include "engine/redaction/letter_shadows.h"
#include "engine/redaction/redacted_area.h"

// How much of a picture an area touches.
enum class Touched : uint8_t { Nothing, Some, All };
Touched TouchedOf(Matrix const& place, RedactedArea const& area);

struct MarkedText {
  RedactedArea const& area;
  std::vector<Polygon> others = {};  // that go as well: what nobody sees of the picture, and printed words
  // How high the letters are that the page itself shows in each part of the area, and which these are. Where a picture
  // has their shadows, or has them once more, all of that goes. Both have something for each part, or none count.
  std::vector<double> const* heights = nullptr;
  std::vector<SeenLetters> const* letters = nullptr;
  bool isBlackClear = false;  // the picture is a part of a mask that lets nothing through where it is black
  bool isLowest = false;      // and that has nothing below it
};

// A new image, for one of which some is touched. Every sample there has the same value, with those of its masks, and
// nothing is left of what else the picture says about itself. Where nothing but paper is touched, as between the lines
// of a letterhead, the image itself. Null where all that is left is transparent.
QorObj BlankImage(QorDoc store, Image const& image, Matrix const& place, MarkedText const& marked);
