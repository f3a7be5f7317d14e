// The library unpacks components, which it keeps as whole numbers; what they mean is said by the boxes around them, and
// read here.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>

#include <openjpeg.h>

#include "engine/api/library_memory.h"
#include "engine/base/error.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

constexpr uint64_t kMostSamples = uint64_t{1} << 24;  // unpacked at a time; each takes 4 bytes

// ---- What the data say ----------------------------------------------------------------------------------------------

class Bytes {
 public:
  explicit Bytes(std::string_view data) : data_(data) {}

  uint32_t Next(int count) {  // of up to 4 bytes; zeros behind the end
    uint32_t value = 0;
    for (int i = 0; i < count; i++, at_++) value = value << 8 | (at_ < data_.size() ? uint8_t(data_[at_]) : 0);
    return value;
  }
  void Skip(size_t count) { at_ += count; }
  std::string_view Rest() const { return data_.substr(std::min(at_, data_.size())); }
  bool HasEnded() const { return at_ >= data_.size(); }

 private:
  std::string_view data_;
  size_t at_ = 0;
};

struct Component {
  int bits;
  bool isSigned;
  uint32_t stepX, stepY;  // in the grid that all share
};

struct CodeStream {
  std::string_view data;
  uint32_t left, top, right, bottom;  // in the grid
  std::vector<Component> components;
  int levels = 32;  // how often it can be halved

  uint32_t StepX() const { return Finest(&Component::stepX); }
  uint32_t StepY() const { return Finest(&Component::stepY); }

 private:
  uint32_t Finest(uint32_t Component::*step) const {
    auto const isLess = [step](Component const& a, Component const& b) { return a.*step < b.*step; };
    return (*std::min_element(components.begin(), components.end(), isLess)).*step;
  }
};

CodeStream ReadCodeStream(std::string_view data) {
  constexpr uint32_t kCoding = 0xFF52, kComponentCoding = 0xFF53, kTile = 0xFF90;
  constexpr size_t kMostComponents = 255, kSmallestTile = 14, kFewTiles = 64;
  if (data.substr(0, kJpeg2000Code.size()) != kJpeg2000Code) Fail(EngineError::Damaged, "no JPEG 2000 image");
  CodeStream code;
  code.data = data;
  Bytes bytes(data.substr(kJpeg2000Code.size()));
  bytes.Skip(4);  // its length, capabilities
  code.right = bytes.Next(4);
  code.bottom = bytes.Next(4);
  code.left = bytes.Next(4);
  code.top = bytes.Next(4);
  uint64_t const tileWidth = bytes.Next(4), tileHeight = bytes.Next(4);
  bytes.Skip(8);
  uint32_t const count = bytes.Next(2);
  if (code.left >= code.right || code.top >= code.bottom || !tileWidth || !tileHeight || !count) {
    Fail(EngineError::Damaged);
  }
  if (count > kMostComponents) Refuse("A JPEG 2000 image with so many components");
  // The library keeps something for each tile before it reads the first.
  uint64_t const tiles = (code.right / tileWidth + 1) * (code.bottom / tileHeight + 1);
  if (tiles > kFewTiles + 2 * data.size() / kSmallestTile) Fail(EngineError::MemoryLimit);
  // And for each block of a tile, of which empty ones take next to nothing in the data.
  constexpr double kAlways = 1 << 27, kSamplesOfByte = 1024;
  double const samples = double(code.right - code.left) * (code.bottom - code.top) * count;
  for (uint32_t i = 0; i < count; i++) {
    uint32_t const depth = bytes.Next(1);
    Component const component{int(depth & 0x7F) + 1, depth >> 7 != 0, bytes.Next(1), bytes.Next(1)};
    if (!component.stepX || !component.stepY || component.bits > 31) Fail(EngineError::Damaged);
    code.components.push_back(component);
  }
  if (samples / code.StepX() / code.StepY() > kAlways + double(data.size()) * kSamplesOfByte) {
    Fail(EngineError::MemoryLimit);
  }

  while (!bytes.HasEnded()) {
    uint32_t const marker = bytes.Next(2);
    if (marker == kTile) break;
    uint32_t const size = bytes.Next(2);
    Bytes entries(bytes.Rest());
    if (marker == kCoding) entries.Skip(5);
    if (marker == kComponentCoding) entries.Skip(count < 257 ? 2 : 3);
    if (marker == kCoding || marker == kComponentCoding) code.levels = std::min(code.levels, int(entries.Next(1)));
    bytes.Skip(std::max(size, 2u) - 2);
  }
  return code;
}

