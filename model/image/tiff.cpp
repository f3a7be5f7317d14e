#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "engine/api/late_library.h"
#include "engine/api/library_memory.h"
#include "image/picture_files.h"
#include "image/save_params.h"

namespace {

// ---- The library ----------------------------------------------------------------------------------------------------

namespace lib {

constexpr LateLibrary kTiff{"libtiff.so.6", "libtiff6", "TIFF files", RefuseLibrary};
LATE_FUNCTION(kTiff, TIFFClientOpenExt)
LATE_FUNCTION(kTiff, TIFFClose)
LATE_FUNCTION(kTiff, TIFFOpenOptionsAlloc)
LATE_FUNCTION(kTiff, TIFFOpenOptionsFree)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetErrorHandlerExtR)
LATE_FUNCTION(kTiff, TIFFOpenOptionsSetWarningHandlerExtR)
LATE_FUNCTION(kTiff, TIFFSetField)
LATE_FUNCTION(kTiff, TIFFWriteBufferSetup)
LATE_FUNCTION(kTiff, TIFFWriteDirectory)
LATE_FUNCTION(kTiff, TIFFWriteEncodedStrip)

}  // namespace lib

constexpr char kCannotWrite[] = "Cannot write Image to a TIF file.";

// What the library writes through. It reads the last directory again, too, to link the next one.
struct Client {
  PictureTarget& target;
  uint64_t position = 0;
  KeptException kept = {};

  static Client& Of(thandle_t handle) { return *static_cast<Client*>(handle); }

  template <class Step>
  static tmsize_t Transfer(thandle_t handle, Step const& step) {
    Client& client = Of(handle);
    size_t count = 0;
    bool const isDone = client.kept.Run([&] {
      client.target.Seek(client.position);
      count = step(client.target);
    });
    client.position += count;
    return isDone ? tmsize_t(count) : -1;
  }
  static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t size) {
    return Transfer(handle, [&](PictureTarget& target) { return target.Read(buffer, size_t(size)); });
  }
  static tmsize_t Write(thandle_t handle, void* bytes, tmsize_t size) {
    return Transfer(handle, [&](PictureTarget& target) {
      target.Write(bytes, size_t(size));
      return size_t(size);
    });
  }
  static toff_t Seek(thandle_t handle, toff_t offset, int whence) {
    Client& client = Of(handle);
    uint64_t const start = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? client.position : client.target.Size();
    return client.position = start + offset;
  }
};

// Its own handlers of errors are the process's, so that it gets others; what they hear is told by its answers, too.
TIFF* Open(Client& client, char const* mode) {
  TIFFErrorHandlerExtR const ignore = [](TIFF*, void*, char const*, char const*, va_list) { return 1; };
  std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> const options(
      lib::TIFFOpenOptionsAlloc(), [](TIFFOpenOptions* options) { lib::TIFFOpenOptionsFree(options); });
  if (!options) throw std::bad_alloc();
  lib::TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
  lib::TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
  return lib::TIFFClientOpenExt(
      "image", mode, &client, Client::Read, Client::Write, Client::Seek, [](thandle_t) { return 0; },
      [](thandle_t handle) { return toff_t(Client::Of(handle).target.Size()); }, nullptr, nullptr, options.get());
}

// ---- Samples --------------------------------------------------------------------------------------------------------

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
std::string ResourcesOf(std::vector<CInk> const& inks) {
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

// 16 bits have the high byte first in pictures, and the machine's order in the library.
void SwapBytes(std::vector<uint8_t>& samples) {
  for (size_t i = 0; i + 1 < samples.size(); i += 2) std::swap(samples[i], samples[i + 1]);
}

}  // namespace

// ---- Pages ----------------------------------------------------------------------------------------------------------

struct TiffWriter::Body {
  struct Close {
    void operator()(TIFF* tiff) const { lib::TIFFClose(tiff); }
  };
  Client client;
  std::unique_ptr<TIFF, Close> tiff = {};

  void Check(bool isWritten) {
    client.kept.ThrowOn();
    Require(isWritten, kCannotWrite);
  }
  template <class... Values>
  void Set(uint32_t tag, Values... values) {
    Check(lib::TIFFSetField(tiff.get(), tag, values...));
  }

  // What the components are, each in its way. `colors` are those before an alpha.
  void DescribeInks(std::vector<CInk> const& inks);
  void DescribePalette(std::vector<uint8_t> const& palette, uint32_t bits);
  void DescribeColors(Picture const& page, uint32_t colors, bool isBlackHighest);
};

void TiffWriter::Body::DescribeInks(std::vector<CInk> const& inks) {
  constexpr size_t kProcess = 4;
  Set(TIFFTAG_PHOTOMETRIC, inks.size() > 1 ? PHOTOMETRIC_SEPARATED : PHOTOMETRIC_MINISWHITE);
  std::string const resources = ResourcesOf(inks);
  Set(TIFFTAG_PHOTOSHOP, uint32_t(resources.size()), resources.data());
  bool const startsWithCmyk =
      inks.size() >= kProcess &&
      std::all_of(inks.begin(), inks.begin() + kProcess, [](CInk const& ink) { return ink.IsProcessColor; });
  if (inks.size() > 1 && !startsWithCmyk) {
    Set(TIFFTAG_INKSET, INKSET_MULTIINK);
  } else if (inks.size() > kProcess) {
    std::vector<uint16_t> const kinds(inks.size() - kProcess, EXTRASAMPLE_UNSPECIFIED);
    Set(TIFFTAG_EXTRASAMPLES, int(kinds.size()), kinds.data());
  }
}

void TiffWriter::Body::DescribePalette(std::vector<uint8_t> const& palette, uint32_t bits) {
  size_t const count = size_t{1} << bits;
  Require(palette.size() <= count * 3, "Invalid number of colors in the palette.");
  std::vector<uint16_t> levels[3];
  for (size_t k = 0; k < 3; k++) {
    levels[k].resize(count);
    for (size_t i = 0; i * 3 < palette.size(); i++) levels[k][i] = uint16_t(palette[i * 3 + k] * 257);
  }
  Set(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_PALETTE);
  Set(TIFFTAG_COLORMAP, levels[0].data(), levels[1].data(), levels[2].data());
}

void TiffWriter::Body::DescribeColors(Picture const& page, uint32_t colors, bool isBlackHighest) {
  Set(TIFFTAG_PHOTOMETRIC, colors == 3      ? PHOTOMETRIC_RGB
                           : colors == 4    ? PHOTOMETRIC_SEPARATED
                           : isBlackHighest ? PHOTOMETRIC_MINISWHITE
                                            : PHOTOMETRIC_MINISBLACK);
  if (!page.profile.empty()) Set(TIFFTAG_ICCPROFILE, uint32_t(page.profile.size()), page.profile.data());
  if (page.components > colors) {
    uint16_t const kind = page.isAlphaMixedIn ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
    Set(TIFFTAG_EXTRASAMPLES, 1, &kind);
  }
}

TiffWriter::TiffWriter(PictureTarget& target, TIFFByteOrder byteOrder) : body_(new Body{{target}}) {
  RequireMemory();
  body_->tiff.reset(Open(body_->client, byteOrder == TIFFByteOrder::LittleEndian ? "wl"
                                        : byteOrder == TIFFByteOrder::Machine    ? "w"
                                                                                 : "wb"));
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

  RequireMemory();  // the library leaves out what it has no place for, or falls over it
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
    body.DescribeInks(page.inks);
  } else if (!page.palette.empty()) {
    body.DescribePalette(page.palette, page.bits);
  } else {
    body.DescribeColors(page, colors, options.TIFFBlackIsOne);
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
