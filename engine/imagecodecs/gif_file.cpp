#include <gif_lib.h>

#include <algorithm>
#include <array>
#include <memory>
#include <new>

#include "engine/api/late_library.h"
#include "engine/base/kept_exception.h"
#include "engine/imagecodecs/file_picture.h"

namespace {

namespace lib {

constexpr LateLibrary kGif{"libgif.so.7", "libgif7", "GIF files", Refuse};
LATE_FUNCTION(kGif, EGifCloseFile)
LATE_FUNCTION(kGif, EGifOpen)
LATE_FUNCTION(kGif, EGifPutImageDesc)
LATE_FUNCTION(kGif, EGifPutLine)
LATE_FUNCTION(kGif, EGifPutScreenDesc)
LATE_FUNCTION(kGif, GifFreeMapObject)
LATE_FUNCTION(kGif, GifMakeMapObject)

}  // namespace lib

struct Close {
  void operator()(GifFileType* file) const { lib::EGifCloseFile(file, nullptr); }
};
using GifWriter = std::unique_ptr<GifFileType, Close>;

struct FreeColors {
  void operator()(ColorMapObject* colors) const { lib::GifFreeMapObject(colors); }
};

// ---- Reading --------------------------------------------------------------------------------------------------------

// Goes through the parts of a file up to its first picture.
class GifParts {
 public:
  explicit GifParts(std::string_view data) : data_(data) {}

  uint8_t const* Take(size_t count) {
    Require(count <= data_.size() - at_, "The image file is truncated.");
    at_ += count;
    return reinterpret_cast<uint8_t const*>(&data_[at_ - count]);
  }

  void TakePalette(uint8_t flags, std::string& palette) {
    if (!(flags & 0x80)) return;
    size_t const size = size_t{3} << ((flags & 7) + 1);
    uint8_t const* const colors = Take(size);
    palette.assign(colors, colors + size);
  }

  // As many as there are in a file that was cut.
  std::string TakeBlocks(bool& isCut) {
    std::string bytes;
    while (at_ < data_.size()) {
      size_t const size = uint8_t(data_[at_++]), there = std::min(size, data_.size() - at_);
      if (!size) return bytes;
      bytes += data_.substr(at_, there);
      at_ += there;
    }
    isCut = true;
    return bytes;
  }