// What a channel shows: a component, or what a palette has for its samples.
struct Channel {
  size_t component;
  int column = -1;  // of the palette
};

enum class Meaning : uint32_t { Color = 0, Alpha = 1, PremultipliedAlpha = 2 };

struct Definition {
  size_t channel;
  Meaning meaning;
  uint32_t color;  // from 1 on; 0: all
};

struct Palette {
  std::vector<Component> columns;  // only their samples' kind
  std::vector<int32_t> entries;    // row by row

  size_t Size() const { return entries.size() / columns.size(); }
};

// Codes of color spaces.
enum Colors : uint32_t {
  BlackIs1 = 0,
  YccOfVideo = 1,
  YccOfPhotos = 3,
  YccOfStandardVideo = 4,
  Cmy = 11,
  Cmyk = 12,
  Ycck = 13,
  Lab = 14,
  BlackIs0 = 15,
  Srgb = 16,
  Gray = 17,
  Sycc = 18,
  ExtendedSycc = 24
};

struct Boxes {
  std::string_view code;
  std::optional<uint32_t> colors;
  std::string_view labRanges;  // how Lab is packed; may be empty
  std::string_view profile;
  Palette palette;
  std::vector<Channel> channels;  // empty: the components
  std::vector<Definition> definitions;
};

constexpr uint32_t Name(char const (&name)[5]) {
  return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}

void ReadColors(Bytes bytes, Boxes& boxes) {
  uint32_t const method = bytes.Next(1);
  bytes.Skip(2);
  if (boxes.colors || !boxes.profile.empty()) return;  // the first counts
  if (method == 1) {
    boxes.colors = bytes.Next(4);
    if (*boxes.colors == Lab) boxes.labRanges = bytes.Rest();
  } else if (method == 2 || method == 3) {
    boxes.profile = bytes.Rest();
  }
}

void ReadPalette(Bytes bytes, Palette& palette) {
  size_t const size = bytes.Next(2), columns = bytes.Next(1);
  palette = {};
  if (!size || !columns) return;
  for (size_t i = 0; i < columns; i++) {
    uint32_t const depth = bytes.Next(1);
    palette.columns.push_back({int(depth & 0x7F) + 1, depth >> 7 != 0, 1, 1});
    if (palette.columns.back().bits > 16) Fail(EngineError::Damaged);
  }
  for (size_t i = 0; i < size * columns; i++) {
    palette.entries.push_back(int32_t(bytes.Next((palette.columns[i % columns].bits + 7) / 8)));
  }
}

void ReadBoxes(std::string_view data, Boxes& boxes) {
  constexpr size_t kHeader = 8;
  while (data.size() >= kHeader) {
    Bytes bytes(data);
    uint64_t size = bytes.Next(4);
    uint32_t const name = bytes.Next(4);
    if (size == 1) size = uint64_t{bytes.Next(4)} << 32 | bytes.Next(4);
    if (size == 0 || size > data.size()) size = data.size();
    if (size < data.size() - bytes.Rest().size()) return;
    std::string_view const content = bytes.Rest().substr(0, size - (data.size() - bytes.Rest().size()));
    Bytes entries(content);
    switch (name) {
      case Name("jp2h"):
        ReadBoxes(content, boxes);
        break;
      case Name("colr"):
        ReadColors(entries, boxes);
        break;
      case Name("pclr"):
        ReadPalette(entries, boxes.palette);
        break;
      case Name("cmap"):
        while (!entries.HasEnded()) {
          size_t const component = entries.Next(2);
          bool const isMapped = entries.Next(1);
          int const column = int(entries.Next(1));
          boxes.channels.push_back({component, isMapped ? column : -1});
        }
        break;
      case Name("cdef"):
        for (uint32_t count = entries.Next(2); count > 0 && !entries.HasEnded(); count--) {
          size_t const channel = entries.Next(2);
          Meaning const meaning = Meaning(entries.Next(2));
          boxes.definitions.push_back({channel, meaning, entries.Next(2)});
        }
        break;
      case Name("jp2c"):
        if (boxes.code.empty()) boxes.code = content;
        break;
    }
    data.remove_prefix(size);
  }
}

