// TIFF files. libtiff unpacks their strips and tiles; what these hold is found out here, since the library makes 8-bit
// RGB of all kinds of samples.
#include <tiffio.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <utility>

#include "engine/api/late_library.h"
#include "engine/api/library_memory.h"
#include "engine/base/kept_exception.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/file_picture.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

namespace lib {

constexpr LateLibrary kTiff{"libtiff.so.6", "libtiff6", "TIFF files", Refuse};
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
LATE_FUNCTION(kTiff, TIFFNumberOfTiles)
LATE_FUNCTION(kTiff, TIFFOpenOptionsAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsFree)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetErrorHandlerExtR)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetMaxSingleMemAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetWarningHandlerExtR)
LATE_FUNCTION(kTiff, TIFFReadDirectory)
LATE_FUNCTION(kTiff, TIFFReadEncodedStrip)
LATE_FUNCTION(kTiff, TIFFReadEncodedTile)
LATE_FUNCTION(kTiff, TIFFReadRGBAImageOriented)
LATE_FUNCTION(kTiff, TIFFReadRawStrip)
LATE_FUNCTION(kTiff, TIFFRGBAImageOK)
LATE_FUNCTION(kTiff, TIFFSetField)
LATE_FUNCTION(kTiff, TIFFWriteBufferSetup)
LATE_FUNCTION(kTiff, TIFFWriteDirectory)
LATE_FUNCTION(kTiff, TIFFWriteEncodedStrip)

}  // namespace lib

constexpr char kCannotRead[] = "Error reading TIFF file", kCannotWrite[] = "Cannot write Image to a TIF file.";

// An open file at one of its pages. What it reads and writes may fail for reasons of its own, which count once the
// library has been left.
class Tiff {
 public:
  explicit Tiff(FileBytes const& file) : Tiff(file, nullptr, "rm") {}
  Tiff(File& target, char const* mode) : Tiff(FileBytes(target), &target, mode) {}

 private:
  Tiff(FileBytes file, File* target, char const* mode) : file_(std::move(file)), target_(target) {
    RequireMemory();  // the library leaves out what it has no place for, or falls over it
    TIFFErrorHandlerExtR const note = [](TIFF*, void* hasWarned, char const*, char const*, va_list) {
      *static_cast<bool*>(hasWarned) = true;
      return 1;
    };
    constexpr tmsize_t kMostMemory = tmsize_t{1} << 30;
    std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> const options(
        lib::TIFFOpenOptionsAlloc(), [](TIFFOpenOptions* options) { lib::TIFFOpenOptionsFree(options); });
    if (!options) throw std::bad_alloc();
    lib::TIFFOpenOptionsSetErrorHandlerExtR(options.get(), note, &hasWarned_);
    lib::TIFFOpenOptionsSetWarningHandlerExtR(options.get(), note, &hasWarned_);
    lib::TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kMostMemory);
    bool const isOpen = WorksWithMemory([&] {
      position_ = 0;
      tiff_.reset(lib::TIFFClientOpenExt(
          "picture", mode, this, Read, Write, Seek, [](thandle_t) { return 0; },
          [](thandle_t handle) { return toff_t{Of(handle).file_.size}; }, nullptr, nullptr, options.get()));
      ThrowOn();
      return tiff_ != nullptr;
    });
    if (!isOpen) Fail(EngineError::CannotRead, target ? kCannotWrite : "");
  }

 public:
  TIFF* Get() const { return tiff_.get(); }
  uint64_t Size() const { return file_.size; }

  template <class Number>
  Number Take(uint32_t tag, Number otherwise) const {
    Number number = otherwise;
    return lib::TIFFGetFieldDefaulted(Get(), tag, &number) ? number : otherwise;
  }

  // Reads the samples of a strip or tile, if it can. What the library is not happy with is noted: the file may be
  // damaged where that can be seen.
  template <class Step>
  bool Unpack(PictureState& state, uint32_t piece, Step step) {
    auto const attempt = [&] {
      hasWarned_ = false;
      bool const isRead = step();
      ThrowOn();
      return isRead;
    };
    bool const isWhole = WorksWithMemory(attempt, lib::TIFFGetStrileByteCount(Get(), piece));
    if (hasWarned_) state = PictureState::Damaged;
    return isWhole;
  }

  void ThrowOn() { kept_.ThrowOn(); }
  void Check(bool isGood, char const* what = kCannotRead) {
    if (isGood) return;
    ThrowOn();
    Fail(EngineError::Damaged, what);
  }
  template <class... Values>
  void Set(uint32_t tag, Values... values) {
    Check(lib::TIFFSetField(Get(), tag, values...), kCannotWrite);
  }
  void Finish() {  // writes what is left
    tiff_.reset();
    ThrowOn();
  }
  // Strips and tiles alike.
  void CheckPlace(uint32_t piece) {
    uint64_t const start = lib::TIFFGetStrileOffset(Get(), piece), size = lib::TIFFGetStrileByteCount(Get(), piece);
    Check(size && start <= file_.size && size <= file_.size - start, "The image file is truncated.");
  }

 private:
  static Tiff& Of(thandle_t handle) { return *static_cast<Tiff*>(handle); }

  static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t size) {
    Tiff& tiff = Of(handle);
    size_t count = 0;
    bool const isRead = tiff.kept_.Run([&] { count = tiff.file_.read(tiff.position_, buffer, size_t(size)); });
    tiff.position_ += count;
    return isRead ? tmsize_t(count) : -1;
  }
  static tmsize_t Write(thandle_t handle, void* bytes, tmsize_t size) {
    Tiff& tiff = Of(handle);
    if (!tiff.target_ || !tiff.kept_.Run([&] { tiff.target_->Write(tiff.position_, bytes, size_t(size)); })) return -1;
    tiff.position_ += uint64_t(size);
    tiff.file_.size = std::max(tiff.file_.size, tiff.position_);
    return size;
  }
  static toff_t Seek(thandle_t handle, toff_t offset, int whence) {
    Tiff& tiff = Of(handle);
    return tiff.position_ = offset + (whence == SEEK_SET ? 0 : whence == SEEK_CUR ? tiff.position_ : tiff.file_.size);
  }

  struct Close {
    void operator()(TIFF* tiff) const { lib::TIFFClose(tiff); }
  };
  FileBytes file_;
  File* const target_;  // null: it is only read
  uint64_t position_ = 0;
  KeptException kept_;
  bool hasWarned_ = false;
  std::unique_ptr<TIFF, Close> tiff_;
};

