/*
 * Reads the samples of images and makes new images from them, with another size, sample width or
 * compression. When samples change, RemakeImage sets up a chain: the engine reads from MadeRows,
 * which takes pixels from a row of WideRows, which reads from a SampleStream. This side holds only
 * single rows, and the chain runs one way, from the first row to the last. Afterwards placement,
 * decode array, soft mask and dictionary entries are carried over, with numbers adapted where a
 * new sample depth changes their meaning.
 */
#include "image/remade.h"

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <vector>

#include "content/new_filter.h"
#include "engine/api/core.h"
#include "engine/api/large_pages.h"
#include "engine/api/qor.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/delivered_stream.h"
#include "image/picture.h"

namespace {

using Image = CoreReference<CoreElement>;

// What the layout of the samples depends on. An image without a colour space, such as a stencil
// mask, counts as one component.
struct Shape {
  uint32_t width, height, components, bits;
  bool isIndexed;

  explicit Shape(CoreElement image) {
    CoreImageRecord info;
    ZURIdidRead::GetImageInfo(image, &info, sizeof info);
    CoreColorSpace const space = ZURIdidRead::GetImageColorSpace(image);
    width = uint32_t(info.width);
    height = uint32_t(info.height);
    bits = uint32_t(info.bitsPerComponent);
    components = space ? uint32_t(ZURIdidRead::GetComponentCount(space)) : 1;
    isIndexed = space && ZURIdidRead::GetBaseComponentCount(space) > 0;
  }
  // Rows end on whole bytes: 10 pixels of one component at 1 bit take (10 + 7) / 8 = 2 bytes.
  size_t RowBytes() const { return (size_t{width} * components * bits + 7) / 8; }
};

// Rows that are made while the engine reads them.
class MadeRows {
 public:
  using Make = std::function<void(uint8_t*)>;
  MadeRows(size_t rowBytes, uint32_t height, Make make)
      : row_(rowBytes), left_(height), used_(rowBytes), make_(std::move(make)) {}
  // The stream is opened on this very object, so a copy would hold a stream that still reads from
  // the first one.
  MadeRows(MadeRows const&) = delete;
  CoreStream Get() const { return stream_.Get(); }

  // A request may start and end inside a row; what is left of the row waits for the next. Fewer
  // bytes than asked for come back only when all rows are used up. The constructor marks the row
  // as used, so the first request makes one.
  uint32_t Read(uint8_t* buffer, uint32_t count) {
    uint32_t done = 0;
    while (done < count) {
      if (used_ == row_.size()) {
        if (!left_) break;
        left_--;
        make_(row_.data());
        used_ = 0;
      }
      auto const part = uint32_t(std::min<size_t>(count - done, row_.size() - used_));
      std::copy_n(row_.data() + used_, part, buffer + done);
      used_ += part;
      done += part;
    }
    return done;
  }

 private:
  std::vector<uint8_t> row_;
  uint32_t left_;
  size_t used_;
  Make const make_;
  // Declared last, so that the rows and their maker exist before the stream opens and until it has
  // closed.
  DeliveredStream const stream_ = OpenDeliveredStream(*this);
};

// Reads rows whose samples are whole bytes, or two of them.
class WideRows {
 public:
  WideRows(CoreElement image, bool hasBytes)
      : shape_(image), samples_(image), packed_(shape_.RowBytes()), isNarrowed_(hasBytes && shape_.bits == 16) {
    sampleBytes_ = shape_.bits == 16 && !isNarrowed_ ? 2 : 1;
    row_.resize(size_t{shape_.width} * shape_.components * sampleBytes_);
    // Indexes stay what they are.
    uint32_t const highest = (1u << std::min(shape_.bits, 8u)) - 1, factor = shape_.isIndexed ? 1 : 255 / highest;
    // Spreads small samples over the whole byte: with 4 bits the highest is 15 and the factor 255
    // / 15 = 17, so 15 becomes 255 and 3 becomes 51.
    for (uint32_t i = 0; i <= highest; i++) levels_[i] = uint8_t(i * factor);
  }

  uint32_t SampleBytes() const { return sampleBytes_; }
  // The same one as long as nobody asks for another.
  uint8_t const* Row(uint32_t number) {
    // The stream only goes forward, so callers must not ask for a lower number than before. Rows
    // that are passed over are read but not unpacked.
    for (; next_ <= number; next_++) {
      size_t const read = samples_.Read(packed_.data(), packed_.size());
      // Without this, a stream that ends early would leave bytes of an older row here.
      std::fill(packed_.begin() + ptrdiff_t(read), packed_.end(), uint8_t{0});
    }
    // Once for each row: with 8 or 16 bits Unpack swaps the buffers, and a second time would bring
    // the old row back. Since next_ is at least 1 here, the first row is unpacked too.
    if (unpacked_ != next_) Unpack();
    unpacked_ = next_;
    return row_.data();
  }