// ---- Samples --------------------------------------------------------------------------------------------------------

struct FreeStream {
  void operator()(opj_stream_t* stream) const { opj_stream_destroy(stream); }
};
struct FreeCodec {
  void operator()(opj_codec_t* codec) const { opj_destroy_codec(codec); }
};
struct FreeImage {
  void operator()(opj_image_t* image) const { opj_image_destroy(image); }
};
using Codec = std::unique_ptr<opj_codec_t, FreeCodec>;
using Stream = std::unique_ptr<opj_stream_t, FreeStream>;
using Samples = std::unique_ptr<opj_image_t, FreeImage>;

struct Cursor {
  std::string_view data;
  size_t at = 0;
};

Stream OpenStream(Cursor& cursor) {
  Stream stream(opj_stream_create(std::min<size_t>(cursor.data.size(), 1 << 20), OPJ_TRUE));
  if (!stream) Fail(EngineError::MemoryLimit);
  opj_stream_set_user_data(stream.get(), &cursor, nullptr);
  opj_stream_set_user_data_length(stream.get(), cursor.data.size());
  opj_stream_set_read_function(stream.get(), [](void* buffer, OPJ_SIZE_T count, void* user) {
    auto& cursor = *static_cast<Cursor*>(user);
    count = cursor.data.substr(cursor.at).copy(static_cast<char*>(buffer), count);
    cursor.at += count;
    return count ? count : OPJ_SIZE_T(-1);
  });
  opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* user) {
    auto& cursor = *static_cast<Cursor*>(user);
    OPJ_OFF_T const at = std::clamp<OPJ_OFF_T>(OPJ_OFF_T(cursor.at) + count, 0, OPJ_OFF_T(cursor.data.size()));
    count = at - OPJ_OFF_T(cursor.at);
    cursor.at = size_t(at);
    return count;
  });
  opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T at, void* user) -> OPJ_BOOL {
    auto& cursor = *static_cast<Cursor*>(user);
    if (at < 0 || uint64_t(at) > cursor.data.size()) return OPJ_FALSE;
    cursor.at = size_t(at);
    return OPJ_TRUE;
  });
  return stream;
}

uint32_t DivideUp(uint64_t value, uint64_t by) { return uint32_t((value + by - 1) / by); }

// The components of a picture, unpacked in as few parts as memory allows.
class Picture {
 public:
  Picture(std::string data, int shrink, bool areIndexes) : data_(std::move(data)) {
    ReadBoxes(data_, boxes_);
    size_t const start = data_.find(kJpeg2000Code);  // also without boxes, or with damaged ones
    if (boxes_.code.empty() && start != data_.npos) boxes_.code = std::string_view(data_).substr(start);
    code_ = ReadCodeStream(boxes_.code);
    areIndexes_ = areIndexes && code_.components.size() == 1;
    if (areIndexes_) {  // as they are stored
      boxes_.channels.clear();
      boxes_.definitions.clear();
      boxes_.colors.reset();
      shrink = 0;
    }
    if (boxes_.channels.empty()) {
      for (size_t i = 0; i < code_.components.size(); i++) boxes_.channels.push_back({i});
    }
    for (Channel const& channel : boxes_.channels) {
      bool const isMapped = channel.column >= 0;
      if (channel.component >= code_.components.size()) Fail(EngineError::Damaged);
      if (isMapped && size_t(channel.column) >= boxes_.palette.columns.size()) Fail(EngineError::Damaged);
      if (isMapped) shrink = 0;  // the average of two indexes means nothing
    }
    shrink_ = std::clamp(shrink, 0, code_.levels);

    stepX_ = code_.StepX();
    stepY_ = code_.StepY();
    left_ = Reduce(code_.left, stepX_);
    top_ = Reduce(code_.top, stepY_);
    width_ = Reduce(code_.right, stepX_) - left_;
    height_ = Reduce(code_.bottom, stepY_) - top_;
    if (!width_ || !height_) Fail(EngineError::Damaged);
    uint64_t const rowSamples = uint64_t{width_} * code_.components.size();
    if (rowSamples > kMostSamples) Fail(EngineError::MemoryLimit);
    partRows_ = uint32_t(std::min<uint64_t>(kMostSamples / rowSamples, height_));
  }

