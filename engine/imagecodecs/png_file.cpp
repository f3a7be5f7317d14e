// PNG files: their data are packed as PDF knows it, but for opacity and interlaced rows. No library hands them out as
// they are, which takes a fiftieth of the time.
#include <png.h>

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstring>
#include <utility>

#include "engine/api/library_memory.h"
#include "engine/base/error.h"
#include "engine/base/kept_exception.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/exif.h"
#include "engine/imagecodecs/file_picture.h"

namespace {

constexpr double kInchesPerMetre = 39.3701;

[[noreturn]] void RefuseData() { Fail(EngineError::Damaged, "The image file is truncated."); }

uint32_t Number(std::string_view bytes, size_t place, int size = 4) {
  if (place + size > bytes.size()) RefuseData();
  uint32_t number = 0;
  while (size-- > 0) number = number << 8 | uint8_t(bytes[place++]);
  return number;
}

// Rows that come in seven passes; others have one.
struct Pass {
  uint32_t x, y, stepX, stepY;

  PictureShape ShapeIn(PictureShape shape) const {
    shape.width = (shape.width + stepX - 1 - x) / stepX;
    shape.height = (shape.height + stepY - 1 - y) / stepY;
    return shape;
  }
};
constexpr Pass kPasses[] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                            {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};

uint64_t UnpackedSize(PictureShape const& shape) {
  return shape.width && shape.height ? (1 + shape.RowBytes()) * shape.height : 0;  // each row says its predictor
}

using Data = std::shared_ptr<std::string const>;
using State = std::shared_ptr<PictureState>;

// When more rows follow than the header tells of, that is wrong.
class PlainRows : public RowReader {
 public:
  PlainRows(PictureShape const& shape, Data data, State state)
      : RowReader(shape), data_(std::move(data)), state_(std::move(state)) {
    FilterParameters parameters = RowPrediction(shape);
    parameters.expectedSize = UnpackedSize(shape);
    samples_ = DecodeFlate(parameters, std::make_unique<ViewReader>(*data_));
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (ReadFully(*samples_, reinterpret_cast<char*>(row), shape_.RowBytes()) < shape_.RowBytes()) RefuseData();
    if (++next_ == shape_.height && HasMore(*samples_)) *state_ = PictureState::Damaged;
    return true;
  }

 private:
  bool HasMore(Reader& reader) const { return ReadAll(reader, shape_.RowBytes()).size() == shape_.RowBytes(); }

  Data const data_;
  State const state_;
  std::unique_ptr<Reader> samples_;
  uint32_t next_ = 0;
};

// All of the picture has to be unpacked first.
class InterlacedRows : public RowReader {
 public:
  InterlacedRows(PictureShape const& shape, Data data, State state)
      : RowReader(shape), data_(std::move(data)), state_(std::move(state)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) Unpack();
    std::copy_n(samples_.data() + next_++ * shape_.RowBytes(), shape_.RowBytes(), row);
    return true;
  }

 private:
  void Unpack() {
    std::unique_ptr<Reader> const reader = DecodeFlate({}, std::make_unique<ViewReader>(*data_));
    samples_.resize(shape_.RowBytes() * shape_.height);
    for (Pass const& pass : kPasses) {
      PictureShape const shape = pass.ShapeIn(shape_);
      std::string rows = ReadAll(*reader, UnpackedSize(shape));
      if (rows.size() < UnpackedSize(shape)) RefuseData();
      if (rows.empty()) continue;
      UndoPredictor(RowPrediction(shape), rows);
      Spread(pass, shape, reinterpret_cast<uint8_t const*>(rows.data()));
    }
    if (ReadAll(*reader, shape_.RowBytes()).size() == shape_.RowBytes()) *state_ = PictureState::Damaged;
  }

  void Spread(Pass const& pass, PictureShape const& shape, uint8_t const* from) {
    size_t const bits = size_t{shape.components} * shape.bits;
    for (uint32_t y = 0; y < shape.height; y++, from += shape.RowBytes()) {
      uint8_t* const to = samples_.data() + (pass.y + size_t{y} * pass.stepY) * shape_.RowBytes();
      for (uint32_t x = 0; x < shape.width; x++) {
        size_t const target = (pass.x + size_t{x} * pass.stepX) * bits, source = x * bits;
        if (bits >= 8) {
          std::memcpy(to + target / 8, from + source / 8, bits / 8);
        } else {
          uint32_t const sample = from[source / 8] >> (8 - bits - source % 8) & ((1u << bits) - 1);
          to[target / 8] |= static_cast<uint8_t>(sample << (8 - bits - target % 8));
        }
      }
    }
  }

