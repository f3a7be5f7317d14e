#include "engine/postscript/picture_program.h"

#include <algorithm>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/images/converted_rows.h"
#include "engine/images/image_codecs.h"
#include "engine/objects/image_data.h"
#include "engine/objects/object.h"

namespace {

class TextWriter : public Writer {
 public:
  explicit TextWriter(ProgramText& text) : text_(text) {}
  void Write(std::string_view bytes) override { text_.Add(bytes); }

 private:
  ProgramText& text_;
};

constexpr char const* kDeviceSpaces[] = {nullptr, "/DeviceGray", nullptr, "/DeviceRGB", "/DeviceCMYK"};

// All up to the data, which the operator reads from the program.
void Begin(ProgramText& text, PictureShape const& shape, bool isInterpolated, std::vector<Limits> const& decode,
           char const* operation) {
  text.Add("<</ImageType 1/Width ").Number(shape.width).Add("/Height ").Number(shape.height);
  text.Add("/BitsPerComponent ").Number(shape.bits).Add("/ImageMatrix[").Number(shape.width).Add("0 0 ");
  text.Number(-double(shape.height)).Add("0 ").Number(shape.height).Add("]");
  if (isInterpolated) text.Add("/Interpolate true");
  text.Add("/Decode[");
  for (Limits const& limits : decode) text.Number(limits.low).Number(limits.high);
  text.Add("]>>").Add(operation).Add("\n");
}

std::unique_ptr<Writer> DataOf(ProgramText& text) {
  return Encode("ASCII85Decode", {}, std::make_unique<TextWriter>(text));
}

void Finish(ProgramText& text, Writer& data) {
  data.Finish();
  text.Add("\n");
}

void AddRows(ProgramText& text, RowReader& rows, int level) {
  std::unique_ptr<Writer> const data = Encode(level < 3 ? "LZWDecode" : "FlateDecode", {}, DataOf(text));
  std::string row(rows.Shape().RowBytes(), '\0');
  while (rows.Next(reinterpret_cast<uint8_t*>(row.data()))) {
    EndIfCancelled(static_cast<int64_t>(row.size()) * 10);
    data->Write(row);
  }
  Finish(text, *data);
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
bool AddJpeg(ProgramText& text, Image const& image, Conversion const& conversion) {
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
  text.Add(kDeviceSpaces[components]).Add(" setcolorspace\n");
  if (!style.isProgressive && IsNull(transform) && Keeps(*conversion)) {
    std::vector<Limits> decode = image.decode;
    Begin(text, image.shape, image.isInterpolated, decode, "J");
    std::unique_ptr<Writer> const data = DataOf(text);
    data->Write(bytes);
    Finish(text, *data);
    return true;
  }
  style.isProgressive = false;
  std::unique_ptr<RowReader> const rows = ConvertRows(image, conversion);
  if (rows->Shape().bits != 8) return false;
  Begin(text, rows->Shape(), image.isInterpolated, std::vector<Limits>(components, {0, 1}), "J");
  std::unique_ptr<Writer> const data = DataOf(text);
  WriteJpeg(*rows, style, *data);
  Finish(text, *data);
  return true;
}

// One component: its samples stay, and a table says what they mean.
void AddWithTable(ProgramText& text, Image const& image, Conversion const& conversion, int level) {
  std::unique_ptr<RowReader> const rows = image.shape.bits > 8 ? ByteRows(image) : DecodedRows(image);
  PictureShape const& shape = rows->Shape();
  int const highest = (1 << shape.bits) - 1, outputs = conversion->Outputs();
  text.Add("[/Indexed").Add(kDeviceSpaces[outputs]).Add(" ").Number(highest).Add("<");
  constexpr char kDigits[] = "0123456789abcdef";
  std::string table;
  for (int sample = 0; sample <= highest; sample++) {
    auto const byte = static_cast<uint8_t>(image.space->IsIndexed() ? sample : sample * 255 / highest);
    uint8_t color[4] = {};
    conversion->Convert(&byte, color, 1);
    for (int k = 0; k < outputs; k++) table += kDigits[color[k] >> 4], table += kDigits[color[k] & 15];
    if (sample % 32 == 31) table += '\n';
  }
  text.Add(table).Add(">]setcolorspace\n");
  Begin(text, shape, image.isInterpolated, {{0, double(highest)}}, "I");
  AddRows(text, *rows, level);
}

}  // namespace

void AddPicture(ProgramText& text, Image const& image, ColorOutput const& colors, int level) {
  if (image.isStencil) {
    std::unique_ptr<RowReader> const rows = DecodedRows(image);
    Begin(text, rows->Shape(), image.isInterpolated, {{0, 1}}, "M");
    return AddRows(text, *rows, level);
  }
  Conversion const conversion = image.space->To(colors);
  if (AddJpeg(text, image, conversion)) return;
  if (image.shape.components == 1) return AddWithTable(text, image, conversion, level);
  AddPicture(text, ConvertRows(image, conversion), level);
}

void AddPicture(ProgramText& text, std::unique_ptr<RowReader> rows, int level) {
  PictureShape const& shape = rows->Shape();
  text.Add(kDeviceSpaces[shape.components]).Add(" setcolorspace\n");
  Begin(text, shape, false, std::vector<Limits>(shape.components, {0, 1}), "I");
  AddRows(text, *rows, level);
}
