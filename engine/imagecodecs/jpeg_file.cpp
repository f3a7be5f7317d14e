// JPEG files: their data are a filter of PDF, so that reading one is a walk over its segments, which no library tells
// all of.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/exif.h"
#include "engine/imagecodecs/file_picture.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

bool TakePrefix(std::string_view& data, std::string_view prefix) {
  if (data.substr(0, prefix.size()) != prefix) return false;
  data.remove_prefix(prefix.size());
  return true;
}

uint32_t BigEndian(std::string_view data, size_t at, size_t size) {
  uint32_t number = 0;
  for (size_t i = 0; i < size; i++) number = number << 8 | uint8_t(data[at + i]);
  return number;
}

// ---- Segments -------------------------------------------------------------------------------------------------------

// The file from its start on, in blocks.
class Blocks {
 public:
  explicit Blocks(FileBytes const& file) : file_(file) {}

  uint64_t Position() const { return start_ + at_; }
  int Next() { return at_ < size_ || Fill() ? uint8_t(block_[at_++]) : -1; }  // -1: the file has ended

  bool GoBehind(char byte) {  // the next one
    while (at_ < size_ || Fill()) {
      if (void const* const found = std::memchr(&block_[at_], byte, size_ - at_)) {
        at_ = size_t(static_cast<char const*>(found) - block_.data()) + 1;
        return true;
      }
      at_ = size_;
    }
    return false;
  }

  std::string Take(size_t count) {  // fewer at the end
    std::string taken;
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
    size_ = file_.read(start_, block_.data(), block_.size());
    return size_ > 0;
  }

  FileBytes const& file_;
  std::vector<char> block_ = std::vector<char>(std::min<uint64_t>(file_.size + 1, 1 << 18));
  uint64_t start_ = 0;
  size_t at_ = 0, size_ = 0;
};

struct Segments {
  uint8_t frameKind = 0;  // the marker of the frame's header; 0: none
  std::string frame, jfif, adobe, exif;
  std::string resources;             // those of APP13, without their headings
  std::vector<std::string> profile;  // parts, with their numbers before them
  uint64_t end = 0;                  // of the picture; 0: its end is not marked
};

Segments FindSegments(FileBytes const& file) {
  Segments found;
  Blocks blocks(file);
  // Behind the header of a scan, its data come; 0 behind an 0xFF and marks of restarts belong to them, and noise.
  while (blocks.GoBehind('\xFF')) {
    int marker = blocks.Next();
    while (marker == 0xFF) marker = blocks.Next();
    if (marker == 0xD9) {
      found.end = blocks.Position();
      break;
    }
    if (marker < 0xC0 || (marker >= 0xD0 && marker <= 0xD8)) continue;
    std::string const size = blocks.Take(2);
    size_t const length = size.size() == 2 ? BigEndian(size, 0, 2) : 0;
    if (length < 2) break;
    std::string const content = blocks.Take(length - 2);
    if (content.size() < length - 2) break;

    std::string_view segment = content;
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
      found.resources += segment;
    } else if (marker == 0xEE && TakePrefix(segment, "Adobe")) {
      found.adobe = segment;
    }
  }
  return found;
}

// In the order of their numbers; empty when one is missing or there twice.
std::string JoinProfile(std::vector<std::string> const& parts) {
  std::array<std::string_view, 256> ordered;
  for (std::string_view const part : parts) {
    if (part.size() < 2 || part[0] == 0 || uint8_t(part[0]) > parts.size() || uint8_t(part[1]) != parts.size())
      return {};
    if (ordered[uint8_t(part[0])].data()) return {};
    ordered[uint8_t(part[0])] = part.substr(2);
  }
  std::string profile;
  for (std::string_view const part : ordered) profile += part;
  return profile;
}

// ---- Resolution -----------------------------------------------------------------------------------------------------

struct Resolution {
  double across = 0, down = 0;  // 0: not given

  explicit operator bool() const { return across > 0 && down > 0; }
};

constexpr double kCentimetresPerInch = 2.54;

Resolution ResolutionOfJfif(std::string_view jfif) {
  if (jfif.size() < 7) return {};
  double const perInch = jfif[2] == 1 ? 1 : jfif[2] == 2 ? kCentimetresPerInch : 0;  // else only a proportion
  double const across = BigEndian(jfif, 3, 2) * perInch, down = BigEndian(jfif, 5, 2) * perInch;
  return {across ? across : down, down ? down : across};
}

