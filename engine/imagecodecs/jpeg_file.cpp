// What JPEG files say besides their picture: resolution, color profile, and how inks count.
#include <algorithm>
#include <map>

#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/file_picture.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

bool Take(std::string_view& text, std::string_view start) {
  if (text.substr(0, start.size()) != start) return false;
  text.remove_prefix(start.size());
  return true;
}

// Of Exif data, which are a small TIFF file.
class ExifNumbers {
 public:
  explicit ExifNumbers(std::string_view data) : data_(data), isBigEndian_(!data.empty() && data[0] == 'M') {}

  // A number or fraction of the first directory; 0 when it is missing.
  double Get(uint32_t tag) const {
    uint64_t const directory = At(4, 4), count = At(directory, 2);
    for (uint64_t i = 0; i < count; i++) {
      uint64_t const entry = directory + 2 + 12 * i;
      if (At(entry, 2) != tag) continue;
      constexpr uint64_t kFraction = 5;
      if (At(entry + 2, 2) != kFraction) return At(entry + 8, 2);
      uint64_t const place = At(entry + 8, 4), divisor = At(place + 4, 4);
      return divisor ? double(At(place, 4)) / divisor : 0;
    }
    return 0;
  }

 private:
  uint64_t At(uint64_t place, int size) const {
    if (place + size > data_.size()) return 0;
    uint64_t number = 0;
    for (int i = 0; i < size; i++) number = number << 8 | uint8_t(data_[place + (isBigEndian_ ? i : size - 1 - i)]);
    return number;
  }

  std::string_view const data_;
  bool const isBigEndian_;
};

void TakeResolution(FilePicture& picture, double unit, double across, double down) {
  if (picture.dpiAcross > 0 || !(across > 0) || !(down > 0)) return;
  picture.dpiAcross = across * unit;
  picture.dpiDown = down * unit;
}

void ReadSegments(std::string_view data, FilePicture& picture) {
  auto const number = [](std::string_view bytes, size_t place) {
    return place + 1 < bytes.size() ? uint8_t(bytes[place]) << 8 | uint8_t(bytes[place + 1]) : 0;
  };
  constexpr double kPerCentimetre = 2.54;
  std::map<int, std::string_view> profile;  // its pieces
  for (size_t at = 2; at + 4 <= data.size() && data[at] == '\xFF';) {
    uint8_t const marker = uint8_t(data[at + 1]);
    if (marker == 0xFF) {
      at++;
      continue;
    }
    constexpr uint8_t kScan = 0xDA;
    if (marker == kScan) break;
    size_t const length = std::max(2, number(data, at + 2));
    std::string_view segment = data.substr(at + 4, length - 2);
    at += 2 + length;
    if (marker == 0xE0 && Take(segment, {"JFIF\0", 5}) && segment.size() >= 7) {
      double const unit = segment[2] == 1 ? 1 : segment[2] == 2 ? kPerCentimetre : 0;
      TakeResolution(picture, unit, number(segment, 3), number(segment, 5));
    } else if (marker == 0xE1 && Take(segment, {"Exif\0\0", 6})) {
      ExifNumbers const exif(segment);
      TakeResolution(picture, exif.Get(0x128) == 3 ? kPerCentimetre : 1, exif.Get(0x11A), exif.Get(0x11B));
    } else if (marker == 0xE2 && Take(segment, {"ICC_PROFILE\0", 12}) && segment.size() > 2) {
      profile[uint8_t(segment[0])] = segment.substr(2);
    } else if (marker == 0xEE && Take(segment, "Adobe")) {
      picture.isInverted = picture.shape.components == 4;
    }
  }
  for (auto const& [place, piece] : profile) picture.profile += piece;
}

}  // namespace

FilePicture ReadJpegFile(std::string data) {
  FilePicture picture;
  picture.shape = ReadJpeg(std::make_unique<ViewReader>(data))->Shape();
  ReadSegments(data, picture);
  picture.isLossy = true;
  picture.filter = Names::DCTDecode;
  picture.packed = std::move(data);
  return picture;
}
