// TIFF files, of which the first picture counts. The only one that knows the library behind it.
#include <tiffio.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "engine/api/late_library.h"
#include "engine/base/error.h"
#include "engine/imagecodecs/file_picture.h"

namespace {

namespace lib {

constexpr LateLibrary kTiff{"libtiff.so.6", "libtiff6", "TIFF pictures", Refuse};
LATE_FUNCTION(kTiff, TIFFClientOpenExt)
LATE_FUNCTION(kTiff, TIFFClose)
LATE_FUNCTION(kTiff, TIFFGetField)
LATE_FUNCTION(kTiff, TIFFGetFieldDefaulted)
LATE_FUNCTION(kTiff, TIFFIsTiled)
LATE_FUNCTION(kTiff, TIFFOpenOptionsAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsFree)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetErrorHandlerExtR)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetMaxSingleMemAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetWarningHandlerExtR)
LATE_FUNCTION(kTiff, TIFFReadRGBAImageOriented)
LATE_FUNCTION(kTiff, TIFFReadScanline)
LATE_FUNCTION(kTiff, TIFFScanlineSize64)
LATE_FUNCTION(kTiff, TIFFSetField)

}  // namespace lib

[[noreturn]] void RefuseData() { Fail(EngineError::Damaged, "The TIFF picture is damaged."); }

// What the library reads.
struct Client {
  std::string_view data;
  uint64_t position = 0;

  static Client& Of(thandle_t handle) { return *static_cast<Client*>(handle); }
  static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t size) {
    Client& client = Of(handle);
    if (client.position > client.data.size()) return 0;
    size_t const count = client.data.copy(static_cast<char*>(buffer), size_t(size), client.position);
    client.position += count;
    return tmsize_t(count);
  }
  static toff_t Seek(thandle_t handle, toff_t offset, int whence) {
    Client& client = Of(handle);
    return client.position = offset + (whence == SEEK_SET   ? 0
                                       : whence == SEEK_CUR ? client.position
                                                            : client.data.size());
  }
};

class Tiff {
 public:
  explicit Tiff(std::string_view data) : client_{data} {
    TIFFErrorHandlerExtR const ignore = [](TIFF*, void*, char const*, char const*, va_list) { return 1; };
    constexpr tmsize_t kMostMemory = tmsize_t{1} << 30;
    std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> const options(
        lib::TIFFOpenOptionsAlloc(), [](TIFFOpenOptions* options) { lib::TIFFOpenOptionsFree(options); });
    lib::TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
    lib::TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
    lib::TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kMostMemory);
    tiff_.reset(lib::TIFFClientOpenExt(
        "picture", "rm", static_cast<thandle_t>(&client_), &Client::Read,
        [](thandle_t, void*, tmsize_t) { return tmsize_t{-1}; }, &Client::Seek, [](thandle_t) { return 0; },
        [](thandle_t handle) { return toff_t{Client::Of(handle).data.size()}; }, nullptr, nullptr, options.get()));
    if (!tiff_) RefuseData();
  }

  TIFF* Get() const { return tiff_.get(); }

  template <class Number>
  Number Take(uint32_t tag, Number otherwise) const {
    Number number = otherwise;
    return lib::TIFFGetFieldDefaulted(Get(), tag, &number) ? number : otherwise;
  }

 private:
  struct Close {
    void operator()(TIFF* tiff) const { lib::TIFFClose(tiff); }
  };
  Client client_;
  std::unique_ptr<TIFF, Close> tiff_;
};

// Samples as the file has them, row by row.
class PlainRows : public RowReader {
 public:
  PlainRows(PictureShape const& shape, std::shared_ptr<std::string const> data)
      : RowReader(shape), data_(std::move(data)), tiff_(*data_) {
    // Such pictures have other colors inside, which the library turns into RGB.
    if (tiff_.Take<uint16_t>(TIFFTAG_COMPRESSION, 0) == COMPRESSION_JPEG) {
      lib::TIFFSetField(tiff_.Get(), TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    }
    row_.resize(lib::TIFFScanlineSize64(tiff_.Get()));
    if (row_.size() < shape_.RowBytes()) RefuseData();
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (lib::TIFFReadScanline(tiff_.Get(), static_cast<void*>(row_.data()), next_, uint16_t{0}) < 0) CheckEnd(next_);
    next_++;
    std::copy_n(row_.data(), shape_.RowBytes(), row);
    for (size_t i = 0; shape_.bits == 16 && i < shape_.RowBytes(); i += 2) std::swap(row[i], row[i + 1]);
    return true;
  }

 private:
  std::shared_ptr<std::string const> const data_;
  Tiff const tiff_;
  std::vector<uint8_t> row_;
  uint32_t next_ = 0;
};

// All others, which the library makes RGB with opacity.
class ConvertedRows : public RowReader {
 public:
  ConvertedRows(PictureShape const& shape, std::shared_ptr<std::string const> data)
      : RowReader(shape), data_(std::move(data)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) {
      constexpr uint64_t kAlways = uint64_t{1} << 24, kTimes = 1000;
      uint64_t const size = uint64_t{shape_.width} * shape_.height;
      if (size > kAlways + kTimes * data_->size()) RefuseData();
      points_.resize(size);
      Tiff const tiff(*data_);
      if (!lib::TIFFReadRGBAImageOriented(tiff.Get(), shape_.width, shape_.height, points_.data(),
                                          int{ORIENTATION_TOPLEFT}, 0)) {
        RefuseData();
      }
    }
    uint32_t const* point = points_.data() + size_t{next_++} * shape_.width;
    for (uint32_t x = 0; x < shape_.width; x++, point++) {
      for (int i = 0; i < 4; i++) *row++ = static_cast<uint8_t>(*point >> 8 * i);
    }
    return true;
  }

