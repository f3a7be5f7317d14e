// Pictures as files have them.
#include "engine/imagecodecs/file_picture.h"

#include <cmath>

#include "engine/base/file.h"
#include "engine/codecs/filters.h"
#include "tests/engine/image_support.h"

namespace {

std::string BigEndian(uint32_t number) {
  return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

struct Png {
  uint32_t width, height;
  uint8_t bits, kind, components;

  static uint32_t SampleAt(uint32_t x, uint32_t y, int component) { return x * 37 + y * 11 + component * 5 + x * y; }

  std::string Rows(uint32_t x, uint32_t y, uint32_t stepX, uint32_t stepY) const {
    std::string rows;
    if (x >= width) return rows;
    MadeRows made(
        {(width - x + stepX - 1) / stepX, (height - std::min(y, height) + stepY - 1) / stepY, components, bits},
        [=](uint32_t column, uint32_t row, int component) {
          return SampleAt(x + column * stepX, y + row * stepY, component);
        });
    std::vector<uint8_t> row(made.Shape().RowBytes());
    while (made.Next(row.data())) rows += '\0' + std::string(row.begin(), row.end());
    return rows;
  }

  std::string File(bool isInterlaced) const {
    auto const chunk = [](std::string const& name, std::string const& data) {
      return BigEndian(uint32_t(data.size())) + name + data + "sums";
    };
    std::string data = isInterlaced ? Rows(0, 0, 8, 8) + Rows(4, 0, 8, 8) + Rows(0, 4, 4, 8) + Rows(2, 0, 4, 4) +
                                          Rows(0, 2, 2, 4) + Rows(1, 0, 2, 2) + Rows(0, 1, 1, 2)
                                    : Rows(0, 0, 1, 1);
    return "\x89PNG\r\n\x1A\n" +
           chunk("IHDR",
                 BigEndian(width) + BigEndian(height) + std::string{char(bits), char(kind), 0, 0, char(isInterlaced)}) +
           chunk("IDAT", Deflate(data)) + chunk("IEND", "");
  }
};

TEST(FilePicture, PngRowsComeInOrder) {
  for (Png const& png : {Png{1, 1, 1, 0, 1}, Png{5, 3, 8, 2, 3}, Png{13, 9, 1, 0, 1}, Png{9, 17, 4, 0, 1},
                         Png{3, 12, 16, 0, 1}, Png{10, 10, 8, 6, 4}}) {
    SCOPED_TRACE(std::to_string(png.width) + " by " + std::to_string(png.height));
    std::string const expected = ReadSamples(
        std::make_unique<MadeRows>(PictureShape{png.width, png.height, png.components, png.bits}, &Png::SampleAt));
    for (bool const isInterlaced : {false, true}) {
      FilePicture const picture = ReadFilePicture(png.File(isInterlaced));
      EXPECT_EQ(expected, ReadSamples(picture.rows())) << isInterlaced;
      if (!picture.hasOpacity) continue;
      std::string const colors = ReadSamples(picture.ColorRows()), opacity = ReadSamples(picture.OpacityRows());
      EXPECT_EQ(expected.substr(4, 4), colors.substr(3, 3) + opacity[1]);
    }
  }
}

TEST(FilePicture, HdPhotoLooksAsItWasPacked) {
  // From 0 to 255: slopes, and squares with sharp sides.
  auto const pattern = [](uint32_t x, uint32_t y, int component) {
    return 10 + 2 * x + 2 * y + 15 * component + (x / 8 + y / 8) % 2 * 30;
  };
  auto const fromLight = [&](uint32_t x, uint32_t y, int component) {
    double const light = pattern(x, y, component) / 255.0;
    return static_cast<uint32_t>(65535 *
                                 (light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055));
  };
  struct {
    std::string file;
    PictureShape shape;
    MadeRows::Sample sample;
    int tolerance;  // 0: packed without loss
  } const cases[] = {
      {"rgb-tiles", {40, 35, 3, 8}, pattern, 0},
      {"rgb-444", {40, 35, 3, 8}, pattern, 12},
      {"rgb-422", {40, 35, 3, 8}, pattern, 12},
      {"rgb-420", {40, 35, 3, 8}, pattern, 12},
      {"rgb-quantizers", {40, 35, 3, 8}, pattern, 12},  // each macroblock names its own
      {"rgba", {40, 35, 4, 8}, pattern, 0},
      {"rgba-apart", {40, 35, 4, 8}, pattern, 0},
      {"cmyka", {40, 35, 5, 8}, pattern, 0},
      {"gray-16", {40, 35, 1, 16}, [&](auto... at) { return pattern(at...) * 257; }, 0},
      {"rgb-half", {40, 35, 3, 16}, fromLight, 0},
      {"black-is-1", {40, 35, 1, 1}, [&](auto... at) { return pattern(at...) <= 128; }, 0},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.file);
    FilePicture const picture = ReadFilePicture(BytesOnDisk(TEST_DATA "/jpegxr/" + test.file + ".jxr"));
    EXPECT_EQ(test.tolerance > 0, picture.isLossy);
    std::string expected = ReadSamples(std::make_unique<MadeRows>(test.shape, test.sample));
    std::string samples = ReadSamples(picture.rows());
    if (test.file == "rgb-half") {  // has 11 bits
      for (size_t i = 1; i < samples.size() && i < expected.size(); i += 2) samples[i] = expected[i] = 0;
      EXPECT_GE(1, GreatestDifference(expected, samples));
    } else {
      EXPECT_GE(test.tolerance, GreatestDifference(expected, samples));
    }
  }
}

TEST(FilePicture, TinyFilesCannotClaimToBeHuge) {
  std::string file = Png{8, 8, 8, 6, 4}.File(true);
  file.replace(16, 8, BigEndian(1 << 20) + BigEndian(1 << 20));
  EXPECT_FAILS(Damaged, ReadSamples(ReadFilePicture(file).rows()));

  std::string photo = BytesOnDisk(TEST_DATA "/jpegxr/rgba.jxr");
  size_t const size = photo.find("WMPHOTO") + 12;  // each side, less 1
  photo.replace(size, 4, "\xFF\xFF\xFF\xFF");
  EXPECT_FAILS(Damaged, ReadSamples(ReadFilePicture(photo).rows()));
}

}  // namespace