struct Layout {
  explicit Layout(Tiff const& tiff) {
    shape.width = tiff.Take<uint32_t>(TIFFTAG_IMAGEWIDTH, 0);
    shape.height = tiff.Take<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
    samples = tiff.Take<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
    bits = tiff.Take<uint16_t>(TIFFTAG_BITSPERSAMPLE, 1);
    compression = tiff.Take<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE);
    isInPlanes = tiff.Take<uint16_t>(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
    orientation = tiff.Take<uint16_t>(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    uint16_t count = 0, *kinds = nullptr;
    lib::TIFFGetFieldDefaulted(tiff.Get(), uint32_t{TIFFTAG_EXTRASAMPLES}, &count, &kinds);
    extra.assign(kinds, kinds + count);
    if (!lib::TIFFGetField(tiff.Get(), uint32_t{TIFFTAG_PHOTOMETRIC}, &kind)) GuessKind();
  }

  // For files that do not say what their colors are, so that the library takes all samples but one for extra ones.
  void GuessKind() {
    extra.erase(std::remove(extra.begin(), extra.end(), EXTRASAMPLE_UNSPECIFIED), extra.end());
    size_t const colors = samples - std::min<size_t>(extra.size(), samples);
    kind = colors == 3   ? PHOTOMETRIC_RGB
           : colors == 4 ? PHOTOMETRIC_SEPARATED
           : bits == 1   ? PHOTOMETRIC_MINISWHITE
                         : PHOTOMETRIC_MINISBLACK;
  }

  bool IsGray() const { return kind == PHOTOMETRIC_MINISWHITE || kind == PHOTOMETRIC_MINISBLACK; }
  bool IsLab() const { return kind == PHOTOMETRIC_CIELAB || kind == PHOTOMETRIC_ICCLAB; }
  bool IsFax() const { return samples == 1 && bits == 1 && IsGray(); }

  PictureShape shape;
  uint16_t samples, bits, kind, compression, orientation;
  bool isInPlanes;  // each component has strips or tiles of its own
  std::vector<uint16_t> extra;
};

// ---- Samples --------------------------------------------------------------------------------------------------------

// As the file has them, unpacked strip by strip, or by rows of tiles. A strip counts as a tile as wide as the picture.
class TiledRows : public RowReader {
 public:
  TiledRows(std::shared_ptr<Tiff> tiff, Layout const& layout, std::shared_ptr<PictureState> state)
      : RowReader(layout.shape),
        tiff_(std::move(tiff)),
        state_(std::move(state)),
        isFax_(layout.IsFax()),
        hasSigns_(layout.kind == PHOTOMETRIC_CIELAB) {
    isTiled_ = lib::TIFFIsTiled(tiff_->Get());
    tile_ = shape_;
    if (isTiled_) tile_.width = tiff_->Take<uint32_t>(TIFFTAG_TILEWIDTH, 0);
    tile_.height = tiff_->Take<uint32_t>(isTiled_ ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, shape_.height);
    if (!isTiled_) tile_.height = std::min(tile_.height, shape_.height);
    if (layout.isInPlanes) tile_.components = 1;
    planes_ = layout.isInPlanes ? shape_.components : 1;
    tiff_->Check(tile_.width && tile_.height && (planes_ == 1 || shape_.bits >= 8));
    tiff_->Check(!isTiled_ || uint64_t{tile_.width} * tile_.components * tile_.bits % 8 == 0);
    CheckSize(tile_, tiff_->Size());  // which may be larger than the picture
    across_ = (shape_.width - 1) / tile_.width + 1;
    down_ = (shape_.height - 1) / tile_.height + 1;
    uint64_t const count = isTiled_ ? lib::TIFFNumberOfTiles(tiff_->Get()) : lib::TIFFNumberOfStrips(tiff_->Get());
    tiff_->Check(count == uint64_t{across_} * down_ * planes_);
    white_ = isFax_ && layout.kind == PHOTOMETRIC_MINISBLACK ? 0xFF : 0;
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (next_ % tile_.height == 0) ReadTiles(next_ / tile_.height);
    std::copy_n(&rows_[next_++ % tile_.height * shape_.RowBytes()], shape_.RowBytes(), row);
    for (size_t i = 0; shape_.bits == 16 && i < shape_.RowBytes(); i += 2) std::swap(row[i], row[i + 1]);
    size_t const bytes = shape_.bits / 8, all = bytes * shape_.components;
    for (size_t i = 0; hasSigns_ && i < shape_.RowBytes(); i += all) {
      for (size_t const k : {1, 2}) row[i + k * bytes] ^= 0x80;
    }
    return true;
  }

