// JPEG XR files, which are HD Photo: a small directory as in TIFF, with one or two pictures in it.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>

#include "engine/base/error.h"
#include "engine/imagecodecs/file_picture.h"
#include "engine/imagecodecs/jpegxr_decoder.h"

namespace {

using jpegxr::Colors, jpegxr::Depth, jpegxr::PlaneHeader;

[[noreturn]] void RefuseData() { Fail(EngineError::Damaged, "The HD Photo image is damaged."); }

struct Directory {
  std::string_view picture, opacity, profile;
  double dpiAcross = 0, dpiDown = 0;
  bool isPremultiplied = false;
};

Directory ReadDirectory(std::string_view data) {
  auto const number = [&](uint64_t place, int size) {
    uint64_t value = 0;
    for (int i = size - 1; i >= 0; i--) value = value << 8 | (place + i < data.size() ? uint8_t(data[place + i]) : 0);
    return value;
  };
  auto const part = [&](uint64_t place, uint64_t size) {
    return place < data.size() ? data.substr(place, size ? size : std::string_view::npos) : std::string_view();
  };
  auto const real = [&](uint64_t place) {
    uint32_t const bits = static_cast<uint32_t>(number(place, 4));
    float value;
    std::memcpy(&value, &bits, sizeof value);
    return std::isfinite(value) && value > 0 ? double{value} : 0;
  };
  Directory directory;
  uint64_t const start = number(4, 4), count = number(start, 2);
  uint64_t picture = 0, pictureSize = 0, opacity = 0, opacitySize = 0;
  for (uint64_t i = 0; i < count; i++) {
    uint64_t const entry = start + 2 + 12 * i, length = number(entry + 4, 4);
    uint64_t const value = number(entry + 8, number(entry + 2, 2) == 3 ? 2 : 4);
    switch (number(entry, 2)) {
      case 0xBC01: {  // the kind of its samples, by the last byte of sixteen
        uint64_t const kind = number(value + 15, 1);
        directory.isPremultiplied = kind == 0x10 || kind == 0x17 || kind == 0x1A;
        break;
      }
      case 0xBC82:
        directory.dpiAcross = real(entry + 8);
        break;
      case 0xBC83:
        directory.dpiDown = real(entry + 8);
        break;
      case 0xBCC0:
        picture = value;
        break;
      case 0xBCC1:
        pictureSize = value;
        break;
      case 0xBCC2:
        opacity = value;
        break;
      case 0xBCC3:
        opacitySize = value;
        break;
      case 0x8773:
        directory.profile = part(value, length);
        break;
      default:
        break;
    }
  }
  if (picture == 0) RefuseData();
  directory.picture = part(picture, pictureSize);
  if (opacity) directory.opacity = part(opacity, opacitySize);
  return directory;
}

// How the numbers of a component become samples.
class Levels {
 public:
  Levels(Depth depth, PlaneHeader const& plane) : depth_(depth), plane_(plane), fraction_(plane.isScaled ? 3 : 0) {
    if (depth == Depth::Bits8) middle_ = 128;
    if (depth == Depth::Bits16) middle_ = 32768 >> plane.shift;
  }

  // Added to brightness before colors are made of it.
  int32_t Middle() const { return (middle_ << fraction_) + (fraction_ ? 3 : 0); }

  int Bits() const { return depth_ == Depth::White1 || depth_ == Depth::Black1 ? 1 : depth_ == Depth::Bits8 ? 8 : 16; }

  uint32_t SampleOf(int32_t value, bool isColor) const {
    value >>= fraction_;
    switch (depth_) {
      case Depth::White1:
      case Depth::Black1:
        return value > 0;
      case Depth::Bits8:
        return std::clamp(value, 0, 255);
      case Depth::Bits16:
        return static_cast<uint32_t>(std::clamp(std::ldexp(value, plane_.shift), 0.0, 65535.0));
      default:
        break;
    }
    double const light = std::clamp(LightOf(value), 0.0, 1.0);
    double const level = !isColor             ? light
                         : light <= 0.0031308 ? 12.92 * light
                                              : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
    return static_cast<uint32_t>(level * 65535 + 0.5);
  }

 private:
  double LightOf(int32_t value) const {
    if (depth_ == Depth::Signed16) return std::ldexp(value, plane_.shift - 13);
    if (depth_ == Depth::Signed32) return std::ldexp(value, plane_.shift - 24);
    // The rest are floating: the fraction in the lower bits, and the exponent above them.
    int const fraction = depth_ == Depth::Half ? 10 : plane_.shift,
              bias = depth_ == Depth::Half ? 15 : plane_.exponentBias;
    if (value <= 0) return 0;
    int const exponent = value >> fraction, rest = value & ((1 << fraction) - 1);
    return std::ldexp(exponent ? rest | 1 << fraction : rest, std::max(exponent, 1) - bias - fraction);
  }

