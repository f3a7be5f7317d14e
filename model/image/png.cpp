#include <libdeflate.h>
#include <png.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <stdexcept>
#include <string>

#include "engine/api/brio_color.h"
#include "engine/api/large_pages.h"
#include "framework/core_text.h"
#include "image/picture_files.h"

namespace {

constexpr double kInchesPerMetre = 39.3701, kScreenGamma = 2.2;

// Its errors jump back to Run, over frames that must have no destructors, and are thrown there. Those of our own
// procedures, which it calls, come through it in the same way.
class Png {
 public:
  using Transfer = void (*)(png_structp, png_bytep, size_t);

  enum class Way { Read, Write };
  explicit Png(Way way) : isReading_(way == Way::Read) {
    auto const create = isReading_ ? png_create_read_struct : png_create_write_struct;
    png = create(PNG_LIBPNG_VER_STRING, this, Fail, [](png_structp, png_const_charp) {});
    if (png) info = png_create_info_struct(png);
    Require(info, isReading_ ? "Cannot allocate memory to import a PNG file."
                             : "Cannot create PNG file for which to write the image.");
    png_set_option(png, PNG_SKIP_sRGB_CHECK_PROFILE, PNG_OPTION_ON);
  }
  ~Png() {
    if (isReading_) {
      png_destroy_read_struct(&png, &info, nullptr);
    } else {
      png_destroy_write_struct(&png, &info);
    }
  }
  Png(Png const&) = delete;
  Png& operator=(Png const&) = delete;

  template <class Step>
  void Run(Step const& step) {
    if (setjmp(recovery_)) {
      kept_.ThrowOn();
      throw std::runtime_error(message_);
    }
    step();
  }

  // For procedures that the library calls.
  template <class Step>
  static void Call(png_structp png, Step const& step) {
    auto* const self = static_cast<Png*>(png_get_error_ptr(png));
    if (!self->kept_.Run(step)) std::longjmp(self->recovery_, 1);
  }

  png_structp png = nullptr;
  png_infop info = nullptr;

 private:
  static void Fail(png_structp png, png_const_charp message) {
    auto* const self = static_cast<Png*>(png_get_error_ptr(png));
    std::snprintf(self->message_, sizeof self->message_, "libpng: %s", message);
    std::longjmp(self->recovery_, 1);
  }

