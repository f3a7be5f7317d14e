// Windows bitmaps: rows from the bottom up, filled to 4 bytes, colors as blue, green, red, numbers with the low byte
// first.
#include <algorithm>

#include "engine/imagecodecs/file_picture.h"

namespace {

constexpr uint32_t kFileHeaderSize = 14, kInfoHeaderSize = 40;
constexpr uint32_t kNewestSize = 124;  // of headers; a profile may follow on the picture there

enum class Compression : uint32_t { None = 0, Rle8 = 1, Rle4 = 2, Masks = 3, MasksWithAlpha = 6 };

constexpr char kIsCut[] = "The image file is truncated.";

uint32_t Number(uint8_t const* bytes, int size) {
  uint32_t number = 0;
  while (size--) number = number << 8 | bytes[size];
  return number;
}

struct Header {
  uint32_t dataStart = 0, infoSize = 0, bits = 0, colorCount = 0;
  int64_t width = 0, height = 0;  // a negative height: rows from the top down
  Compression compression = Compression::None;
  uint32_t masks[4] = {0xFF0000, 0x00FF00, 0x0000FF, 0};  // of red, green, blue and opacity

  bool IsOld() const { return infoSize == 12; }
};

Header ReadHeader(FileBytes const& file) {
  uint8_t bytes[kFileHeaderSize + kNewestSize] = {};
  file.read(0, bytes, sizeof bytes);
  Header header;
  header.dataStart = Number(bytes + 10, 4);
  header.infoSize = Number(bytes + 14, 4);
  uint32_t const size = header.infoSize;
  Require(size == 12 || size == 40 || size == 52 || size == 56 || size == 108 || size == kNewestSize,
          "BMP module: BMP header is not valid.; DEBUG INFO: readBMPHeader");
  if (header.IsOld()) {
    header.width = Number(bytes + 18, 2);
    header.height = int16_t(Number(bytes + 20, 2));
    header.bits = Number(bytes + 24, 2);
    return header;
  }
  header.width = int32_t(Number(bytes + 18, 4));
  header.height = int32_t(Number(bytes + 22, 4));
  header.bits = Number(bytes + 28, 2);
  header.compression = Compression(Number(bytes + 30, 4));
  header.colorCount = Number(bytes + 46, 4);
  if (header.compression == Compression::Masks || header.compression == Compression::MasksWithAlpha) {
    for (int i = 0; i < (size <= 52 ? 3 : 4); i++) header.masks[i] = Number(bytes + 54 + 4 * i, 4);
  } else if (header.bits == 16) {
    uint32_t const masks[] = {0x7C00, 0x03E0, 0x001F};
    std::copy_n(masks, 3, header.masks);
  }
  return header;
}

std::vector<uint8_t> ReadPalette(FileBytes const& file, Header& header) {
  uint32_t const most = 1 << header.bits, entrySize = header.IsOld() ? 3 : 4;
  uint32_t const count = header.colorCount ? std::min(header.colorCount, most) : most;
  uint64_t const start = kFileHeaderSize + header.infoSize;
  std::string const entries = file.Take(start, uint64_t{count} * entrySize);
  if (header.dataStart == start) header.dataStart += uint32_t(entries.size());  // some writers forget it
  std::vector<uint8_t> palette(size_t{count} * 3);
  for (uint32_t i = 0; i < count; i++)
    std::reverse_copy(&entries[i * entrySize], &entries[i * entrySize] + 3, &palette[i * 3]);
  return palette;
}

// An index for each pixel, in the order of the file. Some writers fill rows up.
std::string DecodeRuns(std::string_view packed, size_t width, size_t height, bool isRle4, PictureState& state) {
  std::string indexes(width * height, '\0');
  auto const* const data = reinterpret_cast<uint8_t const*>(packed.data());
  size_t x = 0, y = 0;
  auto const put = [&](int index) {
    if (x < width) indexes[y * width + x] = char(index);
    if (x++ >= (width + 3) / 4 * 4) state = PictureState::Damaged;
  };
  for (size_t at = 0; y < height; at += 2) {
    if (packed.size() - at < 2) {
      Require(y + 1 == height && x >= width, kIsCut);  // only the end is not marked
      break;
    }
    uint8_t const count = data[at], value = data[at + 1];
    if (count) {
      for (int i = 0; i < count; i++) put(!isRle4 ? value : i % 2 ? value & 15 : value >> 4);
    } else if (value == 0) {  // the row ends
      x = 0;
      y++;
    } else if (value == 1) {  // the picture ends
      break;
    } else if (value == 2) {  // goes on further right and up
      at += 2;
      Require(packed.size() - at >= 2, kIsCut);
      x += data[at];
      y += data[at + 1];
    } else {  // so many pixels, filled up to 2 bytes
      size_t const bytes = isRle4 ? (value + 1) / 2 : value;
      Require(packed.size() - at - 2 >= bytes, kIsCut);
      uint8_t const* const pixels = &data[at + 2];
      for (int i = 0; i < value; i++) put(!isRle4 ? pixels[i] : i % 2 ? pixels[i / 2] & 15 : pixels[i / 2] >> 4);
      at = std::min(at + (bytes + 1) / 2 * 2, packed.size() - 2);
    }
  }
  return indexes;
}

// One component of a pixel as a byte. Those of less than 8 bits have zeros below them.
class Channel {
 public:
  explicit Channel(uint32_t mask) : mask_(mask) {
    if (!mask) return;
    down_ = __builtin_ctz(mask);
    int const bits = 32 - __builtin_clz(mask >> down_);
    if (bits > 8) down_ += bits - 8;
    up_ = std::max(0, 8 - bits);
  }
  uint8_t Of(uint32_t pixel) const { return uint8_t((pixel & mask_) >> down_ << up_); }
  uint8_t OpacityOf(uint32_t pixel) const { return uint8_t(Of(pixel) * 255 / Of(UINT32_MAX)); }  // up to 255

