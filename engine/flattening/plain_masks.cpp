#include "engine/flattening/plain_masks.h"

#include <map>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/painted_walk.h"
#include "engine/images/image.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"

namespace {

class MaskedImages : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  unsigned Wishes() const override { return kImages | kInner | kHidden; }
  void TakeImage(ShownImage const& image) override {
    bool const isMasked = TypeOf(GetEntry(image.stream, Names::SMask)) == ObjectType::Stream;
    if (isMasked) all[image.stream.value] = image.stream;
  }

  std::map<uint64_t, QorObj> all;
};

// Null where it says more than yes or no.
QorObj PlainMask(QorDoc store, QorObj soft) {
  Image const image = Image::OfMask(soft);
  bool const hasBits = image.shape.components == 1 && image.shape.bits == 1 && image.filter != ImageFilter::Jpx;
  if (!hasBits || image.isStencil || image.space->IsIndexed() || HasEntry(soft, Names::Matte)) return {};
  auto const [low, high] = image.decode[0];
  if ((low != 0 || high != 1) && (low != 1 || high != 0)) return {};
  QorObj const mask = Copy(soft, store, Indirect::Yes);
  RemoveEntry(mask, Names::ColorSpace);
  PutEntry(mask, Names::ImageMask, NewBoolean({}, true));
  PutEntry(mask, Names::Decode, NewFromText(low == 0 ? "[1 0]" : "[0 1]"));  // plain ones show where they have 0
  return mask;
}

}  // namespace

void MakeMasksPlain(Document& document, std::vector<QorObj> const& pages) {
  MaskedImages images(document);
  for (QorObj const page : pages) {
    images.RunPage(page);
    EnumerateEntries(GetEntry(page, Names::Annots), [&](QorObj, QorObj annotation) {
      ForEachLook(annotation, [&](Look const& look) { images.RunForm(look.form); });
      return true;
    });
  }
  std::map<uint64_t, QorObj> masks;  // by the soft ones, which pictures may share
  for (auto const& [handle, image] : images.all) {
    QorObj const soft = GetEntry(image, Names::SMask);
    auto const [place, isNew] = masks.emplace(soft.value, QorObj());
    if (isNew) Attempt([&, &mask = place->second] { mask = PlainMask(document.Store().Handle(), soft); });
    if (IsNull(place->second)) continue;
    PutEntry(image, Names::Mask, place->second);
    RemoveEntry(image, Names::SMask);
  }
}
