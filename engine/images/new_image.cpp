#include "engine/images/new_image.h"

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/objects/arrays.h"
#include "engine/objects/import.h"
#include "engine/objects/plain_data.h"

namespace {

// As PostScript has it: what the usual tables of quantisation are multiplied by.
int QualityOf(QorObj how) {
  double const factor = HasEntry(how, Names::QFactor) ? GetDouble(GetEntry(how, Names::QFactor)) : 0.5;
  if (!(factor > 0)) return 100;
  return std::clamp(static_cast<int>((factor <= 1 ? 100 - 50 * factor : 50 / factor) + 0.5), 1, 100);
}

std::string Encode(ImageFilter filter, RowReader& rows, ImageEncoding const& encoding) {
  TextWriter target;
  PictureShape const& shape = rows.Shape();
  switch (filter) {
    case ImageFilter::Dct:
      encoding.style ? WriteJpeg(rows, *encoding.style, target) : WriteJpeg(rows, QualityOf(encoding.how), target);
      break;
    case ImageFilter::Jpx:
      return WriteJpeg2000(rows, QualityOf(encoding.how), encoding.size);
    case ImageFilter::CcittFax: {
      if (shape.components != 1 || shape.bits != 1) Fail(EngineError::BadArgument);
      FaxParameters parameters = FaxParametersOf(encoding.parameters);
      parameters.columns = shape.width;
      parameters.rows = shape.height;
      WriteFax(rows, parameters, target);
      break;
    }
    default:
      Refuse("Encoding with " + std::string(NameOf(filter)));
  }
  return std::move(target.text);
}

void Describe(QorObj entries, PictureShape const& shape, ImageEncoding const& encoding) {
  auto const put = [&](Atom key, uint32_t value) {
    PutEntry(entries, key, NewInteger({}, static_cast<int32_t>(std::min<uint32_t>(value, INT32_MAX))));
  };
  PutEntry(entries, Names::Type, NewName({}, Names::XObject));
  PutEntry(entries, Names::Subtype, NewName({}, Names::Image));
  put(Names::Width, shape.width);
  put(Names::Height, shape.height);
  put(Names::BitsPerComponent, shape.bits);
  RemoveEntry(entries, Names::Filter);
  RemoveEntry(entries, Names::DecodeParms);
  if (encoding.filter == Atom::None) return;
  PutEntry(entries, Names::Filter, NewName({}, encoding.filter));
  bool const isFax = encoding.filter == Names::CCITTFaxDecode;
  if (IsNull(encoding.parameters) && !isFax) return;
  QorObj const parameters =
      IsNull(encoding.parameters) ? NewDictionary({}) : Copy(encoding.parameters, {}, Indirect::No);
  // Readers take 1728 columns where it is not said.
  if (isFax && !HasEntry(parameters, Names::Columns)) {
    PutEntry(parameters, Names::Columns, NewInteger({}, static_cast<int32_t>(shape.width)));
  }
  if (isFax && !HasEntry(parameters, Names::Rows)) {
    PutEntry(parameters, Names::Rows, NewInteger({}, static_cast<int32_t>(shape.height)));
  }
  PutEntry(entries, Names::DecodeParms, parameters);
}

uint64_t SizeOf(PictureShape const& shape) { return shape.RowBytes() * shape.height; }

PictureBytes ReadSamples(RowReader& rows) {
  PictureBytes samples(SizeOf(rows.Shape()));
  size_t done = 0;
  while (done < samples.size() && rows.Next(samples.data() + done)) done += rows.Shape().RowBytes();
  samples.resize(done);
  return samples;
}

QorObj Store(QorDoc store, QorObj entries, Reader& data, Encoding encoding) {
  QorObj const image = NewStream(store, data, encoding, entries);
  Destroy(entries);
  return image;
}

}  // namespace

