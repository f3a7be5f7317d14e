#include "engine/render/pictures.h"

#include <cstring>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/objects/object.h"

// ---- Places ---------------------------------------------------------------------------------------------------------

namespace {

// The whole pixels that a side covers, at least one.
void Round(double& from, double& way) {
  constexpr double kFar = 1 << 24;
  double const low = std::clamp(std::min(from, from + way), -kFar, kFar);
  double const high = std::clamp(std::max(from, from + way), -kFar, kFar);
  double begin = std::floor(low + 0.5), end = std::floor(high + 0.5);
  if (begin == end) {
    begin = std::floor((low + high) / 2);
    end = begin + 1;
  }
  from = way < 0 ? end : begin;
  way = way < 0 ? begin - end : end - begin;
}

}  // namespace

ImagePlace::ImagePlace(Matrix const& wanted) : matrix(wanted) {
  Matrix& m = matrix;
  constexpr double kHair = 0.05;  // pixels from corner to corner
  if (std::abs(m.b) < kHair && std::abs(m.c) < kHair) {
    m.b = m.c = 0;
    Round(m.e, m.a);
    Round(m.f, m.d);
    isUpright = true;
  } else if (std::abs(m.a) < kHair && std::abs(m.d) < kHair) {
    m.a = m.d = 0;
    Round(m.e, m.c);
    Round(m.f, m.b);
    isUpright = true;
  } else {
    isUpright = false;
  }
  width = std::hypot(m.a, m.b);
  height = std::hypot(m.c, m.d);
}

PlacedBitmap::PlacedBitmap(std::shared_ptr<Bitmap const> bitmap, ImagePlace const& place, Smoothed smoothed)
    : bitmap_(std::move(bitmap)) {
  std::optional<Matrix> const toUnit = place.matrix.Inverse();
  if (!toUnit) Fail(EngineError::BadArgument);
  Box const& part = bitmap_->part;
  double const scaleX = bitmap_->width / part.Width(), scaleY = bitmap_->height / part.Height();
  fromPixels_ = *toUnit * Matrix{scaleX, 0, 0, -scaleY, -part.left * scaleX, (1 - part.bottom) * scaleY};

  constexpr double kLittle = 4;
  double const most = smoothed == Smoothed::None               ? 1
                      : smoothed == Smoothed::IfLittleEnlarged ? kLittle
                                                               : std::numeric_limits<double>::infinity();
  bool const isLarger =
      place.width * part.Width() > most * bitmap_->width || place.height * part.Height() > most * bitmap_->height;
  way_ = isLarger ? Way::Nearest : Way::Smooth;
  Matrix const& m = fromPixels_;
  if (way_ == Way::Smooth && m.b == 0 && m.c == 0) way_ = Way::SmoothLevel;
  // Pixel by pixel, in whole steps.
  constexpr double kHair = 1e-5;
  bool isExact = place.isUpright && std::abs(std::abs(m.a) + std::abs(m.c) - 1) < kHair;
  for (double const step : {m.a, m.b, m.c, m.d}) isExact = isExact && std::abs(step - std::round(step)) < kHair;
  if (isExact) {
    way_ = Way::Exact;
    auto const line = [](double perX, double perY, double atOrigin) {
      auto const whole = [](double value) { return static_cast<int>(std::lround(value)); };
      return Line{whole(perX), whole(perY), whole(atOrigin + (perX + perY - 1) / 2)};
    };
    column_ = line(m.a, m.c, m.e);
    row_ = line(m.b, m.d, m.f);
  }
}

