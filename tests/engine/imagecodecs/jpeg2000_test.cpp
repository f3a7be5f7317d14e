#include "engine/imagecodecs/image_codecs.h"
#include "tests/engine/image_support.h"

namespace {

MadeRows Slopes(int components, int bits) {
  return {{61, 43, uint8_t(components), uint8_t(bits)}, [=](uint32_t x, uint32_t y, int component) {
            return ((component % 2 ? 250 - 3 * x : 20 + 4 * y) + uint32_t(component) * 10) << (bits - 8);
          }};
}

std::string Samples(int components, int bits) {
  return ReadSamples(std::make_unique<MadeRows>(Slopes(components, bits)));
}

std::string Packed(int components, int bits = 8, int quality = 100) {
  MadeRows rows = Slopes(components, bits);
  return WriteJpeg2000(rows, quality);
}

std::string Box(std::string const& name, std::string const& content) {
  return std::string("\0\0\0", 3) + char(content.size() + 8) + name + content;
}
std::string Bytes(std::initializer_list<int> bytes) { return {bytes.begin(), bytes.end()}; }

// The packed components, with other boxes around them.
std::string WithBoxes(std::string const& data, std::string const& boxes) {
  return Box("jP  ", "\r\n\x87\n") + Box("jp2h", boxes) + data.substr(data.find("jp2c") - 4);
}

}  // namespace

TEST(Jpeg2000, WhatIsWrittenIsReadAgain) {
  using Space = Jpeg2000::Space;
  for (auto const& [components, space] : {std::pair(1, Space::Gray), {3, Space::Rgb}, {4, Space::Cmyk}}) {
    for (int const bits : {8, 16}) {
      Jpeg2000 picture = ReadJpeg2000(Packed(components, bits));
      EXPECT_EQ(space, picture.space);
      EXPECT_EQ(bits, picture.rows->Shape().bits);
      EXPECT_FALSE(picture.alpha);
      EXPECT_TRUE(Samples(components, bits) == ReadSamples(std::move(picture.rows))) << components << ", " << bits;
    }
  }
  MadeRows rough({100, 100, 1, 8}, [](uint32_t x, uint32_t y, int) { return 100 + (x * x * 7 + y * y * 13) % 50; });
  std::string const good = WriteJpeg2000(rough, 80);
  EXPECT_LT(good.size(), 8000u);
  EXPECT_EQ(10000u, ReadSamples(ReadJpeg2000(good).rows).size());
}

TEST(Jpeg2000, BoxesSayWhatComponentsMean) {
  std::string const samples = Samples(1, 8);
  // Both entries of the palette have three colors; the channels take them from the last to the first.
  std::string const palette = Box("pclr", Bytes({0, 2, 3, 7, 7, 7, 1, 2, 3, 4, 5, 6})) +
                              Box("cmap", Bytes({0, 0, 1, 2, 0, 0, 1, 1, 0, 0, 1, 0}));
  std::string const indexed = ReadSamples(ReadJpeg2000(WithBoxes(Packed(1), palette), {2}).rows);
  ASSERT_EQ(samples.size() * 3, indexed.size());
  EXPECT_EQ("\x6\x5\x4", indexed.substr(0, 3));

  // Opacity comes first, and the colors from blue to red.
  std::string const colors = Box("colr", Bytes({1, 0, 0, 0, 0, 0, 16}));
  std::string const order =
      Box("cdef", Bytes({0, 4, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 3, 0, 2, 0, 0, 0, 2, 0, 3, 0, 0, 0, 1}));
  Jpeg2000 turned = ReadJpeg2000(WithBoxes(Packed(4), colors + order));
  std::string const four = Samples(4, 8), three = ReadSamples(std::move(turned.rows));
  EXPECT_EQ((std::string{four[3], four[2], four[1]}), three.substr(0, 3));
  ASSERT_TRUE(turned.alpha);
  EXPECT_EQ(four[0], ReadSamples(std::move(turned.alpha))[0]);

  // Luminance and color differences: neutral ones make grey.
  std::string const video = Box("colr", Bytes({1, 0, 0, 0, 0, 0, 18}));
  MadeRows gray({8, 8, 3, 8}, [](uint32_t, uint32_t, int component) { return component ? 128 : 77; });
  EXPECT_EQ(std::string(8 * 8 * 3, 77), ReadSamples(ReadJpeg2000(WithBoxes(WriteJpeg2000(gray, 100), video)).rows));
}

TEST(Jpeg2000, WithoutBoxesHasTheColorsOfItsImage) {
  std::string const data = Packed(4), bare = data.substr(data.find("\xFF\x4F"));
  EXPECT_EQ(4, ReadJpeg2000(bare).rows->Shape().components);
  Jpeg2000 picture = ReadJpeg2000(bare, {0, 3});
  EXPECT_EQ(3, picture.rows->Shape().components);
  ASSERT_TRUE(picture.alpha);
  EXPECT_EQ(Samples(4, 8)[3], ReadSamples(std::move(picture.alpha))[0]);

  std::string const gray = Packed(1), bareGray = gray.substr(gray.find("\xFF\x4F"));
  for (int const expected : {0, 1}) {
    Jpeg2000 const alone = ReadJpeg2000(bareGray, {0, expected});
    EXPECT_EQ(1, alone.rows->Shape().components);
    EXPECT_FALSE(alone.alpha);
  }
}