 private:
  void ReadTiles(uint32_t down) {
    size_t const height = std::min(tile_.height, shape_.height - down * tile_.height);
    rows_.assign(shape_.RowBytes() * height, white_);  // shows where a fax is damaged
    bool const isWhole = across_ == 1 && planes_ == 1 && tile_.width == shape_.width;
    size_t const size = tile_.RowBytes() * (isTiled_ ? tile_.height : height);
    if (!isWhole || size > rows_.size()) tileRows_.resize(size);
    for (uint32_t plane = 0; plane < planes_; plane++) {
      for (uint32_t i = 0; i < across_; i++) {
        uint8_t* const samples = tileRows_.empty() ? rows_.data() : tileRows_.data();
        ReadTile((plane * down_ + down) * across_ + i, samples, size);
        for (size_t y = 0; y < height && !tileRows_.empty(); y++) {
          Place(&samples[y * tile_.RowBytes()], plane, i * tile_.width, &rows_[y * shape_.RowBytes()]);
        }
      }
    }
  }

  void ReadTile(uint32_t number, uint8_t* samples, size_t size) {
    tiff_->CheckPlace(number);
    bool const isWhole = tiff_->Unpack(*state_, number, [&] {
      tmsize_t const read = isTiled_ ? lib::TIFFReadEncodedTile(tiff_->Get(), number, samples, tmsize_t(size))
                                     : lib::TIFFReadEncodedStrip(tiff_->Get(), number, samples, tmsize_t(size));
      return read == tmsize_t(size);
    });
    tiff_->Check(isWhole || isFax_);
  }

  void Place(uint8_t const* from, size_t plane, size_t x, uint8_t* row) const {
    size_t const count = std::min<size_t>(tile_.width, shape_.width - x), all = shape_.components;
    size_t const bytes = shape_.bits / 8;
    if (planes_ == 1) {
      std::copy_n(from, (count * all * shape_.bits + 7) / 8, row + x * all * shape_.bits / 8);
      return;
    }
    row += (x * all + plane) * bytes;
    for (size_t i = 0; i < count; i++, from += bytes, row += all * bytes) std::copy_n(from, bytes, row);
  }

