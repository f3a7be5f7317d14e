#include <tiffio.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

#include "color/color_value_converter.h"
#include "engine/api/core.h"
#include "engine/api/late_library.h"
#include "image/picture_files.h"
#include "image/save_params.h"

namespace {

// ---- The library ----------------------------------------------------------------------------------------------------

namespace lib {

constexpr LateLibrary kTiff{"libtiff.so.6", "libtiff6", "TIFF files", RefuseLibrary};
LATE_FUNCTION(kTiff, TIFFClientOpenExt)
LATE_FUNCTION(kTiff, TIFFClose)
LATE_FUNCTION(kTiff, TIFFGetField)
LATE_FUNCTION(kTiff, TIFFGetFieldDefaulted)
LATE_FUNCTION(kTiff, TIFFGetStrileByteCount)
LATE_FUNCTION(kTiff, TIFFGetStrileOffset)
LATE_FUNCTION(kTiff, TIFFIsBigEndian)
LATE_FUNCTION(kTiff, TIFFIsBigTIFF)
LATE_FUNCTION(kTiff, TIFFIsTiled)
LATE_FUNCTION(kTiff, TIFFLastDirectory)
LATE_FUNCTION(kTiff, TIFFNumberOfStrips)
LATE_FUNCTION(kTiff, TIFFOpenOptionsAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsFree)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetErrorHandlerExtR)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetWarningHandlerExtR)
LATE_FUNCTION(kTiff, TIFFRGBAImageOK)
LATE_FUNCTION(kTiff, TIFFReadDirectory)
LATE_FUNCTION(kTiff, TIFFReadEncodedStrip)
LATE_FUNCTION(kTiff, TIFFReadEncodedTile)
LATE_FUNCTION(kTiff, TIFFReadRGBAImageOriented)
LATE_FUNCTION(kTiff, TIFFReadRawStrip)
LATE_FUNCTION(kTiff, TIFFSetField)
LATE_FUNCTION(kTiff, TIFFTileSize)
LATE_FUNCTION(kTiff, TIFFWriteBufferSetup)
LATE_FUNCTION(kTiff, TIFFWriteDirectory)
LATE_FUNCTION(kTiff, TIFFWriteEncodedStrip)

}  // namespace lib

// What it reads and writes through. Its own handlers of errors are the process's, so that it gets others; what they
// hear is told by its answers, too.
struct Client {
  PictureFile const* source = nullptr;
  PictureTarget* target = nullptr;
  uint64_t position = 0;
  KeptException kept = {};

  uint64_t Size() const { return source ? source->Size() : target->Size(); }
};

Client& ClientOf(thandle_t handle) { return *static_cast<Client*>(handle); }

struct FreeOptions {
  void operator()(TIFFOpenOptions* options) const { lib::TIFFOpenOptionsFree(options); }
};
struct CloseTiff {
  void operator()(TIFF* tiff) const { lib::TIFFClose(tiff); }
};
using Tiff = std::unique_ptr<TIFF, CloseTiff>;

template <class Step>
tmsize_t Transfer(thandle_t handle, Step const& step) {
  Client& client = ClientOf(handle);
  tmsize_t count = -1;
  client.kept.Run([&] {
    if (client.target) client.target->Seek(client.position);
    count = tmsize_t(step(client));
    client.position += uint64_t(count);
  });
  return count;
}

tmsize_t ReadClient(thandle_t handle, void* buffer, tmsize_t size) {
  return Transfer(handle, [&](Client& client) {
    return client.source ? client.source->Read(client.position, buffer, size_t(size))
                         : client.target->Read(buffer, size_t(size));
  });
}

tmsize_t WriteClient(thandle_t handle, void* bytes, tmsize_t size) {
  return Transfer(handle, [&](Client& client) {
    client.target->Write(bytes, size_t(size));
    return size;
  });
}

toff_t SeekClient(thandle_t handle, toff_t offset, int whence) {
  Client& client = ClientOf(handle);
  return client.position = offset + (whence == SEEK_SET ? 0 : whence == SEEK_CUR ? client.position : client.Size());
}

