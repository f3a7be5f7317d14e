#include "engine/imagecodecs/file_picture.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/api/picture_size.h"
#include "engine/base/error.h"
#include "engine/codecs/codec.h"

// ---- Bytes ----------------------------------------------------------------------------------------------------------

FileBytes::FileBytes(std::string bytes) : size(bytes.size()) {
  read = [kept = std::make_shared<std::string const>(std::move(bytes))](uint64_t place, void* buffer, size_t count) {
    return place < kept->size() ? kept->copy(static_cast<char*>(buffer), count, place) : 0;
  };
}

FileBytes::FileBytes(File const& file) : size(file.Size()) {
  read = [&file](uint64_t place, void* buffer, size_t count) { return file.Read(place, buffer, count); };
}

std::string FileBytes::Take(uint64_t place, uint64_t count) const {
  std::string bytes;
  if (place <= size && count <= size - place) bytes.resize(count);
  if (bytes.size() < count || read(place, bytes.data(), count) < count) {
    Fail(EngineError::Damaged, "The image file is truncated.");
  }
  return bytes;
}

void CheckSize(PictureShape const& shape, uint64_t bytesInFile) {
  double const bytes = double(shape.RowBytes()) * shape.height;
  std::string const fault = FaultOfPictureSize(shape.width, shape.height, bytes, bytesInFile);
  if (!fault.empty()) Fail(EngineError::Damaged, fault);
}

uint64_t CountBytes(std::string_view filter, std::string_view data, uint64_t most) {
  constexpr uint64_t kMostAtOnce = uint64_t{1} << 28;
  if (filter == "FlateDecode" && most <= kMostAtOnce) {
    if (std::optional<size_t> const count = InflatedSize(data, most)) return *count;
  }
  std::unique_ptr<Reader> const reader = Decode(filter, {}, std::make_unique<ViewReader>(data));
  uint64_t count = 0;
  char piece[1 << 15];
  while (size_t const read = reader->Read(piece, std::min<uint64_t>(most - count, sizeof piece))) count += read;
  return count;
}

// ---- Rows -----------------------------------------------------------------------------------------------------------

namespace {

class PickedRows : public RowReader {
 public:
  PickedRows(std::unique_ptr<RowReader> rows, std::vector<int> components)
      : RowReader(rows->Shape()),
        rows_(std::move(rows)),
        components_(std::move(components)),
        unpacker_(shape_),
        isPacked_(shape_.bits < 8),
        row_(shape_.RowBytes()),
        samples_(isPacked_ ? size_t{shape_.width} * shape_.components + Unpacker::kMargin : 0) {
    shape_.components = static_cast<uint8_t>(components_.size());
    if (isPacked_) shape_.bits = 8;
  }

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    int const highest = (1 << rows_->Shape().bits) - 1;
    if (isPacked_) unpacker_.Unpack(row_.data(), samples_.data());
    for (uint8_t& sample : samples_) sample = static_cast<uint8_t>(sample * 255 / highest);
    size_t const bytes = shape_.bits / 8, all = bytes * rows_->Shape().components;
    uint8_t const* from = isPacked_ ? samples_.data() : row_.data();
    for (uint32_t x = 0; x < shape_.width; x++, from += all) {
      for (int const component : components_) row = std::copy_n(from + bytes * component, bytes, row);
    }
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  std::vector<int> const components_;
  Unpacker const unpacker_;
  bool const isPacked_;
  std::vector<uint8_t> row_, samples_;
};

std::array<uint8_t, 256> OpacityOfPalette(std::string const& opacity) {
  std::array<uint8_t, 256> levels;
  levels.fill(0xFF);
  std::copy_n(opacity.begin(), std::min(opacity.size(), levels.size()), levels.begin());
  return levels;
}

// The opacity of colors in a palette.
class PaletteOpacityRows : public RowReader {
 public:
  PaletteOpacityRows(std::unique_ptr<RowReader> rows, std::string const& opacity)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 8}),
        rows_(std::move(rows)),
        unpacker_(rows_->Shape()),
        row_(rows_->Shape().RowBytes()),
        samples_(shape_.width + Unpacker::kMargin),
        opacity_(OpacityOfPalette(opacity)) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    unpacker_.Unpack(row_.data(), samples_.data());
    std::transform(samples_.begin(), samples_.begin() + shape_.width, row, [this](uint8_t i) { return opacity_[i]; });
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  Unpacker const unpacker_;
  std::vector<uint8_t> row_, samples_;
  std::array<uint8_t, 256> const opacity_;
};

std::vector<int> Range(int first, int count) {
  std::vector<int> numbers;
  for (int i = 0; i < count; i++) numbers.push_back(first + i);
  return numbers;
}

}  // namespace