  bool const isReading_;
  KeptException kept_;
  std::jmp_buf recovery_;
  char message_[200] = {};
};

// ---- Reading --------------------------------------------------------------------------------------------------------

struct Position {
  PictureFile const& file;
  uint64_t at = 0;
};

// Whether libpng would change nothing in the samples, so that a document can hold the very data of the file.
bool ArePlain(png_structp png, png_infop info) {
  int const type = png_get_color_type(png, info);
  if (png_get_interlace_type(png, info) != PNG_INTERLACE_NONE || png_get_bit_depth(png, info) > 8 ||
      png_get_valid(png, info, PNG_INFO_tRNS) || (type != PNG_COLOR_TYPE_GRAY && type != PNG_COLOR_TYPE_RGB)) {
    return false;
  }
  double gamma;
  constexpr double kUnseen = 0.05;  // as libpng has it
  return png_get_valid(png, info, PNG_INFO_iCCP) || !png_get_gAMA(png, info, &gamma) ||
         std::abs(kScreenGamma * gamma - 1) < kUnseen;
}

// The data of all its chunks in one. Empty when any is damaged, which libpng can judge better.
std::vector<uint8_t> DataOf(PictureFile const& file) {
  std::vector<uint8_t> data;
  uint8_t head[8], check[4];
  for (uint64_t at = 8; file.Read(at, head, sizeof head) == sizeof head;) {
    uint32_t const size = png_get_uint_32(head);
    at += sizeof head;
    if (!std::memcmp(head + 4, "IEND", 4)) return data;
    if (!std::memcmp(head + 4, "IDAT", 4)) {
      if (size > file.Size() - at) break;
      size_t const begin = data.size();
      data.resize(begin + size);
      if (file.Read(at, data.data() + begin, size) != size || file.Read(at + size, check, 4) != 4) break;
      uint32_t const sum = libdeflate_crc32(libdeflate_crc32(0, head + 4, 4), data.data() + begin, size);
      if (sum != png_get_uint_32(check)) break;
    }
    at += uint64_t{size} + 4;
  }
  return {};
}

// The last component of each pixel becomes the alpha.
void SplitAlpha(Picture& picture) {
  uint32_t const colors = --picture.components;
  size_t const count = size_t{picture.width} * picture.height;
  MakeRoom(picture.alpha, count);
  uint8_t const* from = picture.samples.data();
  uint8_t* to = picture.samples.data();
  for (uint8_t& alpha : picture.alpha) {
    for (uint32_t i = 0; i < colors; i++) *to++ = *from++;
    alpha = *from++;
  }
  picture.samples.resize(count * colors);
}

// ---- Writing --------------------------------------------------------------------------------------------------------

void AddAlpha(Picture& picture) {
  ExpandPalette(picture);
  if (picture.bits < 8) ChangeBits(picture, 8);
  size_t const size = picture.components * picture.bits / 8, alphaSize = picture.bits / 8;
  std::vector<uint8_t> joined(picture.alpha.size() * (size + alphaSize));
  uint8_t const* from = picture.samples.data();
  uint8_t* to = joined.data();
  for (uint8_t const alpha : picture.alpha) {
    to = std::copy_n(from, size, to);
    to = std::fill_n(to, alphaSize, alpha);
    from += size;
  }
  picture.samples = std::move(joined);
  picture.components++;
}

// Each row as its differences from the one above, which suits pages: most of theirs are blank or repeat. Packed at
// once, in a tenth of the time that the library takes.
PictureBytes PackRows(Picture const& picture) {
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
  std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> const compressor(
      libdeflate_alloc_compressor(kLevel), libdeflate_free_compressor);
  if (!compressor) throw std::bad_alloc();
  PictureBytes data(libdeflate_zlib_compress_bound(compressor.get(), rows.size()));
  data.resize(libdeflate_zlib_compress(compressor.get(), rows.data(), rows.size(), data.data(), data.size()));
  return data;
}

// The description that the profile has for people, as far as PNG has letters for it.
std::string NameOf(std::vector<uint8_t> const& profile) {
  std::string name;
  CoreHolder<BrioColorHFT::ReleaseProfile> opened;
  CoreHolder<BrioColorHFT::ReleaseDescription> description;
  if (BrioColorHFT::ProfileFromBytes(opened.Receive(), profile.data(), uint32_t(profile.size())) == EngineError::None &&
      BrioColorHFT::GetDescription(opened.Get(), description.Receive()) == EngineError::None) {
    char text[1023];
    uint32_t length = 0;
    BrioColorHFT::GetDescriptionText(description.Get(), text, &length, sizeof text);
    name.assign(text, std::min<size_t>(length, 79));
  }
  if (name.empty()) return "Embedded Profile Forwarded by KXE";
  for (char& letter : name) {
    if (letter < 0x20 || letter > 0x7E) letter = '?';
  }
  return name;
}

}  // namespace