  Boxes const& Facts() const { return boxes_; }
  bool AreIndexes() const { return areIndexes_; }
  uint32_t Width() const { return width_; }
  uint32_t Height() const { return height_; }
  int BitsOf(Channel const& channel) const { return KindOf(channel).bits; }
  bool IsCoarse(Channel const& channel) const { return code_.components[channel.component].stepX > stepX_; }

  // From 0 on, whatever sign they have.
  void Read(Channel const& channel, uint32_t row, int32_t* samples) {
    if (!samples_ || row / partRows_ != part_) Unpack(row / partRows_);
    opj_image_comp_t const& from = samples_->comps[channel.component];
    if (!from.data || !from.w || !from.h) {
      std::fill_n(samples, width_, 0);
      return;
    }
    uint64_t const y = (uint64_t{top_} + row) * stepY_ / from.dy, firstY = Reduce(from.y0, 1);
    int32_t const* const line =
        from.data + std::clamp<uint64_t>(y, firstY, firstY + from.h - 1) * from.w - firstY * from.w;
    if (from.dx == stepX_ && from.w >= width_) {
      std::copy_n(line, width_, samples);
    } else {
      uint64_t const firstX = Reduce(from.x0, 1);
      for (uint32_t i = 0; i < width_; i++) {
        uint64_t const x = (uint64_t{left_} + i) * stepX_ / from.dx;
        samples[i] = line[std::clamp<uint64_t>(x, firstX, firstX + from.w - 1) - firstX];
      }
    }

    if (channel.column >= 0) {
      Palette const& palette = boxes_.palette;
      int32_t const last = int32_t(palette.Size()) - 1;
      for (uint32_t i = 0; i < width_; i++) {
        size_t const index = size_t(std::clamp(samples[i], 0, last));
        samples[i] = palette.entries[index * palette.columns.size() + size_t(channel.column)];
      }
    }
    Component const& kind = KindOf(channel);
    int32_t const lowest = kind.isSigned ? int32_t(1u << (kind.bits - 1)) : 0, highest = int32_t((1u << kind.bits) - 1);
    for (uint32_t i = 0; i < width_; i++)
      samples[i] = int32_t(std::clamp<int64_t>(int64_t{samples[i]} + lowest, 0, highest));
  }

 private:
  Component const& KindOf(Channel const& channel) const {
    return channel.column >= 0 ? boxes_.palette.columns[size_t(channel.column)] : code_.components[channel.component];
  }
  uint32_t Reduce(uint32_t place, uint32_t step) const {
    return DivideUp(DivideUp(place, step), uint64_t{1} << shrink_);
  }

  // What is missing in damaged data stays 0.
  void Unpack(uint32_t part) {
    samples_.reset();
    Samples samples;
    constexpr size_t kOfSample = 16;
    RequireMemory();  // the library falls over small things that it does not get
    bool const isWhole = WorksWithMemory([&] { return Decode(part, samples); },
                                         kOfSample * partRows_ * width_ * code_.components.size());
    if (!isWhole && (!samples || !samples->comps[0].data)) Fail(EngineError::Damaged);
    samples_ = std::move(samples);
    part_ = part;
  }

