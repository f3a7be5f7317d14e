// Transparent things that can be painted opaque and look the same, since all that lies beneath them has plain colors.
// On paper, or on one color, each gets the color that the two mix to; on more than that, a pattern that shows what lies
// beneath it in the mixed colors. Text and lines stay what they are.
//
//   OpaquePaints const paints = FindOpaquePaints(document, page, pageBox, colors);
//   auto const paint = paints.find(place);  // of a path, a text, a stencil, or a form
#pragma once

#include <map>
#include <optional>

#include "engine/content/paint_place.h"
#include "engine/flattening/mixing_colors.h"

// What takes the place of the thing's colors. A form has none: all that is in it has its own.
struct OpaquePaint {
  std::optional<Color> fill, stroke;
  bool coversAll = false;  // though it says that it overprints
};

using OpaquePaints = std::map<PaintPlace, OpaquePaint>;

OpaquePaints FindOpaquePaints(Document& document, QorObj page, Box const& pageBox, PageColors& colors);