std::unique_ptr<RowReader> PickComponents(std::unique_ptr<RowReader> rows, std::vector<int> components) {
  return std::make_unique<PickedRows>(std::move(rows), std::move(components));
}

std::unique_ptr<RowReader> FilePicture::ColorRows() const {
  return hasOpacity ? PickComponents(rows(), Range(0, shape.components - 1)) : rows();
}

std::unique_ptr<RowReader> FilePicture::OpacityRows() const {
  if (!paletteOpacity.empty()) return std::make_unique<PaletteOpacityRows>(rows(), paletteOpacity);
  return hasOpacity ? PickComponents(rows(), {shape.components - 1}) : nullptr;
}

// ---- Plain ----------------------------------------------------------------------------------------------------------

namespace {

constexpr double kScreenGamma = 2.2;

// Makes colors and opacity of rows as a file has them.
class Plainer {
 public:
  Plainer(FilePicture const& picture, int mostBits)
      : picture_(picture),
        shape_(picture.shape),
        colors_(shape_.components - picture.hasOpacity),
        unpacker_(shape_),
        samples_(size_t{shape_.width} * shape_.components + Unpacker::kMargin),
        isNarrowed_(shape_.bits > mostBits) {
    for (int byte = 0; byte < 256; byte++) levels_[byte] = LevelOf(byte);
    if (isNarrowed_ && picture.gamma) {
      for (int word = 0; word < 65536; word++) wordLevels_.push_back(ToScreen(word / 65535.));
    }
    palette_.assign(picture.palette.begin(), picture.palette.end());
    for (uint8_t& level : palette_) level = levels_[level];
    if (!palette_.empty()) palette_.resize(256 * 3);  // what lies beyond it is black
    for (uint32_t const sample : picture.key) {
      if (shape_.bits == 16) key_ += static_cast<char>(sample >> 8);
      key_ += static_cast<char>(sample);
    }
  }

  PictureShape Shape() const {
    if (!palette_.empty()) return {shape_.width, shape_.height, 3, 8};
    return {shape_.width, shape_.height, static_cast<uint8_t>(colors_), isNarrowed_ ? uint8_t{8} : shape_.bits};
  }
  bool HasOpacity() const { return picture_.hasOpacity || !picture_.paletteOpacity.empty() || !key_.empty(); }

  void Make(uint8_t const* row, uint8_t* colors, uint8_t* opacity) {
    if (!key_.empty() || !palette_.empty()) unpacker_.Unpack(row, samples_.data());
    if (!palette_.empty()) return MakeOfPalette(colors, opacity);
    if (!key_.empty()) HideKey(row, opacity);
    if (picture_.hasOpacity || isNarrowed_) return Separate(row, colors, opacity);
    std::transform(row, row + shape_.RowBytes(), colors, [this](uint8_t byte) { return levels_[byte]; });
  }

 private:
  uint8_t ToScreen(double level) const {
    return static_cast<uint8_t>(255 * std::pow(level, 1 / (picture_.gamma * kScreenGamma)) + 0.5);
  }

  // Of a byte with one sample or several, or of a half of one.
  uint8_t LevelOf(int byte) const {
    if (picture_.isInverted) byte ^= 0xFF;
    if (!picture_.gamma) return static_cast<uint8_t>(byte);
    int const bits = picture_.palette.empty() ? std::min<int>(shape_.bits, 8) : 8;
    int const highest = (1 << bits) - 1;
    int level = 0;
    for (int shift = 8 - bits; shift >= 0; shift -= bits) {
      double const sample = ToScreen(double(byte >> shift & highest) / highest);
      level |= static_cast<int>(sample * highest / 255 + 0.5) << shift;
    }
    return static_cast<uint8_t>(level);
  }

  void MakeOfPalette(uint8_t* colors, uint8_t* opacity) const {
    std::array<uint8_t, 256> const levels = OpacityOfPalette(picture_.paletteOpacity);
    uint8_t const* sample = samples_.data();
    for (uint32_t x = 0; x < shape_.width; x++, sample += shape_.components) {
      colors = std::copy_n(&palette_[size_t{3} * *sample], 3, colors);
      if (opacity) *opacity++ = picture_.hasOpacity ? sample[1] : levels[*sample];
    }
  }

  void HideKey(uint8_t const* row, uint8_t* opacity) const {
    bool const isPacked = shape_.bits < 8;
    char const* point = reinterpret_cast<char const*>(isPacked ? samples_.data() : row);
    for (uint32_t x = 0; x < shape_.width; x++, point += key_.size()) {
      *opacity++ = std::equal(key_.begin(), key_.end(), point) ? 0 : 255;
    }
  }