  std::shared_ptr<Tiff> const tiff_;
  std::shared_ptr<PictureState> const state_;
  bool const isFax_, hasSigns_;  // of a and b in Lab
  bool isTiled_;
  PictureShape tile_;
  uint32_t planes_, across_, down_, next_ = 0;
  uint8_t white_;
  std::vector<uint8_t> rows_, tileRows_;  // of the tiles beside each other; of one, unless it has whole rows
};

// All others, which the library makes RGB with opacity.
class ConvertedRows : public RowReader {
 public:
  ConvertedRows(std::shared_ptr<Tiff> tiff, PictureShape const& shape) : RowReader(shape), tiff_(std::move(tiff)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) Convert();
    uint32_t const* point = points_.data() + size_t{next_++} * shape_.width;
    for (uint32_t x = 0; x < shape_.width; x++, point++) {
      for (int i = 0; i < shape_.components; i++) *row++ = static_cast<uint8_t>(*point >> 8 * i);
    }
    return true;
  }

 private:
  void Convert() {
    points_.resize(size_t{shape_.width} * shape_.height);
    lib::TIFFSetField(tiff_->Get(), uint32_t{TIFFTAG_ORIENTATION}, int{ORIENTATION_TOPLEFT});  // turned later
    char message[1024];
    tiff_->Check(lib::TIFFRGBAImageOK(tiff_->Get(), message) && WorksWithMemory([&] {
                   return lib::TIFFReadRGBAImageOriented(tiff_->Get(), shape_.width, shape_.height, points_.data(),
                                                         int{ORIENTATION_TOPLEFT}, 1);
                 }));
  }

  std::shared_ptr<Tiff> const tiff_;
  std::vector<uint32_t> points_;
  uint32_t next_ = 0;
};

// ---- As it is stored ------------------------------------------------------------------------------------------------

// Others have them elsewhere in the file.
bool HasJpegTables(std::string_view data) {
  bool isStarted = false;
  for (size_t i = 0; i + 1 < data.size(); i++) {
    if (data[i] != '\xFF') continue;
    char const marker = data[i + 1];
    if (!isStarted) {
      isStarted = marker == '\xD8';
    } else if (marker == '\xC4') {
      return true;
    } else if (marker == '\xD9' || marker == '\xDA') {
      return false;
    }
  }
  return false;
}

// The filter of PDF for a page that is a single strip; empty when there is none for it.
std::string_view FilterOf(Tiff const& tiff, Layout const& layout) {
  if (lib::TIFFIsTiled(tiff.Get()) || lib::TIFFNumberOfStrips(tiff.Get()) != 1 || !layout.extra.empty() ||
      layout.orientation != ORIENTATION_TOPLEFT ||
      tiff.Take<uint16_t>(TIFFTAG_FILLORDER, FILLORDER_MSB2LSB) != FILLORDER_MSB2LSB) {
    return {};
  }
  bool const isRgb = layout.kind == PHOTOMETRIC_RGB && layout.samples == 3;
  bool const isYCbCr = layout.kind == PHOTOMETRIC_YCBCR && layout.samples == 3;
  bool const isGray = layout.kind == PHOTOMETRIC_MINISBLACK && layout.samples == 1;
  if (layout.compression == COMPRESSION_JPEG) {
    return layout.bits == 8 && (isRgb || isYCbCr || isGray) ? "DCTDecode" : "";
  }
  bool const hasBits = layout.bits == 2 || layout.bits == 4 || layout.bits == 8 ||
                       (layout.bits == 16 && lib::TIFFIsBigEndian(tiff.Get()));
  if ((!isRgb && !isGray) || !hasBits || tiff.Take<uint16_t>(TIFFTAG_PREDICTOR, 1) != PREDICTOR_NONE) return {};
  return layout.compression == COMPRESSION_LZW       ? "LZWDecode"
         : layout.compression == COMPRESSION_DEFLATE ? "FlateDecode"
                                                     : "";
}

