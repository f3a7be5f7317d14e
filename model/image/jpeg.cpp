// JPEG files are taken into documents as they are, so that reading one is a walk over its segments. libjpeg writes
// them.
#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string_view>

#include "image/picture_files.h"

#include <jpeglib.h>

namespace {

using Data = std::basic_string_view<uint8_t>;

bool TakePrefix(Data& data, std::string_view prefix) {
  if (data.size() < prefix.size() || std::memcmp(data.data(), prefix.data(), prefix.size())) return false;
  data.remove_prefix(prefix.size());
  return true;
}

uint32_t BigEndian(Data data, size_t at, size_t size) {
  uint32_t number = 0;
  for (size_t i = 0; i < size; i++) number = number << 8 | data[at + i];
  return number;
}

// ---- The library ----------------------------------------------------------------------------------------------------

// Its errors jump back to Run, over frames that must have no destructors, and are thrown there.
class Errors : public jpeg_error_mgr {
 public:
  Errors() {
    jpeg_std_error(this);
    error_exit = [](j_common_ptr info) {
      auto* const self = static_cast<Errors*>(info->err);
      self->format_message(info, self->message_);
      std::longjmp(self->recovery_, 1);
    };
    emit_message = [](j_common_ptr, int) {};
    output_message = [](j_common_ptr) {};
  }

  template <class Step>
  void Run(Step const& step) {
    if (setjmp(recovery_)) throw std::runtime_error(message_);
    step();
  }

 private:
  std::jmp_buf recovery_;
  char message_[JMSG_LENGTH_MAX] = {};
};

// The very same picture with Huffman codes, where the file has arithmetic ones, which PDF does not know. What has been
// cut off becomes gray.
std::vector<uint8_t> CodeAnew(std::vector<uint8_t> const& data) {
  Errors errors;
  jpeg_decompress_struct source{};
  jpeg_compress_struct target{};
  source.err = target.err = &errors;
  unsigned char* coded = nullptr;
  unsigned long size = 0;
  ScopeGuard const end([&] {
    jpeg_destroy_compress(&target);
    jpeg_destroy_decompress(&source);
    std::free(coded);
  });
  errors.Run([&] {
    jpeg_create_decompress(&source);
    jpeg_mem_src(&source, data.data(), data.size());
    jpeg_read_header(&source, TRUE);
    jvirt_barray_ptr* const coefficients = jpeg_read_coefficients(&source);
    jpeg_create_compress(&target);
    jpeg_mem_dest(&target, &coded, &size);
    jpeg_copy_critical_parameters(&source, &target);
    target.arith_code = FALSE;
    target.optimize_coding = TRUE;
    jpeg_write_coefficients(&target, coefficients);
    jpeg_finish_compress(&target);
  });
  return {coded, coded + size};
}

// ---- Segments -------------------------------------------------------------------------------------------------------

// The file from its start on, in blocks.
class Blocks {
 public:
  explicit Blocks(PictureFile const& file) : file_(file) {}

  uint64_t Position() const { return start_ + at_; }
  int Next() { return at_ < size_ || Fill() ? block_[at_++] : -1; }  // -1: the file has ended

  bool GoBehind(uint8_t byte) {  // the next one
    while (at_ < size_ || Fill()) {
      if (void const* const found = std::memchr(&block_[at_], byte, size_ - at_)) {
        at_ = size_t(static_cast<uint8_t const*>(found) - block_.data()) + 1;
        return true;
      }
      at_ = size_;
    }
    return false;
  }

  std::basic_string<uint8_t> Take(size_t count) {  // fewer at the end
    std::basic_string<uint8_t> taken;
    while (taken.size() < count && (at_ < size_ || Fill())) {
      size_t const part = std::min(count - taken.size(), size_ - at_);
      taken.append(&block_[at_], part);
      at_ += part;
    }
    return taken;
  }

 private:
  bool Fill() {
    start_ += size_;
    at_ = 0;
    size_ = file_.Read(start_, block_.data(), block_.size());
    return size_ > 0;
  }

  PictureFile const& file_;
  std::vector<uint8_t> block_ = std::vector<uint8_t>(1 << 18);
  uint64_t start_ = 0;
  size_t at_ = 0, size_ = 0;
};

struct Segments {
  using Content = std::basic_string<uint8_t>;