  Depth const depth_;
  PlaneHeader const& plane_;
  int const fraction_;
  int32_t middle_ = 0;
};

void MakeRgb(int32_t* c) {
  int32_t const red = -c[1], green = c[0] - (red >> 1), blue = c[2];
  c[0] = red - ((blue + 1) >> 1) + green;
  c[1] = green;
  c[2] = blue + c[0];
}

void MakeCmyk(int32_t* c, int32_t middle) {
  int32_t cyan = c[1], magenta = middle - c[0], yellow = -c[2], black = c[3];
  black -= (magenta + 1) >> 1;
  magenta -= (cyan >> 1) - black;
  cyan -= ((yellow + 1) >> 1) - magenta;
  c[0] = cyan, c[1] = magenta, c[2] = yellow + cyan, c[3] = black;
}

class JpegXrRows : public RowReader {
 public:
  JpegXrRows(std::shared_ptr<std::string const> data, Directory const& directory)
      : RowReader({}), data_(std::move(data)), colors_(directory.picture) {
    jpegxr::ImageHeader const& header = colors_.Header();
    levels_.emplace_back(header.depth, header.planes[0]);
    PlaneHeader const* opacity = header.hasAlpha ? &header.planes[1] : nullptr;
    if (!directory.opacity.empty()) {
      opacity_.emplace(directory.opacity);
      jpegxr::ImageHeader const& other = opacity_->Header();
      if (opacity || other.width != header.width || other.height != header.height || other.depth != header.depth) {
        RefuseData();
      }
      opacity = &other.planes[0];
    }
    if (opacity && opacity->colors != Colors::Gray) RefuseData();
    if (opacity) levels_.emplace_back(header.depth, *opacity);
    colorCount_ = CountColors(header);
    shape_ = {header.width, header.height, static_cast<uint8_t>(colorCount_ + HasOpacity()),
              static_cast<uint8_t>(levels_[0].Bits())};
  }

  bool HasOpacity() const { return levels_.size() > 1; }
  jpegxr::ImageHeader const& Header() const { return colors_.Header(); }

  bool Next(uint8_t* row) override {
    if (colors_.HasEnded()) CheckEnd(done_);
    if (!colors_.Next(numbers_)) return false;
    done_++;
    if (opacity_) {
      opacity_->Next(opacityNumbers_);
      numbers_.push_back(std::move(opacityNumbers_[0]));
    }
    if (shape_.bits == 1) std::fill_n(row, shape_.RowBytes(), 0);
    int32_t const middle = levels_[0].Middle();
    for (uint32_t x = 0; x < shape_.width; x++) {
      std::array<int32_t, jpegxr::kMostComponents + 1> pixel;
      for (int i = 0; i < shape_.components; i++) pixel[i] = numbers_[i][x];
      if (colorCount_ == 4) {
        MakeCmyk(pixel.data(), middle);
      } else {
        pixel[0] += middle;
        if (colorCount_ == 3) MakeRgb(pixel.data());
      }
      if (HasOpacity()) pixel[colorCount_] += levels_[1].Middle();
      for (int i = 0; i < shape_.components; i++) {
        uint32_t const sample = levels_[i == colorCount_].SampleOf(pixel[i], i < colorCount_);
        if (shape_.bits == 1) {
          row[x / 8] |= sample << (7 - x % 8);
        } else {
          if (shape_.bits == 16) *row++ = static_cast<uint8_t>(sample >> 8);
          *row++ = static_cast<uint8_t>(sample);
        }
      }
    }
    return true;
  }

 private:
  static int CountColors(jpegxr::ImageHeader const& header) {
    Colors const inside = header.planes[0].colors;
    if (header.depth == Depth::Bits5 || header.depth == Depth::Bits10 || header.depth == Depth::Bits565) {
      Refuse("An HD Photo image with several colors in 16 or 32 bits");
    }
    if (header.colors == Colors::Cmyk && inside == Colors::Cmyk) return 4;
    if (header.colors == Colors::Rgb && inside >= Colors::Yuv420 && inside <= Colors::Yuv444) return 3;
    if ((header.colors == Colors::Rgb || header.colors == Colors::Gray) && inside == Colors::Gray) return 1;
    Refuse("An HD Photo image with colors that are not gray, RGB or CMYK");
  }

  std::shared_ptr<std::string const> const data_;
  jpegxr::Decoder colors_;
  std::optional<jpegxr::Decoder> opacity_;
  std::vector<Levels> levels_;  // of colors, and of opacity
  int colorCount_ = 0;
  uint32_t done_ = 0;
  std::vector<std::vector<int32_t>> numbers_, opacityNumbers_;
};

// Whether something was left out when it was packed.
bool HasLost(PlaneHeader const& plane) {
  auto const isCoarse = [&](std::vector<jpegxr::Quantizers> const& quantizers) {
    return quantizers.empty() || std::any_of(quantizers[0].begin(), quantizers[0].begin() + plane.components,
                                             [](int32_t quantizer) { return quantizer > 1; });
  };
  return plane.isScaled || plane.bands != jpegxr::Bands::All || isCoarse(plane.dc) || isCoarse(plane.lowpass) ||
         isCoarse(plane.highpass);
}

}  // namespace

FilePicture ReadJpegXrFile(FileBytes const& file) {
  auto const kept = std::make_shared<std::string const>(file.Take(0, file.size));
  Directory const directory = ReadDirectory(*kept);
  JpegXrRows const rows(kept, directory);
  FilePicture picture;
  picture.kind = FilePicture::Kind::HdPhoto;
  picture.shape = rows.Shape();
  picture.hasOpacity = rows.HasOpacity();
  picture.isPremultiplied = picture.hasOpacity && (directory.isPremultiplied || rows.Header().isPremultiplied);
  picture.isInverted = rows.Header().depth == Depth::Black1;
  picture.isLossy = HasLost(rows.Header().planes[0]);
  // Light has no other profile than that of the samples made of it.
  if (rows.Header().depth <= Depth::Bits16) picture.profile = directory.profile;
  picture.dpiAcross = directory.dpiAcross;
  picture.dpiDown = directory.dpiDown;
  picture.rows = [kept, directory] { return std::make_unique<JpegXrRows>(kept, directory); };
  return picture;
}
