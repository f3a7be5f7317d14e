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
      return BigEndian(uint32_t(data.size())) + name + data + BigEndian(Crc32(name + data));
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

TEST(FilePicture, PngFilesAreNeverHalfAPictureWithoutAWord) {
  auto const file = [](uint32_t height, bool isInterlaced, uint8_t components) {  // the header of one, data of another
    uint8_t const kind = components == 4 ? 6 : 2;
    std::string const whole = Png{9, 10, 8, kind, components}.File(isInterlaced);
    return Png{9, height, 8, kind, components}.File(isInterlaced).substr(0, 33) + whole.substr(33);
  };
  for (bool const isInterlaced : {false, true}) {
    for (uint8_t const components : {3, 4}) {
      auto const stateOf = [&](uint32_t height) {
        FilePicture const picture = ReadFilePicture(file(height, isInterlaced, components));
        ReadSamples(picture.rows());
        return *picture.state;
      };
      EXPECT_EQ(PictureState::Sound, stateOf(10));
      EXPECT_EQ(PictureState::Damaged, stateOf(5));
      EXPECT_FAILS(Damaged, stateOf(11));
    }
  }
  // All rows are there, but not their checksum.
  std::string const cut = file(10, false, 3);
  EXPECT_EQ(PictureState::Damaged, *ReadFilePicture(cut.substr(0, cut.size() - 20)).state);
  EXPECT_FAILS(Damaged, ReadFilePicture(cut.substr(0, cut.size() - 40)));
}

TEST(FilePicture, PngProfilesOfAnySizeDoNotHideThePicture) {
  for (size_t const size : {100, 1 << 25}) {
    std::string const profile = std::string("a\0\0", 3) + Deflate(std::string(size, 'p'));
    std::string file = Png{1, 1, 8, 0, 1}.File(false);
    file.insert(file.find("IDAT") - 4, BigEndian(uint32_t(profile.size())) + "iCCP" + profile + "sums");
    EXPECT_EQ(size == 100 ? size : 0, ReadFilePicture(file).profile.size());
  }
}

// Of 13 x 9 points, as a file lays them out.
struct TiffLayout {
  PictureShape shape;
  uint32_t tileWidth, tileHeight;  // 0 wide: strips
  bool isInPlanes;

  std::string File() const {
    std::string entries, data("MM\0*\0\0\0\0", 8), places, sizes;
    auto const number = [](uint32_t value, int bytes) { return BigEndian(value).substr(4 - bytes); };
    uint32_t const width = tileWidth ? tileWidth : shape.width;
    int const planes = isInPlanes ? shape.components : 1;
    for (int plane = 0; plane < planes; plane++) {
      for (uint32_t y = 0; y < shape.height; y += tileHeight) {
        for (uint32_t x = 0; x < shape.width; x += width) {
          PictureShape tile{width, tileWidth ? tileHeight : std::min(tileHeight, shape.height - y), shape.components,
                            shape.bits};
          if (isInPlanes) tile.components = 1;
          std::string const samples =
              ReadSamples(std::make_unique<MadeRows>(tile, [=](uint32_t column, uint32_t row, int component) {
                return Png::SampleAt(x + column, y + row, plane + component);
              }));
          places += BigEndian(uint32_t(data.size()));
          sizes += BigEndian(uint32_t(samples.size()));
          data += samples;
        }
      }
    }
    auto const list = [&](std::string const& values) {  // where it stands, unless it is a single value
      if (values.size() == 4) return values;
      std::string const place = BigEndian(uint32_t(data.size()));
      data += values;
      return place;
    };
    int count = 0;
    auto const entry = [&](uint32_t tag, uint32_t valueCount, std::string const& value) {
      entries += number(tag, 2) + number(4, 2) + BigEndian(valueCount) + value;
      count++;
    };
    auto const pieces = uint32_t(places.size() / 4);
    std::string bits;
    for (int i = 0; i < shape.components; i++) bits += BigEndian(shape.bits);
    entry(256, 1, BigEndian(shape.width));
    entry(257, 1, BigEndian(shape.height));
    entry(258, shape.components, list(bits));
    entry(259, 1, BigEndian(1));
    entry(262, 1, BigEndian(shape.components == 1 ? 1 : 2));
    if (!tileWidth) entry(273, pieces, list(places));
    entry(277, 1, BigEndian(shape.components));
    if (!tileWidth) entry(278, 1, BigEndian(tileHeight));
    if (!tileWidth) entry(279, pieces, list(sizes));
    entry(284, 1, BigEndian(isInPlanes ? 2 : 1));
    if (tileWidth) {
      entry(322, 1, BigEndian(tileWidth));
      entry(323, 1, BigEndian(tileHeight));
      entry(324, pieces, list(places));
      entry(325, pieces, list(sizes));
    }
    data.replace(4, 4, BigEndian(uint32_t(data.size())));
    return data + number(count, 2) + entries + BigEndian(0);
  }
};