// Each row lies between the same two of the bitmap.
void PlacedBitmap::ReadLevel(int x, int y, int count, uint8_t* bytes) const {
  Bitmap const& bitmap = *bitmap_;
  int const channels = bitmap.channels, right = bitmap.width - 1, bottom = bitmap.height - 1;
  // Places count from the middles of pixels, in 1/65536 for columns and in 1/256 for rows.
  int const down =
      static_cast<int>(std::clamp(fromPixels_.d * (y + 0.5) + fromPixels_.f - 0.5, 0.0, double(bottom)) * 256);
  uint8_t const* const upper = bitmap.Row(down >> 8);
  uint8_t const* const lower = bitmap.Row(std::min((down >> 8) + 1, bottom));
  int const b = down & 255;
  int64_t const step = std::llround(fromPixels_.a * 65536), end = int64_t(right) << 16;
  int64_t place = std::llround((fromPixels_.e - 0.5) * 65536 + fromPixels_.a * 32768) + step * x;
  for (int i = 0; i < count; i++, place += step) {
    int64_t const across = std::clamp<int64_t>(place, 0, end);
    size_t const left = size_t(across >> 16) * channels, next = left + (across < end ? channels : 0);
    int const a = static_cast<int>(across >> 8 & 255);
    for (int k = 0; k < channels; k++) {
      int const one = upper[left + k] * (256 - a) + upper[next + k] * a;
      int const other = lower[left + k] * (256 - a) + lower[next + k] * a;
      *bytes++ = static_cast<uint8_t>((one * (256 - b) + other * b + 32768) >> 16);
    }
  }
}

void PlacedBitmap::Read(int x, int y, int count, uint8_t* bytes) const {
  Bitmap const& bitmap = *bitmap_;
  int const channels = bitmap.channels, right = bitmap.width - 1, bottom = bitmap.height - 1;
  if (way_ == Way::Exact && column_.perX == 1) {
    uint8_t const* const row = bitmap.Row(std::clamp(row_.At(x, y), 0, bottom));
    int const begin = column_.At(x, y), inside = std::clamp(bitmap.width - begin, 0, count);
    int i = 0;
    for (; i < count && begin + i < 0; i++) memcpy(bytes + size_t(i) * channels, row, channels);
    if (i < inside)
      memcpy(bytes + size_t(i) * channels, row + size_t(begin + i) * channels, size_t(inside - i) * channels);
    for (i = std::max(i, inside); i < count; i++) {
      memcpy(bytes + size_t(i) * channels, row + size_t(right) * channels, channels);
    }
    return;
  }
  if (way_ == Way::Exact) {
    int column = column_.At(x, y), row = row_.At(x, y);
    for (; count; count--, bytes += channels, column += column_.perX, row += row_.perX) {
      CopyPixel(channels, bytes,
                bitmap.Row(std::clamp(row, 0, bottom)) + size_t(std::clamp(column, 0, right)) * channels);
    }
    return;
  }
  if (way_ == Way::SmoothLevel) return ReadLevel(x, y, count, bytes);
  Point const start = fromPixels_({x + 0.5, y + 0.5}), step = fromPixels_.Direction({1, 0});
  for (int i = 0; i < count; i++, bytes += channels) {
    double const u = std::clamp(start.x + step.x * i, 0.0, double(bitmap.width));
    double const v = std::clamp(start.y + step.y * i, 0.0, double(bitmap.height));
    if (way_ == Way::Nearest) {
      uint8_t const* const row = bitmap.Row(std::min(static_cast<int>(v), bottom));
      CopyPixel(channels, bytes, row + size_t(std::min(static_cast<int>(u), right)) * channels);
      continue;
    }
    // Between the middles of four pixels, in 1/256.
    int const across = static_cast<int>(std::max(0.0, u - 0.5) * 256),
              down = static_cast<int>(std::max(0.0, v - 0.5) * 256);
    int const left = std::min(across >> 8, right), top = std::min(down >> 8, bottom);
    uint8_t const* const upper = bitmap.Row(top) + size_t(left) * channels;
    uint8_t const* const lower = top < bottom ? upper + size_t(bitmap.width) * channels : upper;
    int const next = left < right ? channels : 0, a = across & 255, b = down & 255;
    for (int k = 0; k < channels; k++) {
      int const one = upper[k] * (256 - a) + upper[k + next] * a, other = lower[k] * (256 - a) + lower[k + next] * a;
      bytes[k] = static_cast<uint8_t>((one * (256 - b) + other * b + 32768) >> 16);
    }
  }
}

