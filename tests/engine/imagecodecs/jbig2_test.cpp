#include <filesystem>
#include <fstream>
#include <iterator>

#include "engine/imagecodecs/image_codecs.h"
#include "tests/engine/image_support.h"

namespace {

std::string FileIn(std::filesystem::path const& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::filesystem::path const kFolder = TEST_DATA "/jbig2";

std::string Expected() {
  std::string picture = FileIn(kFolder / "picture.pbm").substr(sizeof "P4\n63 56");
  for (char& pixels : picture) pixels = char(~pixels);
  return picture;
}

}  // namespace

TEST(Jbig2, HoweverAPictureIsPackedTheSameComesOut) {
  for (auto const& entry : std::filesystem::directory_iterator(kFolder)) {
    if (entry.path().extension() != ".jb2") continue;
    EXPECT_TRUE(Expected() == ReadSamples(ReadJbig2(FileIn(entry.path()), ""))) << entry.path();
  }
}

TEST(Jbig2, PagesShareSymbols) {
  constexpr size_t kPageSize = 30, kHeaderSize = 11;
  std::string page = FileIn(kFolder / "text.jb2");  // the page's segment, its symbols, its text
  std::string const symbols = page.substr(kPageSize, kHeaderSize + uint8_t(page[kPageSize + kHeaderSize - 1]));
  page.erase(kPageSize, symbols.size());
  EXPECT_TRUE(Expected() == ReadSamples(ReadJbig2(page, symbols)));
  EXPECT_EQ(std::string(Expected().size(), '\xFF'), ReadSamples(ReadJbig2(page, "")));
}

TEST(Jbig2, WhatIsMissingIsWhite) {
  std::string const data = FileIn(kFolder / "pixels-0.jb2"), expected = Expected();
  std::string const read = ReadSamples(ReadJbig2(data.substr(0, data.size() / 2), ""));
  EXPECT_EQ(expected.size(), read.size());
  EXPECT_EQ(expected.substr(0, 40), read.substr(0, 40));
  EXPECT_EQ(std::string(60, '\xFF'), read.substr(read.size() - 60));
  EXPECT_FAILS(Damaged, ReadJbig2(data.substr(0, 15), ""));
}

TEST(Jbig2, FewBytesCannotClaimMuchMemory) {
  std::string data = FileIn(kFolder / "pixels-0.jb2");
  constexpr size_t kPageSize = 11;
  data.replace(kPageSize, 8, std::string("\0\0\xFF\xFF\0\0\xFF\xFF", 8));
  EXPECT_FAILS(MemoryLimit, ReadJbig2(data, ""));
}
