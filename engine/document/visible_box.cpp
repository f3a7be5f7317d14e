#include "engine/document/visible_box.h"

#include "engine/document/pages.h"

Box VisibleBox(Document& document, QorObj page) {
  Pages& pages = document.Part<Pages>();
  std::optional<Box> const media = ReadBox(pages.Attribute(page, Names::MediaBox));
  std::optional<Box> const crop = ReadBox(pages.Attribute(page, Names::CropBox));
  Box const whole = media.value_or(Box{0, 0, 612, 792});
  Box const box = crop ? crop->Intersection(whole) : whole;
  return box.IsEmpty() ? whole : box;
}
