#include "engine/postscript/picture_program.h"

#include <algorithm>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/codecs/filters.h"
#include "engine/color/profiles.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/converted_rows.h"
#include "engine/images/new_image.h"
#include "engine/images/opacity.h"
#include "engine/objects/image_data.h"
#include "engine/objects/object.h"

namespace {

constexpr char const* kDeviceSpaces[] = {nullptr, "/DeviceGray", nullptr, "/DeviceRGB", "/DeviceCMYK"};

// What the operator is to know. The matrix leads from where the picture lies to its pixels.
std::string Describe(PictureShape const& shape, std::string_view matrix, bool isInterpolated,
                     std::vector<Limits> const& decode) {
  ProgramText text;
  text.Add("<</ImageType 1/Width ").Number(shape.width).Add("/Height ").Number(shape.height);
  text.Add("/BitsPerComponent ").Number(shape.bits).Add("/ImageMatrix[").Add(matrix).Add("]");
  if (isInterpolated) text.Add("/Interpolate true");
  text.Add("/Decode[");
  for (Limits const& limits : decode) text.Number(limits.low).Number(limits.high);
  return text.Add("]>>").Take();
}

std::string Describe(PictureShape const& shape, bool isInterpolated, std::vector<Limits> const& decode) {
  ProgramText matrix;
  matrix.Number(shape.width).Add("0 0 -").Number(shape.height).Add("0 ").Number(shape.height);
  return Describe(shape, matrix.Text(), isInterpolated, decode);
}

// Printers know no samples of 16 bits.
class UpperBytes : public RowReader {
 public:
  explicit UpperBytes(std::unique_ptr<RowReader> words)
      : RowReader(words->Shape()), words_(std::move(words)), row_(shape_.RowBytes()) {
    shape_.bits = 8;
  }
  bool Next(uint8_t* row) override {
    if (!words_->Next(row_.data())) return false;
    for (size_t i = 0; i < row_.size(); i += 2) *row++ = row_[i];
    return true;
  }

