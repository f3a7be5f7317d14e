#include "engine/images/image.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/device_color.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/objects/arrays.h"
#include "engine/objects/image_data.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

constexpr uint64_t kMostRowSamples = uint64_t{1} << 26;
constexpr size_t kMostEncoded = size_t{1} << 30;  // of what can only be decoded as a whole

[[noreturn]] void NoImage(char const* reason) { Fail(EngineError::BadObject, reason); }

uint64_t RowSamples(PictureShape const& shape) { return uint64_t{shape.width} * shape.components; }

// ---- Rows -----------------------------------------------------------------------------------------------------------

// One bit for each pixel, in the size that the image's dictionary gives it, whatever its data say.
class BitRows : public RowReader {
 public:
  BitRows(std::unique_ptr<RowReader> rows, uint32_t width, uint32_t height)
      : RowReader({width, height, 1, 1}), rows_(std::move(rows)), row_(rows_->Shape().RowBytes()) {
    PictureShape const& shape = rows_->Shape();
    if (shape.components != 1) NoImage("a mask has colors");
    isSame_ = shape.width == width && shape.bits == 1;
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    next_++;
    if (isSame_ && !hasEnded_ && rows_->Next(row)) return true;
    if (!hasEnded_ && (isSame_ || !rows_->Next(row_.data()))) {
      CheckEnd(next_ - 1);
      hasEnded_ = true;
    }
    std::memset(row, 0xFF, shape_.RowBytes());
    if (!hasEnded_) Take(row);
    return true;
  }

 private:
  void Take(uint8_t* row) {
    PictureShape const& from = rows_->Shape();
    uint32_t const width = std::min(from.width, shape_.width);
    if (from.bits == 1) {
      std::memcpy(row, row_.data(), width / 8);
      if (width % 8) row[width / 8] = row_[width / 8] | 0xFF >> width % 8;
      return;
    }
    // The highest bit of a sample tells its half.
    for (uint32_t x = 0; x < width; x++) {
      size_t const bit = size_t{x} * from.bits;
      if (!(row_[bit / 8] & 0x80 >> bit % 8)) row[x / 8] &= ~(0x80 >> x % 8);
    }
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
  bool isSame_, hasEnded_ = false;
  uint32_t next_ = 0;
};

}  // namespace

QorObj EntryOf(QorObj dictionary, Atom key, Atom shortKey) {
  QorObj const entry = GetEntry(dictionary, key);
  return IsNull(entry) ? GetEntry(dictionary, shortKey) : entry;
}

FaxParameters FaxParametersOf(QorObj entries) {
  auto const flag = [&](Atom key, bool otherwise) {
    QorObj const entry = GetEntry(entries, key);
    return IsNull(entry) ? otherwise : GetBoolean(entry);
  };
  FaxParameters parameters;
  parameters.k = GetInteger(GetEntry(entries, Names::K));
  parameters.hasLineEnds = flag(Names::EndOfLine, false);
  parameters.isByteAligned = flag(Names::EncodedByteAlign, false);
  parameters.hasBlockEnd = flag(Names::EndOfBlock, true);
  parameters.isBlack1 = flag(Names::BlackIs1, false);
  int32_t const columns = GetInteger(GetEntry(entries, Names::Columns));
  if (columns > 0) parameters.columns = columns;
  parameters.rows = std::max(GetInteger(GetEntry(entries, Names::Rows)), 0);
  return parameters;
}