  Data const data_;
  State const state_;
  std::vector<uint8_t> samples_;
  uint32_t next_ = 0;
};

struct Png {
  FilePicture picture;
  std::string data;  // of all chunks that have samples
  bool isInterlaced = false, hasEnd = false;
  bool isSound = true, hasSoundColors = true;  // by the checksums of their chunks

  uint64_t UnpackedSize() const {
    if (!isInterlaced) return ::UnpackedSize(picture.shape);
    uint64_t size = 0;
    for (Pass const& pass : kPasses) size += ::UnpackedSize(pass.ShapeIn(picture.shape));
    return size;
  }
};

void ReadHeader(std::string_view chunk, Png& png) {
  enum : uint8_t { kGray = 0, kRgb = 2, kPalette = 3, kGrayAlpha = 4, kRgbAlpha = 6 };
  uint32_t const bits = Number(chunk, 8, 1), kind = Number(chunk, 9, 1);
  static constexpr uint8_t kComponents[] = {1, 0, 3, 1, 2, 0, 4};
  bool const isKnown = kind < std::size(kComponents) && kComponents[kind];
  bool const isSmall = bits == 1 || bits == 2 || bits == 4;
  bool const fits = isSmall ? kind == kGray || kind == kPalette : bits == 8 || (bits == 16 && kind != kPalette);
  PictureShape& shape = png.picture.shape;
  shape.width = Number(chunk, 0);
  shape.height = Number(chunk, 4);
  if (!isKnown || !fits) Fail(EngineError::Damaged, "The PNG image has a broken header.");
  shape.components = kComponents[kind];
  shape.bits = static_cast<uint8_t>(bits);
  png.picture.hasOpacity = kind == kGrayAlpha || kind == kRgbAlpha;
  png.isInterlaced = Number(chunk, 12, 1) == 1;
}

void ReadTransparency(std::string_view chunk, FilePicture& picture) {
  if (!picture.palette.empty()) {
    picture.paletteOpacity = chunk;
  } else if (!picture.hasOpacity) {
    for (int i = 0; i < picture.shape.components; i++) picture.key.push_back(Number(chunk, 2 * i, 2));
  }
}

void ReadChunk(std::string_view name, std::string_view chunk, FilePicture& picture) {
  if (name == "PLTE" && picture.shape.components == 1 && !picture.hasOpacity) {
    picture.palette = chunk.substr(0, chunk.size() / 3 * 3);
  } else if (name == "tRNS") {
    ReadTransparency(chunk, picture);
  } else if (name == "pHYs" && Number(chunk, 0) && Number(chunk, 4)) {
    bool const isByMetre = Number(chunk, 8, 1) == 1;
    picture.dpiAcross = isByMetre ? Number(chunk, 0) / kInchesPerMetre : 0;
    picture.dpiDown = isByMetre ? Number(chunk, 4) / kInchesPerMetre : 0;
    picture.pointHeight = double(Number(chunk, 0)) / Number(chunk, 4);
  } else if (name == "gAMA") {
    constexpr double kOfScreens = 1 / 2.2, kUnseen = 0.05;
    double const gamma = Number(chunk, 0) / 1e5;
    if (gamma > 0 && std::abs(gamma / kOfScreens - 1) >= kUnseen) picture.gamma = gamma;
  } else if (name == "eXIf") {
    picture.orientation = Exif(chunk).Orientation();
  } else if (name == "iCCP") {
    constexpr size_t kMostProfile = 1 << 24;
    size_t const packed = std::min(chunk.find('\0') + 2, chunk.size());  // behind a name and the method
    picture.profile = DecodeWhole("FlateDecode", {}, chunk.substr(packed), kMostProfile).value_or("");
  }
}

// What tells the samples, or has them; less where the file ends, which may have all rows even so. The name of a chunk
// is part of its checksum.
std::string TakeChecked(FileBytes const& file, uint64_t place, uint64_t size, bool& isSound) {
  constexpr size_t kName = 4, kChecksum = 4;
  bool const isWhole = place + size + kChecksum <= file.size;
  std::string chunk = file.Take(place - kName, kName + std::min(size, file.size - place));
  isSound = isSound && isWhole && Crc32(chunk) == Number(file.Take(place + size, kChecksum), 0);
  return chunk.erase(0, kName);
}