QorObj NewImage(QorDoc store, QorObj entries, std::unique_ptr<RowReader> rows, ImageEncoding const& encoding) {
  PictureShape const shape = rows->Shape();
  ImageFilter const filter =
      encoding.filter == Atom::None ? ImageFilter::None : ImageFilterOf(AtomText(encoding.filter));
  bool const isPlainFlate = encoding.filter == Names::FlateDecode && IsNull(encoding.parameters);
  if (isPlainFlate && SizeOf(shape) <= PlainData::kMost) return NewImage(store, entries, ReadSamples(*rows), shape);
  Describe(entries, shape, encoding);
  if (filter == ImageFilter::None) return Store(store, entries, *ReadRows(std::move(rows)), Encoding::ByFilter);
  std::string const data = Encode(filter, *rows, encoding);
  ViewReader reader(data);
  return Store(store, entries, reader, Encoding::AsGiven);
}

QorObj NewImage(QorDoc store, QorObj entries, PictureBytes samples, PictureShape const& shape) {
  bool const isLarge = samples.size() > PlainData::kMostOfOne, isPredicted = !isLarge && shape.bits == 8;
  FilterParameters const rows = isPredicted ? RowPrediction(shape) : FilterParameters();
  Describe(entries, shape, {Names::FlateDecode, isPredicted ? NewParameters(rows) : QorObj()});
  if (isLarge) {
    ViewReader reader({reinterpret_cast<char const*>(samples.data()), samples.size()});
    return Store(store, entries, reader, Encoding::ByFilter);
  }
  QorObj const image = NewPlainStream(store, std::move(samples), entries, rows);
  Destroy(entries);
  return image;
}

QorObj NewImage(QorDoc store, QorObj entries, Reader& data, PictureShape const& shape, ImageEncoding const& encoding) {
  Describe(entries, shape, encoding);
  return Store(store, entries, data, Encoding::AsGiven);
}

QorObj NewImage(QorDoc store, Image const& image) {
  QorObj const entries = NewDictionary({});
  auto const take = [&](Atom key, Atom shortKey) {
    QorObj const entry = GetEntry(image.dictionary, HasEntry(image.dictionary, key) ? key : shortKey);
    if (!IsNull(entry)) PutEntry(entries, key, entry);
  };
  Describe(entries, image.shape, {});
  take(Names::Filter, Names::F);
  take(Names::DecodeParms, Names::DP);
  take(Names::Decode, Names::D);
  take(Names::ImageMask, Names::IM);
  take(Names::Interpolate, Names::I);
  take(Names::Intent, Names::Intent);
  take(Names::Mask, Names::Mask);
  if (image.space) PutEntry(entries, Names::ColorSpace, BringInto(store, image.space->Object()));

  QorObj const filter = GetEntry(entries, Names::Filter);
  auto const inFull = [](QorObj name) { return NewName({}, FullNameOf(AtomText(GetName(name)))); };
  if (TypeOf(filter) == ObjectType::Name) PutEntry(entries, Names::Filter, inFull(filter));
  for (int32_t i = 0; i < CountItems(filter); i++) PutItem(filter, i, inFull(GetItem(filter, i)));
  ViewReader data(image.inlineData);
  return Store(store, entries, data, Encoding::AsGiven);
}

QorObj NewParameters(FilterParameters const& parameters) {
  QorObj const entries = NewDictionary({});
  auto const put = [&](Atom key, int value) { PutEntry(entries, key, NewInteger({}, value)); };
  put(Names::Predictor, parameters.predictor);
  put(Names::Colors, parameters.colors);
  put(Names::BitsPerComponent, parameters.bitsPerComponent);
  put(Names::Columns, parameters.columns);
  return entries;
}

QorObj NewSoftMask(QorDoc store, Image const& image) {
  std::unique_ptr<RowReader> alpha = image.AlphaRows();
  if (!alpha) return {};
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::ColorSpace, NewName({}, Names::DeviceGray));
  if (image.softMaskInData == 2) PutEntry(entries, Names::Matte, NewNumbers({}, image.matte));
  return NewImage(store, entries, std::move(alpha), {Names::FlateDecode});
}