 private:
  std::unique_ptr<RowReader> const words_;
  std::vector<uint8_t> row_;
};

// Scans are smallest as fax data.
std::string FaxOf(std::string_view samples, PictureShape const& shape) {
  FaxParameters parameters;
  parameters.k = -1;
  parameters.columns = shape.width;
  TextWriter data;
  WriteFax(*RowsOf(std::make_unique<ViewReader>(samples), shape), parameters, data);
  return std::move(data.text);
}

// The whole picture, for an operator that has others for fax data and for predicted rows.
void AddSamples(ProgramText& text, RowReader& rows, bool isInterpolated, std::vector<Limits> const& decode,
                std::string const& operation, Dialect const& dialect) {
  PictureShape const& shape = rows.Shape();
  std::string row(shape.RowBytes(), '\0');
  auto const next = [&] {
    EndIfCancelled(static_cast<int64_t>(row.size()) * 10);
    return rows.Next(reinterpret_cast<uint8_t*>(row.data()));
  };
  bool const isPredicted = dialect.level >= 3 && shape.components > 1;
  FilterParameters const prediction = isPredicted ? RowPrediction(shape) : FilterParameters();
  ProgramText packed;
  constexpr uint64_t kMostAtOnce = 1 << 26;  // which takes half the time
  if (shape.RowBytes() * shape.height <= kMostAtOnce) {
    std::string samples;
    while (next()) samples += row;
    packed.Add(Pack(samples, dialect, prediction));
    std::string const fax = shape.components == 1 && shape.bits == 1 ? FaxOf(samples, shape) : "";
    if (!fax.empty() && fax.size() < packed.Text().size()) {
      return AddData(text, Describe(shape, isInterpolated, decode), operation + "F", fax, dialect);
    }
  } else {
    std::unique_ptr<Writer> const data = PackTo(packed, dialect, prediction);
    while (next()) data->Write(row);
    data->Finish();
  }
  AddData(text, Describe(shape, isInterpolated, decode), operation + (isPredicted ? "P" : ""), packed.Text(), dialect);
}

// Whether the conversion leaves colors as they are, for the eye.
bool Keeps(ColorConversion const& conversion) {
  int const count = conversion.Inputs();
  if (count != conversion.Outputs()) return false;
  constexpr int kTolerance = 3;
  for (int corner = 0; corner < 1 << count; corner++) {
    for (int const level : {85, 170, 255}) {
      uint8_t color[4] = {}, result[4] = {};
      for (int k = 0; k < count; k++) color[k] = static_cast<uint8_t>(corner >> k & 1 ? level : level / 3);
      conversion.Convert(color, result, 1);
      for (int k = 0; k < count; k++) {
        if (std::abs(color[k] - result[k]) > kTolerance) return false;
      }
    }
  }
  return true;
}

// JPEG data stay what they are, or are packed again as well as they were. False for those that cannot.
bool AddJpeg(ProgramText& text, Image const& image, ProgramColors::Target const& target, Dialect const& dialect) {
  Conversion const& conversion = target.conversion;
  int const components = image.shape.components;
  if (image.filter != ImageFilter::Dct || components != conversion->Outputs() || image.space->IsIndexed()) return false;
  auto const open = [&] {
    return IsNull(image.dictionary) || !image.inlineData.empty() ? ImageData() : OpenImageData(image.dictionary);
  };
  ImageData source = open();
  if (!source.reader) return false;
  QorObj const transform = GetEntry(source.parameters, Names::ColorTransform);
  JpegStyle style = ReadJpegStyle(std::move(source.reader), IsNull(transform) ? -1 : GetInteger(transform));
  std::string const bytes = ReadAll(*open().reader);
  if (image.shape.bits != 8 || style.components.size() != size_t(components)) return false;
  text.Add(target.space).Add(" setcolorspace\n");
  if (!style.isProgressive && IsNull(transform) && Keeps(*conversion)) {
    AddData(text, Describe(image.shape, image.isInterpolated, image.decode), "J", bytes, dialect);
    return true;
  }
  style.isProgressive = false;
  std::unique_ptr<RowReader> const rows = ConvertRows(image, conversion);
  if (rows->Shape().bits != 8) return false;
  std::string const words = Describe(rows->Shape(), image.isInterpolated, std::vector<Limits>(components, {0, 1}));
  TextWriter data;
  WriteJpeg(*rows, style, data);
  AddData(text, words, "J", data.text, dialect);
  return true;
}

// One component: its samples stay, and a table says what they mean.
void AddWithTable(ProgramText& text, Image const& image, ProgramColors::Target const& target, Dialect const& dialect) {
  std::unique_ptr<RowReader> const rows = image.shape.bits > 8 ? ByteRows(image) : DecodedRows(image);
  PictureShape const& shape = rows->Shape();
  int const highest = (1 << shape.bits) - 1, outputs = target.conversion->Outputs();
  std::string table;
  for (int sample = 0; sample <= highest; sample++) {
    auto const byte = static_cast<uint8_t>(image.space->IsIndexed() ? sample : sample * 255 / highest);
    uint8_t color[ColorSpace::kMostComponents] = {};
    target.conversion->Convert(&byte, color, 1);
    table.append(reinterpret_cast<char const*>(color), outputs);
  }
  text.Add("[/Indexed").Add(target.space).Add(" ").Number(highest).Hex(table).Add("]setcolorspace\n");
  AddSamples(text, *rows, image.isInterpolated, {{0, double(highest)}}, "I", dialect);
}

}  // namespace

std::string StencilProcedure(Image const& image) {
  std::unique_ptr<RowReader> const rows = DecodedRows(image);
  PictureShape const& shape = rows->Shape();
  constexpr uint64_t kMostBytes = 4096;
  if (uint64_t{shape.RowBytes()} * shape.height > kMostBytes) return {};
  std::string bits, row(shape.RowBytes(), '\0');
  while (rows->Next(reinterpret_cast<uint8_t*>(row.data()))) bits += row;
  if (bits.empty()) return {};
  double const width = shape.width, height = shape.height;
  ProgramText text;
  text.Add("{mark{").Number(width).Number(height).Add("false").Array({width, 0, 0, -height, 0, height}).Add("{<~");
  text.Add(Encode("ASCII85Decode", {}, bits)).Add("}imagemask}stopped cleartomark}");
  return text.Take();
}

void AddPicture(ProgramText& text, Image const& image, ProgramColors::Target const& target, Dialect const& dialect) {
  if (image.isStencil) {
    std::unique_ptr<RowReader> const rows = DecodedRows(image);
    return AddSamples(text, *rows, image.isInterpolated, {{0, 1}}, "M", dialect);
  }
  if (std::unique_ptr<RowReader> const hidden = dialect.level >= 3 && IsCut(image) ? HiddenRows(image) : nullptr) {
    AddSamples(text, *hidden, false, {{0, 1}}, "V", dialect);
  }
  if (AddJpeg(text, image, target, dialect)) return;
  if (image.shape.components == 1) return AddWithTable(text, image, target, dialect);
  text.Add(target.space).Add(" setcolorspace\n");
  std::unique_ptr<RowReader> rows = ConvertRows(image, target.conversion);
  if (rows->Shape().bits == 16) rows = std::make_unique<UpperBytes>(std::move(rows));
  AddSamples(text, *rows, image.isInterpolated, std::vector<Limits>(rows->Shape().components), "I", dialect);
}

