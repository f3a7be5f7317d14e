#include "engine/images/new_image.h"

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/codecs/codec.h"
#include "engine/images/converted_rows.h"
#include "engine/images/image_codecs.h"
#include "engine/objects/import.h"
#include "engine/objects/plain_data.h"

namespace {

class TextWriter : public Writer {
 public:
  void Write(std::string_view bytes) override { text.append(bytes); }
  std::string text;
};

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
      WriteJpeg(rows, QualityOf(encoding.how), target);
      break;
    case ImageFilter::Jpx:
      return WriteJpeg2000(rows, QualityOf(encoding.how));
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

// ---- Masks ----------------------------------------------------------------------------------------------------------

// Where a colour key lets the image be seen, as a stencil: 1 hides.
class KeyRows : public RowReader {
 public:
  KeyRows(std::unique_ptr<RowReader> rows, std::vector<Image::Key> key)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 1}),
        rows_(std::move(rows)),
        key_(std::move(key)),
        row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    uint32_t const bits = rows_->Shape().bits;
    size_t sample = 0;
    for (uint32_t x = 0; x < shape_.width; x++) {
      bool isHidden = true;
      for (Image::Key const& key : key_) {
        uint32_t const value = Sample(sample++, bits);
        isHidden = isHidden && value >= key.low && value <= key.high;
      }
      if (isHidden) row[x / 8] |= 0x80 >> x % 8;
    }
    return true;
  }

 private:
  uint32_t Sample(size_t index, uint32_t bits) const {
    if (bits == 8) return row_[index];
    if (bits == 16) return row_[2 * index] << 8 | row_[2 * index + 1];
    size_t const bit = index * bits;
    return row_[bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1);
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<Image::Key> const key_;
  std::vector<uint8_t> row_;
};

}  // namespace

QorObj NewImage(QorDoc store, Image const& image, ColorSpace const& space, Conversion const& conversion) {
  QorObj const entries = NewDictionary({});
  for (Atom const key : {Names::Interpolate, Names::Intent, Names::OC, Names::StructParent}) {
    if (HasEntry(image.dictionary, key)) PutEntry(entries, key, BringInto(store, GetEntry(image.dictionary, key)));
  }
  PutEntry(entries, Names::ColorSpace, space.Object());
  QorObj const converted = NewImage(store, entries, ConvertRows(image, conversion), {Names::FlateDecode});
  CopyMasks(image, converted);
  if (HasMatte(image)) {  // which is in no sample any more
    QorObj const mask = Copy(GetEntry(converted, Names::SMask), store, Indirect::Yes);
    RemoveEntry(mask, Names::Matte);
    PutEntry(converted, Names::SMask, mask);
  }
  return converted;
}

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
  Describe(entries, shape, {Names::FlateDecode});
  if (samples.size() > PlainData::kMost) {
    ViewReader reader({reinterpret_cast<char const*>(samples.data()), samples.size()});
    return Store(store, entries, reader, Encoding::ByFilter);
  }
  QorObj const image = NewPlainStream(store, std::move(samples), entries);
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

QorObj NewSoftMask(QorDoc store, Image const& image) {
  std::unique_ptr<RowReader> alpha = image.AlphaRows();
  if (!alpha) return {};
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::ColorSpace, NewName({}, Names::DeviceGray));
  if (image.softMaskInData == 2) {
    QorObj const matte = NewArray({});
    for (double const level : image.matte) InsertItem(matte, CountItems(matte), NewNumber({}, FormatReal(level)));
    PutEntry(entries, Names::Matte, matte);
  }
  return NewImage(store, entries, std::move(alpha), {Names::FlateDecode});
}

void CopyMasks(Image const& source, QorObj image) {
  QorDoc const store = GetStore(image);
  if (source.softMask) PutEntry(image, Names::SMask, BringInto(store, source.softMask));
  if (source.mask) PutEntry(image, Names::Mask, BringInto(store, source.mask));
  if (QorObj const alpha = NewSoftMask(store, source)) PutEntry(image, Names::SMask, alpha);
  if (!source.key.empty()) {
    QorObj const entries = NewDictionary({});
    PutEntry(entries, Names::ImageMask, NewBoolean({}, true));
    auto rows = std::make_unique<KeyRows>(source.Rows(), source.key);
    PutEntry(image, Names::Mask, NewImage(store, entries, std::move(rows), {Names::FlateDecode}));
  }
}
