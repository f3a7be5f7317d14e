// Pictures without the samples that lie in an area of the page.
//
//   QorObj const blanked = BlankImage(store, image, state.matrix, {area});
#pragma once

#include "engine/images/image.h"
#include "engine/redaction/letter_shadows.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/redacted_area.h"

// How much of a picture an area touches.
enum class Touched : uint8_t { Nothing, Some, All };
Touched TouchedOf(Matrix const& place, RedactedArea const& area);

struct MarkedText {
  RedactedArea const& area;
  std::vector<Polygon> cropped = {};  // what nobody sees of the picture, and goes as well
  // Letters of which the area covers the most go as a whole, since recognised words lie a little beside what the
  // picture shows, and so do the shadows of letters. Both have something for each part of the area, or none count.
  std::vector<TextInPart> const* texts = nullptr;
  std::vector<SeenLetters> const* letters = nullptr;
  bool isBlackClear = false;  // the picture is a part of a mask that lets nothing through where it is black
  bool isLowest = false;      // and that has nothing below it
};

// A new image, for one of which some is touched. Every sample there has the same value, with those of its masks, and
// nothing is left of what else the picture says about itself. Where nothing but paper is touched, as between the lines
// of a letterhead, the image itself. Null where all that is left is transparent.
QorObj BlankImage(QorDoc store, Image const& image, Matrix const& place, MarkedText const& marked);
