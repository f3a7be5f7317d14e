#include <libdeflate.h>
#include <png.h>

#include <algorithm>
#include <csetjmp>
#include <stdexcept>
#include <string>
#include <utility>

#include "engine/api/brio_color.h"
#include "engine/api/large_pages.h"
#include "engine/api/library_memory.h"
#include "framework/core_text.h"
#include "image/picture_files.h"

namespace {

constexpr double kInchesPerMetre = 39.3701;

// Its errors jump back to Run, over frames that must have no destructors, and are thrown there. Those of our own
// procedures, which it calls, come through it in the same way.
class Png {
 public:
  Png() {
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
  ~Png() { png_destroy_write_struct(&png, &info); }
  Png(Png const&) = delete;
  Png& operator=(Png const&) = delete;

  template <class Step>
  void Run(Step const& step) {
    MemoryWatch const memory;
    if (setjmp(recovery_)) {
      kept_.ThrowOn();
      memory.Check();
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

  KeptException kept_;
  std::jmp_buf recovery_;
  char message_[200] = {};
};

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

void WritePng(Picture picture, PictureTarget& target) {
  bool const hasAlpha = !picture.alpha.empty();
  if (hasAlpha) AddAlpha(picture);
  if (picture.components == 3 && picture.bits < 8) ChangeBits(picture, 8);
  bool const isPalette = !picture.palette.empty(), isRgb = picture.components >= 3;
  std::string const name = picture.profile.empty() ? "" : NameOf(picture.profile);
  constexpr size_t kMostAtOnce = size_t{1} << 26;
  constexpr int kLevel = 4;  // of the library's own packing
  bool const isPacked = picture.RowBytes() * picture.height <= kMostAtOnce;
  PictureBytes const data = isPacked ? PackRows(picture) : PictureBytes();

  Png library;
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
      png_set_benign_errors(png, true);  // goes without a profile that the library refuses
      png_set_iCCP(png, info, name.c_str(), PNG_COMPRESSION_TYPE_BASE, picture.profile.data(),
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
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IDAT"), data.data(), data.size());
      png_write_chunk(png, reinterpret_cast<png_const_bytep>("IEND"), nullptr, 0);
    } else {
      for (size_t y = 0; y < picture.height; y++) png_write_row(png, std::as_const(picture).Row(y));
      png_write_end(png, info);
    }
  });
}
