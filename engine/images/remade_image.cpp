#include "engine/images/remade_image.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/device_color.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/converted_rows.h"
#include "engine/images/opacity.h"
#include "engine/objects/arrays.h"
#include "engine/objects/image_data.h"
#include "engine/objects/import.h"

namespace {

// ---- What the dictionary says besides -------------------------------------------------------------------------------

// Inline images have short keys.
Atom FullKey(Atom key) {
  constexpr std::pair<Atom, Atom> kKeys[] = {
      {Names::D, Names::Decode}, {Names::I, Names::Interpolate}, {Names::IM, Names::ImageMask}};
  for (auto const& [brief, full] : kKeys) {
    if (key == brief) return full;
  }
  return key;
}

// Entries by what they tell of.
constexpr std::string_view kOfData[] = {"Length",       "Filter", "DecodeParms", "F",          "FFilter",
                                        "FDecodeParms", "DL",     "DP",          "W",          "H",
                                        "BPC",          "CS",     "ColorSpace",  "SMaskInData"},
                           kOfDrawing[] = {"Type",        "Subtype", "Intent", "ImageMask",    "Mask", "Decode",
                                           "Interpolate", "SMask",   "Matte",  "StructParent", "OC",   "Measure"};
// Other versions have the old colors. A stencil comes back with the other masks.
constexpr std::string_view kOfSpace[] = {"Alternates", "Decode", "Mask", "OPI"};

template <size_t count>
bool IsIn(std::string_view const (&list)[count], Atom key) {
  return std::find(list, list + count, AtomText(key)) != list + count;
}

QorObj KeptEntries(QorDoc store, Image const& image, Remaking const& remaking) {
  bool const isInline = TypeOf(image.dictionary) != ObjectType::Stream;
  QorObj const entries = NewDictionary({});
  EnumerateEntries(image.dictionary, [&](QorObj name, QorObj value) {
    Atom const key = isInline ? FullKey(GetName(name)) : GetName(name);
    ObjectType const type = TypeOf(value);
    bool const mayTell = type != ObjectType::Boolean && type != ObjectType::Integer && type != ObjectType::Real;
    bool const isIdleMask = key == Names::SMask ? !image.softMask : key == Names::Mask && !image.mask;
    bool const isOfDrawing = IsIn(kOfDrawing, key) && !(isIdleMask && type == ObjectType::Stream);
    bool const isLeftOut = IsIn(kOfData, key) || (remaking.removesContent && mayTell && !isOfDrawing) ||
                           (remaking.space && IsIn(kOfSpace, key));
    if (!isLeftOut) PutEntry(entries, key, BringInto(store, value));
    return true;
  });
  if (!image.isStencil) PutEntry(entries, Names::ColorSpace, (remaking.space ? remaking.space : image.space)->Object());
  return entries;
}

// ---- Masks ----------------------------------------------------------------------------------------------------------

QorObj NewKey(std::vector<Image::Key> const& key, uint32_t factor) {
  std::vector<double> numbers;
  for (Image::Key const& limits : key) {
    for (uint32_t const limit : {limits.low, limits.high}) numbers.push_back(std::min(limit, 65535u) * factor);
  }
  return NewNumbers({}, numbers);
}

// Where the samples are others now, what hid some of them becomes a stencil.
void PutMasks(QorDoc store, Image const& image, QorObj entries, Remaking const& remaking, bool isLossy) {
  if (remaking.space && image.mask) PutEntry(entries, Names::Mask, BringInto(store, image.mask));
  QorObj alpha = NewSoftMask(store, image);
  if (remaking.space && HasMatte(image)) {  // which is in no sample any more
    if (!alpha) alpha = Copy(image.softMask, store, Indirect::Yes);
    RemoveEntry(alpha, Names::Matte);
  }
  if (alpha) PutEntry(entries, Names::SMask, alpha);
  if (image.key.empty()) return;
  if (remaking.space || isLossy) {
    // A stencil of what the old samples hid would tell of them.
    if (remaking.removesContent) Refuse("Removing a part of an image with a color key while its samples change, too");
    QorObj const stencil = NewDictionary({});
    PutEntry(stencil, Names::ImageMask, NewBoolean({}, true));
    PutEntry(entries, Names::Mask, NewImage(store, stencil, KeyRows(image), {Names::FlateDecode}));
  } else if (int const old = image.shape.bits, now = remaking.rows->Shape().bits;
             now == 8 && old < now && !image.space->IsIndexed()) {
    PutEntry(entries, Names::Mask, NewKey(image.key, 255 / ((1 << old) - 1)));
  }
}

// The highest index is another one now.
void FitDecode(Image const& image, QorObj entries, PictureShape const& shape) {
  if (!image.space || !image.space->IsIndexed() || image.shape.bits == shape.bits) return;
  QorObj const decode = GetEntry(entries, Names::Decode);
  if (CountItems(decode) < 2) return;
  auto const [low, high] = image.decode[0];
  double const step = (high - low) / ((1 << image.shape.bits) - 1);
  PutItem(decode, 1, NewNumber({}, FormatReal(low + step * ((1 << shape.bits) - 1))));
}

class InvertedRows : public RowReader {
 public:
  explicit InvertedRows(std::unique_ptr<RowReader> rows) : RowReader(rows->Shape()), rows_(std::move(rows)) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row)) return false;
    std::transform(row, row + shape_.RowBytes(), row, [](uint8_t samples) { return static_cast<uint8_t>(~samples); });
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
};