 private:
  std::shared_ptr<std::string const> const data_;
  std::vector<uint32_t> points_;
  uint32_t next_ = 0;
};

void TakePalette(Tiff const& tiff, int bits, FilePicture& picture) {
  uint16_t *red = nullptr, *green = nullptr, *blue = nullptr;
  if (!lib::TIFFGetField(tiff.Get(), uint32_t{TIFFTAG_COLORMAP}, &red, &green, &blue)) RefuseData();
  for (int i = 0; i < 1 << bits; i++) {
    for (uint16_t const* const levels : {red, green, blue}) picture.palette += static_cast<char>(levels[i] >> 8);
  }
}

}  // namespace

FilePicture ReadTiffFile(std::string file) {
  auto const data = std::make_shared<std::string const>(std::move(file));
  Tiff const tiff(*data);
  FilePicture picture;
  PictureShape& shape = picture.shape;
  shape.width = tiff.Take<uint32_t>(TIFFTAG_IMAGEWIDTH, 0);
  shape.height = tiff.Take<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
  constexpr uint32_t kMostSide = 1 << 24;
  if (!shape.width || !shape.height || std::max(shape.width, shape.height) > kMostSide) RefuseData();
  uint16_t const samples = tiff.Take<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
  uint16_t const bits = tiff.Take<uint16_t>(TIFFTAG_BITSPERSAMPLE, 1);
  uint16_t const compression = tiff.Take<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE);
  uint16_t kind = tiff.Take<uint16_t>(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  if (compression == COMPRESSION_JPEG && kind == PHOTOMETRIC_YCBCR) kind = PHOTOMETRIC_RGB;
  picture.isLossy = compression == COMPRESSION_JPEG;

  double const unit = tiff.Take<uint16_t>(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_CENTIMETER ? 2.54 : 1;
  picture.dpiAcross = tiff.Take<float>(TIFFTAG_XRESOLUTION, 0) * unit;
  picture.dpiDown = tiff.Take<float>(TIFFTAG_YRESOLUTION, 0) * unit;
  uint32_t profileSize = 0;
  void* profile = nullptr;
  if (lib::TIFFGetField(tiff.Get(), uint32_t{TIFFTAG_ICCPROFILE}, &profileSize, &profile)) {
    picture.profile.assign(static_cast<char const*>(profile), profileSize);
  }

  int const colors = kind == PHOTOMETRIC_RGB ? 3 : kind == PHOTOMETRIC_SEPARATED ? 4 : 1;
  uint16_t extraCount = 0, *extraKinds = nullptr;
  lib::TIFFGetFieldDefaulted(tiff.Get(), uint32_t{TIFFTAG_EXTRASAMPLES}, &extraCount, &extraKinds);
  bool const isOpacity = extraCount == 1 && extraKinds[0] != EXTRASAMPLE_UNSPECIFIED;
  bool const isInRows = !lib::TIFFIsTiled(tiff.Get()) &&
                        (samples == 1 || tiff.Take<uint16_t>(TIFFTAG_PLANARCONFIG, 1) == PLANARCONFIG_CONTIG) &&
                        tiff.Take<uint16_t>(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT) == ORIENTATION_TOPLEFT &&
                        tiff.Take<uint16_t>(TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT) == SAMPLEFORMAT_UINT;
  bool const hasBits = bits == 8 || bits == 16 || (samples == 1 && (bits == 1 || bits == 2 || bits == 4));
  bool const isGray = kind == PHOTOMETRIC_MINISWHITE || kind == PHOTOMETRIC_MINISBLACK;
  bool const isKnown = isGray || kind == PHOTOMETRIC_RGB || kind == PHOTOMETRIC_SEPARATED ||
                       (kind == PHOTOMETRIC_PALETTE && bits <= 8 && samples == 1);
  if (isInRows && hasBits && isKnown && (samples == colors || (samples == colors + 1 && isOpacity))) {
    shape.components = static_cast<uint8_t>(samples);
    shape.bits = static_cast<uint8_t>(bits);
    picture.hasOpacity = samples > colors;
    picture.isPremultiplied = picture.hasOpacity && extraKinds[0] == EXTRASAMPLE_ASSOCALPHA;
    picture.isInverted = kind == PHOTOMETRIC_MINISWHITE;
    if (kind == PHOTOMETRIC_PALETTE) TakePalette(tiff, bits, picture);
    picture.rows = [shape, data] { return std::make_unique<PlainRows>(shape, data); };
    return picture;
  }
  shape.components = 4;
  shape.bits = 8;
  picture.profile.clear();  // which is for the colors before
  picture.hasOpacity = picture.isPremultiplied = true;
  picture.rows = [shape, data] { return std::make_unique<ConvertedRows>(shape, data); };
  return picture;
}
