// What image dictionaries say, and their samples.
#include "engine/images/image.h"

#include <sstream>

#include "engine/base/atom.h"
#include "engine/objects/object.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

std::string Stream(std::string const& entries, std::string const& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// "2x1x3x8 DeviceRGB", then what else is unusual, then the rows in hexadecimal digits.
std::string Told(Image const& image) {
  std::ostringstream text;
  PictureShape const& shape = image.shape;
  text << shape.width << 'x' << shape.height << 'x' << int(shape.components) << 'x' << int(shape.bits);
  text << ' ' << (image.space ? AtomText(image.space->Family()) : "stencil");
  for (Limits const& limits : image.decode) {
    if (limits.low != 0 || limits.high != 1) text << " [" << limits.low << ' ' << limits.high << ']';
  }
  for (Image::Key const& key : image.key) text << " key " << key.low << '-' << key.high;
  if (image.mask) text << " mask";
  if (image.softMask) text << " soft";
  std::unique_ptr<RowReader> const rows = image.Rows();
  std::vector<uint8_t> row(rows->Shape().RowBytes());
  while (rows->Next(row.data())) {
    text << ' ';
    for (uint8_t const byte : row) text << "0123456789abcdef"[byte >> 4] << "0123456789abcdef"[byte & 15];
  }
  return text.str();
}

TEST(Image, DictionariesSayWhatTheirSamplesMean) {
  struct {
    std::string entries, data, expected;
  } const cases[] = {
      {"/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB", "abcdef", "2x1x3x8 DeviceRGB 616263646566"},
      {"/Width 3/Height 2/BitsPerComponent 4/ColorSpace/DeviceGray/Decode[1 0]", "abcd",
       "3x2x1x4 DeviceGray [1 0] 6162 6364"},
      {"/Width 1/Height 1/ColorSpace/DeviceGray", "a", "1x1x1x8 DeviceGray 61"},  // no depth
      {"/Width 9/Height 1/ImageMask true/BitsPerComponent 8", "ab", "9x1x1x1 stencil 6162"},
      {"/Width 1/Height 3/BitsPerComponent 8/ColorSpace/DeviceGray", "a", "1x3x1x8 DeviceGray 61 ff ff"},  // cut short
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK", "a", "1x1x4x8 DeviceCMYK 61000000"},
      {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 1<000000ffffff>]/Mask[1 1]", "a",
       "4x1x1x2 Indexed [0 3] key 1-1 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Mask[1 1]", "abc", "1x1x3x8 DeviceRGB 616263"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 3 0 R", "a", "1x1x1x8 DeviceGray mask 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 3 0 R/SMask 3 0 R", "a",
       "1x1x1x8 DeviceGray soft 61"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/Own", "ab", "1x1x1x8 CalGray 61"},
      {"/W 2/H 1/BPC 8/CS/G/F/AHx", "6162>", "2x1x1x8 DeviceGray 6162"},
      {"/Width 0/Height 1/ColorSpace/DeviceGray", "a", ""},
      {"/Width 1/Height 1/BitsPerComponent 3/ColorSpace/DeviceGray", "a", ""},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/Pattern", "a", ""},
      {"/Width 2147483647/Height 1/BitsPerComponent 16/ColorSpace/DeviceCMYK", "a", ""},
  };
  for (auto const& [entries, data, expected] : cases) {
    SCOPED_TRACE(entries);
    auto const store = OpenPdf(MakePdf({"<</Type/Catalog/Image 2 0 R/Resources 4 0 R>>", Stream(entries, data),
                                        Stream("/Width 1/Height 1/ImageMask true", "a"),
                                        "<</ColorSpace<</Own[/CalGray<</WhitePoint[1 1 1]>>]>>>>"}));
    QorObj const image = store->FindByNumber(2), resources = store->FindByNumber(4);
    if (expected.empty()) {
      EXPECT_FAILS(BadObject, Image::Of(image, resources));
      continue;
    }
    EXPECT_EQ(expected, Told(Image::Of(image, resources)));
    EXPECT_EQ(expected, Told(Image::Of(GetStreamDictionary(image), data, resources)));
  }
}

}  // namespace