 private:
  uint32_t mask_;
  int down_ = 0, up_ = 0;
};

void WriteNumbers(std::string& bytes, int size, std::initializer_list<uint32_t> numbers) {
  for (uint32_t const number : numbers) {
    for (int i = 0; i < size; i++) bytes += char(number >> 8 * i);
  }
}

}  // namespace

FilePicture ReadBmpFile(FileBytes const& file) {
  Header header = ReadHeader(file);
  uint32_t const bits = header.bits;
  bool const isRle = header.compression == Compression::Rle8 || header.compression == Compression::Rle4;
  bool const hasMasks = bits == 16 || bits == 32;
  bool const isKnown = bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 24 || hasMasks;
  bool const fits =
      header.compression == Compression::None || (isRle && (bits == 4 || bits == 8)) ||
      (hasMasks && (header.compression == Compression::Masks || header.compression == Compression::MasksWithAlpha));
  Require(isKnown && fits, "BMP files of this kind are not supported.");

  FilePicture picture;
  picture.kind = FilePicture::Kind::Bmp;
  picture.hasOpacity = hasMasks && header.masks[3];
  PictureShape& shape = picture.shape;
  shape.width = uint32_t(std::clamp<int64_t>(header.width, 0, UINT32_MAX));
  shape.height = uint32_t(std::abs(header.height));
  shape.components = picture.hasOpacity ? 4 : 3;
  CheckSize(shape, file.size);
  size_t const width = shape.width, height = shape.height;

  std::vector<uint8_t> const palette = bits <= 8 ? ReadPalette(file, header) : std::vector<uint8_t>();
  size_t const rowBytes = isRle ? width : (width * bits + 31) / 32 * 4;
  size_t const lastPadding = isRle ? 0 : rowBytes - (width * bits + 7) / 8;  // some files lack it
  uint64_t const left = file.size - std::min<uint64_t>(header.dataStart, file.size);
  std::string data = file.Take(header.dataStart, isRle ? left : rowBytes * height - lastPadding);
  data.resize(data.size() + lastPadding);
  PictureState& state = *picture.state;
  bool const isWhole = isRle || header.infoSize == kNewestSize || left < rowBytes * (height + 1);  // else rows are left
  if (!isWhole) state = PictureState::Damaged;
  if (isRle) data = DecodeRuns(data, width, height, header.compression == Compression::Rle4, state);

  Channel const channels[] = {Channel(header.masks[0]), Channel(header.masks[1]), Channel(header.masks[2]),
                              Channel(header.masks[3])};
  uint8_t seen = 0, hidden = 0;  // of any pixel
  PictureBytes samples(shape.RowBytes() * height);
  uint8_t* to = samples.data();
  std::vector<uint8_t> indexes(width);
  for (size_t y = 0; y < height; y++) {
    auto const* from = reinterpret_cast<uint8_t const*>(&data[(header.height < 0 ? y : height - 1 - y) * rowBytes]);
    if (bits <= 8) {
      UnpackSamples(from, width, isRle ? 8 : bits, indexes.data());
      for (size_t const index : indexes) {
        if (index * 3 < palette.size()) {
          std::copy_n(&palette[index * 3], 3, to);
        } else {  // which stays black
          state = PictureState::Damaged;
        }
        to += 3;
      }
    } else if (bits == 24) {
      for (size_t x = 0; x < width; x++, from += 3) to = std::reverse_copy(from, from + 3, to);
    } else {
      for (size_t x = 0; x < width; x++, from += bits / 8) {
        uint32_t const pixel = Number(from, int(bits / 8));
        for (int i = 0; i < 3; i++) *to++ = channels[i].Of(pixel);
        if (!picture.hasOpacity) continue;
        *to++ = channels[3].OpacityOf(pixel);
        seen |= to[-1];
        hidden |= uint8_t(~to[-1]);
      }
    }
  }
  if (picture.hasOpacity && (!seen || !hidden)) {  // many writers leave it at 0
    picture.hasOpacity = false;
    shape.components = 3;
    for (size_t i = 0; i < width * height; i++) std::copy_n(&samples[4 * i], 3, &samples[3 * i]);
    samples.resize(3 * width * height);
  }
  picture.rows = RowsIn(std::move(samples), shape);
  return picture;
}