  bool Decode(uint32_t part, Samples& samples) const {
    Cursor cursor{boxes_.code};
    Stream const stream = OpenStream(cursor);
    Codec const codec(opj_create_decompress(OPJ_CODEC_J2K));
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = uint32_t(shrink_);
    opj_image_t* image = nullptr;
    bool const isReady = codec && opj_setup_decoder(codec.get(), &parameters) &&
                         opj_decoder_set_strict_mode(codec.get(), OPJ_FALSE) &&
                         opj_read_header(stream.get(), codec.get(), &image);
    samples.reset(image);
    if (!isReady || image->numcomps != code_.components.size()) {
      samples.reset();
      return false;
    }
    if (partRows_ < height_) {
      uint64_t const unit = uint64_t{stepY_} << shrink_, first = uint64_t{top_} + uint64_t{part} * partRows_;
      uint64_t const begin = std::max<uint64_t>(first * unit, code_.top);
      uint64_t const end = std::min<uint64_t>((first + partRows_) * unit, code_.bottom);
      bool const isSet = opj_set_decode_area(codec.get(), image, int32_t(code_.left), int32_t(begin),
                                             int32_t(code_.right), int32_t(end));
      if (!isSet) return false;
    }
    return opj_decode(codec.get(), stream.get(), image);
  }

  std::string data_;
  Boxes boxes_;
  CodeStream code_;
  bool areIndexes_;
  int shrink_ = 0;
  uint32_t stepX_, stepY_;  // of the finest component, whose samples are the picture's
  uint32_t left_, top_, width_, height_;

  Samples samples_;
  uint32_t partRows_, part_ = 0;
};

// ---- Colors --------------------------------------------------------------------------------------------------------

using Lines = std::vector<std::vector<int32_t>>;  // the samples of a row by their channels

// Makes colors of them that PDF has, too; `highest` is the highest sample.
using Conversion = void (*)(Lines& lines, int32_t highest, Boxes const& boxes);

void Invert(Lines& lines, int32_t highest, Boxes const&) {
  for (std::vector<int32_t>& line : lines) {
    for (int32_t& sample : line) sample = highest - sample;
  }
}

void YccToRgb(Lines& lines, int32_t highest, Boxes const&) {
  double const middle = highest / 2 + 1;
  for (size_t i = 0; i < lines[0].size(); i++) {
    double const y = lines[0][i], blue = lines[1][i] - middle, red = lines[2][i] - middle;
    double const rgb[] = {y + 1.402 * red, y - 0.344136 * blue - 0.714136 * red, y + 1.772 * blue};
    for (size_t k = 0; k < 3; k++) lines[k][i] = int32_t(std::clamp<double>(std::lround(rgb[k]), 0, highest));
  }
}

void YcckToCmyk(Lines& lines, int32_t highest, Boxes const& boxes) {
  YccToRgb(lines, highest, boxes);
  std::vector<int32_t> black = std::move(lines.back());
  lines.pop_back();
  Invert(lines, highest, boxes);
  lines.push_back(std::move(black));
}

// Brings a and b to the range from -100 to 100, and L to that from 0 to 100.
void PlaceLab(Lines& lines, int32_t highest, Boxes const& boxes) {
  struct {
    double range, offset;
  } axes[] = {{100, 0}, {170, (highest + 1) / 2.0}, {200, (highest + 1) * 3 / 8.0}};
  Bytes bytes(boxes.labRanges);
  if (boxes.labRanges.size() >= 24) {
    for (auto& axis : axes) {
      axis.range = bytes.Next(4);
      axis.offset = bytes.Next(4);
    }
  }
  for (size_t k = 0; k < 3; k++) {
    double const low = k == 0 ? 0 : -100, size = k == 0 ? 100 : 200;
    for (int32_t& sample : lines[k]) {
      double const value = (sample - axes[k].offset) * axes[k].range / highest;
      sample = int32_t(std::clamp<double>(std::lround((value - low) / size * highest), 0, highest));
    }
  }
}