void AddPicture(ProgramText& text, std::unique_ptr<RowReader> rows, Dialect const& dialect) {
  text.Add(kDeviceSpaces[rows->Shape().components]).Add(" setcolorspace\n");
  AddSamples(text, *rows, false, std::vector<Limits>(rows->Shape().components), "I", dialect);
}

// ---- Parts of pictures ----------------------------------------------------------------------------------------------

namespace {

constexpr size_t kMostBoxes = 1000;  // printers take only so much of a clip

// Rectangles that cover the pixels of which `isPainted(x, y)` is true, but no more than one too many. Rows that are the
// same share theirs.
template <class IsPainted>
std::vector<PixelBox> CoverPixels(PixelBox const& part, IsPainted&& isPainted, size_t most = SIZE_MAX) {
  std::vector<PixelBox> boxes;
  size_t before = 0;  // where those of the row before begin
  for (int y = part.top; y < part.bottom && boxes.size() <= most; y++) {
    size_t const first = boxes.size();
    for (int x = part.left; x < part.right; x++) {
      if (!isPainted(x, y)) continue;
      int const left = x;
      while (x < part.right && isPainted(x, y)) x++;
      boxes.push_back({left, y, x, y + 1});
    }
    auto const goesOn = [](PixelBox const& upper, PixelBox const& lower) {
      return upper.left == lower.left && upper.right == lower.right && upper.bottom == lower.top;
    };
    if (first > before &&
        std::equal(&boxes[before], boxes.data() + first, boxes.data() + first, boxes.data() + boxes.size(), goesOn)) {
      for (size_t i = before; i < first; i++) boxes[i].bottom++;
      boxes.resize(first);
    } else {
      before = first;
    }
  }
  return boxes;
}

// In the space of the pixels, whose rows run down.
void ClipTo(std::vector<PixelBox> const& boxes, ProgramText& text) {
  text.Add("Z\n");
  for (PixelBox const& box : boxes) {
    text.Number(box.left).Number(box.top).Number(box.Width()).Number(box.Height()).Add("R\n");
  }
  text.Add("W ");
}

}  // namespace

bool CutPicture(ProgramText& text, Image const& image) {
  constexpr uint64_t kMostBytes = 1 << 23;
  std::unique_ptr<RowReader> const mask = HiddenRows(image);
  if (!mask) return true;
  PictureShape const& shape = mask->Shape();
  uint64_t const rowBytes = shape.RowBytes();
  if (rowBytes * shape.height > kMostBytes) return false;
  std::vector<uint8_t> hidden(rowBytes * shape.height);
  for (uint32_t y = 0; y < shape.height && mask->Next(&hidden[y * rowBytes]); y++) EndIfCancelled(shape.width);
  int const width = static_cast<int>(shape.width), height = static_cast<int>(shape.height);
  std::vector<PixelBox> boxes = CoverPixels(
      {0, 0, width, height}, [&](int x, int y) { return !(hidden[y * rowBytes + x / 8] & 0x80 >> x % 8); }, kMostBoxes);
  if (boxes.size() > kMostBoxes) return false;
  // Beside the picture: programs that make PDF files of it take an empty clip for none.
  if (boxes.empty()) boxes.push_back({-2 * width, 0, -width, height});
  ClipTo(boxes, text.Array({1.0 / width, 0, 0, -1.0 / height, 0, 1}).Add("concat\n"));
  text.Array({double(width), 0, 0, -double(height), 0, double(height)}).Add("concat\n");
  return true;
}

Path PathOfStencil(Image const& image) {
  constexpr uint64_t kMostPixels = 1 << 26;
  std::unique_ptr<RowReader> const rows = DecodedRows(image);
  PictureShape const& shape = rows->Shape();
  if (uint64_t{shape.width} * shape.height > kMostPixels) Fail(EngineError::MemoryLimit);
  Path path;
  std::vector<uint8_t> row(shape.RowBytes());
  for (uint32_t y = 0; y < shape.height && rows->Next(row.data()); y++) {
    EndIfCancelled(shape.width);
    PixelBox const line{0, int(y), int(shape.width), int(y) + 1};
    for (PixelBox const &box : CoverPixels(line, [&](int x, int) { return !(row[x / 8] & 0x80 >> x % 8); })) {
      path.Rectangle(double(box.left) / shape.width, 1 - double(box.bottom) / shape.height,
                     double(box.Width()) / shape.width, 1.0 / shape.height);
    }
  }
  return path;
}

