// Pictures and gradients in device colors, for content whose resources give these no meaning, or another one: copies
// that say themselves what their colors are.
//
//   QorObj const shading = document.Part<ExplicitColors>().Of(old, *state.defaults);
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "engine/color/color_space.h"
#include "engine/document/document.h"
#include "engine/objects/watch.h"

class ExplicitColors : public DocumentPart {
 public:
  explicit ExplicitColors(Document& document) : store_(document.Store()) {}

  // An image, shading or pattern of the document in the spaces that stand for device colors where it comes from. All
  // who ask for the same get one copy; itself when it has no such colors.
  QorObj Of(QorObj object, DefaultSpaces const& defaults);

  // Inks stay as they are described, so that each has one description.
  Ref<ColorSpace> Of(Ref<ColorSpace> const& space, DefaultSpaces const& defaults);

 private:
  Ref<ColorSpace> Here(Ref<ColorSpace> const& space);
  QorObj WithEntry(QorObj object, Atom key, QorObj value);

  ObjectStore& store_;
  std::vector<std::pair<Ref<ColorSpace>, Ref<ColorSpace>>> spaces_;  // from anywhere, with what they are in this store
  struct Known {
    QorObj object;
    ObjectWatch original;
  };
  std::map<std::pair<uint64_t, uint64_t>, Known> copies_;  // by the original and what is new in it
};