struct SpaceFacts {
  uint32_t code;
  Jpeg2000::Space space;
  size_t channels;
  Conversion convert = nullptr;
};
constexpr SpaceFacts kSpaces[] = {
    {BlackIs1, Jpeg2000::Space::Gray, 1, Invert},
    {BlackIs0, Jpeg2000::Space::Gray, 1},
    {Gray, Jpeg2000::Space::Gray, 1},
    {Srgb, Jpeg2000::Space::Rgb, 3},
    {YccOfVideo, Jpeg2000::Space::Rgb, 3, YccToRgb},
    {YccOfPhotos, Jpeg2000::Space::Rgb, 3, YccToRgb},
    {YccOfStandardVideo, Jpeg2000::Space::Rgb, 3, YccToRgb},
    {Sycc, Jpeg2000::Space::Rgb, 3, YccToRgb},
    {ExtendedSycc, Jpeg2000::Space::Rgb, 3, YccToRgb},
    {Cmy, Jpeg2000::Space::Rgb, 3, Invert},
    {Cmyk, Jpeg2000::Space::Cmyk, 4},
    {Ycck, Jpeg2000::Space::Cmyk, 4, YcckToCmyk},
    {Lab, Jpeg2000::Space::Lab, 3, PlaceLab},
};

class Jpeg2000Rows : public RowReader {
 public:
  Jpeg2000Rows(std::shared_ptr<Picture> picture, std::vector<Channel> channels, Conversion convert)
      : RowReader({picture->Width(), picture->Height(), uint8_t(channels.size()), 1}),
        picture_(std::move(picture)),
        channels_(std::move(channels)),
        convert_(convert),
        lines_(channels_.size(), std::vector<int32_t>(shape_.width)) {
    int most = 1;
    for (Channel const& channel : channels_) most = std::max(most, picture_->BitsOf(channel));
    while (shape_.bits < most && shape_.bits < 16) shape_.bits *= 2;
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    int32_t const highest = (1 << shape_.bits) - 1;
    for (size_t i = 0; i < channels_.size(); i++) {
      picture_->Read(channels_[i], next_, lines_[i].data());
      int64_t const bits = picture_->BitsOf(channels_[i]), own = (int64_t{1} << bits) - 1;
      if (own == highest || picture_->AreIndexes()) continue;
      for (int32_t& sample : lines_[i]) sample = int32_t((sample * int64_t{highest} + own / 2) / own);
    }
    if (convert_) convert_(lines_, highest, picture_->Facts());
    Pack(row);
    next_++;
    return true;
  }

 private:
  void Pack(uint8_t* row) const {
    size_t const count = channels_.size();
    if (shape_.bits < 8) {
      std::memset(row, 0, shape_.RowBytes());
      size_t bit = 0;
      for (uint32_t x = 0; x < shape_.width; x++) {
        for (size_t i = 0; i < count; i++, bit += shape_.bits) {
          row[bit / 8] |= uint8_t(lines_[i][x] << (8 - shape_.bits - bit % 8));
        }
      }
      return;
    }
    size_t const sampleBytes = shape_.bits / 8;
    for (size_t i = 0; i < count; i++) {
      uint8_t* to = row + i * sampleBytes;
      for (int32_t const sample : lines_[i]) {
        if (sampleBytes == 2) to[0] = uint8_t(sample >> 8);
        to[sampleBytes - 1] = uint8_t(sample);
        to += count * sampleBytes;
      }
    }
  }

  std::shared_ptr<Picture> picture_;
  std::vector<Channel> channels_;
  Conversion convert_;
  Lines lines_;
  uint32_t next_ = 0;
};

}  // namespace

namespace {

// By its header; 0 for others.
size_t ColorsOf(std::string_view profile) {
  std::string_view const space = profile.substr(std::min<size_t>(profile.size(), 16), 4);
  return space == "GRAY" ? 1 : space == "RGB " || space == "Lab " ? 3 : space == "CMYK" ? 4 : 0;
}

}  // namespace