Tiff Open(Client& client, char const* mode) {
  TIFFErrorHandlerExtR const ignore = [](TIFF*, void*, char const*, char const*, va_list) { return 1; };
  std::unique_ptr<TIFFOpenOptions, FreeOptions> const options(lib::TIFFOpenOptionsAlloc());
  lib::TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
  lib::TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
  Tiff tiff(lib::TIFFClientOpenExt(
      "image", mode, &client, ReadClient, WriteClient, SeekClient, [](thandle_t) { return 0; },
      [](thandle_t handle) { return toff_t(ClientOf(handle).Size()); }, nullptr, nullptr, options.get()));
  client.kept.ThrowOn();
  return tiff;
}

// 16 bits have the high byte first in pictures, and the machine's order in the library.
void SwapBytes(std::vector<uint8_t>& samples) {
  for (size_t i = 0; i + 1 < samples.size(); i += 2) std::swap(samples[i], samples[i + 1]);
}

// ---- Reading --------------------------------------------------------------------------------------------------------

constexpr char kCannotRead[] = "Error reading TIFF file";

class Page {
 public:
  Page(Client& client, TIFF* tiff) : client_(client), tiff_(tiff) {
    Take(TIFFTAG_IMAGEWIDTH, picture_.width);
    Take(TIFFTAG_IMAGELENGTH, picture_.height);
    Take(TIFFTAG_SAMPLESPERPIXEL, samplesPerPixel_);
    Take(TIFFTAG_BITSPERSAMPLE, bits_);
    Take(TIFFTAG_PHOTOMETRIC, photometric_);
    Take(TIFFTAG_COMPRESSION, compression_);
    Take(TIFFTAG_PLANARCONFIG, planes_);
    Take(TIFFTAG_ORIENTATION, orientation_);
    lib::TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extraCount_, &extraKinds_);
  }

  ReadPicture Read() {
    TakeResolution();
    TakeProfile();
    if (TakeStoredStrip()) return std::move(picture_);
    if (!TakeSamples()) TakeConverted();
    TurnUpright(picture_, orientation_);
    // Some readers undo the predictor of LZW wrongly for 16 bits.
    picture_.filter = picture_.bits == 1 && picture_.components == 1 ? "CCITTFaxDecode"
                      : picture_.bits == 16                          ? "FlateDecode"
                                                                     : "LZWDecode";
    return std::move(picture_);
  }

 private:
  template <class T>
  void Take(uint32_t tag, T& value) const {
    lib::TIFFGetFieldDefaulted(tiff_, tag, &value);
  }

  // What the library could not read may have a reason of its own.
  void Check(bool isRead, char const* message = kCannotRead) const {
    if (isRead) return;
    client_.kept.ThrowOn();
    throw std::runtime_error(message);
  }

  bool IsLab() const { return photometric_ == PHOTOMETRIC_CIELAB || photometric_ == PHOTOMETRIC_ICCLAB; }
  bool IsGray() const { return photometric_ == PHOTOMETRIC_MINISWHITE || photometric_ == PHOTOMETRIC_MINISBLACK; }

  void TakeResolution() {
    float horizontal = 96, vertical = 96;
    uint16_t unit = RESUNIT_INCH;
    Take(TIFFTAG_XRESOLUTION, horizontal);
    Take(TIFFTAG_YRESOLUTION, vertical);
    Take(TIFFTAG_RESOLUTIONUNIT, unit);
    for (float* const resolution : {&horizontal, &vertical}) {
      if (!(*resolution > 0) || std::isinf(*resolution)) *resolution = unit == RESUNIT_INCH ? 72 : 28.346F;
    }
    // Without a unit, only the proportion of the two counts.
    double const perInch = unit == RESUNIT_INCH         ? 1
                           : unit == RESUNIT_CENTIMETER ? 72 / 28.346
                                                        : 72 / double(horizontal);
    picture_.horizontalResolution = horizontal * perInch;
    picture_.verticalResolution = vertical * perInch;
  }

  void TakeProfile() {
    uint32_t size = 0;
    uint8_t const* profile = nullptr;
    if (lib::TIFFGetField(tiff_, TIFFTAG_ICCPROFILE, &size, &profile)) picture_.profile.assign(profile, profile + size);
  }

  // ---- As it is stored ----------------------------------------------------------------------------------------------

  // Where the page is one strip that PDF can hold.
  bool TakeStoredStrip() {
    uint16_t predictor = PREDICTOR_NONE, fillOrder = FILLORDER_MSB2LSB;
    Take(TIFFTAG_FILLORDER, fillOrder);
    if (lib::TIFFIsTiled(tiff_) || lib::TIFFNumberOfStrips(tiff_) != 1 || extraCount_ ||
        orientation_ != ORIENTATION_TOPLEFT || fillOrder != FILLORDER_MSB2LSB) {
      return false;
    }
    bool const isRgb = photometric_ == PHOTOMETRIC_RGB && samplesPerPixel_ == 3;
    bool const isYCbCr = photometric_ == PHOTOMETRIC_YCBCR && samplesPerPixel_ == 3;
    bool const isGray = photometric_ == PHOTOMETRIC_MINISBLACK && samplesPerPixel_ == 1;
    bool const hasPlainSamples =
        (isRgb || isGray) && (bits_ == 2 || bits_ == 4 || bits_ == 8 || (bits_ == 16 && lib::TIFFIsBigEndian(tiff_)));
    if (compression_ == COMPRESSION_JPEG && bits_ == 8 && (isRgb || isYCbCr || isGray)) {
      picture_.filter = "DCTDecode";
      picture_.isPlainRgb = isRgb;
    } else if (compression_ == COMPRESSION_LZW && hasPlainSamples) {
      picture_.filter = "LZWDecode";
    } else if (compression_ == COMPRESSION_DEFLATE && hasPlainSamples) {
      picture_.filter = "FlateDecode";
    } else {
      return false;
    }
    if (compression_ != COMPRESSION_JPEG) Take(TIFFTAG_PREDICTOR, predictor);
    if (predictor != PREDICTOR_NONE) return false;

    CheckStrip(0);
    std::vector<uint8_t>& data = picture_.samples;
    data.resize(lib::TIFFGetStrileByteCount(tiff_, 0));
    auto const size = tmsize_t(data.size());
    Check(lib::TIFFReadRawStrip(tiff_, 0, data.data(), size) == size, "Error reading TIFF data");
    bool const isOldLzw = compression_ == COMPRESSION_LZW && size > 1 && data[0] == 0 && data[1] & 1;
    if (isOldLzw || (compression_ == COMPRESSION_JPEG && !HasJpegTables(data))) {
      data.clear();
      return false;
    }
    picture_.components = samplesPerPixel_;
    picture_.bits = bits_;
    picture_.isEncoded = true;
    return true;
  }

  // Others have them elsewhere in the file.
  static bool HasJpegTables(std::vector<uint8_t> const& data) {
    bool isStarted = false;
    for (size_t i = 0; i + 1 < data.size(); i++) {
      if (data[i] != 0xFF) continue;
      uint8_t const marker = data[i + 1];
      if (!isStarted) {
        isStarted = marker == 0xD8;
      } else if (marker == 0xC4) {
        return true;
      } else if (marker == 0xD9 || marker == 0xDA) {
        return false;
      }
    }
    return false;
  }

  void CheckStrip(uint32_t strip) const {
    uint64_t const start = lib::TIFFGetStrileOffset(tiff_, strip), size = lib::TIFFGetStrileByteCount(tiff_, strip);
    Require(start <= client_.Size() && size <= client_.Size() - start, "The image file is truncated.");
  }

  // ---- Decoded ------------------------------------------------------------------------------------------------------

  // False when the samples are none that pictures have.
  bool TakeSamples() {
    if (photometric_ == PHOTOMETRIC_YCBCR && compression_ == COMPRESSION_JPEG && planes_ == PLANARCONFIG_CONTIG) {
      lib::TIFFSetField(tiff_, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
      photometric_ = PHOTOMETRIC_RGB;
    }
    uint16_t inks = INKSET_CMYK, format = SAMPLEFORMAT_UINT;
    Take(TIFFTAG_INKSET, inks);
    Take(TIFFTAG_SAMPLEFORMAT, format);
    uint32_t const colors = IsGray() || photometric_ == PHOTOMETRIC_PALETTE                ? 1
                            : photometric_ == PHOTOMETRIC_RGB || IsLab()                   ? 3
                            : photometric_ == PHOTOMETRIC_SEPARATED && inks == INKSET_CMYK ? 4
                                                                                           : 0;
    if (!colors || samplesPerPixel_ < colors || compression_ == COMPRESSION_OJPEG) return false;
    bool const isKnownDepth = (!IsLab() && (bits_ == 1 || bits_ == 2 || bits_ == 4)) || bits_ == 8 || bits_ == 16;
    Require(isKnownDepth && format != SAMPLEFORMAT_IEEEFP && !(photometric_ == PHOTOMETRIC_PALETTE && bits_ == 16),
            "libtiff: Unsupported bit depth(TIFFTAG_BITSPERSAMPLE).");

    picture_.components = samplesPerPixel_;
    picture_.bits = bits_;
    CheckPictureSize(picture_, client_.Size());
    bool const isFax = samplesPerPixel_ == 1 && bits_ == 1 && IsGray();
    uint8_t const white = isFax && photometric_ == PHOTOMETRIC_MINISBLACK ? 0xFF : 0;  // shows where data are damaged
    picture_.samples.assign(picture_.RowBytes() * picture_.height, white);
    lib::TIFFIsTiled(tiff_) ? ReadTiles() : ReadStrips(isFax);

    if (bits_ == 16) SwapBytes(picture_.samples);
    if (photometric_ == PHOTOMETRIC_PALETTE) TakePalette();
    if (samplesPerPixel_ > colors) SplitExtraSamples(colors);
    if (photometric_ == PHOTOMETRIC_MINISWHITE) InvertSamples(picture_.samples);
    if (IsLab()) TurnLabIntoRgb();
    ExpandPalette(picture_);
    return true;
  }

  void TurnLabIntoRgb() {
    uint8_t const sign = photometric_ == PHOTOMETRIC_CIELAB ? 0x80 : 0;  // that a and b have
    size_t const bytes = picture_.bits / 8, pixels = size_t{picture_.width} * picture_.height;
    std::vector<uint8_t> lab(3 * pixels);
    for (size_t i = 0; i < lab.size(); i++) lab[i] = picture_.samples[i * bytes] ^ (i % 3 ? sign : 0);
    picture_.samples = CColorValueConverter().ConvertValues(ColorProfile::LD50, ColorProfile::sRGB,
                                                            RenderIntent::RelativeColorimetric, uint32_t(pixels), lab);
    picture_.bits = 8;
    picture_.profile.clear();  // it was for the colors before
  }

  // With `planes`, each component has strips or tiles of its own.
  size_t PlaneCount() const { return planes_ == PLANARCONFIG_SEPARATE ? samplesPerPixel_ : 1; }

  // Puts samples of one plane, or all components, where they belong.
  void Place(uint8_t const* from, size_t count, size_t plane, uint8_t* row, size_t x) const {
    size_t const bytes = std::max(bits_ / 8, 1), all = samplesPerPixel_;
    if (PlaneCount() == 1) {
      std::copy_n(from, (count * all * bits_ + 7) / 8, row + x * all * bits_ / 8);
      return;
    }
    row += (x * all + plane) * bytes;
    for (size_t i = 0; i < count; i++, from += bytes, row += all * bytes) std::copy_n(from, bytes, row);
  }

  void ReadStrips(bool isFax) {
    uint32_t rowsPerStrip = picture_.height;
    Take(TIFFTAG_ROWSPERSTRIP, rowsPerStrip);
    rowsPerStrip = std::clamp(rowsPerStrip, 1u, picture_.height);
    size_t const planes = PlaneCount(), stripsPerPlane = (picture_.height - 1) / rowsPerStrip + 1;
    Check(planes == 1 || bits_ >= 8);
    Check(lib::TIFFNumberOfStrips(tiff_) == stripsPerPlane * planes);
    size_t const planeRowBytes = planes == 1 ? picture_.RowBytes() : size_t{picture_.width} * bits_ / 8;
    std::vector<uint8_t> rows(planes == 1 ? 0 : planeRowBytes * rowsPerStrip);
    for (uint32_t strip = 0; strip < stripsPerPlane * planes; strip++) {
      CheckStrip(strip);
      size_t const first = strip % stripsPerPlane * rowsPerStrip;
      size_t const count = std::min<size_t>(rowsPerStrip, picture_.height - first);
      uint8_t* const to = planes == 1 ? picture_.Row(first) : rows.data();
      tmsize_t const read = lib::TIFFReadEncodedStrip(tiff_, strip, to, tmsize_t(planeRowBytes * count));
      Check(read >= 0 || isFax);
      if (planes == 1) continue;
      for (size_t y = 0; y < count; y++) {
        Place(&rows[y * planeRowBytes], picture_.width, strip / stripsPerPlane, picture_.Row(first + y), 0);
      }
    }
  }

  void ReadTiles() {
    uint32_t tileWidth = 0, tileHeight = 0;
    Take(TIFFTAG_TILEWIDTH, tileWidth);
    Take(TIFFTAG_TILELENGTH, tileHeight);
    size_t const planes = PlaneCount(), pixelBits = planes == 1 ? size_t{samplesPerPixel_} * bits_ : bits_;
    Check(tileWidth && tileHeight && tileWidth * pixelBits % 8 == 0 && (planes == 1 || bits_ >= 8));
    size_t const rowBytes = tileWidth * pixelBits / 8;
    Check(lib::TIFFTileSize(tiff_) == tmsize_t(rowBytes * tileHeight));
    Picture tile;  // which may be larger than the picture
    tile.width = tileWidth;
    tile.height = tileHeight;
    tile.bits = uint32_t(pixelBits);
    CheckPictureSize(tile, client_.Size());

    std::vector<uint8_t> rows(rowBytes * tileHeight);
    uint32_t number = 0;
    for (size_t plane = 0; plane < planes; plane++) {
      for (size_t top = 0; top < picture_.height; top += tileHeight) {
        for (size_t left = 0; left < picture_.width; left += tileWidth) {
          CheckStrip(number);
          Check(lib::TIFFReadEncodedTile(tiff_, number++, rows.data(), tmsize_t(rows.size())) >= 0);
          size_t const width = std::min<size_t>(tileWidth, picture_.width - left);
          for (size_t y = 0; y < std::min<size_t>(tileHeight, picture_.height - top); y++) {
            Place(&rows[y * rowBytes], width, plane, picture_.Row(top + y), left);
          }
        }
      }
    }
  }

  // The first of them that is said to be, or can only be, the alpha.
  void SplitExtraSamples(uint32_t colors) {
    size_t alphaAt = 0;  // none
    bool isMixedIn = false;
    for (size_t i = 0; i < extraCount_ && colors + i < samplesPerPixel_ && !alphaAt; i++) {
      if (extraKinds_[i] == EXTRASAMPLE_UNSPECIFIED && samplesPerPixel_ != 4) continue;
      alphaAt = colors + i;
      isMixedIn = extraKinds_[i] == EXTRASAMPLE_ASSOCALPHA;
    }
    if (bits_ < 8) ChangeBits(picture_, 8);
    size_t const bytes = picture_.bits / 8, pixels = size_t{picture_.width} * picture_.height;
    if (alphaAt) picture_.alpha.resize(pixels);
    uint8_t const* from = picture_.samples.data();
    uint8_t* to = picture_.samples.data();
    for (size_t i = 0; i < pixels; i++, from += samplesPerPixel_ * bytes, to += colors * bytes) {
      uint8_t const alpha = alphaAt ? from[alphaAt * bytes] : 255;
      std::memmove(to, from, colors * bytes);
      if (alphaAt) picture_.alpha[i] = alpha;
      if (isMixedIn && alpha && alpha != 255) Divide(to, colors, &from[alphaAt * bytes]);
    }
    picture_.samples.resize(pixels * colors * bytes);
    picture_.components = colors;
  }

  void Divide(uint8_t* color, uint32_t count, uint8_t const* alpha) const {
    if (picture_.bits == 8) {
      for (uint32_t i = 0; i < count; i++) color[i] = uint8_t(std::min((color[i] * 255 + *alpha / 2) / *alpha, 255));
      return;
    }
    uint32_t const all = alpha[0] << 8 | alpha[1];
    for (uint8_t* const end = color + 2 * count; color < end; color += 2) {
      uint64_t const mixed = color[0] << 8 | color[1];
      uint64_t const pure = std::min<uint64_t>((mixed * 65535 + all / 2) / all, 65535);
      color[0] = uint8_t(pure >> 8);
      color[1] = uint8_t(pure);
    }
  }

  void TakePalette() {
    uint16_t* colors[3] = {};
    Check(lib::TIFFGetField(tiff_, TIFFTAG_COLORMAP, &colors[0], &colors[1], &colors[2]));
    size_t const count = size_t{1} << bits_;
    bool const hasBytes = std::all_of(colors, colors + 3, [&](uint16_t const* levels) {  // some writers mistake them
      return std::all_of(levels, levels + count, [](uint16_t level) { return level < 256; });
    });
    for (size_t i = 0; i < count; i++) {
      for (uint16_t const* const levels : colors)
        picture_.palette.push_back(uint8_t(hasBytes ? levels[i] : levels[i] >> 8));
    }
  }

  // ---- By the library, to 8-bit RGB ---------------------------------------------------------------------------------

  void TakeConverted() {
    picture_.components = 4;
    picture_.bits = 8;
    CheckPictureSize(picture_, client_.Size());
    size_t const pixels = size_t{picture_.width} * picture_.height;
    std::vector<uint32_t> raster(pixels);
    lib::TIFFSetField(tiff_, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);  // turned later
    char message[1024];
    Check(
        lib::TIFFRGBAImageOK(tiff_, message) &&
        lib::TIFFReadRGBAImageOriented(tiff_, picture_.width, picture_.height, raster.data(), ORIENTATION_TOPLEFT, 1));
    picture_.components = 3;
    picture_.samples.resize(pixels * 3);
    if (extraCount_) picture_.alpha.resize(pixels);
    uint8_t* to = picture_.samples.data();
    for (size_t i = 0; i < pixels; i++) {
      uint32_t const pixel = raster[i];
      *to++ = uint8_t(TIFFGetR(pixel));
      *to++ = uint8_t(TIFFGetG(pixel));
      *to++ = uint8_t(TIFFGetB(pixel));
      if (extraCount_) picture_.alpha[i] = uint8_t(TIFFGetA(pixel));
    }
    picture_.profile.clear();  // it was for the colors before
  }

  Client& client_;
  TIFF* const tiff_;
  ReadPicture picture_;
  uint16_t samplesPerPixel_ = 1, bits_ = 1, photometric_ = PHOTOMETRIC_MINISWHITE, compression_ = COMPRESSION_NONE;
  uint16_t planes_ = PLANARCONFIG_CONTIG, orientation_ = ORIENTATION_TOPLEFT, extraCount_ = 0;
  uint16_t const* extraKinds_ = nullptr;
};

}  // namespace