// ---- Reading --------------------------------------------------------------------------------------------------------

namespace {

constexpr int64_t kWorkForByte = 4;  // of samples

// The stretch of rows or columns that is read.
struct Stretch {
  int begin, end;
  int Length() const { return end - begin; }
};

Stretch StretchOf(double begin, double end, uint32_t size) {
  int const first = static_cast<int>(std::clamp(std::floor(begin * size) - 2, 0.0, size - 1.0));
  return {first, static_cast<int>(std::clamp<double>(std::ceil(end * size) + 2, first + 1.0, size))};
}

// Takes samples as they are, and ends with pixels.
class PixelReader {
 public:
  PixelReader(Image const& image, PictureShape const& shape, PixelColors const* colors, GraphicState const& state)
      : image_(image), shape_(shape), unpacker_(shape), samples_(size_t(shape.width) * shape.components + 8) {
    int const bits = std::min<int>(shape.bits, 8);
    if (image.isStencil) {
      bool const paintsOnes = image.decode[0].low > image.decode[0].high;
      for (int i = 0; i < 256; i++) tables_[0][i] = (i != 0) == paintsOnes ? 255 : 0;
      unpacker_.Replace(tables_[0]);
      return;
    }
    for (int k = 0; k < shape.components; k++) {
      Limits const decode = size_t(k) < image.decode.size() ? image.decode[k] : Limits();
      tables_[k] = image.space->SampleBytes(k, bits, decode);
      for (int i = 0; i < 256; i++) hasTables_ = hasTables_ || tables_[k][i] != i;
    }
    if (hasTables_ && shape.components == 1 && image.key.empty()) hasTables_ = !unpacker_.Replace(tables_[0]);
    if (colors) conversion_ = colors->From(*image.space, state);
  }

  // Whether colors have to be what they are before they are put together.
  bool ConvertsFirst() const { return conversion_ && (image_.space->IsIndexed() || !image_.key.empty()); }
  int Channels() const { return conversion_ ? conversion_->Outputs() : 1; }

  // One byte for each component.
  uint8_t const* Components(uint8_t const* row, uint8_t* alpha) {
    int const components = shape_.components;
    if (shape_.bits == 8 && !hasTables_ && !alpha) return row;
    unpacker_.Unpack(row, samples_.data());
    if (alpha) {
      for (uint32_t x = 0; x < shape_.width; x++) {
        bool isHidden = true;
        for (int k = 0; k < components; k++) {
          uint32_t sample = samples_[x * components + k];
          if (shape_.bits == 16) sample = sample << 8;
          isHidden = isHidden && sample >= image_.key[k].low && sample <= image_.key[k].high;
        }
        alpha[x] = isHidden ? 0 : 255;
      }
    }
    if (hasTables_) {
      uint8_t* sample = samples_.data();
      if (components == 1) {
        for (uint32_t x = 0; x < shape_.width; x++) sample[x] = tables_[0][sample[x]];
      } else {
        for (uint32_t x = 0; x < shape_.width; x++) {
          for (int k = 0; k < components; k++, sample++) *sample = tables_[k][*sample];
        }
      }
    }
    return samples_.data();
  }

  void Convert(uint8_t const* components, uint8_t* pixels, size_t count) const {
    conversion_->Convert(components, pixels, count);
  }

 private:
  Image const& image_;
  PictureShape const shape_;
  Unpacker unpacker_;
  std::vector<uint8_t> samples_;
  std::array<std::array<uint8_t, 256>, ColorSpace::kMostComponents> tables_;
  bool hasTables_ = false;
  Conversion conversion_;  // null: the samples are what is wanted
};

}  // namespace

