/*
 * Reads the first picture of a GIF file into indexes, a palette and, where a color is transparent,
 * alpha, and writes a picture as a GIF file of one frame. Reading first walks the blocks by hand,
 * since giflib does not report what is cut off, and then lets giflib decode the same bytes from
 * memory. Writing brings the colors down to a palette of at most 256 and has giflib encode into a
 * buffer, which goes to the target only when the encoder has closed without an error.
 */
#include <gif_lib.h>

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>

#include "engine/api/late_library.h"
#include "image/picture_files.h"

namespace {

namespace lib {

constexpr LateLibrary kGif{"libgif.so.7", "libgif7", "GIF files", RefuseLibrary};
LATE_FUNCTION(kGif, DGifCloseFile)
LATE_FUNCTION(kGif, DGifExtensionToGCB)
LATE_FUNCTION(kGif, DGifGetExtension)
LATE_FUNCTION(kGif, DGifGetExtensionNext)
LATE_FUNCTION(kGif, DGifGetImageDesc)
LATE_FUNCTION(kGif, DGifGetLine)
LATE_FUNCTION(kGif, DGifGetRecordType)
LATE_FUNCTION(kGif, DGifOpen)
LATE_FUNCTION(kGif, EGifCloseFile)
LATE_FUNCTION(kGif, EGifOpen)
LATE_FUNCTION(kGif, EGifPutImageDesc)
LATE_FUNCTION(kGif, EGifPutLine)
LATE_FUNCTION(kGif, EGifPutScreenDesc)
LATE_FUNCTION(kGif, GifFreeMapObject)
LATE_FUNCTION(kGif, GifMakeMapObject)

}  // namespace lib

// The library's closing function is part of the type, so a reader cannot be closed as a writer.
// The null is for an error code that nobody reads.
template <auto const& close>
struct Close {
  void operator()(GifFileType* file) const { close(file, nullptr); }
};
using GifReader = std::unique_ptr<GifFileType, Close<lib::DGifCloseFile>>;
using GifWriter = std::unique_ptr<GifFileType, Close<lib::EGifCloseFile>>;

struct FreeColors {
  void operator()(ColorMapObject* colors) const { lib::GifFreeMapObject(colors); }
};

// ---- Reading --------------------------------------------------------------------------------------------------------

// Looks for the first picture, and whether all of it is there, which the library does not tell.
void CheckFirstPicture(std::vector<uint8_t> const& data) {
  size_t at = 0;
  // Moves on by `count` bytes and answers where they begin. Comparing with what is left, instead
  // of adding to `at`, cannot overflow, since `at` never passes the end.
  auto const take = [&](size_t count) {
    Require(count <= data.size() - at, "The image file is truncated.");
    at += count;
    return &data[at - count];
  };
  // The high bit says that there is a color table, the low three give its size: flags of 0x87 mean
  // 3 << 8 = 768 bytes, or 256 colors.
  auto const skipColors = [&](uint8_t flags) {
    if (flags & 0x80) take(size_t{3} << ((flags & 7) + 1));
  };
  // Data comes in blocks that begin with their length, and a length of 0 ends them.
  auto const skipBlocks = [&] {
    while (uint8_t const size = *take(1)) take(size);
  };
  // Signature and screen descriptor are 13 bytes; the byte at offset 10 has the flags of the
  // global color table.
  skipColors(take(13)[10]);
  for (;;) {
    uint8_t const kind = *take(1);
    if (kind == '!') {  // an extension
      take(1);
      skipBlocks();
    } else if (kind == ',') {
      uint8_t const* const frame = take(9);
      // Has only the size, for checks that come before ReadGif makes room for the samples.
      Picture picture;
      picture.width = uint32_t(frame[4] | frame[5] << 8);
      picture.height = uint32_t(frame[6] | frame[7] << 8);
      Require(picture.width >= 2 && picture.height >= 2, "This is not a valid GIF file");
      CheckPictureSize(picture, data.size());
      skipColors(frame[8]);
      // One byte with the code size precedes the compressed blocks. What follows them is not
      // looked at, so later frames may be cut off.
      take(1);
      return skipBlocks();
    } else {
      throw std::runtime_error("Invalid File - is not a GIF file.");
    }
  }
}

// Refers to the data without owning it, so the data must outlive the reader.
struct Position {
  std::vector<uint8_t> const& data;
  size_t at = 0;
};

int ReadOn(GifFileType* file, GifByteType* bytes, int count) {
  Position& position = *static_cast<Position*>(file->UserData);
  // Near the end this gives fewer bytes than were asked for, down to 0, which giflib takes for a
  // failed read.
  size_t const read = std::min(size_t(count), position.data.size() - position.at);
  std::copy_n(position.data.data() + position.at, read, bytes);
  position.at += read;
  return int(read);
}

// Goes on to the first picture, and answers its transparent color; -1: none.
int FindPicture(GifFileType* file) {
  int transparent = NO_TRANSPARENT_COLOR;
  auto const check = [](int result) { Require(result == GIF_OK, "Invalid File - is not a GIF file."); };
  for (;;) {
    GifRecordType kind;
    check(lib::DGifGetRecordType(file, &kind));
    if (kind == IMAGE_DESC_RECORD_TYPE) break;
    Require(kind == EXTENSION_RECORD_TYPE, "Invalid File - is not a GIF file.");
    int code;
    GifByteType* block;  // its length, and then the bytes
    check(lib::DGifGetExtension(file, &code, &block));
    // Null ends the blocks of an extension. When several control blocks precede the picture, the
    // last one counts.
    while (block) {
      GraphicsControlBlock control;
      if (code == GRAPHICS_EXT_FUNC_CODE && lib::DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
        transparent = control.TransparentColor;
      }
      check(lib::DGifGetExtensionNext(file, &block));
    }
  }
  // Fills file->Image, from which ReadGif takes size, interlacing and local colors. Rows can be
  // read only after this.
  check(lib::DGifGetImageDesc(file));
  return transparent;
}

// The rows in the order in which the file has them.
std::vector<uint32_t> RowsOf(GifImageDesc const& image) {
  struct Pass {
    uint32_t first, step;
  };
  static constexpr Pass kAll[] = {{0, 1}}, kInterlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
  std::vector<uint32_t> rows;
  // The end of the array needs no test: the passes name each row once, so the count is reached
  // with the last pass at the latest. Five interlaced rows come as 0, 4, 2, 1, 3.
  for (Pass const* pass = image.Interlace ? kInterlaced : kAll; rows.size() < uint32_t(image.Height); pass++) {
    for (uint32_t y = pass->first; y < uint32_t(image.Height); y += pass->step) rows.push_back(y);
  }
  return rows;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

// Grays in steps of 8, white, and a cube of 6 x 6 x 6 colors.
std::vector<uint8_t> FixedPalette() {
  // The 31 grays have the indexes 0 to 30, white has 31, and the cube has 32 to 247.
  // NearestFixedColor computes with this order, so both must change together.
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
  // Channels at most 9 apart count as gray, and their sum over 24 is their mean over 8: three
  // times 100 gives 12, the gray 96, and three times 255 gives 31, white.
  if (std::abs(r - g) <= kGray && std::abs(g - b) <= kGray && std::abs(b - r) <= kGray)
    return uint8_t((r + g + b) / 24);
  // A channel reaches a level of the cube from 13 below it on: 200, 100, 30 gives the levels 4, 2,
  // 0 and the index 32 + 144 + 12 = 188.
  return uint8_t(kFirstOfCube + 36 * ((r + 13) / 51) + 6 * ((g + 13) / 51) + (b + 13) / 51);
}

void ReduceColors(Picture& picture) {
  std::vector<uint8_t> indexes(size_t{picture.width} * picture.height);
  uint8_t const* pixel = picture.samples.data();
  for (uint8_t& index : indexes) {
    index = NearestFixedColor(pixel[0], pixel[1], pixel[2]);
    pixel += 3;
  }
  // The loop reads the old samples through `pixel`, so they can be replaced only after it.
  picture.samples = std::move(indexes);
  picture.components = 1;
  picture.palette = FixedPalette();
}

}  // namespace

GifPicture ReadGif(PictureFile const& file) {
  std::vector<uint8_t> const data = file.Bytes(0, file.Size());
  CheckFirstPicture(data);
  // Declared before the reader, which points to it and is therefore closed first.
  Position position{data};
  GifReader const gif(lib::DGifOpen(&position, ReadOn, nullptr));
  Require(gif != nullptr, "Invalid File - is not a GIF file.");
  int const transparent = FindPicture(gif.get());

  GifPicture read;
  Picture& picture = read.picture;
  picture.width = uint32_t(gif->Image.Width);
  picture.height = uint32_t(gif->Image.Height);
  MakeRoom(picture.samples, size_t{picture.width} * picture.height);
  for (uint32_t const y : RowsOf(gif->Image)) {
    // A row that cannot be decoded raises nothing; the picture is kept and marked as incomplete.
    read.isWhole = lib::DGifGetLine(gif.get(), picture.Row(y), gif->Image.Width) == GIF_OK;
    if (!read.isWhole) break;  // the rest keeps the first color
  }
  if (ColorMapObject const* const colors = gif->Image.ColorMap ? gif->Image.ColorMap : gif->SColorMap) {
    for (int i = 0; i < colors->ColorCount; i++) {
      GifColorType const& color = colors->Colors[i];
      picture.palette.insert(picture.palette.end(), {color.Red, color.Green, color.Blue});
    }
  }
  // Colors that are missing are black.
  size_t const used = *std::max_element(picture.samples.begin(), picture.samples.end()) + size_t{1};
  picture.palette.resize(std::max(picture.palette.size(), 3 * used));
  if (transparent >= 0) {
    for (uint8_t const index : picture.samples) picture.alpha.push_back(index == transparent ? 0 : 255);
  }
  return read;
}

void WriteGif(Picture picture, PictureTarget& target) {
  if (!picture.palette.empty() || (picture.bits == 4 && picture.components == 3)) ChangeBits(picture, 8);
  Require(picture.bits == 8, "GIF output requires 8 bits per component");
  Require(picture.width <= UINT16_MAX && picture.height <= UINT16_MAX, "The image is too large for a GIF file.");
  if (picture.components == 3) ReduceColors(picture);
  if (picture.palette.empty()) {
    for (int gray = 0; gray < 256; gray++) picture.palette.insert(picture.palette.end(), 3, uint8_t(gray));
  }

  constexpr char const* kRefusal = "Cannot create GIF file for which to write the image.";
  constexpr int kMostColors = 256;
  // giflib makes maps only for powers of two, so the 248 colors of FixedPalette need one of 256 as
  // well.
  std::unique_ptr<ColorMapObject, FreeColors> const colors(lib::GifMakeMapObject(kMostColors, nullptr));
  Require(colors != nullptr, kRefusal);
  for (size_t i = 0; i < kMostColors && 3 * i + 3 <= picture.palette.size(); i++) {
    uint8_t const* const color = &picture.palette[3 * i];
    colors->Colors[i] = {color[0], color[1], color[2]};
  }

  struct Sink {
    std::vector<uint8_t> bytes;  // the library writes them in small pieces
    KeptException kept;
  } sink;
  GifWriter gif(lib::EGifOpen(
      &sink,
      [](GifFileType* file, GifByteType const* bytes, int count) {
        Sink& sink = *static_cast<Sink*>(file->UserData);
        // Exceptions must not pass through the C code of the library, so a failure is kept and
        // answered as 0 bytes written, which the library reports as an error.
        return sink.kept.Run([&] { sink.bytes.insert(sink.bytes.end(), bytes, bytes + count); }) ? count : 0;
      },
      nullptr));
  Require(gif != nullptr, kRefusal);
  int const width = int(picture.width), height = int(picture.height);
  bool isGood = lib::EGifPutScreenDesc(gif.get(), width, height, 8, 0, colors.get()) == GIF_OK &&
                lib::EGifPutImageDesc(gif.get(), 0, 0, width, height, false, nullptr) == GIF_OK;
  for (size_t y = 0; isGood && y < picture.height; y++) {
    isGood = lib::EGifPutLine(gif.get(), picture.Row(y), width) == GIF_OK;
  }
  // Closing writes the end of the file, so its result counts too. The call stands before isGood so
  // that it also happens after a failure, and release keeps the pointer from closing again.
  isGood = lib::EGifCloseFile(gif.release(), nullptr) == GIF_OK && isGood;
  // Comes before the general refusal, so that a failure kept in the callback is the one that
  // callers hear of.
  sink.kept.ThrowOn();
  Require(isGood, kRefusal);
  target.Write(sink.bytes.data(), sink.bytes.size());
}
