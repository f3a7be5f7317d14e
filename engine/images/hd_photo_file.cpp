// HD Photo files, also known as JPEG XR. The only one that knows the library behind it.
#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/api/late_library.h"
#include "engine/base/error.h"
#include "engine/images/file_picture.h"

#define INITGUID
#define __ANSI__
#define DISABLE_PERF_MEASUREMENT
#include <JXRGlue.h>  // last, since it defines many short names
#undef max
#undef min

namespace {

namespace lib {

constexpr LateLibrary kJxr{"libjxrglue.so.0", "libjxr0", "HD Photo pictures", Refuse};
LATE_FUNCTION(kJxr, CreateWS_Memory)
LATE_FUNCTION(kJxr, PKCodecFactory_CreateFormatConverter)
LATE_FUNCTION(kJxr, PKImageDecode_Create_WMP)
LATE_FUNCTION(kJxr, PixelFormatLookup)

}  // namespace lib

[[noreturn]] void RefuseData() { Fail(EngineError::Damaged, "The HD Photo picture is damaged."); }

void Check(ERR status) {
  if (status < 0) RefuseData();
}

template <class Thing>
struct Release {
  void operator()(Thing* thing) const { thing->Release(&thing); }
};
struct CloseStream {
  void operator()(WMPStream* stream) const { stream->Close(&stream); }
};

// Whether the transformation was one that keeps every sample: a bit in the header of the packed data.
bool KeepsSamples(std::string_view data) {
  size_t bit = 0;
  auto const take = [&](int count) {
    uint32_t number = 0;
    for (; count-- > 0; bit++) {
      uint8_t const byte = bit / 8 < data.size() ? uint8_t(data[bit / 8]) : 0;
      number = number << 1 | (byte >> (7 - bit % 8) & 1);
    }
    return number;
  };
  take(64 + 4 + 1 + 3);  // signature, versions
  bool const isTiled = take(1);
  take(1 + 3 + 1 + 2);
  bool const isShort = take(1);
  take(1);
  bool const isWindowed = take(1);
  take(1 + 1 + 1 + 1 + 1 + 4 + 4);
  take(isShort ? 32 : 64);  // size
  if (isTiled) {
    uint32_t const columns = take(12), rows = take(12);
    for (uint32_t i = 0; i < columns + rows; i++) take(isShort ? 8 : 16);
  }
  if (isWindowed) take(24);
  take(3);
  return !take(1);
}

class HdPhoto {
 public:
  explicit HdPhoto(std::string_view data) {
    WMPStream* stream = nullptr;
    Check(lib::CreateWS_Memory(&stream, const_cast<char*>(data.data()), data.size()));
    stream_.reset(stream);
    PKImageDecode* decoder = nullptr;
    Check(lib::PKImageDecode_Create_WMP(&decoder));
    decoder_.reset(decoder);
    Check(decoder->Initialize(decoder, stream));
    format_ = decoder->guidPixFormat;
    info_.pGUIDPixFmt = &format_;
    Check(lib::PixelFormatLookup(&info_, LOOKUP_FORWARD));
    isLossless_ = KeepsSamples(data.substr(std::min(data.find("WMPHOTO"), data.size())));
    if (!IsPlain()) Convert();
  }

  PictureShape Shape() const {
    bool const isDeep = info_.bdBitDepth == BD_16;
    return {decoder_->uWidth, decoder_->uHeight, uint8_t(Colors() + HasOpacity()), uint8_t(isDeep ? 16 : 8)};
  }
  bool HasOpacity() const { return info_.grBit & PK_pixfmtHasAlpha; }
  bool IsPremultiplied() const { return info_.grBit & PK_pixfmtPreMul; }
  bool IsLossless() const { return isLossless_; }
  double DpiAcross() const { return decoder_->fResX; }
  double DpiDown() const { return decoder_->fResY; }

  // All samples, as the library has them.
  std::vector<uint8_t> Read(size_t& stride) {
    PKRect const all{0, 0, I32(decoder_->uWidth), I32(decoder_->uHeight)};
    size_t const unit = std::max<size_t>(info_.cbitUnit, sourceBits_);
    constexpr size_t kBlock = 16;  // it works in such blocks
    stride = (size_t{decoder_->uWidth} + kBlock) * unit / 8;
    std::vector<uint8_t> samples(stride * (size_t{decoder_->uHeight} + kBlock));
    decoder_->WMP.wmiSCP.uAlphaMode = HasOpacity() ? 2 : 0;
    Check(converter_ ? converter_->Copy(converter_.get(), &all, samples.data(), U32(stride))
                     : decoder_->Copy(decoder_.get(), &all, samples.data(), U32(stride)));
    return samples;
  }
  // Of one point in them, in bytes.
  size_t PointSize() const { return info_.cbitUnit / 8; }
  bool IsBlueFirst() const { return info_.grBit & PK_pixfmtBGR; }