 private:
  void Unpack() {
    if (isNarrowed_) {
      // Samples of 16 bits have their high byte first, and that is the one kept: 0x1234 becomes
      // 0x12.
      for (size_t i = 0; i < row_.size(); i++) row_[i] = packed_[2 * i];
    } else if (shape_.bits >= 8) {
      // Both buffers have the same size in this case, so a swap replaces the copy.
      row_.swap(packed_);
    } else {
      UnpackSamples(packed_.data(), row_.size(), shape_.bits, row_.data());
      for (uint8_t& sample : row_) sample = levels_[sample];
    }
  }

  Shape const shape_;
  SampleStream const samples_;
  std::vector<uint8_t> packed_, row_;
  uint8_t levels_[256];
  uint32_t sampleBytes_, next_ = 0, unpacked_ = 0;
  bool const isNarrowed_;
};

template <size_t size>
void TakePixels(uint8_t const* source, std::vector<uint32_t> const& columns, uint8_t* target) {
  for (uint32_t const column : columns) target = std::copy_n(source + size_t{column} * size, size, target);
}

// The usual pixel sizes get a copy whose length is known at compile time; others, such as 6 bytes
// for 16-bit RGB, take the general loop.
void TakePixels(uint8_t const* source, std::vector<uint32_t> const& columns, size_t size, uint8_t* target) {
  switch (size) {
    case 1:
      return TakePixels<1>(source, columns, target);
    case 3:
      return TakePixels<3>(source, columns, target);
    case 4:
      return TakePixels<4>(source, columns, target);
  }
  for (uint32_t const column : columns) target = std::copy_n(source + column * size, size, target);
}

// ---- What the dictionary says besides -------------------------------------------------------------------------------

QorObj StreamOf(CoreElement image) {
  QorObj stream;
  ZURIdidRead::GetImageObject(image, &stream);
  return stream;
}

// With a colour key, the samples that it hides are 1 in the stencil.
Image StencilOfKey(CoreElement source, QorObj key, QorDoc store) {
  Shape const shape(source);
  std::vector<int32_t> limits;
  // A key holds a lowest and a highest sample for each component, so three components have six
  // numbers.
  for (uint32_t i = 0; i < 2 * shape.components; i++) limits.push_back(Qor::GetInteger(Qor::GetItem(key, int32_t(i))));
  SampleStream const samples(source);
  std::vector<uint8_t> row(shape.RowBytes());
  // The engine pulls these rows in order, so each one can simply read the next row of the source.
  // The stencil keeps the source's size even when the new image has another.
  MadeRows const stencil((shape.width + 7) / 8, shape.height, [&](uint8_t* bits) {
    samples.Read(row.data(), row.size());
    PackSamples(PixelsWithin(limits, row.data(), shape.width, shape.bits).data(), shape.width, 1, bits);
  });
  CoreImageRecord info;
  info.attributes = ImageAttributes::XObject | ImageAttributes::Mask;
  info.width = int32_t(shape.width);
  info.height = int32_t(shape.height);
  info.bitsPerComponent = 1;
  NewFilter const flate("FlateDecode");
  FixedMatrix const unit = FixedMatrix::Identity();
  return Image(ZURIdidWrite::CreateImageInStore(&info, sizeof info, &unit, 0, {}, nullptr, &flate.Record(),
                                                stencil.Get(), nullptr, 0, store));
}

// A colour key compares exact samples. Lossy compression would shift them, so there the key
// becomes a stencil made from the source; otherwise it stays a key, with limits that follow the
// samples. A mask that is a stream is taken over as it is. An array too short for the components
// is left out.
void CopyMask(CoreElement source, CoreElement target, QorObj from, QorObj to, Remaking const& remaking) {
  QorObj const mask = Qor::GetByKey(from, "Mask");
  Shape const old(source), now(target);
  bool const isKey = Qor::TypeOf(mask) == ObjectType::Array && Qor::CountItems(mask) >= int32_t(2 * old.components);
  if (!isKey) {
    if (Qor::TypeOf(mask) == ObjectType::Stream) Qor::PutByKey(to, "Mask", mask);
  } else if (remaking.isLossy) {
    Image const stencil = StencilOfKey(source, mask, Qor::GetStore(to));
    Qor::PutByKey(to, "Mask", StreamOf(stencil.Get()));
  } else {
    // The same factor as WideRows applies to the samples: from 4 to 8 bits it is 17, and a limit
    // of 3 becomes 51. Indexes are not scaled, and neither are their limits.
    int32_t const factor = old.isIndexed || old.bits >= now.bits ? 1 : int32_t(255 / ((1u << old.bits) - 1));
    QorDoc const store = Qor::GetStore(to);
    QorObj const key = Qor::NewArray(store, false, int32_t(2 * old.components));
    for (int32_t i = 0; i < int32_t(2 * old.components); i++) {
      Qor::PutItem(key, i, Qor::NewInteger(store, false, Qor::GetInteger(Qor::GetItem(mask, i)) * factor));
    }
    Qor::PutByKey(to, "Mask", key);
  }
}

// Where and how it is painted.
void CopyPlace(CoreElement source, CoreElement target) {
  CoreGraphicStateRecord state;
  ZURIdidRead::GetImageGraphicState(source, &state, sizeof state);
  ZURIdidWrite::SetGraphicState(target, &state, sizeof state);
  ZURIdidWrite::SetClip(target, ZURIdidRead::GetClip(source));
  DoubleMatrix matrix;
  ZURIdidRead::GetMatrixDouble(source, &matrix);
  ZURIdidWrite::SetMatrixDouble(target, &matrix);
}

void CopyDecode(CoreElement source, CoreElement target) {
  // The first call, without a buffer, only asks for the count.
  std::vector<Fixed> decode(ZURIdidRead::GetDecode(source, nullptr, 0));
  if (decode.empty()) return;
  ZURIdidRead::GetDecode(source, decode.data(), uint32_t(decode.size()));
  Shape const old(source), now(target);
  if (old.isIndexed && old.bits != now.bits && decode.size() > 1) {  // the highest sample is another index now
    // Indexes keep their values while the range of a sample grows. With 4 bits and a decode of 0
    // to 15 the step is 1, so at 8 bits the upper end becomes 255 and sample 3 still means index
    // 3.
    double const low = decode[0].raw / 65536., high = decode[1].raw / 65536.;
    double const step = (high - low) / ((1u << old.bits) - 1);
    decode[1] = BrioSupport::DoubleToFixed(low + step * ((1u << now.bits) - 1));
  }
  ZURIdidWrite::SetDecode(target, decode.data(), uint32_t(decode.size()));
}

// A mask has a size of its own. It follows that of its image, but does not become coarser than that.
Image RemakeSoftMask(CoreElement mask, Remaking::Step step, Shape const& image) {
  Shape const shape(mask);
  // With a mask 400 wide and a new image 100 wide, a step of 6 is held to 4, which makes the mask
  // 100 wide as well. A mask narrower than the image gets at most 1 and so is not reduced.
  step.x = std::min(step.x, std::max(1., double(shape.width) / image.width));
  step.y = std::min(step.y, std::max(1., double(shape.height) / image.height));
  // Nothing to change: the new image shares the old mask, with a reference of its own.
  if (step.x == 1 && step.y == 1) return AddCoreReference(mask);
  Remaking smaller;
  smaller.step = step;
  return RemakeImage(mask, smaller, NewFilter("FlateDecode").Record());
}

}  // namespace