  uint8_t frameKind = 0;  // the marker of the frame's header; 0: none
  Content frame, jfif, adobe, exif;
  std::vector<Content> resources;  // those of APP13, without their heading
  std::vector<Content> profile;    // parts, with their numbers before them
  uint64_t end = 0;                // of the picture; 0: its end is not marked
};

Segments FindSegments(PictureFile const& file) {
  Segments found;
  Blocks blocks(file);
  // Behind the header of a scan, its data come; 0 behind an 0xFF and marks of restarts belong to them.
  while (blocks.GoBehind(0xFF)) {
    int marker = blocks.Next();
    while (marker == 0xFF) marker = blocks.Next();
    if (marker == 0xD9) {
      found.end = blocks.Position();
      break;
    }
    if (marker <= 0x01 || (marker >= 0xD0 && marker <= 0xD8)) continue;
    Segments::Content const size = blocks.Take(2);
    size_t const length = size.size() == 2 ? BigEndian(size, 0, 2) : 0;
    if (length < 2) break;
    Segments::Content const content = blocks.Take(length - 2);
    if (content.size() < length - 2) break;

    Data segment = content;
    bool const isFrame = marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
    if (isFrame && !found.frameKind) {
      found.frameKind = uint8_t(marker);
      found.frame = segment;
    } else if (marker == 0xE0 && TakePrefix(segment, {"JFIF\0", 5})) {
      found.jfif = segment;
    } else if (marker == 0xE1 && found.exif.empty() && TakePrefix(segment, {"Exif\0\0", 6})) {
      found.exif = segment;
    } else if (marker == 0xE2 && TakePrefix(segment, {"ICC_PROFILE\0", 12})) {
      found.profile.emplace_back(segment);
    } else if (marker == 0xED && TakePrefix(segment, {"Photoshop 3.0\0", 14})) {
      found.resources.emplace_back(segment);
    } else if (marker == 0xEE && TakePrefix(segment, "Adobe")) {
      found.adobe = segment;
    }
  }
  return found;
}

// In the order of their numbers; empty when one is missing or there twice.
std::vector<uint8_t> JoinProfile(std::vector<Segments::Content> const& parts) {
  std::array<Data, 256> ordered;
  for (Data const part : parts) {
    if (part.size() < 2 || part[0] == 0 || part[0] > parts.size() || part[1] != parts.size()) return {};
    if (ordered[part[0]].data()) return {};
    ordered[part[0]] = part.substr(2);
  }
  std::vector<uint8_t> profile;
  for (Data const part : ordered) profile.insert(profile.end(), part.begin(), part.end());
  return profile;
}

// The first directory of Exif data, which are a small TIFF file.
class Exif {
 public:
  explicit Exif(Data data) : data_(data), isBigEndian_(!data.empty() && data[0] == 'M') {
    if (data.size() < 8 || Number(2, 2) != 42) data_ = {};
  }

  // 0 without one. Whole or a fraction.
  double Value(uint32_t tag) const {
    size_t const start = Number(4, 4), count = Number(start, 2);
    for (size_t i = 0; i < count; i++) {
      size_t const entry = start + 2 + 12 * i;
      if (entry + 12 > data_.size()) return 0;
      if (Number(entry, 2) != tag) continue;
      if (Number(entry + 2, 2) == 3) return Number(entry + 8, 2);
      size_t const at = Number(entry + 8, 4);
      double const divisor = Number(at + 4, 4);
      return divisor ? Number(at, 4) / divisor : 0;
    }
    return 0;
  }

 private:
  uint32_t Number(size_t at, size_t size) const {  // 0 outside the data
    if (at + size > data_.size()) return 0;
    uint32_t number = 0;
    for (size_t i = 0; i < size; i++) number = number << 8 | data_[at + (isBigEndian_ ? i : size - 1 - i)];
    return number;
  }

  Data data_;
  bool isBigEndian_;
};

struct Resolution {
  double horizontal = 0, vertical = 0;  // 0: not given

  explicit operator bool() const { return horizontal > 0 && vertical > 0; }
};

constexpr double kCentimetresPerInch = 2.54;

Resolution ResolutionOfJfif(Data jfif) {
  if (jfif.size() < 7) return {};
  double const perInch = jfif[2] == 1 ? 1 : jfif[2] == 2 ? kCentimetresPerInch : 0;  // else only a proportion
  double const h = BigEndian(jfif, 3, 2) * perInch, v = BigEndian(jfif, 5, 2) * perInch;
  return {h ? h : v, v ? v : h};
}

Resolution ResolutionOfResources(std::vector<Segments::Content> const& segments) {
  Segments::Content joined;
  for (Segments::Content const& segment : segments) joined += segment;
  Data data = joined;
  while (TakePrefix(data, "8BIM") && data.size() >= 3) {
    constexpr uint32_t kResolution = 0x03ED;
    uint32_t const number = BigEndian(data, 0, 2);
    size_t const nameSize = (size_t{data[2]} + 2) / 2 * 2;  // with its length, filled up to be even
    if (data.size() < 2 + nameSize + 4) break;
    data.remove_prefix(2 + nameSize);
    size_t const size = BigEndian(data, 0, 4);
    data.remove_prefix(4);
    if (size > data.size()) break;
    if (number == kResolution && size >= 12) return {BigEndian(data, 0, 4) / 65536., BigEndian(data, 8, 4) / 65536.};
    data.remove_prefix(std::min(size + size % 2, data.size()));
  }
  return {};
}

Resolution ResolutionOfExif(Exif const& exif) {
  double const perInch = exif.Value(296) == 3 ? kCentimetresPerInch : 1;
  return {exif.Value(282) * perInch, exif.Value(283) * perInch};
}

}  // namespace