std::unique_ptr<RowReader> ImageUnpacker::Rows(Image const& image, ImagePart which, int shrink) {
  class KeptRows : public RowReader {
   public:
    explicit KeptRows(Known const& known) : RowReader(known.shape), samples_(known.samples) {}
    bool Next(uint8_t* row) override {
      if (next_ == shape_.height) return false;
      memcpy(row, samples_->data() + next_++ * shape_.RowBytes(), shape_.RowBytes());
      return true;
    }

   private:
    std::shared_ptr<std::vector<uint8_t> const> const samples_;
    uint32_t next_ = 0;
  };
  constexpr size_t kMostHeld = 1 << 26;
  auto const open = [&] { return which == ImagePart::Samples ? image.Rows(shrink) : image.AlphaRows(shrink); };
  if (TypeOf(image.dictionary) != ObjectType::Stream) return open();
  auto const [place, isNew] = known_.try_emplace({QorObj(image.dictionary).value, which});
  Known& known = place->second;
  if (known.samples && known.shrink <= shrink) return std::make_unique<KeptRows>(known);
  std::unique_ptr<RowReader> rows = open();
  if (isNew || !rows) return rows;
  PictureShape const& shape = rows->Shape();
  size_t const size = shape.RowBytes() * shape.height;
  if (size > kMostHeld - held_) return rows;
  auto samples = std::make_shared<std::vector<uint8_t>>(size);
  for (size_t done = 0; done < size && rows->Next(samples->data() + done); done += shape.RowBytes()) {
    EndIfCancelled(kWorkForByte * static_cast<int64_t>(shape.RowBytes()));
  }
  held_ += size;
  bool const isWhole = shape.width == image.shape.width && shape.height == image.shape.height;
  known = {isWhole ? 0 : shrink, shape, std::move(samples)};
  return std::make_unique<KeptRows>(known);
}

SharedPictures::Key SharedPictures::KeyOf(QorObj image, ImagePart which, ImagePlace const& place,
                                          PixelColors const* colors, Atom intent) {
  if (colors) {
    auto known = std::find_if(colors_.begin(), colors_.end(), [&](auto const& own) { return *own == *colors; });
    if (known == colors_.end()) known = colors_.insert(known, std::make_unique<PixelColors const>(*colors));
    colors = known->get();
  }
  return {image.value, which, colors, intent, std::ceil(place.width), std::ceil(place.height)};
}

ReadImage const* SharedPictures::Find(Key const& key) const {
  auto const known = images_.find(key);
  return known == images_.end() ? nullptr : &known->second;
}

void SharedPictures::Keep(Key const& key, ReadImage const& image) {
  constexpr size_t kPlenty = 1 << 28;
  size_t const size = image.colors->bytes.size() + (image.alpha ? image.alpha->bytes.size() : 0);
  if (held_ + size <= kPlenty && images_.emplace(key, image).second) held_ += size;
}