void TakePacked(Tiff& tiff, Layout const& layout, FilePicture& picture) {
  std::string_view const filter = FilterOf(tiff, layout);
  if (filter.empty()) return;
  PictureShape const shape{layout.shape.width, layout.shape.height, uint8_t(layout.samples), uint8_t(layout.bits)};
  uint64_t const wanted = shape.RowBytes() * shape.height;
  CheckSize(shape, tiff.Size());
  tiff.CheckPlace(0);
  std::string data(lib::TIFFGetStrileByteCount(tiff.Get(), 0), '\0');
  auto const size = tmsize_t(data.size());
  tiff.Check(lib::TIFFReadRawStrip(tiff.Get(), 0, data.data(), size) == size, "Error reading TIFF data");
  if (filter == "DCTDecode") {
    if (!HasJpegTables(data)) return;
    PictureShape const own = ReadJpeg(std::make_unique<ViewReader>(data))->Shape();
    if (own.width != shape.width || own.height != shape.height) return;
    *picture.state = CheckJpeg(data);
  } else if (filter == "FlateDecode") {
    std::optional<std::string> const samples = DecodeWhole(filter, {}, data, wanted + shape.RowBytes());
    if (!samples) *picture.state = PictureState::Damaged;
    if (!samples || samples->size() < wanted) return;
  } else {
    bool const isOldLzw = size > 1 && data[0] == 0 && data[1] & 1;
    if (isOldLzw || CountBytes(filter, data, wanted) < wanted) return;
  }
  picture.filter = filter;
  picture.packed = [data = std::make_shared<std::string const>(std::move(data))] { return ReadCopy(*data); };
  if (filter == "DCTDecode" && layout.kind == PHOTOMETRIC_RGB) picture.parameters = "<</ColorTransform 0>>";
}

// ---- Pages ----------------------------------------------------------------------------------------------------------

