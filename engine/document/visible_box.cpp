/*
 * Cuts the crop box to the media box, with 612 by 792 for a media box without area, and takes the
 * whole when nothing of the crop remains.
 */
#include "engine/document/visible_box.h"

#include "engine/document/pages.h"

namespace {

bool HasArea(Box const& box) { return box.Width() > 0 && box.Height() > 0; }

}  // namespace

Box VisibleBox(Document& document, QorObj page) {
  Pages& pages = document.Part<Pages>();
  auto const boxOf = [&](Atom key) { return ReadBox(pages.Attribute(page, key)).value_or(Box()); };
  Box const media = boxOf(Names::MediaBox), crop = boxOf(Names::CropBox);
  Box const whole = HasArea(media) ? media : Box{0, 0, 612, 792};
  Box const box = crop.Intersection(whole);
  return HasArea(box) ? box : whole;
}