  void Separate(uint8_t const* row, uint8_t* colors, uint8_t* opacity) const {
    int const bytes = shape_.bits / 8, taken = isNarrowed_ ? 1 : bytes;
    for (uint32_t x = 0; x < shape_.width; x++) {
      uint8_t const* const first = colors;
      for (int i = 0; i < colors_; i++, row += bytes) {
        for (int k = 0; k < taken; k++) *colors++ = levels_[row[k]];
        if (!wordLevels_.empty()) colors[-1] = wordLevels_[row[0] << 8 | row[1]];
      }
      if (!picture_.hasOpacity) continue;
      if (picture_.isPremultiplied) TakeOutBlack(colors - first, colors, row);
      *opacity++ = *row;
      row += bytes;
    }
  }

  void TakeOutBlack(ptrdiff_t size, uint8_t* end, uint8_t const* opacity) const {
    bool const hasWords = shape_.bits == 16 && !isNarrowed_;
    uint32_t const highest = hasWords ? 65535 : 255, cover = hasWords ? opacity[0] << 8 | opacity[1] : opacity[0];
    if (!cover || cover == highest) return;
    for (uint8_t* color = end - size; color < end; color += 1 + hasWords) {
      uint64_t const mixed = hasWords ? color[0] << 8 | color[1] : color[0];
      uint64_t const pure = std::min<uint64_t>((mixed * highest + cover / 2) / cover, highest);
      if (hasWords) color[0] = static_cast<uint8_t>(pure >> 8);
      color[hasWords] = static_cast<uint8_t>(pure);
    }
  }

  FilePicture const& picture_;
  PictureShape const shape_;
  int const colors_;
  Unpacker const unpacker_;
  std::vector<uint8_t> samples_, palette_, wordLevels_;
  std::string key_;
  bool const isNarrowed_;  // from words to bytes
  std::array<uint8_t, 256> levels_;
};

// Colors that nobody sees are black in many logos, and readers that shrink them mix that into the edges: a gray line
// around everything. So points beside what is seen get its color.
void HideBlack(PlainPicture& picture) {
  PictureShape const& shape = picture.shape;
  constexpr int kMostComponents = 3;  // no ink is white
  if (picture.opacity.empty() || shape.components > kMostComponents || shape.bits < 8) return;
  constexpr uint8_t kReach = 12;  // points
  constexpr uint8_t kSeen = 32;   // the opacity from which files have exact colors
  size_t const width = shape.width, height = shape.height, bytes = shape.components * shape.bits / 8;
  PictureBytes distances(width * height);  // to what is seen; more than the reach: it stays as it is
  bool hasBlack = false;
  for (size_t i = 0; i < distances.size(); i++) {
    uint8_t const* const color = &picture.colors[i * bytes];
    bool const isBlack = !picture.opacity[i] && std::all_of(color, color + bytes, [](uint8_t byte) { return !byte; });
    distances[i] = picture.opacity[i] >= kSeen ? 0 : isBlack ? kReach : kReach + 1;
    hasBlack |= isBlack;
  }
  if (!hasBlack) return;
  auto const take = [&](size_t to, size_t from) {
    if (distances[to] > kReach || distances[from] + 1 >= distances[to]) return;
    distances[to] = distances[from] + 1;
    std::copy_n(&picture.colors[from * bytes], bytes, &picture.colors[to * bytes]);
  };
  for (size_t y = 0, i = 0; y < height; y++) {
    for (size_t x = 0; x < width; x++, i++) {
      if (x) take(i, i - 1);
      if (y) take(i, i - width);
    }
  }
  for (size_t y = height, i = distances.size(); y-- > 0;) {
    for (size_t x = width; x-- > 0;) {
      i--;
      if (x + 1 < width) take(i, i + 1);
      if (y + 1 < height) take(i, i + width);
    }
  }
}

}  // namespace

PlainPicture ReadPlain(FilePicture const& picture, int mostBits) {
  std::unique_ptr<RowReader> const rows = picture.rows();
  Plainer plainer(picture, mostBits);
  PlainPicture plain;
  plain.shape = plainer.Shape();
  size_t const height = plain.shape.height, width = plain.shape.width, rowBytes = plain.shape.RowBytes();
  plain.colors.resize(rowBytes * height);
  if (plainer.HasOpacity()) plain.opacity.resize(width * height);
  std::vector<uint8_t> row(picture.shape.RowBytes());
  for (size_t y = 0; y < height; y++) {
    rows->Next(row.data());
    plainer.Make(row.data(), &plain.colors[y * rowBytes], plain.opacity.empty() ? nullptr : &plain.opacity[y * width]);
  }
  HideBlack(plain);
  return plain;
}

// ---- Formats --------------------------------------------------------------------------------------------------------

