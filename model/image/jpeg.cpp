#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <new>
#include <stdexcept>
#include <utility>

#include "image/picture_files.h"

#include <jerror.h>
#include <jpeglib.h>

namespace {

// Its errors jump back to Run, over frames that must have no destructors, and are thrown there. So are those of the
// target, to which it writes in pieces.
class Jpeg : public jpeg_compress_struct {
 public:
  explicit Jpeg(PictureTarget& target) : jpeg_compress_struct(), target_(target) {
    err = jpeg_std_error(&errors_);
    errors_.error_exit = [](j_common_ptr info) {
      Jpeg& self = Of(reinterpret_cast<j_compress_ptr>(info));
      self.errors_.format_message(info, self.message_);
      std::longjmp(self.recovery_, 1);
    };
    errors_.emit_message = [](j_common_ptr, int) {};
    errors_.output_message = [](j_common_ptr) {};
    Run([&] { jpeg_create_compress(this); });
    destination_.init_destination = [](j_compress_ptr info) { Of(info).Point(); };
    destination_.empty_output_buffer = [](j_compress_ptr info) -> boolean {
      Of(info).Write(Of(info).buffer_.size());
      return TRUE;
    };
    destination_.term_destination = [](j_compress_ptr info) {
      Of(info).Write(Of(info).buffer_.size() - info->dest->free_in_buffer);
    };
    dest = &destination_;
  }
  ~Jpeg() { jpeg_destroy_compress(this); }
  Jpeg(Jpeg const&) = delete;
  Jpeg& operator=(Jpeg const&) = delete;

  template <class Step>
  void Run(Step const& step) {
    if (setjmp(recovery_)) {
      kept_.ThrowOn();
      if (errors_.msg_code == JERR_OUT_OF_MEMORY) throw std::bad_alloc();
      throw std::runtime_error(message_);
    }
    step();
  }

 private:
  static Jpeg& Of(j_compress_ptr info) { return *static_cast<Jpeg*>(info); }

  void Point() {
    destination_.next_output_byte = buffer_.data();
    destination_.free_in_buffer = buffer_.size();
  }
  void Write(size_t count) {
    if (!kept_.Run([&] { target_.Write(buffer_.data(), count); })) std::longjmp(recovery_, 1);
    Point();
  }

  PictureTarget& target_;
  jpeg_error_mgr errors_;
  jpeg_destination_mgr destination_{};
  std::array<JOCTET, 1 << 16> buffer_;
  KeptException kept_;
  std::jmp_buf recovery_;
  char message_[JMSG_LENGTH_MAX] = {};
};

// For CMYK, which has no JFIF header to say it: a small TIFF file.
std::vector<uint8_t> ExifOf(double horizontalResolution, double verticalResolution) {
  enum : uint32_t { kShort = 3, kFraction = 5, kInch = 2, kEntries = 3, kEnd = 8 + 2 + 12 * kEntries + 4 };
  std::vector<uint8_t> exif{'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42, 0, 0, 0, 8, 0, kEntries};
  auto const put = [&](uint32_t number, int bytes) {
    while (bytes--) exif.push_back(uint8_t(number >> 8 * bytes));
  };
  auto const entry = [&](uint32_t tag, uint32_t type, uint32_t value) {
    put(tag, 2), put(type, 2), put(1, 4), put(value, 4);
  };
  entry(282, kFraction, kEnd);
  entry(283, kFraction, kEnd + 8);
  entry(296, kShort, kInch << 16);
  put(0, 4);
  constexpr uint32_t kDivisor = 1000;
  for (double const resolution : {horizontalResolution, verticalResolution}) {
    put(uint32_t(std::clamp(resolution * kDivisor + 0.5, 1., 4e9)), 4), put(kDivisor, 4);
  }
  return exif;
}

}  // namespace

void WriteJpeg(Picture picture, uint32_t quality, PictureTarget& target) {
  ExpandPalette(picture);
  if (picture.bits == 4 && picture.components == 3) ChangeBits(picture, 8);
  Require(picture.bits == 8, "JPEG output requires 8 bits per component");
  Require(picture.width <= JPEG_MAX_DIMENSION && picture.height <= JPEG_MAX_DIMENSION,
          "The image is too large for a JPEG file.");
  PutOnPaper(picture);
  if (picture.components == 4) InvertSamples(picture.samples);  // as all programs expect it

  bool const hasResolution = picture.horizontalResolution > 0 && picture.verticalResolution > 0;
  std::vector<uint8_t> exif;
  if (hasResolution && picture.components == 4) {
    exif = ExifOf(picture.horizontalResolution, picture.verticalResolution);
  }

  Jpeg jpeg(target);
  jpeg.Run([&] {
    jpeg.image_width = picture.width;
    jpeg.image_height = picture.height;
    jpeg.input_components = int(picture.components);
    jpeg.in_color_space = picture.components == 1 ? JCS_GRAYSCALE : picture.components == 3 ? JCS_RGB : JCS_CMYK;
    jpeg_set_defaults(&jpeg);
    if (hasResolution) {
      jpeg.density_unit = 1;
      jpeg.X_density = UINT16(std::clamp(picture.horizontalResolution + 0.5, 1., 65535.));
      jpeg.Y_density = UINT16(std::clamp(picture.verticalResolution + 0.5, 1., 65535.));
    }
    jpeg_set_quality(&jpeg, int(quality), TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    if (!exif.empty()) jpeg_write_marker(&jpeg, JPEG_APP0 + 1, exif.data(), unsigned(exif.size()));
    constexpr size_t kLongestProfile = 255 * 65519;
    if (!picture.profile.empty() && picture.profile.size() <= kLongestProfile) {
      jpeg_write_icc_profile(&jpeg, picture.profile.data(), uint32_t(picture.profile.size()));
    }
    while (jpeg.next_scanline < jpeg.image_height) {
      auto* row = const_cast<JSAMPROW>(std::as_const(picture).Row(jpeg.next_scanline));  // which it only reads
      jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
  });
}