// ---- Samples --------------------------------------------------------------------------------------------------------

SampleStream::SampleStream(CoreElement image) : stream_(ZURIdidRead::OpenSamples(image, 0)) {
  if (!stream_) throw InternalError("Cannot acquire image data");
}

size_t SampleStream::Read(uint8_t* buffer, size_t count) const {
  // The count that comes back is an int32_t, so one request must stay below 2 GB.
  constexpr size_t kMostAtOnce = 1 << 30;
  size_t done = 0;
  while (done < count) {
    auto const wanted = uint32_t(std::min(count - done, kMostAtOnce));
    int32_t const read = BrioSupport::ReadStream(buffer + done, 1, wanted, stream_.Get());
    // The end and a failure look the same to the caller, who has to compare the count.
    if (read <= 0) break;
    done += size_t(read);
  }
  return done;
}

std::vector<uint8_t> ReadSamples(CoreElement image, uint64_t size) {
  SampleStream const stream(image);
  std::vector<uint8_t> samples;
  samples.reserve(size);
  // After the reserve no insert below moves the samples, so the address given here stays right.
  ExpectUse(samples.data(), size);
  uint8_t piece[1 << 15];  // large memory is not filled with zeros first
  while (samples.size() < size) {
    size_t const count = std::min<size_t>(sizeof piece, size - samples.size());
    if (stream.Read(piece, count) < count) throw InternalError("Cannot read image (stream)");
    samples.insert(samples.end(), piece, piece + count);
  }
  return samples;
}