TEST(FilePicture, TiffRowsComeFromStripsTilesAndPlanes) {
  for (TiffLayout const& tiff : {TiffLayout{{13, 9, 3, 8}, 0, 4, false}, TiffLayout{{13, 9, 3, 8}, 0, 4, true},
                                 TiffLayout{{13, 9, 3, 8}, 16, 16, false}, TiffLayout{{37, 41, 3, 8}, 16, 16, true},
                                 TiffLayout{{37, 41, 3, 16}, 16, 32, false}, TiffLayout{{37, 41, 3, 16}, 32, 16, true},
                                 TiffLayout{{40, 41, 1, 1}, 16, 16, false}, TiffLayout{{37, 41, 1, 4}, 0, 7, false}}) {
    SCOPED_TRACE(std::to_string(tiff.shape.bits) + " bits, " + std::to_string(tiff.tileWidth) + " wide");
    EXPECT_EQ(ReadSamples(std::make_unique<MadeRows>(tiff.shape, &Png::SampleAt)),
              ReadSamples(ReadFilePicture(tiff.File()).rows()));
  }
}

std::string Text(PictureBytes const& bytes) { return {bytes.begin(), bytes.end()}; }

TEST(FilePicture, PlainOnesShowWhatFilesMean) {
  struct {
    char const* what;
    PictureShape shape;
    std::string row;
    std::function<void(FilePicture& picture)> describe;
    int mostBits;
    std::string colors, opacity;
  } const cases[] = {
      {"as it is", {2, 1, 3, 8}, "abcdef", [](auto&) {}, 16, "abcdef", ""},
      {"opacity", {2, 1, 4, 8}, "abcxdefy", [](auto& picture) { picture.hasOpacity = true; }, 16, "abcdef", "xy"},
      {"mixed with black",
       {2, 1, 2, 8},
       "\x40\x80\x40\xFF",
       [](auto& picture) { picture.hasOpacity = picture.isPremultiplied = true; },
       16,
       "\x80\x40",
       "\x80\xFF"},
      {"black that nobody sees",
       {2, 4, 2, 8},
       {0, 0, 0, 0, 'a', '\xFF', 'b', '\xFF', 0, 0, 0, '\x10', 'c', 0, 0, 0},
       [](auto& picture) { picture.hasOpacity = true; },
       16,
       {'a', 'b', 'a', 'b', 'a', 0, 'c', 0},
       {0, 0, '\xFF', '\xFF', 0, '\x10', 0, 0}},
      {"words", {2, 1, 1, 16}, "abcd", [](auto&) {}, 8, "ac", ""},
      {"inverted bits",
       {10, 1, 1, 1},
       "\xF0\x40",
       [](auto& picture) { picture.isInverted = true; },
       16,
       "\x0F\xBF",
       ""},
      {"palette",
       {3, 1, 1, 4},
       "\x10\x20",
       [](auto& picture) { picture.palette = "abcdef", picture.paletteOpacity = "x"; },
       16,
       {'d', 'e', 'f', 'a', 'b', 'c', 0, 0, 0},
       "\xFFx\xFF"},
      {"palette and opacity",
       {2, 1, 2, 8},
       {1, 'x', 0, 'y'},
       [](auto& picture) { picture.palette = "abcdef", picture.hasOpacity = true; },
       16,
       "defabc",
       "xy"},
      {"key",
       {2, 1, 3, 8},
       "abcabd",
       [](auto& picture) {
         picture.key = {'a', 'b', 'c'};
       },
       16,
       "abcabd",
       {0, '\xFF'}},
      {"key of small samples",
       {4, 1, 1, 2},
       "\x1B",
       [](auto& picture) { picture.key = {2}; },
       16,
       "\x1B",
       {'\xFF', '\xFF', 0, '\xFF'}},
      {"light",
       {3, 1, 1, 8},
       {0, '\x36', '\xFF'},
       [](auto& picture) { picture.gamma = 1; },
       16,
       {0, '\x7E', '\xFF'},
       ""},
  };
  for (auto const& test : cases) {
    FilePicture picture;
    picture.shape = test.shape;
    picture.rows = [&] { return RowsOf(ReadCopy(test.row), test.shape); };
    test.describe(picture);
    PlainPicture const plain = ReadPlain(picture, test.mostBits);
    EXPECT_EQ(test.colors, Text(plain.colors)) << test.what;
    EXPECT_EQ(test.opacity, Text(plain.opacity)) << test.what;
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
  std::string jpeg = BytesOnDisk(CORPUS "/jpeg-baseline.jpg");
  jpeg.replace(jpeg.find("\xFF\xC0") + 5, 4, "\xFF\xDC\xFF\xDC");
  EXPECT_FAILS(Damaged, ReadFilePicture(jpeg));

  std::string file = Png{8, 8, 8, 6, 4}.File(true);
  file.replace(16, 8, BigEndian(1 << 20) + BigEndian(1 << 20));
  EXPECT_FAILS(Damaged, ReadSamples(ReadFilePicture(file).rows()));

  std::string photo = BytesOnDisk(TEST_DATA "/jpegxr/rgba.jxr");
  size_t const size = photo.find("WMPHOTO") + 12;  // each side, less 1
  photo.replace(size, 4, "\xFF\xFF\xFF\xFF");
  EXPECT_FAILS(Damaged, ReadSamples(ReadFilePicture(photo).rows()));
}

}  // namespace