Png ReadChunks(FileBytes const& file) {
  constexpr uint64_t kSignature = 8, kFrame = 12, kMostTold = 1 << 24;  // length, name and checksum
  Png png;
  png.picture.kind = FilePicture::Kind::Png;
  char head[8];
  for (uint64_t at = kSignature; at < file.size && file.read(at, head, sizeof head) == sizeof head;) {
    std::string_view const name(head + 4, 4);
    uint64_t const size = Number({head, 4}, 0), place = at + sizeof head;
    if (at == kSignature) {
      ReadHeader(TakeChecked(file, place, size, png.isSound), png);
    } else if (name == "IEND") {
      png.hasEnd = true;
      break;
    } else if (name == "IDAT") {
      std::string chunk = TakeChecked(file, place, size, png.isSound);
      png.data.empty() ? std::swap(png.data, chunk) : void(png.data += chunk);
    } else if (name == "PLTE" || name == "tRNS" || name == "gAMA") {
      ReadChunk(name, TakeChecked(file, place, size, png.hasSoundColors), png.picture);
    } else if (size <= kMostTold && place + size <= file.size) {
      ReadChunk(name, file.Take(place, size), png.picture);
    }
    at += kFrame + size;
  }
  return png;
}

}  // namespace

FilePicture ReadPngFile(FileBytes const& file) {
  Png png = ReadChunks(file);
  FilePicture& picture = png.picture;
  PictureShape const shape = picture.shape;
  CheckSize(shape, file.size);
  constexpr uint64_t kMostOfByte = 1032;  // that Flate unpacks
  uint64_t const size = png.UnpackedSize();
  if (png.data.size() <= size / kMostOfByte) RefuseData();
  bool const isSound = png.isSound && png.hasEnd;
  if (!isSound) {
    // Checksums of chunks may be wrong, but not what they are for.
    bool isDamaged = false;
    if (Inflate(png.data, size, SIZE_MAX, &isDamaged).size() < size) RefuseData();
    if (isDamaged) *picture.state = PictureState::Damaged;
  }
  if (isSound && !png.hasSoundColors) *picture.state = PictureState::Damaged;  // its writer knows how to make checksums
  if (!picture.profile.empty()) picture.gamma = 0;

  auto const data = std::make_shared<std::string const>(std::move(png.data));
  picture.rows = [=, state = picture.state, isInterlaced = png.isInterlaced]() -> std::unique_ptr<RowReader> {
    if (isInterlaced) return std::make_unique<InterlacedRows>(shape, data, state);
    return std::make_unique<PlainRows>(shape, data, state);
  };
  if (!isSound || picture.hasOpacity || png.isInterlaced) return std::move(picture);
  struct Lent : ViewReader {
    explicit Lent(Data const& data) : ViewReader(*data), data(data) {}
    Data const data;
  };
  picture.filter = "FlateDecode";
  picture.packed = [data] { return std::make_unique<Lent>(data); };
  picture.parameters = "<</Predictor 15/Colors " + std::to_string(shape.components) + "/BitsPerComponent " +
                       std::to_string(shape.bits) + "/Columns " + std::to_string(shape.width) + ">>";
  uint64_t const withAnotherRow = size + size / shape.height;
  uint64_t const found = CountBytes(picture.filter, *data, withAnotherRow);
  if (found < size) RefuseData();
  if (found == withAnotherRow) *picture.state = PictureState::Damaged;
  return std::move(picture);
}

// ---- Writing --------------------------------------------------------------------------------------------------------

namespace {

// Its errors jump back to Run, over frames that must have no destructors, and are thrown there. Those of our own
// procedures, which it calls, come through it in the same way.
class PngLibrary {
 public:
  PngLibrary() {
    png = png_create_write_struct_2(
        PNG_LIBPNG_VER_STRING, this, Fail, [](png_structp, png_const_charp) {}, nullptr,
        [](png_structp, size_t size) { return MemoryWatch::Take(size); },
        [](png_structp, void* block) { std::free(block); });
    if (png) info = png_create_info_struct(png);
    if (!info) {
      png_destroy_write_struct(&png, nullptr);
      throw std::bad_alloc();
    }
    png_set_option(png, PNG_SKIP_sRGB_CHECK_PROFILE, PNG_OPTION_ON);
  }
  ~PngLibrary() { png_destroy_write_struct(&png, &info); }
  PngLibrary(PngLibrary const&) = delete;
  PngLibrary& operator=(PngLibrary const&) = delete;

  template <class Step>
  void Run(Step const& step) {
    MemoryWatch const memory;
    if (setjmp(recovery_)) {
      kept_.ThrowOn();
      memory.Check();
      ::Fail(EngineError::BadArgument, message_);
    }
    step();
  }