ReadPicture ReadPng(PictureFile const& file, PngSamples wanted) {
  ReadPicture picture;
  bool isPlain = false;
  Position position{file};
  Png library(Png::Way::Read);
  png_structp const png = library.png;
  png_infop const info = library.info;
  png_charp profileName = nullptr;
  png_bytep profile = nullptr;
  uint32_t profileSize = 0;
  library.Run([&] {
    png_set_read_fn(png, &position, [](png_structp png, png_bytep bytes, size_t count) {
      auto& position = *static_cast<Position*>(png_get_io_ptr(png));
      Png::Call(png, [&] {
        Require(position.file.Read(position.at, bytes, count) == count, "The image file is truncated.");
        position.at += count;
      });
    });
    png_set_crc_action(png, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);
    png_read_info(png, info);
    isPlain = ArePlain(png, info);
    png_set_strip_16(png);
    bool const hasPalette = png_get_color_type(png, info) == PNG_COLOR_TYPE_PALETTE;
    // Transparent colors become alpha.
    if (hasPalette || png_get_valid(png, info, PNG_INFO_tRNS)) png_set_expand(png);
    int compression;
    double gamma;
    if (png_get_iCCP(png, info, &profileName, &compression, &profile, &profileSize)) {
      // It says what the samples mean.
    } else if (png_get_gAMA(png, info, &gamma)) {
      png_set_gamma(png, kScreenGamma, gamma);
    }
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
  });
  if (profile) picture.profile.assign(profile, profile + profileSize);
  picture.width = png_get_image_width(png, info);
  picture.height = png_get_image_height(png, info);
  picture.components = png_get_channels(png, info);
  picture.bits = png_get_bit_depth(png, info);
  CheckPictureSize(picture, file.Size());

  if (isPlain && wanted == PngSamples::AsStored) picture.samples = DataOf(file);
  picture.isEncoded = picture.hasRowPredictors = !picture.samples.empty();
  if (!picture.isEncoded) {
    MakeRoom(picture.samples, picture.RowBytes() * picture.height);
    std::vector<png_bytep> rows(picture.height);
    for (size_t y = 0; y < rows.size(); y++) rows[y] = picture.Row(y);
    library.Run([&] {
      png_read_image(png, rows.data());
      png_read_end(png, info);
    });
  }
  uint32_t horizontal = 0, vertical = 0;
  int unit = PNG_RESOLUTION_UNKNOWN;
  png_get_pHYs(png, info, &horizontal, &vertical, &unit);
  if (horizontal && vertical) {
    bool const isMetre = unit == PNG_RESOLUTION_METER;  // else only their proportion counts
    picture.horizontalResolution = isMetre ? horizontal / kInchesPerMetre : 72;
    picture.verticalResolution = isMetre ? vertical / kInchesPerMetre : 72. * vertical / horizontal;
  }
  if (picture.components == 2 || picture.components == 4) SplitAlpha(picture);
  return picture;
}

void WritePng(Picture picture, PictureTarget& target) {
  bool const hasAlpha = !picture.alpha.empty();
  if (hasAlpha) AddAlpha(picture);
  if (picture.components == 3 && picture.bits < 8) ChangeBits(picture, 8);
  bool const isPalette = !picture.palette.empty(), isRgb = picture.components >= 3;
  std::string const name = picture.profile.empty() ? "" : NameOf(picture.profile);
  constexpr size_t kMostAtOnce = size_t{1} << 26;
  bool const isPacked = picture.samples.size() <= kMostAtOnce;
  PictureBytes const data = isPacked ? PackRows(picture) : PictureBytes();

  Png library(Png::Way::Write);
  library.Run([&] {
    png_structp const png = library.png;
    png_infop const info = library.info;
    png_set_write_fn(
        png, &target,
        [](png_structp png, png_bytep bytes, size_t count) {
          Png::Call(png, [&] { static_cast<PictureTarget*>(png_get_io_ptr(png))->Write(bytes, count); });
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
    } else if (!name.empty()) {
      png_set_iCCP(png, info, name.c_str(), PNG_COMPRESSION_TYPE_BASE, picture.profile.data(),
                   uint32_t(picture.profile.size()));
    }
    if (picture.horizontalResolution > 0 && picture.verticalResolution > 0) {
      png_set_pHYs(png, info, uint32_t(picture.horizontalResolution * kInchesPerMetre),
                   uint32_t(picture.verticalResolution * kInchesPerMetre), PNG_RESOLUTION_METER);
    }
    png_write_info(png, info);
    if (isPacked) {
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IDAT"), data.data(), data.size());
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IEND"), nullptr, 0);
    } else {
      for (size_t y = 0; y < picture.height; y++) png_write_row(png, picture.Row(y));
      png_write_end(png, info);
    }
  });
}