void ReadTiff(PictureFile const& file, PicturesWanted wanted, TakePicture const& take) {
  Client client{&file};
  Tiff const tiff = Open(client, "rm");
  if (!tiff) throw QuilleryError(EngineError::CannotRead);
  Require(!lib::TIFFIsBigTIFF(tiff.get()), "TIFF files with 64-bit offsets (BigTIFF) are not supported.");
  // Pages may share their data, so that a small file could keep us busy for hours.
  double left = 4e9 + 2800. * double(file.Size());
  for (;;) {
    ReadPicture picture = Page(client, tiff.get()).Read();
    client.kept.ThrowOn();
    left -= double(picture.samples.size());
    Require(left >= 0, "The image file is damaged: it is too short for so many pages.");
    take(std::move(picture));
    if (wanted == PicturesWanted::First || lib::TIFFLastDirectory(tiff.get())) return;
    bool const isRead = lib::TIFFReadDirectory(tiff.get());
    client.kept.ThrowOn();
    Require(isRead, kCannotRead);
  }
}

// ---- Writing --------------------------------------------------------------------------------------------------------

namespace {

constexpr char kCannotWrite[] = "Cannot write Image to a TIF file.";

// To one bit: 1 where the sample is above the limit of its place, which repeats every 8 pixels and rows.
void MakeBilevel(Picture& picture, uint8_t const (&limits)[8][8]) {
  std::vector<uint8_t> bits(picture.width);
  size_t const rowBytes = (size_t{picture.width} + 7) / 8;
  std::vector<uint8_t> packed(rowBytes * picture.height);
  for (size_t y = 0; y < picture.height; y++) {
    uint8_t const* const row = picture.Row(y);
    uint8_t const* const limit = limits[y % 8];
    for (size_t x = 0; x < picture.width; x++) bits[x] = row[x] > limit[x % 8];
    PackSamples(bits.data(), picture.width, 1, &packed[y * rowBytes]);
  }
  picture.samples = std::move(packed);
  picture.bits = 1;
}

// One below the thresholds of the screen.
constexpr uint8_t kHalftone[8][8] = {
    {6, 53, 192, 238, 230, 184, 76, 29},    {37, 99, 145, 207, 169, 138, 122, 91},
    {161, 130, 114, 84, 45, 107, 153, 215}, {223, 176, 68, 22, 14, 60, 199, 246},
    {230, 184, 76, 29, 6, 53, 192, 238},    {169, 138, 122, 91, 37, 99, 145, 207},
    {45, 107, 153, 215, 161, 130, 114, 84}, {14, 60, 199, 246, 223, 176, 68, 22},
};

bool IsFax(ImageCompression compression) {
  return compression == ImageCompression::CCITTG3 || compression == ImageCompression::CCITTG4;
}

void ReduceGray(Picture& picture, CImageSaveParams const& options) {
  if (options.HalftoneGrayImages) {
    Require(picture.bits == 8, "Image is not gray.");
    MakeBilevel(picture, kHalftone);
  } else if (IsFax(options.Compression) && picture.bits != 1) {
    ChangeBits(picture, 8);
    uint8_t limits[8][8];
    std::memset(limits, options.MonochromeThreshold, sizeof limits);
    MakeBilevel(picture, limits);
  }
}

// The alpha becomes the last component.
void AddAlpha(Picture& picture) {
  if (picture.bits < 8) ChangeBits(picture, 8);
  size_t const colors = picture.components, bytes = picture.bits / 8;
  std::vector<uint8_t> joined(picture.alpha.size() * (colors + 1) * bytes);
  uint8_t const* from = picture.samples.data();
  uint8_t* to = joined.data();
  for (uint8_t const alpha : picture.alpha) {
    for (size_t i = 0; i < colors; i++, from += bytes, to += bytes) {
      uint32_t const level = bytes == 1 ? from[0] : uint32_t(from[0] << 8 | from[1]);
      uint32_t const mixed = picture.isAlphaMixedIn ? level * alpha / 255 : level;
      if (bytes == 2) to[0] = uint8_t(mixed >> 8);
      to[bytes - 1] = uint8_t(mixed);
    }
    to = std::fill_n(to, bytes, alpha);
  }
  picture.samples = std::move(joined);
  picture.components++;
}

// ---- Inks -----------------------------------------------------------------------------------------------------------

void AddBigEndian(std::string& bytes, uint32_t number, int size) {
  while (size--) bytes += char(number >> 8 * size);
}

std::string ResourceBlock(uint32_t number, std::string const& data) {
  std::string block = "8BIM";
  AddBigEndian(block, number, 2);
  AddBigEndian(block, 0, 2);  // no name
  AddBigEndian(block, uint32_t(data.size()), 4);
  return block + data;
}

// What the inks besides cyan, magenta, yellow and black are called and look like.
std::string DescribeInks(std::vector<CInk> const& inks) {
  std::string looks, names;
  for (CInk const& ink : inks) {
    if (ink.IsProcessColor) continue;
    constexpr uint32_t kCmyk = 2;
    AddBigEndian(looks, kCmyk, 2);
    for (double const amount : {ink.Cyan, ink.Magenta, ink.Yellow, ink.Black, ink.Density}) {
      AddBigEndian(looks, uint32_t(std::clamp(1 - amount, 0., 1.) * 65535), 2);
    }
    AddBigEndian(looks, 0x0200, 2);
    std::string const name = WStringToString(ink.ColorantName).substr(0, 255);
    names += char(name.size());
    names += name;
  }
  if (names.size() % 2) names += '\0';
  return ResourceBlock(1007, looks) + ResourceBlock(1006, names);
}

// Inks besides the four are stored with their highest value for none.
void InvertSpotInks(Picture& picture) {
  size_t const count = picture.inks.size();
  if (count == 1) return;
  for (size_t ink = 0; ink < count; ink++) {
    if (picture.inks[ink].IsProcessColor) continue;
    for (size_t i = ink; i < picture.samples.size(); i += count) picture.samples[i] = uint8_t(~picture.samples[i]);
  }
}

}  // namespace