// ---- Its own kind ---------------------------------------------------------------------------------------------------

ImageData DataOf(Image const& image) {
  return TypeOf(image.dictionary) == ObjectType::Stream ? OpenImageData(image.dictionary)
                                                        : OpenImageData(image.dictionary, image.inlineData);
}

ImageFilter KindFor(Image const& image, Remaking const& remaking) {
  PictureShape const& shape = remaking.rows->Shape();
  bool const isPhoto = IsDeviceColor(shape.components);
  bool const isIndexed = !remaking.space && image.space && image.space->IsIndexed();
  if (remaking.removesContent && !image.key.empty()) return ImageFilter::None;  // which keeps the key
  switch (image.filter) {
    case ImageFilter::Dct:
      return isPhoto && shape.bits == 8 && !isIndexed && !image.isStencil ? image.filter : ImageFilter::None;
    case ImageFilter::Jpx:
      return isPhoto && shape.bits >= 8 && !isIndexed && !image.isStencil ? image.filter : ImageFilter::None;
    case ImageFilter::Jbig2:
    case ImageFilter::CcittFax:
      return shape.components == 1 && shape.bits == 1 ? ImageFilter::CcittFax : ImageFilter::None;
    case ImageFilter::None:
      break;
  }
  return ImageFilter::None;
}

std::shared_ptr<JpegStyle const> StyleFor(Image const& image, Remaking const& remaking) {
  ImageData data = DataOf(image);
  QorObj const transform = GetEntry(data.parameters, Names::ColorTransform);
  auto style = std::make_shared<JpegStyle>(
      ReadJpegStyle(std::move(data.reader), IsNull(transform) ? -1 : GetInteger(transform)));
  std::vector<JpegStyle::Segment>& segments = style->segments;
  auto const isProfile = [](JpegStyle::Segment const& s) { return s.bytes.compare(0, 11, "ICC_PROFILE") == 0; };
  if (remaking.space) segments.erase(std::remove_if(segments.begin(), segments.end(), isProfile), segments.end());
  if (remaking.removesContent) segments.clear();
  for (JpegStyle::Component& component : style->components) {
    if (remaking.hasFullColors) component.across = component.down = 1;
    for (uint16_t& step : component.table) {
      constexpr double kCoarsest = 255;  // that all readers know
      step = static_cast<uint16_t>(std::max<double>(step, std::min(kCoarsest, std::round(step * remaking.jpegLoss))));
    }
  }
  return style;
}

// Whether its data have all of the samples.
bool IsLossless(Image const& jpeg2000) {
  constexpr size_t kStart = 1 << 16, kTransform = 13;  // of the segment that says how it is coded
  std::string const start = ReadAll(*DataOf(jpeg2000).reader, kStart);
  size_t const coding = start.find("\xFF\x52", start.find(kJpeg2000Code));
  return coding != std::string::npos && coding + kTransform < start.size() && start[coding + kTransform] == 1;
}

// Flate makes little of them without a predictor.
bool IsPhotograph(Image const& image) {
  constexpr uint64_t kHardly = 3;  // times smaller
  int32_t const length = GetInteger(GetEntry(image.dictionary, Names::Length));
  return length > 0 && length * kHardly > image.shape.RowBytes() * image.shape.height;
}