// ---- Images ---------------------------------------------------------------------------------------------------------

Image RemakeImage(CoreElement source, Remaking const& remaking, CoreFilterListRecord const& filters) {
  QorObj const from = StreamOf(source);
  // An image whose object is no stream has no store to share, so the new one goes to the library's
  // temporary store.
  QorDoc const store = Qor::TypeOf(from) == ObjectType::Stream ? Qor::GetStore(from) : GetLibraryTempStore();
  CoreImageRecord info;
  ZURIdidRead::GetImageInfo(source, &info, sizeof info);
  // Cleared here because CopyDecode sets the array later, fitted to the new depth.
  std::fill(std::begin(info.decode), std::end(info.decode), Fixed());
  FixedMatrix const unit = FixedMatrix::Identity();
  // Takes info by reference, so the size and depth set further down count when it is called.
  auto const create = [&](CoreStream samples) {
    CoreColorSpace const space = ZURIdidRead::GetImageColorSpace(source);  // until somebody else asks for it
    return Image(ZURIdidWrite::CreateImageInStore(&info, sizeof info, &unit, 0, space, nullptr, &filters, samples,
                                                  nullptr, 0, store));
  };

  Image made;
  Remaking::Step const& step = remaking.step;
  // With the size unchanged and the depth acceptable, the samples pass through without being
  // unpacked. The stream is a temporary that lasts until create returns.
  if (step.x == 1 && step.y == 1 && (!remaking.hasBytes || info.bitsPerComponent == 8)) {
    made = create(SampleStream(source).Get());
  } else {
    Shape const shape(source);
    // The clamp keeps the quotient within the integer's range however small the step is. Fractions
    // are cut: 1000 / 3 gives 333.
    auto const fit = [](uint32_t size, double by) { return uint32_t(std::clamp(size / by, 0., double(INT32_MAX))); };
    uint32_t const width = fit(shape.width, step.x), height = fit(shape.height, step.y);
    WideRows rows(source, remaking.hasBytes);
    constexpr double kMostEnlarged = size_t{1} << 30;  // bytes of samples, which would fill memory or a disk
    bool const isEnlarged = width > shape.width || height > shape.height;
    double const size = double(width) * height * shape.components * rows.SampleBytes();
    // A step larger than the image leaves 0 pixels, as 3 / 4 does, and is refused. The limit on
    // bytes concerns enlarging only.
    Require(width && height && (!isEnlarged || size <= kMostEnlarged),
            "Conversion of this image to this new resolution will fail.");
    std::vector<uint32_t> columns(width);
    // Each target column copies one source column: a step of 2.5 takes 0, 2, 5, 7. The minimum
    // keeps rounding from going past the last one.
    for (uint32_t x = 0; x < width; x++) columns[x] = std::min(uint32_t(x * step.x), shape.width - 1);
    size_t const pixel = size_t{shape.components} * rows.SampleBytes();
    uint32_t y = 0;
    // The counter y numbers the target rows. MadeRows asks for them in order, so the source rows
    // never go back, as WideRows::Row requires.
    MadeRows const samples(width * pixel, height, [&](uint8_t* row) {
      TakePixels(rows.Row(std::min(uint32_t(y++ * step.y), shape.height - 1)), columns, pixel, row);
    });
    info.width = int32_t(width);
    info.height = int32_t(height);
    info.bitsPerComponent = int32_t(8 * rows.SampleBytes());
    made = create(samples.Get());
  }

  CopyPlace(source, made.Get());
  CopyDecode(source, made.Get());
  if (ZURIdidRead::HasSoftMask(source)) {
    Image const mask(ZURIdidRead::GetSoftMask(source));
    // The new image's shape is passed, since the mask is measured against the size that the image
    // has now.
    if (mask) ZURIdidWrite::SetSoftMask(made.Get(), RemakeSoftMask(mask.Get(), step, Shape(made.Get())).Get());
  }
  if (Qor::TypeOf(from) != ObjectType::Stream) return made;
  QorObj const to = StreamOf(made.Get());
  // Soft masks come through here as well, and Matte is an entry of theirs.
  for (char const* const key : {"Interpolate", "Matte", "OC", "Metadata"}) {
    if (Qor::HasKey(from, key)) Qor::PutByKey(to, key, Qor::GetByKey(from, key));
  }
  CopyMask(source, made.Get(), from, to, remaking);
  return made;
}