namespace {

// `space` is that of the image; may be null.
Jpeg2000 OpenJpeg2000(Reader& data, ColorSpace const* space, int shrink = 0) {
  return ReadJpeg2000(ReadUpTo(kMostEncoded, data),
                      {shrink, space ? space->Components() : 0, space && space->IsIndexed()});
}

// What the data say of themselves, which stands before the samples. Only these are long.
Jpeg2000 DescribeJpeg2000(Reader& data, ColorSpace const* space) {
  constexpr size_t kUsual = 1 << 16;
  std::string start = ReadAll(data, kUsual);
  Jpeg2000 picture;
  auto const describe = [&] {
    ViewReader reader(start);
    picture = OpenJpeg2000(reader, space);
  };
  if (start.find(kJpeg2000Code) == start.npos || !Attempt(describe)) {
    start += ReadUpTo(kMostEncoded, data);
    describe();
  }
  return picture;
}

std::unique_ptr<RowReader> Fit(std::unique_ptr<RowReader> rows, PictureShape const& shape) {
  if (!shape.width || !shape.height) return rows;
  return std::make_unique<BitRows>(std::move(rows), shape.width, shape.height);
}

std::unique_ptr<RowReader> Open(ImageData data, PictureShape const& shape, ColorSpace const* space, int shrink,
                                uint8_t missing) {
  switch (data.filter) {
    case ImageFilter::Dct: {
      QorObj const transform = GetEntry(data.parameters, Names::ColorTransform);
      return ReadJpeg(std::move(data.reader), {IsNull(transform) ? -1 : GetInteger(transform), shrink});
    }
    case ImageFilter::Jpx:
      return OpenJpeg2000(*data.reader, space, shrink).rows;
    case ImageFilter::CcittFax: {
      FaxParameters parameters = FaxParametersOf(data.parameters);
      if (!parameters.rows) parameters.rows = shape.height;
      return Fit(ReadFax(std::move(data.reader), parameters), shape);
    }
    case ImageFilter::Jbig2: {
      std::string const globals = BytesOf(GetEntry(data.parameters, Names::JBIG2Globals), kMostEncoded);
      return Fit(ReadJbig2(ReadUpTo(kMostEncoded, *data.reader), globals), shape);
    }
    case ImageFilter::None:
      break;
  }
  return RowsOf(std::move(data.reader), shape, missing);
}

// `shape` is what the dictionary says, or empty; JPEG and JPEG 2000 know better.
std::unique_ptr<RowReader> OpenRows(ImageData data, PictureShape const& shape, ColorSpace const* space = nullptr,
                                    int shrink = 0, uint8_t missing = 0) {
  std::unique_ptr<RowReader> rows = Open(std::move(data), shape, space, shrink, missing);
  uint64_t const samples = RowSamples(rows->Shape());
  if (!samples) NoImage("an image has no pixels");
  if (samples > kMostRowSamples) NoImage("an image is too wide");
  return rows;
}

// ---- Color spaces --------------------------------------------------------------------------------------------------

// Null for what is none, and for patterns.
Ref<ColorSpace> SpaceOf(QorObj object, QorObj resources) {
  Ref<ColorSpace> space;
  Attempt([&] { space = ColorSpace::From(object); });
  if (!space && TypeOf(object) == ObjectType::Name) {
    QorObj const named = GetEntry(GetEntry(resources, Names::ColorSpace), GetName(object));
    Attempt([&] { space = ColorSpace::From(named); });
  }
  return space && !space->IsPattern() ? space : nullptr;
}

Ref<ColorSpace> SpaceOfProfile(std::string const& profile, int components) {
  QorDoc const store = TemporaryStore().Handle();
  ViewReader data(profile);
  QorObj const stream = NewStream(store, data, Encoding::AsGiven);
  PutEntry(stream, Names::N, NewInteger(store, components));
  return ColorSpace::From(NewArray(store, Indirect::Yes, {NewName({}, Names::ICCBased), stream}));
}

Ref<ColorSpace> DeviceSpace(int components) {
  if (!IsDeviceColor(components)) NoImage("an image has no color space");
  return ColorSpace::Device(components);
}

Ref<ColorSpace> SpaceOf(Jpeg2000 const& picture) {
  int const components = picture.rows->Shape().components;
  Ref<ColorSpace> space;
  if (!picture.profile.empty()) Attempt([&] { space = SpaceOfProfile(picture.profile, components); });
  if (!space && picture.space == Jpeg2000::Space::Lab) space = ColorSpace::Named(Names::Lab);
  return space && space->Components() == components ? space : DeviceSpace(components);
}

// ---- Dictionaries ---------------------------------------------------------------------------------------------------

uint8_t BitsOf(QorObj dictionary) {
  int32_t const bits = GetInteger(EntryOf(dictionary, Names::BitsPerComponent, Names::BPC));
  if (!bits) return 8;  // most that lack it mean that
  if (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 16)
    NoImage("an image has an impossible number of bits");
  return static_cast<uint8_t>(bits);
}

std::vector<Limits> PlainDecode(Image const& image) {
  if (image.isStencil) return {Limits()};
  if (image.space->IsIndexed()) return {{0, double((1 << image.shape.bits) - 1)}};
  return image.space->ComponentLimits();
}

std::vector<Limits> DecodeOf(Image const& image, bool isMask) {
  std::vector<Limits> const plain = PlainDecode(image);
  std::vector<Limits> decode = LimitsOf(EntryOf(image.dictionary, Names::Decode, Names::D));
  // JPEG 2000 says itself what its samples mean, but for masks.
  bool const isIgnored = image.filter == ImageFilter::Jpx && !isMask;
  if (decode.size() < plain.size() || isIgnored) return plain;
  decode.resize(plain.size());
  return decode;
}

std::vector<Image::Key> KeyOf(QorObj array, int components) {
  std::vector<Image::Key> key;
  if (CountItems(array) < 2 * components) return key;
  for (int i = 0; i < components; i++) {
    int32_t const low = GetInteger(GetItem(array, 2 * i)), high = GetInteger(GetItem(array, 2 * i + 1));
    if (high < 0) return {};
    key.push_back({static_cast<uint32_t>(std::max(low, 0)), static_cast<uint32_t>(high)});
  }
  return key;
}

HeldObject StreamIn(QorObj dictionary, Atom key) {
  QorObj const entry = GetEntry(dictionary, key);
  return TypeOf(entry) == ObjectType::Stream ? entry : QorObj();
}

void ReadShapeAndSpace(Image& image, ImageData data) {
  QorObj const dictionary = image.dictionary;
  int32_t const width = GetInteger(EntryOf(dictionary, Names::Width, Names::W));
  int32_t const height = GetInteger(EntryOf(dictionary, Names::Height, Names::H));
  QorObj const spaceObject = EntryOf(dictionary, Names::ColorSpace, Names::CS);
  if (!image.isStencil && !IsNull(spaceObject)) image.space = SpaceOf(spaceObject, image.resources);

  image.shape.width = std::max(width, 0);
  image.shape.height = std::max(height, 0);
  bool hasOwnShape = data.filter == ImageFilter::CcittFax || data.filter == ImageFilter::Jbig2;
  if (hasOwnShape) image.shape.bits = 1;
  Ref<ColorSpace> ownSpace;
  // Whoever reads the samples learns what is wrong with them.
  Attempt([&] {
    if (data.filter == ImageFilter::Dct) {
      image.shape = OpenRows(std::move(data), {})->Shape();
      hasOwnShape = true;
    } else if (data.filter == ImageFilter::Jpx) {
      Jpeg2000 const picture = DescribeJpeg2000(*data.reader, image.space.Get());
      image.shape = picture.rows->Shape();
      hasOwnShape = true;
      if (!image.isStencil && !image.space) ownSpace = SpaceOf(picture);
    }
  });

  if (!image.isStencil && hasOwnShape) {
    int const components = image.shape.components;
    if (!image.space || image.space->Components() != components) image.space = ownSpace;
    if (!image.space) image.space = DeviceSpace(components);
  } else if (!image.isStencil) {
    if (!image.space && !IsNull(spaceObject)) NoImage("the color space of an image cannot be read");
    if (!image.space) image.space = ColorSpace::Device(1);
    image.shape.components = static_cast<uint8_t>(image.space->Components());
    image.shape.bits = BitsOf(dictionary);
  }
  if (image.isStencil) image.shape.components = image.shape.bits = 1;
  if (!image.shape.width || !image.shape.height) NoImage("an image has no pixels");
}

Image ReadImage(QorObj dictionary, std::string_view inlineData, QorObj resources, ImageData data) {
  Image image;
  image.dictionary = dictionary;
  image.inlineData = inlineData;
  image.resources = resources;
  image.isStencil = GetBoolean(EntryOf(dictionary, Names::ImageMask, Names::IM));
  image.isInterpolated = GetBoolean(EntryOf(dictionary, Names::Interpolate, Names::I));
  if (Atom const intent = GetName(GetEntry(dictionary, Names::Intent)); intent != Atom::Empty) image.intent = intent;
  ImageFilter const filter = image.filter = data.filter;
  ReadShapeAndSpace(image, std::move(data));

  // No ink, as far as that can be told without converting colors; nothing where it is a stencil.
  image.missing = image.shape.components < 4 ? 0xFF : 0;

  image.decode = DecodeOf(image, image.isStencil);
  image.matte = NumbersOf(GetEntry(dictionary, Names::Matte));
  if (image.isStencil) return image;
  image.softMask = StreamIn(dictionary, Names::SMask);
  if (filter == ImageFilter::Jpx && !image.softMask) {
    image.softMaskInData = std::clamp(GetInteger(GetEntry(dictionary, Names::SMaskInData)), 0, 2);
    if (image.softMaskInData == 2) image.matte.resize(image.shape.components);  // black, unless it says otherwise
  }
  if (image.softMask || image.softMaskInData) return image;  // which count in place of other masks
  image.mask = StreamIn(dictionary, Names::Mask);
  image.key = KeyOf(GetEntry(dictionary, Names::Mask), image.shape.components);
  return image;
}

Image Readable(Image image) {
  if (RowSamples(image.shape) > kMostRowSamples) NoImage("an image is too wide");
  return image;
}

ImageData DataOf(Image const& image) {
  size_t const size = image.shape.RowBytes() * image.shape.height;
  return TypeOf(image.dictionary) == ObjectType::Stream ? OpenImageData(image.dictionary, size)
                                                        : OpenImageData(image.dictionary, image.inlineData);
}

// Full decodes of streams, which need not be images.
std::unique_ptr<Reader> DecodeStream(ImageData data, QorObj stream) {
  PictureShape shape;
  shape.width = std::max(GetInteger(EntryOf(stream, Names::Width, Names::W)), 0);
  shape.height = std::max(GetInteger(EntryOf(stream, Names::Height, Names::H)), 0);
  Ref<ColorSpace> space;
  if (data.filter == ImageFilter::Jpx) space = SpaceOf(EntryOf(stream, Names::ColorSpace, Names::CS), {});
  return ReadRows(OpenRows(std::move(data), shape, space.Get()));
}

[[maybe_unused]] bool const isDecoderSet = !SetImageDecoder(DecodeStream);

}  // namespace