void TakeResolution(Tiff const& tiff, FilePicture& picture) {
  uint16_t const unit = tiff.Take<uint16_t>(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
  constexpr double kUnitsOfInch = 72 / 28.346;  // centimetres
  auto const take = [&](uint32_t tag) {
    double const resolution = tiff.Take<float>(tag, 96);
    return resolution > 0 && !std::isinf(resolution) ? resolution : unit == RESUNIT_INCH ? 72 : 28.346;
  };
  double const across = take(TIFFTAG_XRESOLUTION), down = take(TIFFTAG_YRESOLUTION);
  picture.pointHeight = across / down;
  if (unit != RESUNIT_INCH && unit != RESUNIT_CENTIMETER) return;
  picture.dpiAcross = across * (unit == RESUNIT_INCH ? 1 : kUnitsOfInch);
  picture.dpiDown = down * (unit == RESUNIT_INCH ? 1 : kUnitsOfInch);
}

void TakePalette(Tiff& tiff, int bits, FilePicture& picture) {
  uint16_t* colors[3] = {};
  tiff.Check(lib::TIFFGetField(tiff.Get(), uint32_t{TIFFTAG_COLORMAP}, &colors[0], &colors[1], &colors[2]));
  size_t const count = size_t{1} << bits;
  bool const hasBytes = std::all_of(colors, colors + 3, [&](uint16_t const* levels) {  // some writers mistake them
    return std::all_of(levels, levels + count, [](uint16_t level) { return level < 256; });
  });
  for (size_t i = 0; i < count; i++) {
    for (uint16_t const* const levels : colors) {
      picture.palette += static_cast<char>(hasBytes ? levels[i] : levels[i] >> 8);
    }
  }
}

void NoteOddity(FilePicture& picture) { *picture.state = std::max(*picture.state, PictureState::Odd); }

// Which components are colors, and behind them the first that is said to be, or can only be, the opacity.
std::vector<int> PickedComponents(Layout const& layout, int colors, FilePicture& picture) {
  std::vector<int> picked;
  for (int i = 0; i < colors; i++) picked.push_back(i);
  for (size_t i = 0; i < layout.extra.size() && colors + i < layout.samples; i++) {
    if (layout.extra[i] == EXTRASAMPLE_UNSPECIFIED && layout.samples != 4) continue;
    picked.push_back(colors + static_cast<int>(i));
    picture.hasOpacity = true;
    picture.isPremultiplied = layout.extra[i] == EXTRASAMPLE_ASSOCALPHA;
    if (layout.extra[i] == EXTRASAMPLE_UNSPECIFIED) NoteOddity(picture);
    break;
  }
  return picked;
}

// False when the samples are none that pictures have.
bool TakeSamples(std::shared_ptr<Tiff> const& tiff, Layout& layout, FilePicture& picture) {
  if (layout.kind == PHOTOMETRIC_YCBCR && layout.compression == COMPRESSION_JPEG && !layout.isInPlanes) {
    lib::TIFFSetField(tiff->Get(), uint32_t{TIFFTAG_JPEGCOLORMODE}, int{JPEGCOLORMODE_RGB});
    layout.kind = PHOTOMETRIC_RGB;
  }
  bool const isCmyk =
      layout.kind == PHOTOMETRIC_SEPARATED && tiff->Take<uint16_t>(TIFFTAG_INKSET, INKSET_CMYK) == INKSET_CMYK;
  bool const hasPalette = layout.kind == PHOTOMETRIC_PALETTE;
  int const colors = layout.IsGray() || hasPalette                      ? 1
                     : layout.kind == PHOTOMETRIC_RGB || layout.IsLab() ? 3
                     : isCmyk                                           ? 4
                                                                        : 0;
  constexpr int kMostSamples = 255;
  if (!colors || layout.samples < colors || layout.samples > kMostSamples || layout.compression == COMPRESSION_OJPEG) {
    return false;
  }
  bool const isSmall = layout.bits == 1 || layout.bits == 2 || layout.bits == 4;
  bool const isKnownDepth = (isSmall && !layout.IsLab() && (!hasPalette || layout.samples == 1)) || layout.bits == 8 ||
                            (layout.bits == 16 && !hasPalette);
  uint16_t const format = tiff->Take<uint16_t>(TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
  tiff->Check(isKnownDepth && format != SAMPLEFORMAT_IEEEFP, "libtiff: Unsupported bit depth(TIFFTAG_BITSPERSAMPLE).");
  // Signed samples are so in some files, and in others only by name.
  if (format == SAMPLEFORMAT_INT && !layout.IsLab()) NoteOddity(picture);

  layout.shape.components = static_cast<uint8_t>(layout.samples);
  layout.shape.bits = static_cast<uint8_t>(layout.bits);
  CheckSize(layout.shape, tiff->Size());
  std::vector<int> const picked = PickedComponents(layout, colors, picture);
  picture.shape = layout.shape;
  picture.shape.components = static_cast<uint8_t>(picked.size());
  bool const arePicked = picked.size() < layout.samples || (picture.hasOpacity && isSmall);
  if (arePicked && isSmall) picture.shape.bits = 8;
  picture.isInverted = layout.kind == PHOTOMETRIC_MINISWHITE;
  picture.isLab = layout.IsLab();
  if (hasPalette) TakePalette(*tiff, layout.bits, picture);
  picture.rows = [=, state = picture.state]() -> std::unique_ptr<RowReader> {
    auto rows = std::make_unique<TiledRows>(tiff, layout, state);
    if (!arePicked) return rows;
    return PickComponents(std::move(rows), picked);
  };
  return true;
}

void TakeConverted(std::shared_ptr<Tiff> const& tiff, Layout const& layout, FilePicture& picture) {
  picture.hasOpacity = picture.isPremultiplied = !layout.extra.empty();
  picture.shape = layout.shape;
  picture.shape.components = picture.hasOpacity ? 4 : 3;
  CheckSize({layout.shape.width, layout.shape.height, 4, 8}, tiff->Size());
  picture.rows = [tiff, shape = picture.shape] { return std::make_unique<ConvertedRows>(tiff, shape); };
  picture.profile.clear();  // it was for the colors before
}

FilePicture ReadPage(std::shared_ptr<Tiff> const& tiff) {
  Layout layout(*tiff);
  FilePicture picture;
  picture.kind = FilePicture::Kind::Tiff;
  picture.isLossy = layout.compression == COMPRESSION_JPEG || layout.compression == COMPRESSION_OJPEG;
  TakeResolution(*tiff, picture);
  uint32_t profileSize = 0;
  void* profile = nullptr;
  if (lib::TIFFGetField(tiff->Get(), uint32_t{TIFFTAG_ICCPROFILE}, &profileSize, &profile)) {
    picture.profile.assign(static_cast<char const*>(profile), profileSize);
  }
  TakePacked(*tiff, layout, picture);
  if (!TakeSamples(tiff, layout, picture)) TakeConverted(tiff, layout, picture);
  if (layout.orientation > 1 && layout.orientation <= 8) {
    picture.rows = [rows = picture.rows, turn = layout.orientation] { return TurnUpright(rows(), turn); };
    if (layout.orientation >= 5) {
      std::swap(picture.shape.width, picture.shape.height);
      std::swap(picture.dpiAcross, picture.dpiDown);
      picture.pointHeight = 1 / picture.pointHeight;
    }
  }
  return picture;
}

}  // namespace

void ReadTiffFile(FileBytes const& file, TakeFilePicture const& take) {
  auto const tiff = std::make_shared<Tiff>(file);
  if (lib::TIFFIsBigTIFF(tiff->Get())) {
    Fail(EngineError::CannotRead, "TIFF files with 64-bit offsets (BigTIFF) are not supported.");
  }
  // Pages may share their data, so that a small file could keep us busy for hours.
  double left = 4e9 + 2800. * double(file.size);
  for (;;) {
    FilePicture const picture = ReadPage(tiff);
    left -= double(picture.shape.RowBytes()) * picture.shape.height;
    tiff->Check(left >= 0, "The image file is damaged: it is too short for so many pages.");
    if (!take(picture) || lib::TIFFLastDirectory(tiff->Get())) return;
    RequireMemory();
    tiff->Check(lib::TIFFReadDirectory(tiff->Get()));
  }
}

// ---- Writing --------------------------------------------------------------------------------------------------------

namespace {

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

void ReduceGray(Picture& picture, PictureFileOptions const& options) {
  if (options.isHalftone) {
    Require(picture.bits == 8, "Image is not gray.", EngineError::BadArgument);
    MakeBilevel(picture, kHalftone);
  } else if (IsFax(options.compression) && picture.bits != 1) {
    ChangeBits(picture, 8);
    uint8_t limits[8][8];
    std::memset(limits, options.threshold, sizeof limits);
    MakeBilevel(picture, limits);
  }
}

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
std::string ResourcesOf(std::vector<PictureInk> const& inks) {
  std::string looks, names;
  for (PictureInk const& ink : inks) {
    if (ink.isProcess) continue;
    constexpr uint32_t kCmyk = 2;
    AddBigEndian(looks, kCmyk, 2);
    for (double const amount : {ink.cyan, ink.magenta, ink.yellow, ink.black, ink.density}) {
      AddBigEndian(looks, uint32_t(std::clamp(1 - amount, 0., 1.) * 65535), 2);
    }
    AddBigEndian(looks, 0x0200, 2);
    std::string const name = ink.name.substr(0, 255);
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
  if (picture.bits < 8) ChangeBits(picture, 8);
  size_t const bytes = picture.bits / 8;
  for (size_t i = 0; i < picture.samples.size(); i++) {
    if (!picture.inks[i / bytes % count].isProcess) picture.samples[i] = uint8_t(~picture.samples[i]);
  }
}

// 16 bits have the high byte first in pictures, and the machine's order in the library.
void SwapBytes(std::vector<uint8_t>& samples) {
  for (size_t i = 0; i + 1 < samples.size(); i += 2) std::swap(samples[i], samples[i + 1]);
}

void DescribeInks(Tiff& tiff, std::vector<PictureInk> const& inks) {
  constexpr size_t kProcess = 4;
  tiff.Set(TIFFTAG_PHOTOMETRIC, inks.size() > 1 ? PHOTOMETRIC_SEPARATED : PHOTOMETRIC_MINISWHITE);
  std::string const resources = ResourcesOf(inks);
  tiff.Set(TIFFTAG_PHOTOSHOP, uint32_t(resources.size()), resources.data());
  bool const startsWithCmyk =
      inks.size() >= kProcess &&
      std::all_of(inks.begin(), inks.begin() + kProcess, [](PictureInk const& ink) { return ink.isProcess; });
  if (inks.size() > 1 && !startsWithCmyk) {
    tiff.Set(TIFFTAG_INKSET, INKSET_MULTIINK);
  } else if (inks.size() > kProcess) {
    std::vector<uint16_t> const kinds(inks.size() - kProcess, EXTRASAMPLE_UNSPECIFIED);
    tiff.Set(TIFFTAG_EXTRASAMPLES, int(kinds.size()), kinds.data());
  }
}

void DescribePalette(Tiff& tiff, std::vector<uint8_t> const& palette, uint32_t bits) {
  size_t const count = size_t{1} << bits;
  Require(palette.size() <= count * 3, "Invalid number of colors in the palette.", EngineError::BadArgument);
  std::vector<uint16_t> levels[3];
  for (size_t k = 0; k < 3; k++) {
    levels[k].resize(count);
    for (size_t i = 0; i * 3 < palette.size(); i++) levels[k][i] = uint16_t(palette[i * 3 + k] * 257);
  }
  tiff.Set(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_PALETTE);
  tiff.Set(TIFFTAG_COLORMAP, levels[0].data(), levels[1].data(), levels[2].data());
}

void DescribeColors(Tiff& tiff, Picture const& page, uint32_t colors, bool isWhiteLowest) {
  tiff.Set(TIFFTAG_PHOTOMETRIC, colors == 3     ? PHOTOMETRIC_RGB
                                : colors == 4   ? PHOTOMETRIC_SEPARATED
                                : isWhiteLowest ? PHOTOMETRIC_MINISWHITE
                                                : PHOTOMETRIC_MINISBLACK);
  if (!page.profile.empty()) tiff.Set(TIFFTAG_ICCPROFILE, uint32_t(page.profile.size()), page.profile.data());
  if (page.components > colors) {
    uint16_t const kind = page.isAlphaMixedIn ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
    tiff.Set(TIFFTAG_EXTRASAMPLES, 1, &kind);
  }
}

void WritePage(Tiff& tiff, Picture page, PictureFileOptions const& options) {
  bool const isGray = page.components == 1 && page.palette.empty() && page.inks.empty();
  if (isGray) ReduceGray(page, options);
  if (page.components == 3 && page.bits < 8) ChangeBits(page, 8);
  uint32_t const colors = page.components;
  if (!page.alpha.empty()) JoinAlpha(page, page.isAlphaMixedIn);
  if (!page.inks.empty()) InvertSpotInks(page);

  RequireMemory();  // the library leaves out what it has no place for, or falls over it
  tiff.Set(TIFFTAG_IMAGEWIDTH, page.width);
  tiff.Set(TIFFTAG_IMAGELENGTH, page.height);
  tiff.Set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  tiff.Set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  tiff.Set(TIFFTAG_XRESOLUTION, page.horizontalResolution);
  tiff.Set(TIFFTAG_YRESOLUTION, page.verticalResolution);
  tiff.Set(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
  tiff.Set(TIFFTAG_BITSPERSAMPLE, page.bits);
  tiff.Set(TIFFTAG_SAMPLESPERPIXEL, page.components);
  tiff.Set(TIFFTAG_ROWSPERSTRIP, page.height);
  tiff.Set(TIFFTAG_COMPRESSION, options.compression == ImageCompression::NONE      ? COMPRESSION_NONE
                                : options.compression == ImageCompression::CCITTG3 ? COMPRESSION_CCITTFAX3
                                : options.compression == ImageCompression::CCITTG4 ? COMPRESSION_CCITTFAX4
                                                                                   : COMPRESSION_LZW);
  if (!page.inks.empty()) {
    DescribeInks(tiff, page.inks);
  } else if (!page.palette.empty()) {
    DescribePalette(tiff, page.palette, page.bits);
  } else {
    DescribeColors(tiff, page, colors, options.isWhiteLowest);
  }
  if (page.bits == 16) SwapBytes(page.samples);
  constexpr tmsize_t kWrittenAtOnce = 1 << 16;  // else the library takes memory for a whole page
  tiff.Check(lib::TIFFWriteBufferSetup(tiff.Get(), nullptr, kWrittenAtOnce), kCannotWrite);
  auto const size = tmsize_t(page.samples.size());
  tiff.Check(lib::TIFFWriteEncodedStrip(tiff.Get(), 0, page.samples.data(), size) >= 0, kCannotWrite);
  tiff.Check(lib::TIFFWriteDirectory(tiff.Get()), kCannotWrite);
}

}  // namespace

void WriteTiffFile(NextPicture const& next, PictureFileOptions const& options, File& file) {
  Tiff tiff(file, options.byteOrder == TIFFByteOrder::LittleEndian ? "wl"
                  : options.byteOrder == TIFFByteOrder::Machine    ? "w"
                                                                   : "wb");
  for (Picture page; next(page); page = {}) WritePage(tiff, std::move(page), options);
  tiff.Finish();
}