ReadPicture ReadJpeg(PictureFile const& file) {
  ReadPicture picture;
  picture.filter = "DCTDecode";
  picture.isEncoded = true;
  Segments const segments = FindSegments(file);

  Data const frame = segments.frame;
  Require(frame.size() >= 6, "The image file is truncated.");
  uint32_t const components = frame[5];
  picture.components = components;
  picture.height = BigEndian(frame, 1, 2);
  picture.width = BigEndian(frame, 3, 2);
  Require(frame[0] == 8, "JPEG files with other than 8 bits per component are not supported.");
  bool const isArithmetic = segments.frameKind == 0xC9 || segments.frameKind == 0xCA;
  Require(segments.frameKind <= 0xC2 || isArithmetic,
          "JPEG files that are lossless or hierarchical are not supported.");
  Require(components == 1 || components == 3 || components == 4, "Unsupported image color space.");
  Require(picture.width && picture.height, "JPEG files that do not tell the size of the picture are not supported.");
  Require(frame.size() >= 6 + 3 * size_t{components}, "The image file is truncated.");

  int const transform = segments.adobe.size() >= 7 ? segments.adobe[6] : -1;
  bool const isNamedRgb = frame[6] == 'R' && components == 3 && frame[9] == 'G' && frame[12] == 'B';
  picture.isPlainRgb = isNamedRgb && transform < 0 && segments.jfif.empty();
  picture.isInverted = components == 4 && (transform == 0 || transform == 2);

  Exif const exif(segments.exif);
  picture.orientation = int(exif.Value(274));
  Resolution resolution = ResolutionOfJfif(segments.jfif);
  if (!resolution) resolution = ResolutionOfResources(segments.resources);
  if (!resolution) resolution = ResolutionOfExif(exif);
  if (resolution) {
    picture.horizontalResolution = resolution.horizontal;
    picture.verticalResolution = resolution.vertical;
  }
  picture.profile = JoinProfile(segments.profile);

  if (segments.end && !isArithmetic) {
    picture.source = &file;
    picture.sourceSize = segments.end;  // cameras append films and more pictures
    return picture;
  }
  CheckPictureSize(picture, file.Size());
  picture.samples = file.Bytes(0, segments.end ? segments.end : file.Size());
  if (!segments.end) {
    picture.samples.insert(picture.samples.end(), {0xFF, 0xD9});
    picture.hadWarnings = true;
  }
  if (isArithmetic || !segments.end) picture.samples = CodeAnew(picture.samples);
  return picture;
}

void WriteJpeg(Picture picture, uint32_t quality, PictureTarget& target) {
  ExpandPalette(picture);
  if (picture.bits == 4 && picture.components == 3) ChangeBits(picture, 8);
  Require(picture.bits == 8, "JPEG output requires 8 bits per component");
  Require(picture.width <= JPEG_MAX_DIMENSION && picture.height <= JPEG_MAX_DIMENSION,
          "The image is too large for a JPEG file.");
  if (picture.components == 4) InvertSamples(picture.samples);  // as all programs expect it

  Errors errors;
  jpeg_compress_struct info{};
  info.err = &errors;
  unsigned char* data = nullptr;
  unsigned long size = 0;
  ScopeGuard const end([&] {
    jpeg_destroy_compress(&info);
    std::free(data);
  });
  errors.Run([&] {
    jpeg_create_compress(&info);
    jpeg_mem_dest(&info, &data, &size);
    info.image_width = picture.width;
    info.image_height = picture.height;
    info.input_components = int(picture.components);
    info.in_color_space = picture.components == 1 ? JCS_GRAYSCALE : picture.components == 3 ? JCS_RGB : JCS_CMYK;
    jpeg_set_defaults(&info);
    if (picture.horizontalResolution > 0 && picture.verticalResolution > 0) {
      info.density_unit = 1;
      info.X_density = UINT16(std::clamp(picture.horizontalResolution + 0.5, 1., 65535.));
      info.Y_density = UINT16(std::clamp(picture.verticalResolution + 0.5, 1., 65535.));
    }
    jpeg_set_quality(&info, int(quality), TRUE);
    jpeg_start_compress(&info, TRUE);
    constexpr size_t kLongestProfile = 255 * 65519;
    if (!picture.profile.empty() && picture.profile.size() <= kLongestProfile) {
      jpeg_write_icc_profile(&info, picture.profile.data(), uint32_t(picture.profile.size()));
    }
    while (info.next_scanline < info.image_height) {
      JSAMPROW row = picture.Row(info.next_scanline);
      jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
  });
  target.Write(data, size);
}