void WriteBmpFile(Picture picture, PictureFileOptions const&, Writer& target) {
  Require(picture.bits == 1 || picture.bits == 4 || picture.bits == 8,
          "BMP files can only have 1, 4, or 8 bits per component.", EngineError::BadArgument);
  PutOnPaper(picture);
  bool const isRgb = picture.components == 3;
  if (isRgb || (picture.bits == 4 && picture.palette.empty())) ChangeBits(picture, 8);

  uint32_t const bits = picture.bits * picture.components;
  std::vector<uint8_t> palette = std::move(picture.palette);
  if (!isRgb && palette.empty()) {
    for (uint32_t i = 0, last = (1 << bits) - 1; i <= last; i++)
      palette.insert(palette.end(), 3, uint8_t(i * 255 / last));
  }
  auto const colorCount = uint32_t(std::min<size_t>(palette.size() / 3, size_t{1} << bits));

  size_t const rowBytes = picture.RowBytes(), paddedBytes = (rowBytes + 3) / 4 * 4;
  uint64_t const dataSize = uint64_t{paddedBytes} * picture.height;
  uint32_t const dataStart = kFileHeaderSize + kInfoHeaderSize + colorCount * 4;
  Require(dataSize <= UINT32_MAX - dataStart, "The image is too large for a BMP file.", EngineError::BadArgument);
  auto const perMetre = [](double perInch) { return uint32_t(std::clamp(perInch * 39.371, 0., double(INT32_MAX))); };

  std::string start = "BM";
  WriteNumbers(start, 4,
               {uint32_t(dataStart + dataSize), 0, dataStart, kInfoHeaderSize, picture.width, picture.height});
  WriteNumbers(start, 2, {1, bits});
  WriteNumbers(start, 4,
               {0, uint32_t(dataSize), perMetre(picture.horizontalResolution), perMetre(picture.verticalResolution),
                colorCount, colorCount});
  for (uint32_t i = 0; i < colorCount; i++) {
    for (int k = 2; k >= 0; k--) start += char(palette[i * 3 + uint32_t(k)]);
    start += '\0';
  }
  target.Write(start);

  size_t const rowsAtOnce = std::max<size_t>((1 << 18) / paddedBytes, 1);
  std::string rows(rowsAtOnce * paddedBytes, '\0');
  for (size_t left = picture.height; left;) {
    size_t const count = std::min(left, rowsAtOnce);
    for (size_t i = 0; i < count; i++) {
      uint8_t const* const from = picture.Row(--left);
      char* const to = &rows[i * paddedBytes];
      std::copy_n(from, rowBytes, to);
      if (isRgb) {
        for (size_t x = 0; x < rowBytes; x += 3) std::swap(to[x], to[x + 2]);
      }
    }
    target.Write({rows.data(), count * paddedBytes});
  }
}