Resolution ResolutionOfResources(std::string_view data) {
  while (TakePrefix(data, "8BIM") && data.size() >= 3) {
    constexpr uint32_t kResolution = 0x03ED;
    uint32_t const number = BigEndian(data, 0, 2);
    size_t const nameSize = (size_t{uint8_t(data[2])} + 2) / 2 * 2;  // with its length, filled up to be even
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

// The start of a file.
class Beginning : public Reader {
 public:
  Beginning(FileBytes file, uint64_t size) : file_(std::move(file)), size_(size) {}
  size_t Read(char* buffer, size_t count) override {
    size_t const read = file_.read(place_, buffer, std::min<uint64_t>(count, size_ - place_));
    place_ += read;
    return read;
  }

 private:
  FileBytes const file_;
  uint64_t const size_;
  uint64_t place_ = 0;
};

}  // namespace

FilePicture ReadJpegFile(FileBytes const& file) {
  Segments const segments = FindSegments(file);
  std::string_view const frame = segments.frame;
  Require(frame.size() >= 6, "The image file is truncated.");
  int const components = uint8_t(frame[5]);
  Require(frame[0] == 8, "JPEG files with other than 8 bits per component are not supported.");
  bool const isArithmetic = segments.frameKind == 0xC9 || segments.frameKind == 0xCA;
  Require(segments.frameKind <= 0xC2 || isArithmetic,
          "JPEG files that are lossless or hierarchical are not supported.");
  Require(components == 1 || components == 3 || components == 4, "Unsupported image color space.");
  Require(frame.size() >= 6 + 3 * size_t(components), "The image file is truncated.");

  FilePicture picture;
  picture.shape = {BigEndian(frame, 3, 2), BigEndian(frame, 1, 2), uint8_t(components), 8};
  picture.isLossy = true;
  int const transform = segments.adobe.size() >= 7 ? segments.adobe[6] : -1;
  picture.isInverted = components == 4 && (transform == 0 || transform == 2);
  bool const isNamedRgb = frame[6] == 'R' && components == 3 && frame[9] == 'G' && frame[12] == 'B';
  if (isNamedRgb && transform < 0 && segments.jfif.empty()) picture.parameters = "<</ColorTransform 0>>";

  Exif const exif(segments.exif);
  picture.orientation = exif.Orientation();
  Resolution resolution = ResolutionOfJfif(segments.jfif);
  if (!resolution) resolution = ResolutionOfResources(segments.resources);
  if (!resolution) resolution = ResolutionOfExif(exif);
  if (resolution) {
    picture.dpiAcross = resolution.across;
    picture.dpiDown = resolution.down;
  }
  picture.profile = JoinProfile(segments.profile);

  picture.filter = "DCTDecode";
  uint64_t const size = segments.end ? segments.end : file.size;  // cameras append films and more pictures
  bool const mayStay = segments.end && !isArithmetic && picture.shape.height;
  if (picture.shape.height) CheckSize(picture.shape, size);  // 0: it stands behind the data
  std::string const data = file.Take(0, size);
  PictureState& state = *picture.state;
  if (!isArithmetic && picture.shape.height) state = CheckJpeg(data);
  if (mayStay && state != PictureState::Damaged) {
    picture.packed = [file, size] { return std::make_unique<Beginning>(file, size); };
    return picture;
  }
  std::string mended;
  auto const mend = [&] { mended = MendJpeg(data, state); };
  bool const isAsBefore = mayStay && MeetsDamage(mend);  // readers show as much of it as they can
  if (isAsBefore) mended = data;
  if (!mayStay) mend();
  std::unique_ptr<RowReader> const rows = ReadJpeg(std::make_unique<ViewReader>(mended));
  picture.shape = rows->Shape();
  if (isAsBefore) rows->Next(std::vector<uint8_t>(picture.shape.RowBytes()).data());  // raises when that is nothing
  picture.packed = [mended] { return ReadCopy(mended); };
  return picture;
}

size_t SizeOfJpeg(std::string_view data) {
  constexpr size_t kMostBetween = 1 << 20;  // marks, or bytes that look like one
  bool hasBegun = false;
  for (size_t at = 0; at < data.size();) {
    size_t const mark = data.substr(at, kMostBetween).find('\xFF');
    if (mark == std::string_view::npos) break;
    EndIfCancelled(static_cast<int64_t>(10 + mark / 16));
    at = std::min(data.find_first_not_of('\xFF', at + mark), data.size() - 1);
    auto const marker = static_cast<uint8_t>(data[at++]);
    if (marker == 0xD9) return at;
    if (marker == 0xD8 && std::exchange(hasBegun, true)) break;  // another picture
    if (marker <= 0x01 || (marker >= 0xD0 && marker <= 0xD8)) continue;
    if (data.size() - at < 2) break;
    at += std::max(BigEndian(data, at, 2), 2U);
  }
  return 0;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

namespace {

// For CMYK, which has no JFIF header to say it: a small TIFF file.
std::string ExifOf(double horizontalResolution, double verticalResolution) {
  enum : uint32_t { kShort = 3, kFraction = 5, kInch = 2, kEntries = 3, kEnd = 8 + 2 + 12 * kEntries + 4 };
  std::string exif{'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42, 0, 0, 0, 8, 0, kEntries};
  auto const put = [&](uint32_t number, int bytes) {
    while (bytes--) exif += char(number >> 8 * bytes);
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

class RowsOfPicture : public RowReader {
 public:
  explicit RowsOfPicture(Picture const& picture)
      : RowReader({picture.width, picture.height, uint8_t(picture.components), uint8_t(picture.bits)}),
        picture_(picture) {}
  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    std::copy_n(picture_.Row(next_++), shape_.RowBytes(), row);
    return true;
  }

 private:
  Picture const& picture_;
  uint32_t next_ = 0;
};

}  // namespace

void WriteJpegFile(Picture picture, PictureFileOptions const& options, Writer& target) {
  ExpandPalette(picture);
  if (picture.bits == 4 && picture.components == 3) ChangeBits(picture, 8);
  Require(picture.bits == 8, "JPEG output requires 8 bits per component", EngineError::BadArgument);
  constexpr uint32_t kLongest = 65500;  // what libraries take
  Require(picture.width <= kLongest && picture.height <= kLongest, "The image is too large for a JPEG file.",
          EngineError::BadArgument);
  PutOnPaper(picture);
  if (picture.components == 4) InvertSamples(picture.samples);  // as all programs expect it

  JpegLabels labels;
  if (picture.horizontalResolution > 0 && picture.verticalResolution > 0) {
    labels.dpiAcross = picture.horizontalResolution;
    labels.dpiDown = picture.verticalResolution;
    if (picture.components == 4) labels.exif = ExifOf(labels.dpiAcross, labels.dpiDown);
  }
  constexpr size_t kLongestProfile = 255 * 65519;
  if (picture.profile.size() <= kLongestProfile) labels.profile = {picture.profile.begin(), picture.profile.end()};
  RowsOfPicture rows(picture);
  WriteJpeg(rows, int(options.jpegQuality), labels, target);
}