 private:
  int Colors() const { return info_.cfColorFormat == Y_ONLY ? 1 : info_.cfColorFormat == CMYK ? 4 : 3; }
  bool IsPlain() const {
    bool const isKnown = info_.cfColorFormat == Y_ONLY || info_.cfColorFormat == CF_RGB || info_.cfColorFormat == CMYK;
    return isKnown && (info_.bdBitDepth == BD_8 || info_.bdBitDepth == BD_16);
  }
  // Numbers with a point and the like become bytes.
  void Convert() {
    if (info_.cfColorFormat != Y_ONLY && info_.cfColorFormat != CF_RGB) Refuse("An HD Photo picture of other inks");
    sourceBits_ = info_.cbitUnit;
    format_ = info_.cfColorFormat == Y_ONLY ? GUID_PKPixelFormat8bppGray : GUID_PKPixelFormat24bppRGB;
    PKFormatConverter* converter = nullptr;
    Check(lib::PKCodecFactory_CreateFormatConverter(&converter));
    converter_.reset(converter);
    if (converter->Initialize(converter, decoder_.get(), nullptr, format_) < 0) {
      Refuse("An HD Photo picture with such samples");
    }
    info_.pGUIDPixFmt = &format_;
    Check(lib::PixelFormatLookup(&info_, LOOKUP_FORWARD));
  }

  std::unique_ptr<WMPStream, CloseStream> stream_;
  std::unique_ptr<PKImageDecode, Release<PKImageDecode>> decoder_;
  std::unique_ptr<PKFormatConverter, Release<PKFormatConverter>> converter_;
  PKPixelFormatGUID format_;
  PKPixelInfo info_{};
  size_t sourceBits_ = 0;
  bool isLossless_ = false;
};

class HdPhotoRows : public RowReader {
 public:
  HdPhotoRows(PictureShape const& shape, std::shared_ptr<std::string const> data)
      : RowReader(shape), data_(std::move(data)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) {
      HdPhoto photo(*data_);
      pointSize_ = photo.PointSize();
      isBlueFirst_ = photo.IsBlueFirst();
      samples_ = photo.Read(stride_);
    }
    uint8_t const* from = samples_.data() + next_++ * stride_;
    size_t const size = size_t{shape_.components} * shape_.bits / 8;
    for (uint32_t x = 0; x < shape_.width; x++, from += pointSize_, row += size) {
      std::memcpy(row, from, size);
      if (shape_.bits == 16) {
        for (size_t i = 0; i < size; i += 2) std::swap(row[i], row[i + 1]);
      } else if (isBlueFirst_) {
        std::swap(row[0], row[2]);
      }
    }
    return true;
  }

 private:
  std::shared_ptr<std::string const> const data_;
  std::vector<uint8_t> samples_;
  size_t stride_ = 0, pointSize_ = 0;
  bool isBlueFirst_ = false;
  uint32_t next_ = 0;
};

}  // namespace

FilePicture ReadHdPhotoFile(std::string file) {
  auto const data = std::make_shared<std::string const>(std::move(file));
  HdPhoto const photo(*data);
  FilePicture picture;
  picture.shape = photo.Shape();
  // It is read as a whole, so that a few bytes must not claim to be a huge one.
  constexpr uint64_t kAlways = uint64_t{1} << 26, kTimes = 2000;
  uint64_t const size = picture.shape.RowBytes() * picture.shape.height;
  if (!size || size > kAlways + kTimes * data->size()) RefuseData();
  picture.hasOpacity = photo.HasOpacity();
  picture.isPremultiplied = photo.IsPremultiplied();
  picture.isLossy = !photo.IsLossless();
  picture.dpiAcross = photo.DpiAcross();
  picture.dpiDown = photo.DpiDown();
  picture.rows = [shape = picture.shape, data] { return std::make_unique<HdPhotoRows>(shape, data); };
  return picture;
}
