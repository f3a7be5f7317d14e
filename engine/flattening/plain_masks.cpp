#include "engine/flattening/plain_masks.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/painted_walk.h"
#include "engine/images/new_image.h"
#include "engine/images/remade_image.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"

namespace {

class MaskedImages : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  unsigned Wishes() const override { return PaintedWalk::Wishes() | kHidden; }
  std::string UseOf(GraphicState const& state) const override {
    return IsNull(state.effects->softMask) ? "" : "masked";
  }
  void TakeImage(ShownImage const& image) override {
    if (TypeOf(GetEntry(image.stream, Names::SMask)) != ObjectType::Stream) return;
    all[image.stream.value] = image.stream;
    if (!IsNull(image.given.effects->softMask)) inOthers.insert(image.stream.value);
  }

  std::map<uint64_t, QorObj> all;
  std::set<uint64_t> inOthers;  // those whose mask replaces one that the content has set
};

// What a soft mask says where each sample is yes or no: null where all are yes. Nothing where some say more.
std::optional<QorObj> PlainMask(QorDoc store, QorObj soft) {
  Image const image = Image::OfMask(soft);
  if (image.shape.components != 1 || image.isStencil || image.space->IsIndexed()) return {};
  auto const [low, high] = image.decode[0];
  if ((low != 0 || high != 1) && (low != 1 || high != 0)) return {};
  if (image.shape.bits == 1 && image.filter != ImageFilter::Jpx) {
    QorObj const mask = Copy(soft, store, Indirect::Yes);
    for (Atom const key : {Names::ColorSpace, Names::Matte}) RemoveEntry(mask, key);
    PutEntry(mask, Names::ImageMask, NewBoolean({}, true));
    PutEntry(mask, Names::Decode, NewFromText(low == 0 ? "[1 0]" : "[0 1]"));  // plain ones show where they have 0
    return mask;
  }
  std::unique_ptr<RowReader> const rows = WidenRows(image);
  PictureShape shape = rows->Shape();
  uint8_t const shown = low == 0 ? 255 : 0, hidden = 255 - shown;
  std::vector<uint8_t> row(shape.RowBytes());
  shape.bits = 1;
  PictureBytes bits;
  bool hidesSome = false;
  for (uint32_t y = 0; y < shape.height; y++) {
    EndIfCancelled(int64_t(row.size()));
    if (!rows->Next(row.data())) return {};
    bits.resize(bits.size() + shape.RowBytes(), 0);
    for (uint32_t x = 0; x < shape.width; x++) {
      if (row[x] == shown) continue;
      if (row[x] != hidden) return {};
      bits[bits.size() - shape.RowBytes() + x / 8] |= 0x80 >> x % 8;
      hidesSome = true;
    }
  }
  if (!hidesSome) return QorObj();
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::ImageMask, NewBoolean({}, true));
  return NewImage(store, entries, std::move(bits), shape);
}

}  // namespace

void MakeMasksPlain(Document& document, std::vector<QorObj> const& pages) {
  MaskedImages images(document);
  for (QorObj const page : pages) {
    images.RunPage(page);
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      ForEachLook(annotation, [&](Look const& look) { images.RunForm(look.form); });
      return true;
    });
  }
  std::map<uint64_t, std::optional<QorObj>> masks;  // by the soft ones, which pictures may share
  for (auto const& [handle, image] : images.all) {
    QorObj const soft = GetEntry(image, Names::SMask);
    auto const [place, isNew] = masks.emplace(soft.value, std::nullopt);
    if (isNew) Attempt([&, &mask = place->second] { mask = PlainMask(document.Store().Handle(), soft); });
    if (!place->second || (IsNull(*place->second) && images.inOthers.count(handle))) continue;
    if (IsNull(*place->second)) {
      RemoveEntry(image, Names::Mask);  // which the soft one replaced
    } else {
      PutEntry(image, Names::Mask, *place->second);
    }
    RemoveEntry(image, Names::SMask);
  }
}