Jpeg2000 ReadJpeg2000(std::string data, Jpeg2000Options const& options) {
  auto const picture = std::make_shared<Picture>(std::move(data), options.shrink, options.areIndexes);
  Boxes const& facts = picture->Facts();

  std::vector<Channel> colors = facts.channels;
  std::optional<Channel> alpha;
  Jpeg2000 result;
  if (!facts.definitions.empty()) {
    std::vector<Definition> definitions = facts.definitions;
    std::stable_sort(definitions.begin(), definitions.end(),
                     [](Definition const& a, Definition const& b) { return a.color < b.color; });
    colors.clear();
    for (Definition const& one : definitions) {
      if (one.channel >= facts.channels.size()) continue;
      if (one.meaning == Meaning::Color) {
        colors.push_back(facts.channels[one.channel]);
      } else if (!alpha && (one.meaning == Meaning::Alpha || one.meaning == Meaning::PremultipliedAlpha)) {
        alpha = facts.channels[one.channel];
        result.isAlphaPremultiplied = one.meaning == Meaning::PremultipliedAlpha;
      }
    }
    if (colors.empty()) Fail(EngineError::Damaged);
  }

  SpaceFacts const* const known = std::find_if(std::begin(kSpaces), std::end(kSpaces), [&](SpaceFacts const& space) {
    return facts.colors == space.code && colors.size() >= space.channels;
  });
  Conversion convert = nullptr;
  size_t count = colors.size();
  if (known != std::end(kSpaces)) {
    count = known->channels;
    result.space = known->space;
    convert = known->convert;
  } else if (count > 1 &&
             (count == 2 || count == size_t(options.components) + 1 || count == ColorsOf(facts.profile) + 1)) {
    count--;
  }
  if (count < colors.size()) {  // what else there is has no color
    if (facts.definitions.empty()) alpha = colors[count];
    colors.resize(count);
  }
  // Whatever they are called: nobody halves red or blue.
  bool const isYcc = colors.size() == 3 && !picture->IsCoarse(colors[0]) && picture->IsCoarse(colors[1]);
  if (isYcc) {
    result.space = Jpeg2000::Space::Rgb;
    convert = YccToRgb;
  }
  result.profile = facts.profile;
  result.rows = std::make_unique<Jpeg2000Rows>(picture, std::move(colors), convert);
  if (alpha) result.alpha = std::make_unique<Jpeg2000Rows>(picture, std::vector<Channel>{*alpha}, nullptr);
  return result;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

namespace {

void Put(std::string& data, uint64_t value, int bytes) {
  for (int i = bytes; i-- > 0;) data.push_back(char(value >> (8 * i)));
}

void PutBox(std::string& data, char const* name, std::string_view content) {
  Put(data, content.size() + 8, 4);
  data.append(name, 4).append(content);
}

std::string BoxesFor(PictureShape const& shape) {
  constexpr uint32_t kSpaceCodes[] = {0, Gray, 0, Srgb, Cmyk};
  std::string header, colors, inner, boxes;
  Put(header, shape.height, 4);
  Put(header, shape.width, 4);
  Put(header, shape.components, 2);
  Put(header, shape.bits - 1u, 1);
  Put(header, 0x070000, 3);  // the only kind of packing; the colors are known, nobody owns it
  Put(colors, 0x010000, 3);
  Put(colors, kSpaceCodes[shape.components], 4);
  PutBox(inner, "ihdr", header);
  PutBox(inner, "colr", colors);
  PutBox(boxes, "jP  ", "\r\n\x87\n");
  PutBox(boxes, "ftyp", std::string_view("jp2 \0\0\0\0jp2 ", 12));
  PutBox(boxes, "jp2h", inner);
  return boxes;
}

// What the library writes, which goes back at the end.
struct Target {
  std::string data;
  size_t at = 0;

  bool MoveTo(int64_t place) {
    if (place < 0) return false;
    at = size_t(place);
    return StatusOf([&] { data.resize(std::max(data.size(), at)); }) == EngineError::None;
  }
};

Stream OpenStream(Target& target) {
  Stream stream(opj_stream_create(1 << 20, OPJ_FALSE));
  if (!stream) Fail(EngineError::MemoryLimit);
  opj_stream_set_user_data(stream.get(), &target, nullptr);
  opj_stream_set_write_function(stream.get(), [](void* buffer, OPJ_SIZE_T count, void* user) {
    auto& target = *static_cast<Target*>(user);
    size_t const at = target.at;
    if (!target.MoveTo(int64_t(at + count))) return OPJ_SIZE_T(-1);
    std::memcpy(&target.data[at], buffer, count);
    return count;
  });
  opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* user) {
    auto& target = *static_cast<Target*>(user);
    return target.MoveTo(int64_t(target.at) + count) ? count : OPJ_OFF_T(-1);
  });
  opj_stream_set_seek_function(
      stream.get(), [](OPJ_OFF_T place, void* user) -> OPJ_BOOL { return static_cast<Target*>(user)->MoveTo(place); });
  return stream;
}