Image Image::Of(QorObj stream, QorObj resources) { return Readable(Describe(stream, resources)); }

Image Image::Of(QorObj dictionary, std::string_view data, QorObj resources) {
  return Readable(ReadImage(dictionary, data, resources, OpenImageData(dictionary, data)));
}

Image Image::OfMask(QorObj stream) {
  Image mask = Of(stream);
  mask.softMask = mask.mask = {};
  mask.softMaskInData = 0;
  mask.key.clear();
  mask.decode = DecodeOf(mask, true);
  return mask;
}

bool Image::HasPlainDecode() const {
  std::vector<Limits> const plain = PlainDecode(*this);
  return std::equal(
      decode.begin(), decode.end(), plain.begin(), plain.end(),
      [](Limits const& one, Limits const& other) { return one.low == other.low && one.high == other.high; });
}

bool Image::IsInverted() const {
  if (!space || space->IsIndexed()) return false;
  std::vector<Limits> const plain = PlainDecode(*this);
  return std::equal(
      decode.begin(), decode.end(), plain.begin(), plain.end(),
      [](Limits const& one, Limits const& other) { return one.low == other.high && one.high == other.low; });
}

Image Image::Describe(QorObj stream, QorObj resources) {
  return ReadImage(stream, {}, resources, OpenImageData(stream));
}

std::unique_ptr<RowReader> Image::Rows(int shrink) const {
  // The average of two indexes or of a transparent sample and another one means nothing.
  if (!key.empty() || (space && space->IsIndexed())) shrink = 0;
  std::unique_ptr<RowReader> rows = OpenRows(DataOf(*this), shape, space.Get(), isStencil ? 0 : shrink, missing);
  PictureShape const& found = rows->Shape();
  if (isStencil && found.bits != 1) rows = std::make_unique<BitRows>(std::move(rows), shape.width, shape.height);
  return rows;
}

std::unique_ptr<RowReader> Image::AlphaRows(int shrink) const {
  if (!softMaskInData) return nullptr;
  return OpenJpeg2000(*DataOf(*this).reader, space.Get(), shrink).alpha;
}