bool HasPredictor(Image const& image) {
  QorObj const parameters = GetEntry(image.dictionary, Names::DecodeParms);
  constexpr int kNone = 1;
  return GetInteger(GetEntry(IsArray(parameters) ? GetItem(parameters, CountItems(parameters) - 1) : parameters,
                             Names::Predictor)) > kNone;
}

// What so many samples take in its data.
size_t OldSizeFor(Image const& image, PictureShape const& shape) {
  auto const samples = [](PictureShape const& one) { return double(one.RowBytes()) * one.height; };
  double const part = std::min(1.0, samples(shape) / samples(image.shape));
  return static_cast<size_t>(std::max(GetInteger(GetEntry(image.dictionary, Names::Length)), 0) * part);
}

ImageEncoding OwnEncoding(Image const& image, Remaking const& remaking) {
  ImageFilter const kind = KindFor(image, remaking);
  if (kind == ImageFilter::None) {
    PictureShape const& shape = remaking.rows->Shape();
    bool const helps = shape.bits >= 8 && (HasPredictor(image) || IsPhotograph(image));
    return {Names::FlateDecode, helps ? NewParameters(RowPrediction(shape)) : QorObj()};
  }
  ImageEncoding encoding{MakeAtom(NameOf(kind))};
  auto const say = [](Atom key, QorObj value) {
    QorObj const dictionary = NewDictionary({});
    PutEntry(dictionary, key, value);
    return dictionary;
  };
  if (kind == ImageFilter::Dct) encoding.style = StyleFor(image, remaking);
  if (kind == ImageFilter::Jpx) {
    bool const isLossless = IsLossless(image);
    encoding.how = say(Names::QFactor, NewNumber({}, isLossless ? "0" : "0.2"));
    if (!isLossless) encoding.size = OldSizeFor(image, remaking.rows->Shape());
  }
  if (kind == ImageFilter::CcittFax) encoding.parameters = say(Names::K, NewInteger({}, -1));
  return encoding;
}

}  // namespace

QorObj RemakeImage(QorDoc store, Image const& image, Remaking remaking) {
  ImageEncoding encoding = remaking.encoding ? *remaking.encoding : OwnEncoding(image, remaking);
  bool const hasDecode = !remaking.space && !image.HasPlainDecode();
  // Not all readers heed "Decode" there.
  bool const mustGo = hasDecode && ImageFilterOf(AtomText(encoding.filter)) == ImageFilter::Jpx,
             isTurned = mustGo && image.IsInverted();
  if (isTurned) {
    remaking.rows = std::make_unique<InvertedRows>(std::move(remaking.rows));
  } else if (mustGo) {
    encoding = {Names::FlateDecode};
  }
  ImageFilter const filter = ImageFilterOf(AtomText(encoding.filter));
  QorObj const entries = KeptEntries(store, image, remaking);
  PutMasks(store, image, entries, remaking, filter == ImageFilter::Dct || filter == ImageFilter::Jpx);
  bool const wasUnheeded = filter != image.filter && image.filter == ImageFilter::Jpx && !hasDecode;
  if (isTurned || wasUnheeded) RemoveEntry(entries, Names::Decode);
  FitDecode(image, entries, remaking.rows->Shape());
  return NewImage(store, entries, std::move(remaking.rows), encoding);
}

void RemakeInPlace(QorObj stream, Remaking remaking) {
  TurnInto(stream, RemakeImage(GetStore(stream), Image::Of(stream), std::move(remaking)));
}

void TurnInto(QorObj stream, QorObj made) {
  ReplaceStreamData(stream, *OpenStream(made, StreamMode::Stored), Encoding::AsGiven, GetStreamDictionary(made));
  Destroy(made);
}

// ---- Sizes ----------------------------------------------------------------------------------------------------------