Samples TakeSamples(RowReader& rows) {
  PictureShape const& shape = rows.Shape();
  opj_image_cmptparm_t component{};
  component.dx = component.dy = 1;
  component.w = shape.width;
  component.h = shape.height;
  component.prec = shape.bits;
  std::array<opj_image_cmptparm_t, 4> components;
  components.fill(component);
  Samples samples(opj_image_create(shape.components, components.data(), OPJ_CLRSPC_UNSPECIFIED));
  if (!samples) Fail(EngineError::MemoryLimit);
  samples->x1 = shape.width;
  samples->y1 = shape.height;

  std::vector<uint8_t> row(shape.RowBytes());
  size_t const sampleBytes = shape.bits / 8;
  for (size_t y = 0; y < shape.height && rows.Next(row.data()); y++) {
    for (size_t i = 0; i < shape.components; i++) {
      int32_t* const to = samples->comps[i].data + y * shape.width;
      uint8_t const* from = row.data() + i * sampleBytes;
      for (size_t x = 0; x < shape.width; x++, from += shape.components * sampleBytes) {
        to[x] = sampleBytes == 2 ? from[0] << 8 | from[1] : from[0];
      }
    }
  }
  return samples;
}

}  // namespace

std::string WriteJpeg2000(RowReader& rows, int quality, size_t size) {
  constexpr uint64_t kMostWritten = uint64_t{1} << 29;  // samples
  PictureShape const& shape = rows.Shape();
  bool const isKnown = shape.components == 1 || shape.components == 3 || shape.components == 4;
  if (!isKnown || (shape.bits != 8 && shape.bits != 16) || !shape.width || !shape.height) {
    Fail(EngineError::BadArgument);
  }
  if (uint64_t{shape.width} * shape.height * shape.components > kMostWritten) Fail(EngineError::MemoryLimit);
  Samples const samples = TakeSamples(rows);

  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_mct = shape.components == 3;
  parameters.tcp_numlayers = 1;
  while (parameters.numresolution > 1 && std::min(shape.width, shape.height) >> (parameters.numresolution - 1) == 0) {
    parameters.numresolution--;
  }
  if (size) {
    parameters.irreversible = 1;
    parameters.cp_disto_alloc = 1;
    parameters.tcp_rates[0] = std::max(1.f, float(shape.RowBytes()) * shape.height / size);
  } else if (quality < 100) {
    parameters.irreversible = 1;
    parameters.cp_fixed_quality = 1;
    parameters.tcp_distoratio[0] = 25 + 0.2f * float(std::max(quality, 1));  // decibels
  } else {
    parameters.cp_disto_alloc = 1;
  }

  Target target;
  Codec const codec(opj_create_compress(OPJ_CODEC_J2K));
  {
    Stream const stream = OpenStream(target);
    bool const isWritten = codec && opj_setup_encoder(codec.get(), &parameters, samples.get()) &&
                           opj_start_compress(codec.get(), samples.get(), stream.get()) &&
                           opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
    if (!isWritten) Fail(EngineError::MemoryLimit);
  }
  std::string data = BoxesFor(shape);
  PutBox(data, "jp2c", target.data);
  return data;
}