namespace {

// Gives what is not painted the color beside it: a little of that is seen at the edges of clips, and in JPEG data.
void SpreadColors(PictureShape const& shape, std::vector<uint8_t> isKnown, std::string& samples) {
  auto const count = static_cast<ptrdiff_t>(isKnown.size());
  ptrdiff_t const width = shape.width, components = shape.components;
  uint8_t round = 0;  // that gave a pixel its color
  auto const take = [&](ptrdiff_t pixel, ptrdiff_t other) {
    if (isKnown[pixel] || other < 0 || other >= count || !isKnown[other] || isKnown[other] == round) return;
    std::copy_n(&samples[other * components], components, &samples[pixel * components]);
    isKnown[pixel] = round ? round : 255;
  };
  // What is near gets the color of the very next pixel, and not one that has come along a row.
  constexpr int kNear = 4;
  for (uint8_t& known : isKnown) known = known ? 255 : 0;
  for (round = 1; round <= kNear; round++) {
    for (ptrdiff_t i = 0; i < count; i++) {
      if (isKnown[i]) continue;
      take(i, i % width ? i - 1 : -1), take(i, (i + 1) % width ? i + 1 : -1), take(i, i - width), take(i, i + width);
    }
  }
  round = 0;
  for (ptrdiff_t i = 0; i < count; i++) take(i, i % width ? i - 1 : -1), take(i, i - width);
  for (ptrdiff_t i = count; i-- > 0;) take(i, (i + 1) % width ? i + 1 : -1), take(i, i + width);
}

std::string JpegOf(std::string_view samples, PictureShape const& shape) {
  constexpr int kQuality = 95;
  TextWriter data;
  WriteJpeg(*RowsOf(std::make_unique<ViewReader>(samples), shape), kQuality, data);
  return std::move(data.text);
}

}  // namespace

void AddPicture(ProgramText& text, DrawnThing const& drawn, Conversion const& conversion, Dialect const& dialect) {
  int const width = static_cast<int>(drawn.shape.width), height = static_cast<int>(drawn.shape.height);
  size_t const count = size_t(width) * height;
  std::string_view bytes = drawn.pixels;
  std::string converted;
  PictureShape shape = drawn.shape;
  if (conversion) {
    shape.components = static_cast<uint8_t>(conversion->Outputs());
    converted.resize(count * shape.components);
    conversion->Convert(reinterpret_cast<uint8_t const*>(bytes.data()), reinterpret_cast<uint8_t*>(converted.data()),
                        count);
    bytes = converted;
  }
  std::string const space = kDeviceSpaces[shape.components] + std::string(" setcolorspace\n");
  std::vector<Limits> const decode(shape.components, {0, 1});
  auto const isPainted = [&](int x, int y) { return drawn.opacity[size_t(y) * width + x] != 0; };

  if (dialect.level >= 3) {
    PictureShape const stencil{shape.width, shape.height, 1, 1};
    std::string hidden(stencil.RowBytes() * height, '\0');
    for (size_t i = 0; i < count; i++) {
      if (!drawn.opacity[i]) hidden[i / width * stencil.RowBytes() + i % width / 8] |= 0x80 >> i % width % 8;
    }
    if (hidden.find_first_not_of('\0') != std::string::npos) {
      AddSamples(text, *RowsOf(std::make_unique<ViewReader>(hidden), stencil), false, {{0, 1}}, "V", dialect);
    }
    return AddSamples(text.Add(space), *RowsOf(std::make_unique<ViewReader>(bytes), shape), false, decode, "I",
                      dialect);
  }

  if (!conversion) converted = drawn.pixels;
  SpreadColors(shape, drawn.opacity, converted);
  bytes = converted;
  text.Array(Matrix{1.0 / width, 0, 0, -1.0 / height, 0, 1}).Add("concat").Add(space);
  bool const isSimple = CoverPixels({0, 0, width, height}, isPainted, kMostBoxes).size() <= kMostBoxes;
  int const rows = isSimple ? height : 64;
  for (int top = 0; top < height; top += rows) {
    PixelBox const band{0, top, width, std::min(height, top + rows)};
    std::vector<PixelBox> const boxes = CoverPixels(band, isPainted);
    if (boxes.empty()) continue;
    ClipTo(boxes, text.Add("q "));
    shape.height = band.Height();
    std::string_view const part = bytes.substr(shape.RowBytes() * top, shape.RowBytes() * shape.height);
    std::string const words = Describe(shape, "1 0 0 1 0 " + std::to_string(-top), false, decode);
    std::string const packed = Pack(part, dialect), photograph = drawn.isSmooth ? JpegOf(part, shape) : packed;
    bool const isSmaller = photograph.size() < packed.size();
    AddData(text, words, isSmaller ? "J" : "I", isSmaller ? photograph : packed, dialect);
    text.Add("Q\n");
  }
}