namespace {

// In another size. Bits stay bits, other samples are filled up to whole bytes.
class NearestRows : public RowReader {
 public:
  NearestRows(Image const& image, PixelStep step, bool hasBytes)
      : RowReader(ShapeFor(image.shape, step, hasBytes)),
        rows_(image.Rows()),
        unpacker_(rows_->Shape()),
        step_(step),
        pixelBytes_(shape_.bits == 16 ? 2 * size_t{shape_.components} : shape_.components),
        packed_(rows_->Shape().RowBytes()),
        row_(image.shape.width * pixelBytes_ + Unpacker::kMargin) {
    int const bits = rows_->Shape().bits;
    isIndexed_ = image.space && image.space->IsIndexed();
    levels_ = isIndexed_ || bits >= 8 || shape_.bits == 1 ? 1 : 255 / ((1 << bits) - 1);
    for (uint32_t x = 0; x < shape_.width; x++) {
      columns_.push_back(std::min(static_cast<uint32_t>(x * step.x), image.shape.width - 1));
    }
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    uint32_t const wanted = std::min(static_cast<uint32_t>(next_++ * step_.y), rows_->Shape().height - 1);
    if (read_ <= wanted) {
      for (; read_ <= wanted; read_++) rows_->Next(packed_.data());
      Widen();
    }
    if (shape_.bits == 1) {
      std::fill_n(row, shape_.RowBytes(), uint8_t{0});
      size_t bit = 0;
      for (uint32_t const column : columns_) {
        for (size_t i = 0; i < pixelBytes_; i++, bit++) {
          if (row_[column * pixelBytes_ + i]) row[bit / 8] |= 0x80 >> bit % 8;
        }
      }
      return true;
    }
    if (step_.x == 1) {
      std::copy_n(row_.data(), columns_.size() * pixelBytes_, row);
      return true;
    }
    for (uint32_t const column : columns_) row = std::copy_n(&row_[column * pixelBytes_], pixelBytes_, row);
    return true;
  }

 private:
  static PictureShape ShapeFor(PictureShape shape, PixelStep step, bool hasBytes) {
    constexpr double kMostSamples = 1 << 30;
    double const width = std::floor(shape.width / step.x), height = std::floor(shape.height / step.y);
    if (!(width >= 1) || !(height >= 1)) Fail(EngineError::BadArgument);
    bool const isLarger = width > shape.width || height > shape.height;
    if (isLarger && width * height * shape.components > kMostSamples) Fail(EngineError::MemoryLimit);
    shape.width = static_cast<uint32_t>(width);
    shape.height = static_cast<uint32_t>(height);
    if (hasBytes || (shape.bits != 1 && shape.bits != 16)) shape.bits = 8;
    return shape;
  }

  void Widen() {
    if (shape_.bits == 16) {
      std::copy(packed_.begin(), packed_.end(), row_.begin());
      return;
    }
    unpacker_.Unpack(packed_.data(), row_.data());
    if (levels_ == 1) return;
    for (uint8_t& sample : row_) sample = static_cast<uint8_t>(sample * levels_);
  }

  std::unique_ptr<RowReader> const rows_;
  Unpacker const unpacker_;
  PixelStep const step_;
  size_t const pixelBytes_;            // in `row_`
  std::vector<uint8_t> packed_, row_;  // of the old picture
  std::vector<uint32_t> columns_;
  bool isIndexed_;
  int levels_;  // from one of its samples to the next, in bytes
  uint32_t next_ = 0, read_ = 0;
};

}  // namespace

std::unique_ptr<RowReader> WidenRows(Image const& image) {
  return std::make_unique<NearestRows>(image, PixelStep(), true);
}

QorObj ResizeImage(QorDoc store, Image const& image, PixelStep step, std::optional<ImageEncoding> encoding) {
  Remaking remaking;
  remaking.rows = std::make_unique<NearestRows>(image, step, false);
  remaking.encoding = std::move(encoding);
  PictureShape const shape = remaking.rows->Shape();
  QorObj const resized = RemakeImage(store, image, std::move(remaking));
  // A soft mask has a size of its own. It follows that of its image, but does not become coarser than that.
  QorObj const softMask = GetEntry(resized, Names::SMask);
  if (TypeOf(softMask) != ObjectType::Stream || !image.HasMask()) return resized;
  Image const mask = Image::OfMask(softMask);
  step.x = std::min(step.x, std::max(1.0, double(mask.shape.width) / shape.width));
  step.y = std::min(step.y, std::max(1.0, double(mask.shape.height) / shape.height));
  if (step.x != 1 || step.y != 1) PutEntry(resized, Names::SMask, ResizeImage(store, mask, step));
  return resized;
}