struct TiffWriter::Body {
  Client client;
  Tiff tiff;

  void Check(bool isWritten) {
    client.kept.ThrowOn();
    Require(isWritten, kCannotWrite);
  }
  template <class... Values>
  void Set(uint32_t tag, Values... values) {
    Check(lib::TIFFSetField(tiff.get(), tag, values...));
  }
};

TiffWriter::TiffWriter(PictureTarget& target, TIFFByteOrder byteOrder) : body_(new Body{{nullptr, &target}, {}}) {
  body_->tiff = Open(body_->client, byteOrder == TIFFByteOrder::LittleEndian ? "wl"
                                    : byteOrder == TIFFByteOrder::Machine    ? "w"
                                                                             : "wb");
  body_->Check(body_->tiff != nullptr);
}

TiffWriter::~TiffWriter() = default;

void TiffWriter::AddPage(Picture page, CImageSaveParams const& options) {
  bool const isGray = page.components == 1 && page.palette.empty() && page.inks.empty();
  if (isGray) ReduceGray(page, options);
  if (page.components == 3 && page.bits < 8) ChangeBits(page, 8);
  uint32_t const colors = page.components;
  if (!page.alpha.empty()) AddAlpha(page);
  if (!page.inks.empty()) InvertSpotInks(page);

  Body& body = *body_;
  body.Set(TIFFTAG_IMAGEWIDTH, page.width);
  body.Set(TIFFTAG_IMAGELENGTH, page.height);
  body.Set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  body.Set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  body.Set(TIFFTAG_XRESOLUTION, page.horizontalResolution);
  body.Set(TIFFTAG_YRESOLUTION, page.verticalResolution);
  body.Set(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
  body.Set(TIFFTAG_BITSPERSAMPLE, page.bits);
  body.Set(TIFFTAG_SAMPLESPERPIXEL, page.components);
  body.Set(TIFFTAG_ROWSPERSTRIP, page.height);
  body.Set(TIFFTAG_COMPRESSION, options.Compression == ImageCompression::NONE      ? COMPRESSION_NONE
                                : options.Compression == ImageCompression::CCITTG3 ? COMPRESSION_CCITTFAX3
                                : options.Compression == ImageCompression::CCITTG4 ? COMPRESSION_CCITTFAX4
                                                                                   : COMPRESSION_LZW);
  if (!page.inks.empty()) {
    body.Set(TIFFTAG_PHOTOMETRIC, page.inks.size() > 1 ? PHOTOMETRIC_SEPARATED : PHOTOMETRIC_MINISWHITE);
    std::string const resources = DescribeInks(page.inks);
    body.Set(TIFFTAG_PHOTOSHOP, uint32_t(resources.size()), resources.data());
    bool const startsWithCmyk =
        page.inks.size() >= 4 &&
        std::all_of(page.inks.begin(), page.inks.begin() + 4, [](CInk const& ink) { return ink.IsProcessColor; });
    if (page.inks.size() > 1 && !startsWithCmyk) {
      body.Set(TIFFTAG_INKSET, INKSET_MULTIINK);
    } else if (page.components > 4) {
      std::vector<uint16_t> const kinds(page.components - 4, EXTRASAMPLE_UNSPECIFIED);
      body.Set(TIFFTAG_EXTRASAMPLES, int(kinds.size()), kinds.data());
    }
  } else if (!page.palette.empty()) {
    size_t const count = size_t{1} << page.bits;
    Require(page.palette.size() <= count * 3, "Invalid number of colors in the palette.");
    std::vector<uint16_t> levels[3];
    for (size_t k = 0; k < 3; k++) {
      levels[k].resize(count);
      for (size_t i = 0; i * 3 < page.palette.size(); i++) levels[k][i] = uint16_t(page.palette[i * 3 + k] * 257);
    }
    body.Set(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_PALETTE);
    body.Set(TIFFTAG_COLORMAP, levels[0].data(), levels[1].data(), levels[2].data());
  } else {
    body.Set(TIFFTAG_PHOTOMETRIC, colors == 3              ? PHOTOMETRIC_RGB
                                  : colors == 4            ? PHOTOMETRIC_SEPARATED
                                  : options.TIFFBlackIsOne ? PHOTOMETRIC_MINISWHITE
                                                           : PHOTOMETRIC_MINISBLACK);
    if (!page.profile.empty()) body.Set(TIFFTAG_ICCPROFILE, uint32_t(page.profile.size()), page.profile.data());
    if (page.components > colors) {
      uint16_t const kind = page.isAlphaMixedIn ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
      body.Set(TIFFTAG_EXTRASAMPLES, 1, &kind);
    }
  }
  if (page.bits == 16) SwapBytes(page.samples);
  constexpr tmsize_t kWrittenAtOnce = 1 << 16;  // else the library takes memory for a whole page
  body.Check(lib::TIFFWriteBufferSetup(body.tiff.get(), nullptr, kWrittenAtOnce));
  body.Check(lib::TIFFWriteEncodedStrip(body.tiff.get(), 0, page.samples.data(), tmsize_t(page.samples.size())) >= 0);
  body.Check(lib::TIFFWriteDirectory(body.tiff.get()));
}

void TiffWriter::Close() {
  body_->tiff.reset();
  body_->client.kept.ThrowOn();
}
