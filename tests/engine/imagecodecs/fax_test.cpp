#include "engine/codecs/filters.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "tests/engine/image_support.h"

namespace {

// Runs of all lengths; most rows resemble the one above.
std::string Picture(uint32_t columns, uint32_t rows) {
  size_t const rowBytes = (columns + 7) / 8;
  std::string picture(rows * rowBytes, '\0');
  uint32_t random = 1;
  auto const next = [&](uint32_t most) { return (random = random * 1103515245 + 12345) / 65536 % (most + 1); };
  std::vector<uint32_t> ends;
  for (uint32_t y = 0; y < rows; y++) {
    if (y % 7 == 0) {
      ends.clear();
      for (uint32_t x = next(2); x < columns; x += 1 + next(next(3) ? 70 : 3000)) ends.push_back(x);
    } else {
      for (uint32_t& end : ends) end += next(6) / 6 * (next(8) - 4);
      std::sort(ends.begin(), ends.end());
      if (y % 7 == 3 && ends.size() > 4) ends.erase(ends.begin() + 1, ends.begin() + 3);
    }
    for (size_t i = 0; i < ends.size(); i++) {
      uint32_t const end = i + 1 < ends.size() ? ends[i + 1] : columns;
      for (uint32_t x = ends[i]; i % 2 == 0 && x < std::min(end, columns); x++) {
        picture[y * rowBytes + x / 8] |= char(0x80 >> x % 8);
      }
    }
  }
  return picture;
}

std::string Encode(std::string const& picture, FaxParameters const& parameters) {
  std::string data;
  Collector target(data);
  size_t const rowBytes = (parameters.columns + 7) / 8;
  MadeRows rows({parameters.columns, uint32_t(picture.size() / rowBytes), 1, 1}, [&](uint32_t x, uint32_t y, int) {
    return (uint8_t(picture[y * rowBytes + x / 8]) >> (7 - x % 8) & 1) ^ !parameters.isBlack1;
  });
  WriteFax(rows, parameters, target);
  return data;
}

std::string Decode(std::string const& data, FaxParameters const& parameters) {
  return ReadSamples(ReadFax(std::make_unique<SlowReader>(data, 1000), parameters));
}

}  // namespace

TEST(Fax, WhatIsWrittenIsReadAgain) {
  for (uint32_t const columns : {1, 33, 1728, 9000}) {
    std::string const picture = Picture(columns, 50);
    for (int kind = 0; kind < 24; kind++) {
      FaxParameters parameters;
      parameters.k = std::array{-1, 0, 4}[kind % 3];
      parameters.isByteAligned = kind / 3 % 2;
      parameters.hasLineEnds = kind / 6 % 2;
      parameters.hasBlockEnd = kind / 12 % 2;
      parameters.isBlack1 = true;
      parameters.columns = columns;
      std::string const data = Encode(picture, parameters);
      parameters.rows = parameters.hasBlockEnd ? 0 : 50;
      EXPECT_TRUE(picture == Decode(data, parameters)) << columns << ", kind " << kind;
    }
  }
}

TEST(Fax, DamageSpoilsFewRowsWhereTheyHaveEnds) {
  FaxParameters parameters;
  parameters.hasLineEnds = parameters.isBlack1 = true;
  std::string const picture = Picture(1728, 50);
  std::string data = Encode(picture, parameters);
  parameters.rows = 50;
  // Rows are lost or gained where an end is spoilt, so those behind are looked for close by.
  size_t const rowBytes = 1728 / 8;
  for (size_t at = 0; at < data.size(); at++) {
    std::string damaged = data;
    damaged[at] ^= 0x55;
    std::string const read = Decode(damaged, parameters);
    ASSERT_EQ(picture.size(), read.size());
    int spoilt = 0;
    for (size_t row = 2; row < 48; row++) {
      spoilt +=
          read.substr((row - 2) * rowBytes, 5 * rowBytes).find(picture.substr(row * rowBytes, rowBytes)) == read.npos;
    }
    EXPECT_LE(spoilt, 3) << at;
  }
}

TEST(Fax, WhatIsMissingIsWhite) {
  FaxParameters parameters;
  parameters.k = -1;
  parameters.rows = 3;
  parameters.columns = 16;
  EXPECT_EQ(std::string(6, '\xFF'), Decode("", parameters));
  EXPECT_EQ(std::string(6, '\xFF'), Decode(std::string("\0\1\0\0", 4), parameters));
  parameters.columns = 0;
  EXPECT_FAILS(Damaged, Decode("", parameters));
}

TEST(ImageStreams, AreDecodedToTheSizeThatTheDictionarySays) {
  FaxParameters parameters;
  parameters.k = -1;
  parameters.columns = 24;
  std::string const picture("\xFF\x00\xFF\x0F\xF0\x0F", 6);
  auto const store = ObjectStore::Create();
  QorObj const dictionary = NewFromText(
      "<</Subtype/Image /Width 16 /Height 3 /Filter [/ASCIIHexDecode /CCITTFaxDecode]"
      "/DecodeParms [null <</K -1 /Columns 24 /BlackIs1 true>>]>>");
  parameters.isBlack1 = true;
  auto const data = ReadCopy(Encode(picture, parameters));
  auto const hex = ReadCopy(::Encode("ASCIIHexDecode", {}, ReadAll(*data)));
  QorObj const stream = NewStream(store->Handle(), *hex, Encoding::AsGiven, dictionary);
  EXPECT_EQ(std::string("\xFF\x00\x0F\xF0\0\0", 6), ReadAll(*OpenStream(stream, StreamMode::FullyDecoded)));
  Destroy(dictionary);
}
