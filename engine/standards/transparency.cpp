#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/resource_walk.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/flattening/flattening.h"
#include "engine/standards/conforming.h"

// Pages that do not say in which colors they mix do so in those of the device. One stamp in inks would give all that it
// touches other colors than viewers show.
static void MixAsShown(Document& document) {
  for (QorObj const page : document.Part<Pages>().All()) {
    if (!IsNull(GetEntry(GetEntry(page, Names::Group), Names::CS))) continue;
    PutEntry(page, Names::Group, NewFromText("<</S/Transparency/CS/DeviceRGB>>"));
  }
}

// What nobody paints with is still there.
static void DropIdleParts(Document& document, int32_t firstPage, int32_t lastPage) {
  auto const drop = [](QorObj owner, std::initializer_list<Atom> keys) {
    for (Atom const key : keys) {
      if (HasEntry(owner, key)) RemoveEntry(owner, key);
    }
  };
  ResourceWalk rest;
  rest.content = [&](QorObj stream, QorObj) { drop(stream, {Names::Group}); };
  rest.take = [&](ResourceKind kind, QorObj object) {
    if (kind == ResourceKind::ExtGState) drop(object, {Names::SMask, Names::CA, Names::ca, Names::BM});
    return true;
  };
  rest.Run(document, firstPage, lastPage);
}

void RemoveTransparency(Document& document, Standard standard, ConversionOptions const& options) {
  FlatteningSettings settings;
  if (standard.IsForArchives() && IsForScreens(document, standard, options)) {
    MixAsShown(document);
    settings.keepsSpots = false;
  }
  settings.dropsGroups = true;
  constexpr double kMostDpi = 1200;
  auto const raise = [&](double& dpi) { dpi = std::clamp<double>(options.resolution, dpi, kMostDpi); };
  raise(settings.pictures.fineDpi);
  raise(settings.pictures.coarseDpi);
  FlattenTransparency(document, document.Part<Pages>().All(), settings);
  DropIdleParts(document, 0, document.Part<Pages>().Count() - 1);
}

void DropIdleTransparency(Document& document, std::vector<QorObj> const& pages) {
  bool const areOpaque =
      std::none_of(pages.begin(), pages.end(), [&](QorObj page) { return HasTransparency(document, page, true); });
  if (!areOpaque) return;
  for (QorObj const page : pages) {
    if (HasEntry(page, Names::Group)) RemoveEntry(page, Names::Group);
    int32_t const number = document.Part<Pages>().IndexOf(page);
    DropIdleParts(document, number, number);
  }
}