ReadImage ReadPixels(ImageUnpacker& unpacker, Image const& image, ImagePart which, ImagePlace const& place,
                     Box const& visible, double mostPixels, PixelColors const* colors, GraphicState const& state) {
  double wantedWidth = std::min<double>(image.shape.width, std::ceil(place.width - 1e-6));
  double wantedHeight = std::min<double>(image.shape.height, std::ceil(place.height - 1e-6));
  Box part{0, 0, 1, 1};
  if (wantedWidth * wantedHeight > mostPixels) {
    std::optional<Matrix> const toUnit = place.matrix.Inverse();
    if (!toUnit) Fail(EngineError::BadArgument);
    Box const seen = visible.Transformed(*toUnit);
    part = Box{seen.left, 1 - seen.top, seen.right, 1 - seen.bottom}.Intersection(part);
    if (part.IsEmpty()) Fail(EngineError::BadArgument);
  }
  double const ratio = std::min(image.shape.width / wantedWidth, image.shape.height / wantedHeight);
  int const shrink = ratio >= 2 ? static_cast<int>(std::log2(ratio)) : 0;
  std::unique_ptr<RowReader> const rows = unpacker.Rows(image, which, shrink);
  if (!rows) Fail(EngineError::BadObject);
  PictureShape const shape = rows->Shape();

  Stretch const columns = StretchOf(part.left, part.right, shape.width);
  Stretch const lines = StretchOf(part.bottom, part.top, shape.height);
  auto const newSize = [](Stretch const& stretch, uint32_t size, double wanted) {
    return static_cast<int>(std::clamp<double>(std::round(wanted * stretch.Length() / size), 1, stretch.Length()));
  };
  Bitmap bitmap;
  bitmap.width = newSize(columns, shape.width, wantedWidth);
  bitmap.height = newSize(lines, shape.height, wantedHeight);
  constexpr double kMostPixels = 1 << 26;
  if (double(bitmap.width) * bitmap.height > kMostPixels) Fail(EngineError::MemoryLimit);
  bitmap.part = {double(columns.begin) / shape.width, double(lines.begin) / shape.height,
                 double(columns.end) / shape.width, double(lines.end) / shape.height};

  PixelReader reader(image, shape, colors, state);
  bool const convertsFirst = reader.ConvertsFirst(), hasKey = convertsFirst && !image.key.empty();
  bitmap.channels = reader.Channels();
  Bitmap alpha = bitmap;
  alpha.channels = 1;
  alpha.bytes.resize(hasKey ? size_t(bitmap.width) * bitmap.height : 0, 0);
  bitmap.bytes.resize(size_t(bitmap.width) * bitmap.height * bitmap.channels + kRowMargin, 0);

  int const components = convertsFirst ? bitmap.channels : colors ? shape.components : 1;
  bool const isSame = bitmap.width == columns.Length() && bitmap.height == lines.Length();
  RowShrinker shrinker(columns.Length(), lines.Length(), components, bitmap.width, bitmap.height);
  RowShrinker alphaShrinker(hasKey ? columns.Length() : 1, lines.Length(), 1, hasKey ? bitmap.width : 1, bitmap.height);
  std::vector<uint8_t> row(shape.RowBytes()), opacity(hasKey ? shape.width : 0), converted, result;
  if (convertsFirst) converted.resize(size_t(shape.width) * bitmap.channels);
  result.resize(size_t(bitmap.width) * components);
  int written = 0;
  for (int y = 0; y < lines.end && rows->Next(row.data()); y++) {
    EndIfCancelled(kWorkForByte * static_cast<int64_t>(shape.RowBytes()));
    if (y < lines.begin) continue;
    uint8_t const* pixels = reader.Components(row.data(), hasKey ? opacity.data() : nullptr);
    if (convertsFirst) {
      reader.Convert(pixels, converted.data(), shape.width);
      pixels = converted.data();
      for (uint32_t x = 0; x < shape.width && hasKey; x++) {
        if (!opacity[x]) memset(converted.data() + size_t(x) * bitmap.channels, 0, bitmap.channels);
      }
    }
    pixels += size_t(columns.begin) * components;
    if (!isSame) {
      if (!shrinker.Add(pixels, result.data())) {
        if (hasKey) alphaShrinker.Add(opacity.data() + columns.begin, nullptr);
        continue;
      }
      pixels = result.data();
    }
    if (hasKey) {
      uint8_t* const to = alpha.Row(written);
      isSame ? void(memcpy(to, opacity.data() + columns.begin, alpha.width))
             : void(alphaShrinker.Add(opacity.data() + columns.begin, to));
    }
    uint8_t* const to = bitmap.Row(written++);
    if (convertsFirst || !colors) {
      memcpy(to, pixels, result.size());
    } else {
      reader.Convert(pixels, to, bitmap.width);
    }
  }
  ReadImage read;
  read.colors = std::make_shared<Bitmap const>(std::move(bitmap));
  if (hasKey) read.alpha = std::make_shared<Bitmap const>(std::move(alpha));
  return read;
}
