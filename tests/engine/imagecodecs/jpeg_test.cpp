#include "engine/imagecodecs/image_codecs.h"
#include "tests/engine/image_support.h"

namespace {

constexpr uint32_t kWidth = 75, kHeight = 41;

MadeRows Slopes(int components) {
  return {{kWidth, kHeight, uint8_t(components), 8}, [](uint32_t x, uint32_t y, int component) {
            return component % 2 ? 250 - 3 * x : 20 + 4 * y + component * 10;
          }};
}

std::string Samples(int components) { return ReadSamples(std::make_unique<MadeRows>(Slopes(components))); }

std::string Jpeg(int components, int quality = 95) {
  std::string data;
  Collector target(data);
  MadeRows rows = Slopes(components);
  WriteJpeg(rows, quality, target);
  return data;
}

std::string Read(std::string const& data, JpegOptions const& options = {}) {
  return ReadSamples(ReadJpeg(std::make_unique<SlowReader>(data, 1000), options));
}

size_t FrameOf(std::string const& data) { return data.find("\xFF\xC0"); }
void PutHeight(std::string& data, uint32_t height) {
  data[FrameOf(data) + 5] = char(height >> 8);
  data[FrameOf(data) + 6] = char(height);
}

}  // namespace

TEST(Jpeg, WhatIsWrittenIsReadAgain) {
  for (int const components : {1, 3, 4}) {
    EXPECT_LE(GreatestDifference(Samples(components), Read(Jpeg(components))), 4) << components;
  }
  MadeRows twoColors({8, 8, 2, 8}, [](auto...) { return 0; });
  std::string data;
  Collector target(data);
  EXPECT_FAILS(BadArgument, WriteJpeg(twoColors, 75, target));
}

TEST(Jpeg, ComesOutSmallerWhenAsked) {
  std::string const data = Jpeg(3);
  for (int const shrink : {1, 2, 3, 9}) {
    JpegOptions options;
    options.shrink = shrink;
    auto const rows = ReadJpeg(ReadCopy(data), options);
    uint32_t const part = 1u << std::min(shrink, 3);
    EXPECT_EQ((kWidth + part - 1) / part, rows->Shape().width);
    EXPECT_EQ((kHeight + part - 1) / part, rows->Shape().height);
  }
}

TEST(Jpeg, ShowsTheSameInFewerBytes) {
  for (int const components : {1, 3, 4}) {
    std::string const data = Jpeg(components), repacked = RepackJpeg(data);
    EXPECT_LT(repacked.size(), data.size());
    EXPECT_EQ(Read(data), Read(repacked));
  }
  EXPECT_FAILS(Damaged, RepackJpeg(Jpeg(3).substr(0, 700)));
}

TEST(Jpeg, ShowsWhetherAllOfItIsThere) {
  auto const progressive = [](std::string const& data) { return RepackJpeg(data); };
  for (int const components : {1, 3, 4}) {
    std::string const data = Jpeg(components), end = "\xFF\xD9";
    for (std::string const& whole : {data, progressive(data)}) {
      SCOPED_TRACE(std::to_string(components) + (whole == data ? "" : " in several scans"));
      std::string const rows = whole.substr(0, whole.size() - 2);
      EXPECT_EQ(PictureState::Sound, CheckJpeg(whole));
      EXPECT_EQ(PictureState::Sound, CheckJpeg(rows));
      EXPECT_EQ(PictureState::Odd, CheckJpeg(rows + std::string(12, '\0') + end));
      EXPECT_EQ(PictureState::Damaged, CheckJpeg(whole.substr(0, whole.size() * 3 / 4) + end));
    }
    for (uint32_t const height : {kHeight / 2, kHeight * 2}) {
      std::string other = data;
      PutHeight(other, height);
      EXPECT_EQ(PictureState::Damaged, CheckJpeg(other)) << height;
    }
    std::string noise = data;
    std::fill_n(noise.begin() + ptrdiff_t(noise.size()) - 400, 200, 'x');
    EXPECT_EQ(PictureState::Damaged, CheckJpeg(noise));
  }
}

TEST(Jpeg, TheDataKnowTheirColorsBetterThanTheImage) {
  std::string const inks = Jpeg(4);  // says that it is transformed
  std::string plain = Jpeg(3);
  std::string const colors = Read(plain);
  JpegOptions never;
  never.colorTransform = 0;
  EXPECT_EQ(Read(inks), Read(inks, never));
  EXPECT_NE(colors, Read(plain, never));
}

TEST(Jpeg, ReadsDamagedPictures) {
  std::string const sound = Jpeg(3), samples = Read(sound);
  EXPECT_EQ(samples, Read("\r\njunk\xFF" + sound + "more junk"));

  std::string const cut = Read(sound.substr(0, sound.size() * 2 / 3));
  EXPECT_EQ(samples.size(), cut.size());
  EXPECT_EQ(samples.substr(0, samples.size() / 3), cut.substr(0, samples.size() / 3));

  std::string late = sound;  // its height comes after the picture
  PutHeight(late, 0);
  EXPECT_FAILS(Damaged, Read(late));
  late.insert(late.size() - 2, std::string("\xFF\xDC\x00\x04\x00", 5) + char(kHeight));
  EXPECT_EQ(samples, Read(late));

  EXPECT_FAILS(Damaged, Read(""));
  EXPECT_FAILS(Damaged, Read("no picture"));
  EXPECT_FAILS(Damaged, Read(sound.substr(0, 100)));
}

TEST(Jpeg, ErrorsOfItsDataArriveUnchanged) {
  struct Broken : Reader {
    explicit Broken(std::string data) : start(std::move(data)) {}
    size_t Read(char* buffer, size_t) override {
      if (start.empty()) Fail(EngineError::Cancelled);
      size_t const count = start.copy(buffer, start.size());
      start.clear();
      return count;
    }
    std::string start;
  };
  std::string const data = Jpeg(3);
  for (size_t const size : {0, 100, int(data.size()) - 100}) {
    EXPECT_FAILS(Cancelled, ReadSamples(ReadJpeg(std::make_unique<Broken>(data.substr(0, size)))));
  }
}

// Progressive pictures are kept as a whole until the last scan has been read.
TEST(Jpeg, FewBytesCannotClaimMuchMemory) {
  std::string data = Jpeg(1);
  data[FrameOf(data) + 1] = '\xC2';
  data = data.substr(0, data.find("\xFF\xDA"));
  data.replace(data.find("\xFF\xC2") + 5, 4, "\xFF\x00\xFF\x00", 4);
  std::string const scan("\xFF\xDA\x00\x08\x01\x01\x00\x00\x00\x00", 10);  // the first values of all blocks
  EXPECT_FAILS(MemoryLimit, Read(data + scan));
}