std::function<std::unique_ptr<RowReader>()> RowsIn(PictureBytes samples, PictureShape const& shape) {
  class Rows : public RowReader {
   public:
    Rows(std::shared_ptr<PictureBytes const> samples, PictureShape const& shape)
        : RowReader(shape), samples_(std::move(samples)) {}
    bool Next(uint8_t* row) override {
      if (next_ == shape_.height) return false;
      std::copy_n(&(*samples_)[next_++ * shape_.RowBytes()], shape_.RowBytes(), row);
      return true;
    }

   private:
    std::shared_ptr<PictureBytes const> const samples_;
    uint32_t next_ = 0;
  };
  return [kept = std::make_shared<PictureBytes const>(std::move(samples)), shape] {
    return std::make_unique<Rows>(kept, shape);
  };
}

void JoinAlpha(Picture& picture, bool isMixedIn) {
  if (picture.bits < 8) ChangeBits(picture, 8);
  size_t const colors = picture.components, bytes = picture.bits / 8;
  std::vector<uint8_t> joined(picture.alpha.size() * (colors + 1) * bytes);
  uint8_t const* from = picture.samples.data();
  uint8_t* to = joined.data();
  for (uint8_t const alpha : picture.alpha) {
    for (size_t i = 0; i < colors; i++, from += bytes, to += bytes) {
      uint32_t const level = bytes == 1 ? from[0] : uint32_t(from[0] << 8 | from[1]);
      uint32_t const mixed = isMixedIn ? level * alpha / 255 : level;
      if (bytes == 2) to[0] = uint8_t(mixed >> 8);
      to[bytes - 1] = uint8_t(mixed);
    }
    to = std::fill_n(to, bytes, alpha);
  }
  picture.samples = std::move(joined);
  picture.components++;
}

namespace {

template <FilePicture (*read)(FileBytes const& file)>
void ReadOne(FileBytes const& file, TakeFilePicture const& take) {
  take(read(file));
}

class FileWriter : public Writer {
 public:
  explicit FileWriter(File& file) : file_(file) {}
  void Write(std::string_view bytes) override {
    file_.Write(place_, bytes.data(), bytes.size());
    place_ += bytes.size();
  }

 private:
  File& file_;
  uint64_t place_ = 0;
};

template <void (*write)(Picture picture, PictureFileOptions const& options, Writer& target)>
void WriteOne(NextPicture const& next, PictureFileOptions const& options, File& file) {
  Picture picture;
  next(picture);
  FileWriter target(file);
  write(std::move(picture), options, target);
}

struct Format {
  ImageType type;
  std::string_view start;
  void (*read)(FileBytes const& file, TakeFilePicture const& take);
  void (*write)(NextPicture const& next, PictureFileOptions const& options, File& file);
} constexpr kFormats[] = {
    {ImageType::TIFF, {"II\x2A\0", 4}, ReadTiffFile, WriteTiffFile},
    {ImageType::TIFF, {"MM\0\x2A", 4}, ReadTiffFile, WriteTiffFile},
    {ImageType::TIFF, {"II\x2B\0", 4}, ReadTiffFile, WriteTiffFile},
    {ImageType::TIFF, {"MM\0\x2B", 4}, ReadTiffFile, WriteTiffFile},
    {ImageType::JPEG, "\xFF\xD8\xFF", ReadOne<ReadJpegFile>, WriteOne<WriteJpegFile>},
    {ImageType::PNG, "\x89PNG", ReadOne<ReadPngFile>, WriteOne<WritePngFile>},
    {ImageType::GIF, "GIF8", ReadOne<ReadGifFile>, WriteOne<WriteGifFile>},
    {ImageType::BMP, "BM", ReadOne<ReadBmpFile>, WriteOne<WriteBmpFile>},
    {ImageType::Unknown, "II\xBC", ReadOne<ReadJpegXrFile>, nullptr},
};

Format const* FormatOf(FileBytes const& file) {
  char start[4];
  std::string_view const found(start, file.read(0, start, sizeof start));
  for (Format const& format : kFormats) {
    if (found.substr(0, format.start.size()) == format.start) return &format;
  }
  return nullptr;
}

}  // namespace

ImageType TypeOfPictures(FileBytes const& file) {
  Format const* const format = FormatOf(file);
  return format ? format->type : ImageType::Unknown;
}

void ReadFilePictures(FileBytes const& file, TakeFilePicture const& take) {
  Format const* const format = FormatOf(file);
  if (!format) Fail(EngineError::CannotRead, "It is no image file of a known format.");
  format->read(file, take);
}

FilePicture ReadFilePicture(FileBytes const& file) {
  FilePicture first;
  ReadFilePictures(file, [&](FilePicture const& picture) {
    first = picture;
    return false;
  });
  return first;
}

void WriteFilePictures(ImageType type, NextPicture const& next, PictureFileOptions const& options, File& file) {
  for (Format const& format : kFormats) {
    if (format.type == type && format.write) return format.write(next, options, file);
  }
  Fail(EngineError::BadArgument);
}