// The file's palette says nothing then, nor do fewer bits than a byte has make a larger index.
TEST(Jpeg2000, KeepsIndexesIntoThePaletteOfItsImage) {
  std::string const palette = Box("pclr", Bytes({0, 2, 3, 7, 7, 7, 1, 2, 3, 4, 5, 6})) +
                              Box("cmap", Bytes({0, 0, 1, 0, 0, 0, 1, 1, 0, 0, 1, 2}));
  std::string data = WithBoxes(Packed(1), palette);
  EXPECT_EQ(Samples(1, 8), ReadSamples(ReadJpeg2000(data, {2, 1, true}).rows));
  MadeRows rows({8, 8, 1, 8}, [](uint32_t, uint32_t, int) { return 128 + 3; });
  data = WriteJpeg2000(rows, 100);
  data[data.find("\xFF\x4F") + 42] = 4;  // 5 bits, so that their middle is 16
  EXPECT_EQ(std::string(64, 16 + 3), ReadSamples(ReadJpeg2000(data, {0, 1, true}).rows));
}

// The first component has 8 by 8 samples, and the others half as many in each direction: they are differences of
// colors.
TEST(Jpeg2000, SpreadsComponentsThatHaveFewerSamples) {
  constexpr char kData[] =
      "\xFF\x4F\xFF\x51\x00\x2F\x00\x00\x00\x00\x00\x08\x00\x00\x00\x08\x00\x00\x00\x00\x00\x00\x00\x00\x00"
      "\x00\x00\x08\x00\x00\x00\x08\x00\x00\x00\x00\x00\x00\x00\x00\x00\x03\x07\x01\x01\x07\x02\x02\x07\x02"
      "\x02\xFF\x52\x00\x0C\x00\x00\x00\x01\x00\x00\x04\x04\x00\x01\xFF\x5C\x00\x04\x40\x40\xFF\x90\x00\x0A"
      "\x00\x00\x00\x00\x00\x43\x00\x01\xFF\x93\xCF\xB4\x48\x14\x00\x5C\xA3\x65\x5D\xB0\x00\x03\x09\x08\xD5"
      "\x0A\x18\x48\x4B\xFF\x7F\xCF\xB4\x38\x1C\x46\xDA\x6A\x5B\x19\xD1\x01\x30\x8C\xD9\xF7\x41\xF4\xCF\xB4"
      "\x30\x11\x50\x54\x0A\x43\x1E\x65\xE7\x03\xA4\x38\xA7\xFF\xD9";
  std::string const samples = ReadSamples(ReadJpeg2000(std::string(kData, sizeof kData - 1)).rows);
  ASSERT_EQ(8u * 8 * 3, samples.size());
  for (int y = 0; y < 8; y++) {
    for (int x = 0; x < 8; x++) {
      int const blue = x < 4 ? -28 : -78, red = y < 4 ? -118 : -108;
      double const expected[] = {200 + 1.402 * red, 255, 200 + 1.772 * blue};
      for (int i = 0; i < 3; i++) EXPECT_NEAR(expected[i], uint8_t(samples[(y * 8 + x) * 3 + i]), 1) << x << ", " << y;
    }
  }
}

TEST(Jpeg2000, ComesOutSmallerWhenAsked) {
  auto const rows = ReadJpeg2000(Packed(3), {2}).rows;
  EXPECT_EQ(16u, rows->Shape().width);
  EXPECT_EQ(11u, rows->Shape().height);
}

TEST(Jpeg2000, ReadsDamagedPictures) {
  std::string const data = Packed(3), samples = Samples(3, 8);
  EXPECT_TRUE(samples == ReadSamples(ReadJpeg2000("junk" + data.substr(data.find("\xFF\x4F"))).rows));
  EXPECT_EQ(samples.size(), ReadSamples(ReadJpeg2000(data.substr(0, data.size() * 2 / 3)).rows).size());
  EXPECT_FAILS(Damaged, ReadJpeg2000("no picture"));
  EXPECT_FAILS(Damaged, ReadJpeg2000(data.substr(0, data.find("\xFF\x4F") + 20)));
}

TEST(Jpeg2000, FewBytesCannotClaimMuchMemory) {
  size_t const start = Packed(3).find("\xFF\x4F");
  for (size_t const place : {8, 24}) {  // a huge picture, and tiles of one sample each
    std::string data = Packed(3);
    data.replace(start + place, 8, std::string(place == 8 ? "\0\1\0\0\0\1\0\0" : "\0\0\0\1\0\0\0\1", 8));
    EXPECT_FAILS(MemoryLimit, ReadJpeg2000(data));
  }
}
