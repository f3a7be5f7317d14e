#include "engine/images/file_image.h"

#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/profile_space.h"
#include "engine/color/profiles.h"
#include "engine/images/new_image.h"
#include "engine/objects/arrays.h"

namespace {

// A profile of other colors than the samples have says nothing.
QorObj SpaceOf(QorDoc store, std::string const& profile, int components) {
  Ref<ColorSpace> space;
  if (!profile.empty()) Attempt([&] { space = SpaceOfProfile(store, OpenProfile(KeptBytes::Of(profile))); });
  if (!space || space->Components() != components) space = ColorSpace::Device(components);
  return space->Object();
}

void TurnLabIntoRgb(PlainPicture& picture) {
  size_t const count = size_t{picture.shape.width} * picture.shape.height, step = picture.shape.bits / 8;
  PictureBytes lab(3 * count);
  for (size_t i = 0; i < lab.size(); i++) lab[i] = picture.colors[i * step];
  picture.colors.resize(lab.size());
  picture.shape.bits = 8;
  IccTransform::Between(LabProfile(), BuiltInProfile(ProfileCode(ColorProfile::sRGB)),
                        RenderIntent::RelativeColorimetric, false)
      ->ConvertExactly(lab.data(), picture.colors.data(), count);
}

ImageEncoding EncodingOf(FilePicture::Kind kind, PictureShape const& shape) {
  if (kind != FilePicture::Kind::Tiff || shape.bits == 16)
    return {Names::FlateDecode};  // some undo LZW of words wrongly
  if (shape.bits == 1 && shape.components == 1) {
    QorObj const fax = NewFromText("<</K -1/EncodedByteAlign true>>");
    return {Names::CCITTFaxDecode, fax, fax};
  }
  FilterParameters parameters = RowPrediction(shape);
  parameters.predictor = 2;
  return {MakeAtom("LZWDecode"), NewParameters(parameters)};
}

QorObj NewImage(QorDoc store, QorObj entries, PictureBytes samples, PictureShape const& shape, FilePicture::Kind kind) {
  ImageEncoding const encoding = EncodingOf(kind, shape);
  if (encoding.filter == Names::FlateDecode) return NewImage(store, entries, std::move(samples), shape);
  std::string_view const data(reinterpret_cast<char const*>(samples.data()), samples.size());
  return NewImage(store, entries, RowsOf(std::make_unique<ViewReader>(data), shape), encoding);
}

QorObj SpaceOfPalette(QorDoc store, std::string const& palette) {
  if (palette.empty()) return ColorSpace::Device(3)->Object();
  auto const highest = static_cast<int32_t>(palette.size() / 3 - 1);
  return NewArray(
      store, Indirect::Yes,
      {NewName({}, Names::Indexed), NewName({}, Names::DeviceRGB), NewInteger({}, highest), NewString({}, palette)});
}

// Its samples as they are, indexes with their palette.
QorObj NewUnchangedImage(QorDoc store, FilePicture const& picture) {
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::ColorSpace, SpaceOfPalette(store, picture.palette));
  if (std::unique_ptr<RowReader> opacity = picture.OpacityRows()) {
    QorObj const gray = NewFromText("<</ColorSpace/DeviceGray>>");
    PutEntry(entries, Names::SMask, NewImage(store, gray, std::move(opacity), {Names::FlateDecode}));
  }
  return NewImage(store, entries, picture.ColorRows(), {Names::FlateDecode});
}

}  // namespace

QorObj NewImage(QorDoc store, FilePicture const& picture) {
  if (picture.kind == FilePicture::Kind::Bmp || picture.kind == FilePicture::Kind::Gif) {
    return NewUnchangedImage(store, picture);
  }
  int const mostBits = picture.kind == FilePicture::Kind::Png ? 8 : 16;
  bool const isPlain = picture.palette.empty() && picture.key.empty() && !picture.gamma && !picture.isLab &&
                       picture.shape.bits <= mostBits;
  QorObj const entries = NewDictionary({});
  if (picture.packed && isPlain) {
    int const components = picture.shape.components;
    PutEntry(entries, Names::ColorSpace, SpaceOf(store, picture.profile, components));
    if (picture.isInverted) PutEntry(entries, Names::Decode, NewFromText("[1 0 1 0 1 0 1 0]"));
    QorObj const parameters = picture.parameters.empty() ? QorObj() : NewFromText(picture.parameters);
    return NewImage(store, entries, *picture.packed(), picture.shape, {MakeAtom(picture.filter), parameters});
  }

  PlainPicture plain = ReadPlain(picture, mostBits);
  if (picture.isLab) TurnLabIntoRgb(plain);
  PutEntry(entries, Names::ColorSpace, SpaceOf(store, picture.isLab ? "" : picture.profile, plain.shape.components));
  if (!plain.opacity.empty()) {
    QorObj const gray = NewFromText("<</ColorSpace/DeviceGray>>");
    PictureShape const shape{plain.shape.width, plain.shape.height, 1, 8};
    PutEntry(entries, Names::SMask, NewImage(store, gray, std::move(plain.opacity), shape, picture.kind));
  }
  return NewImage(store, entries, std::move(plain.colors), plain.shape, picture.kind);
}
