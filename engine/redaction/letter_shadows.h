// Pictures that show letters of the page once more, a little beside their places, as the shadows of headlines do.
//
//   std::vector<SeenLetters> const letters = SeenLettersIn(document, page, area);
//   std::vector<std::optional<Polygon>> const shadows = ShadowsOf(letters, image, state.matrix);
#pragma once

#include <optional>
#include <vector>

#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/images/image.h"
#include "engine/redaction/redacted_area.h"

// To the space of a picture's samples, where each is a unit wide and high, the first one at 0, 0. None for a flat
// place.
std::optional<Matrix> ToSamples(Matrix const& place, PictureShape const& shape);

// What a page shows of its text in one part of an area.
struct SeenLetters {
  struct Letter {
    Ref<Font> font;
    FontCode code;
    Matrix glyph;  // from its space at size 1 to the page
  };
  std::vector<Letter> first;   // as many as nothing else looks like
  std::vector<Point> corners;  // around what each of them draws
  double height = 0;           // of the highest one
};

std::vector<SeenLetters> SeenLettersIn(Document& document, QorObj page, RedactedArea const& area);

// Where the picture shows the letters of each part, on the page. An empty place where it shows none, since it is the
// same all along them, as the shadow of a box is. Nothing where it cannot be told.
std::vector<std::optional<Polygon>> ShadowsOf(std::vector<SeenLetters> const& letters, Image const& image,
                                              Matrix const& place);
