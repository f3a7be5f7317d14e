// PNG files: their data are packed as PDF knows it, but for opacity and interlaced rows.
#include <algorithm>
#include <cstring>

#include "engine/api/large_pages.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/file_picture.h"

namespace {

uint32_t Number(std::string_view bytes, size_t place, int size = 4) {
  if (place + size > bytes.size()) Fail(EngineError::Damaged, "The PNG picture is cut short.");
  uint32_t number = 0;
  while (size-- > 0) number = number << 8 | uint8_t(bytes[place++]);
  return number;
}

// Rows that come in seven passes: all of the picture has to be unpacked first.
class InterlacedRows : public RowReader {
 public:
  InterlacedRows(PictureShape const& shape, std::string data) : RowReader(shape), data_(std::move(data)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) Unpack();
    std::copy_n(samples_.data() + next_++ * shape_.RowBytes(), shape_.RowBytes(), row);
    return true;
  }

 private:
  struct Pass {
    uint32_t x, y, stepX, stepY;
  };
  static constexpr Pass kPasses[] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                                     {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};

  PictureShape ShapeOf(Pass const& pass) const {
    PictureShape shape = shape_;
    shape.width = (shape.width + pass.stepX - 1 - pass.x) / pass.stepX;
    shape.height = (shape.height + pass.stepY - 1 - pass.y) / pass.stepY;
    return shape;
  }
  static uint64_t PackedSize(PictureShape const& shape) {
    return shape.width && shape.height ? (1 + shape.RowBytes()) * shape.height : 0;  // each row says its predictor
  }

  void Unpack() {
    uint64_t size = 0;
    for (Pass const& pass : kPasses) size += PackedSize(ShapeOf(pass));
    std::unique_ptr<Reader> const reader = DecodeFlate({}, std::make_unique<ViewReader>(data_));
    std::string const all = ReadAll(*reader, size);
    CheckEnd(static_cast<uint32_t>(shape_.height * (double(all.size()) / size)));
    samples_.resize(shape_.RowBytes() * shape_.height);
    size_t place = 0;
    for (Pass const& pass : kPasses) {
      PictureShape const shape = ShapeOf(pass);
      std::string rows = all.substr(std::min(place, all.size()), PackedSize(shape));
      place += PackedSize(shape);
      if (rows.empty()) continue;
      UndoPredictor(RowPrediction(shape), rows);
      rows.resize(shape.RowBytes() * shape.height);
      Spread(pass, shape, reinterpret_cast<uint8_t const*>(rows.data()));
    }
    data_ = {};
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

  std::string data_;
  std::vector<uint8_t> samples_;
  uint32_t next_ = 0;
};

struct Png {
  FilePicture picture;
  std::string data;  // of all chunks that have samples
  bool isInterlaced = false;
};

void ReadHeader(std::string_view chunk, Png& png) {
  enum : uint8_t { kGray = 0, kRgb = 2, kPalette = 3, kGrayAlpha = 4, kRgbAlpha = 6 };
  uint32_t const bits = Number(chunk, 8, 1), kind = Number(chunk, 9, 1);
  static constexpr uint8_t kComponents[] = {1, 0, 3, 1, 2, 0, 4};
  bool const isKnown = kind < std::size(kComponents) && kComponents[kind];
  bool const isSmall = bits == 1 || bits == 2 || bits == 4;
  bool const fits = isSmall ? kind == kGray || kind == kPalette : bits == 8 || (bits == 16 && kind != kPalette);
  constexpr uint32_t kMostSide = 1 << 24;
  PictureShape& shape = png.picture.shape;
  shape.width = Number(chunk, 0);
  shape.height = Number(chunk, 4);
  if (!isKnown || !fits || !shape.width || !shape.height || std::max(shape.width, shape.height) > kMostSide) {
    Fail(EngineError::Damaged, "The PNG picture has a broken header.");
  }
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

void ReadChunk(std::string_view name, std::string_view chunk, Png& png) {
  FilePicture& picture = png.picture;
  if (name == "IDAT") {
    png.data += chunk;
  } else if (name == "PLTE" && picture.shape.components == 1 && !picture.hasOpacity) {
    picture.palette = chunk.substr(0, chunk.size() / 3 * 3);
  } else if (name == "tRNS") {
    ReadTransparency(chunk, picture);
  } else if (name == "pHYs" && Number(chunk, 8, 1) == 1) {  // by the metre
    picture.dpiAcross = Number(chunk, 0) * 0.0254;
    picture.dpiDown = Number(chunk, 4) * 0.0254;
  } else if (name == "iCCP") {
    constexpr size_t kMostProfile = 1 << 24;
    size_t const packed = std::min(chunk.find('\0') + 2, chunk.size());  // behind a name and the method
    Attempt([&] { picture.profile = Inflate(chunk.substr(packed), 0, kMostProfile); });
  }
}

}  // namespace

FilePicture ReadPngFile(std::string file) {
  constexpr size_t kSignature = 8, kFrame = 12;  // length, name and checksum
  Png png;
  for (size_t at = kSignature; at + kFrame <= file.size();) {
    std::string_view const name = std::string_view(file).substr(at + 4, 4);
    std::string_view const chunk = std::string_view(file).substr(at + 8, Number(file, at));
    if (at == kSignature) {
      ReadHeader(chunk, png);
    } else if (name == "IEND") {
      break;
    } else {
      ReadChunk(name, chunk, png);
    }
    at += kFrame + chunk.size();
  }
  FilePicture& picture = png.picture;
  if (png.data.empty()) Fail(EngineError::Damaged, "The PNG picture has no samples.");
  PictureShape const shape = picture.shape;
  auto const data = std::make_shared<std::string const>(std::move(png.data));
  if (png.isInterlaced) {
    picture.rows = [shape, data] { return std::make_unique<InterlacedRows>(shape, *data); };
    return std::move(picture);
  }
  picture.rows = [shape, data] {
    struct Lent : ViewReader {
      explicit Lent(std::shared_ptr<std::string const> const& data) : ViewReader(*data), data(data) {}
      std::shared_ptr<std::string const> const data;
    };
    return RowsOf(DecodeFlate(RowPrediction(shape), std::make_unique<Lent>(data)), shape);
  };
  if (picture.hasOpacity) return std::move(picture);
  picture.filter = Names::FlateDecode;
  picture.packed = *data;
  picture.parameters = "<</Predictor 15/Colors " + std::to_string(shape.components) + "/BitsPerComponent " +
                       std::to_string(shape.bits) + "/Columns " + std::to_string(shape.width) + ">>";
  return std::move(picture);
}