  // For procedures that the library calls.
  template <class Step>
  static void Call(png_structp png, Step const& step) {
    auto* const self = static_cast<PngLibrary*>(png_get_error_ptr(png));
    if (!self->kept_.Run(step)) std::longjmp(self->recovery_, 1);
  }

  png_structp png = nullptr;
  png_infop info = nullptr;

 private:
  static void Fail(png_structp png, png_const_charp message) {
    auto* const self = static_cast<PngLibrary*>(png_get_error_ptr(png));
    std::snprintf(self->message_, sizeof self->message_, "libpng: %s", message);
    std::longjmp(self->recovery_, 1);
  }

  KeptException kept_;
  std::jmp_buf recovery_;
  char message_[200] = {};
};

// Each row as its differences from the one above, which suits pages: most of theirs are blank or repeat. Packed at
// once, in a tenth of the time that the library takes.
std::string PackRows(Picture const& picture) {
  size_t const rowBytes = picture.RowBytes();
  constexpr int kLevel = 3;
  PictureBytes rows((rowBytes + 1) * picture.height);
  std::vector<uint8_t> const blank(rowBytes);
  uint8_t* to = rows.data();
  uint8_t const* above = blank.data();
  for (size_t y = 0; y < picture.height; y++, to += rowBytes) {
    uint8_t const* const row = picture.Row(y);
    *to++ = PNG_FILTER_VALUE_UP;
    for (size_t i = 0; i < rowBytes; i++) to[i] = uint8_t(row[i] - above[i]);
    above = row;
  }
  return Deflate({reinterpret_cast<char const*>(rows.data()), rows.size()}, kLevel);
}

}  // namespace

void WritePngFile(Picture picture, PictureFileOptions const&, Writer& target) {
  bool const hasAlpha = !picture.alpha.empty();
  if (hasAlpha) ExpandPalette(picture);
  if (hasAlpha) JoinAlpha(picture, false);
  if (picture.components == 3 && picture.bits < 8) ChangeBits(picture, 8);
  bool const isPalette = !picture.palette.empty(), isRgb = picture.components >= 3;
  constexpr size_t kMostAtOnce = size_t{1} << 26;
  constexpr int kLevel = 4;  // of the library's own packing
  bool const isPacked = picture.RowBytes() * picture.height <= kMostAtOnce;
  std::string const data = isPacked ? PackRows(picture) : "";

  PngLibrary library;
  library.Run([&] {
    png_structp const png = library.png;
    png_infop const info = library.info;
    png_set_write_fn(
        png, &target,
        [](png_structp png, png_bytep bytes, size_t count) {
          PngLibrary::Call(png, [&] {
            static_cast<Writer*>(png_get_io_ptr(png))->Write({reinterpret_cast<char const*>(bytes), count});
          });
        },
        [](png_structp) {});
    int const type = (isPalette ? PNG_COLOR_TYPE_PALETTE
                      : isRgb   ? PNG_COLOR_TYPE_RGB
                                : PNG_COLOR_TYPE_GRAY) |
                     (hasAlpha ? PNG_COLOR_MASK_ALPHA : 0);
    png_set_IHDR(png, info, picture.width, picture.height, int(picture.bits), type, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (isPalette) {
      png_set_PLTE(png, info, reinterpret_cast<png_colorp>(picture.palette.data()), int(picture.palette.size() / 3));
    } else if (!picture.profile.empty()) {
      png_set_benign_errors(png, true);  // goes without a profile that the library refuses
      png_set_iCCP(png, info, picture.profileName.c_str(), PNG_COMPRESSION_TYPE_BASE, picture.profile.data(),
                   uint32_t(picture.profile.size()));
      png_set_benign_errors(png, false);
    }
    if (picture.horizontalResolution > 0 && picture.verticalResolution > 0) {
      png_set_pHYs(png, info, uint32_t(picture.horizontalResolution * kInchesPerMetre),
                   uint32_t(picture.verticalResolution * kInchesPerMetre), PNG_RESOLUTION_METER);
    }
    png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_FILTER_UP);
    png_set_compression_level(png, kLevel);
    png_write_info(png, info);
    if (isPacked) {
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IDAT"), reinterpret_cast<png_const_bytep>(data.data()),
                      data.size());
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IEND"), nullptr, 0);
    } else {
      for (size_t y = 0; y < picture.height; y++) png_write_row(png, std::as_const(picture).Row(y));
      png_write_end(png, info);
    }
  });
}