 private:
  std::string_view const data_;
  size_t at_ = 0;
};

// Unpacks the codes into so many indexes. False when they are too few or too many, or make no sense from some place on:
// what is missing keeps the first color.
bool UnpackCodes(std::string_view data, int firstBits, PictureBytes& indexes) {
  constexpr uint32_t kMostCodes = 4096, kNone = kMostCodes;
  struct Text {
    uint16_t before;  // its code without its last index
    uint8_t first, last;
    uint32_t size;
  };
  std::vector<Text> texts(kMostCodes);
  uint32_t const clear = 1u << firstBits, end = clear + 1;
  for (uint32_t i = 0; i < clear; i++) texts[i] = {0, uint8_t(i), uint8_t(i), 1};
  uint32_t count = end + 1, previous = kNone, pending = 0;
  int bits = firstBits + 1, have = 0;
  size_t done = 0;
  for (size_t at = 0;;) {
    for (; have < bits; have += 8) {
      if (at == data.size()) return done == indexes.size();
      pending |= uint32_t{uint8_t(data[at++])} << have;
    }
    uint32_t const code = pending & ((1u << bits) - 1);
    pending >>= bits;
    have -= bits;
    if (code == end) return done == indexes.size();
    if (code == clear) {
      count = end + 1;
      bits = firstBits + 1;
      previous = kNone;
      continue;
    }
    bool const isNew = code == count && previous != kNone;  // the last one, and its own first index
    if (done == indexes.size() || (code >= count && !isNew)) return false;
    if (previous != kNone && count < kMostCodes) {
      Text const& before = texts[previous];
      texts[count++] = {uint16_t(previous), before.first, texts[isNew ? previous : code].first, before.size + 1};
      if (count == 1u << bits && bits < 12) bits++;
    }
    uint32_t next = code;
    for (size_t place = done + texts[code].size; place-- > done; next = texts[next].before) {
      if (place < indexes.size()) indexes[place] = texts[next].last;
    }
    done += texts[code].size;
    if (done > indexes.size()) return false;
    previous = code;
  }
}

// The rows in the order in which the file has them.
std::vector<uint32_t> InterlacedRows(uint32_t height) {
  struct Pass {
    uint32_t first, step;
  };
  std::vector<uint32_t> rows;
  for (Pass const pass : {Pass{0, 8}, {4, 8}, {2, 4}, {1, 2}}) {
    for (uint32_t y = pass.first; y < height; y += pass.step) rows.push_back(y);
  }
  return rows;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

// Grays in steps of 8, white, and a cube of 6 x 6 x 6 colors.
std::vector<uint8_t> FixedPalette() {
  std::vector<uint8_t> palette;
  for (int gray = 0; gray <= 240; gray += 8) palette.insert(palette.end(), 3, uint8_t(gray));
  palette.insert(palette.end(), 3, 255);
  for (int i = 0; i < 216; i++) {
    for (int const level : {i / 36, i / 6 % 6, i % 6}) palette.push_back(uint8_t(level * 51));
  }
  return palette;
}

uint8_t NearestFixedColor(int r, int g, int b) {
  constexpr int kGray = 9, kFirstOfCube = 32;
  if (std::abs(r - g) <= kGray && std::abs(g - b) <= kGray && std::abs(b - r) <= kGray)
    return uint8_t((r + g + b) / 24);
  return uint8_t(kFirstOfCube + 36 * ((r + 13) / 51) + 6 * ((g + 13) / 51) + (b + 13) / 51);
}

// On white with the palette that it has: false where a color is both seen and hidden, or seen in part.
bool WhitenHiddenColors(Picture& picture) {
  if (picture.palette.empty() || picture.alpha.empty()) return picture.alpha.empty();
  ChangeBits(picture, 8);
  std::array<bool, 256> isSeen{}, isHidden{};
  for (size_t i = 0; i < picture.alpha.size(); i++) {
    if (picture.alpha[i] && picture.alpha[i] != 255) return false;
    (picture.alpha[i] ? isSeen : isHidden)[picture.samples[i]] = true;
  }
  for (size_t i = 0; i < isSeen.size(); i++) {
    if (isSeen[i] && isHidden[i]) return false;
  }
  for (size_t i = 0; i < picture.palette.size(); i++) {
    if (isHidden[i / 3]) picture.palette[i] = 255;
  }
  picture.alpha.clear();
  return true;
}

void ReduceColors(Picture& picture) {
  std::vector<uint8_t> indexes(size_t{picture.width} * picture.height);
  uint8_t const* pixel = picture.samples.data();
  for (uint8_t& index : indexes) {
    index = NearestFixedColor(pixel[0], pixel[1], pixel[2]);
    pixel += 3;
  }
  picture.samples = std::move(indexes);
  picture.components = 1;
  picture.palette = FixedPalette();
}

}  // namespace

FilePicture ReadGifFile(FileBytes const& file) {
  std::string const data = file.Take(0, file.size);
  GifParts parts(data);
  FilePicture picture;
  picture.kind = FilePicture::Kind::Gif;
  parts.TakePalette(parts.Take(13)[10], picture.palette);
  int transparent = -1;
  bool isCut = false;
  uint8_t part = *parts.Take(1);
  for (; part == '!'; part = *parts.Take(1)) {
    constexpr uint8_t kControl = 0xF9, kIsTransparent = 1;
    uint8_t const code = *parts.Take(1);
    std::string const control = parts.TakeBlocks(isCut);
    if (code == kControl && control.size() >= 4) transparent = control[0] & kIsTransparent ? uint8_t(control[3]) : -1;
  }
  Require(part == ',', "Invalid File - is not a GIF file.");
  uint8_t const* const frame = parts.Take(9);
  PictureShape& shape = picture.shape;
  shape.width = uint32_t(frame[4] | frame[5] << 8);
  shape.height = uint32_t(frame[6] | frame[7] << 8);
  Require(shape.width >= 2 && shape.height >= 2, "This is not a valid GIF file");
  CheckSize(shape, file.size);
  bool const isInterlaced = frame[8] & 0x40;
  parts.TakePalette(frame[8], picture.palette);
  int const bits = *parts.Take(1);
  Require(bits >= 1 && bits <= 8, "Invalid File - is not a GIF file.");

  std::string const codes = parts.TakeBlocks(isCut);
  PictureBytes indexes(size_t{shape.width} * shape.height);
  bool const isWhole = UnpackCodes(codes, bits, indexes);
  Require(isWhole || !isCut, "The image file is truncated.");
  if (!isWhole) *picture.state = PictureState::Damaged;
  if (isInterlaced) {
    PictureBytes const rows = indexes;
    uint8_t const* from = rows.data();
    for (uint32_t const y : InterlacedRows(shape.height)) {
      std::copy_n(from, shape.width, &indexes[size_t{y} * shape.width]);
      from += shape.width;
    }
  }
  // Colors that are missing are black.
  size_t const used = *std::max_element(indexes.begin(), indexes.end()) + size_t{1};
  picture.palette.resize(std::max(picture.palette.size(), 3 * used));
  if (transparent >= 0) picture.paletteOpacity = std::string(size_t(transparent), '\xFF') + '\0';
  picture.rows = RowsIn(std::move(indexes), shape);
  return picture;
}

void WriteGifFile(Picture picture, PictureFileOptions const&, Writer& target) {
  if (!picture.palette.empty() || (picture.bits == 4 && picture.components == 3)) ChangeBits(picture, 8);
  Require(picture.bits == 8, "GIF output requires 8 bits per component", EngineError::BadArgument);
  Require(picture.width <= UINT16_MAX && picture.height <= UINT16_MAX, "The image is too large for a GIF file.",
          EngineError::BadArgument);
  if (!WhitenHiddenColors(picture)) PutOnPaper(picture);
  if (picture.components == 3) ReduceColors(picture);
  if (picture.palette.empty()) {
    for (int gray = 0; gray < 256; gray++) picture.palette.insert(picture.palette.end(), 3, uint8_t(gray));
  }

  constexpr int kMostColors = 256;
  std::unique_ptr<ColorMapObject, FreeColors> const colors(lib::GifMakeMapObject(kMostColors, nullptr));
  if (!colors) throw std::bad_alloc();
  for (size_t i = 0; i < kMostColors && 3 * i + 3 <= picture.palette.size(); i++) {
    uint8_t const* const color = &picture.palette[3 * i];
    colors->Colors[i] = {color[0], color[1], color[2]};
  }

  struct Sink {
    std::string bytes;  // the library writes them in small pieces
    KeptException kept;
  } sink;
  GifWriter gif(lib::EGifOpen(
      &sink,
      [](GifFileType* file, GifByteType const* bytes, int count) {
        Sink& sink = *static_cast<Sink*>(file->UserData);
        return sink.kept.Run([&] { sink.bytes.append(bytes, bytes + count); }) ? count : 0;
      },
      nullptr));
  if (!gif) throw std::bad_alloc();
  int const width = int(picture.width), height = int(picture.height);
  bool isGood = lib::EGifPutScreenDesc(gif.get(), width, height, 8, 0, colors.get()) == GIF_OK &&
                lib::EGifPutImageDesc(gif.get(), 0, 0, width, height, false, nullptr) == GIF_OK;
  for (size_t y = 0; isGood && y < picture.height; y++) {
    isGood = lib::EGifPutLine(gif.get(), picture.Row(y), width) == GIF_OK;
  }
  bool const hasRunOut = gif->Error == E_GIF_ERR_NOT_ENOUGH_MEM;
  isGood = lib::EGifCloseFile(gif.release(), nullptr) == GIF_OK && isGood;
  sink.kept.ThrowOn();
  if (hasRunOut) throw std::bad_alloc();
  Require(isGood, "Cannot create GIF file for which to write the image.", EngineError::BadArgument);
  target.Write(sink.bytes);
}
