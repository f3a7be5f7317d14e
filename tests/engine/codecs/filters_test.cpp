#include "engine/codecs/filters.h"

#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <random>

#include "tests/engine/support.h"

namespace {

struct Case {
  char const* filter;
  FilterParameters parameters = {};
};

// Every predictor with every kind of sample, and every filter without one.
std::vector<Case> AllCases() {
  std::vector<Case> cases = {
      {"LZWDecode", {1, 1, 8, 1, 0}}, {"LZWDecode"}, {"ASCII85Decode"}, {"ASCIIHexDecode"}, {"RunLengthDecode"}};
  for (int const predictor : {1, 2, 10, 11, 12, 13, 14, 15}) {
    for (int const bits : {1, 2, 4, 8, 16}) {
      for (int const colors : {1, 3, 4, 5}) cases.push_back({"FlateDecode", {predictor, colors, bits, 37, 1}});
    }
  }
  cases.push_back({"LZWDecode", {15, 3, 8, 37, 0}});
  cases.push_back({"FlateDecode", {2, 4, 16, 20000, 1}});  // rows longer than any buffer
  cases.push_back({"FlateDecode", {15, 4, 16, 20000, 1}});
  return cases;
}

std::string NameOf(Case const& one) {
  auto const& p = one.parameters;
  return std::string(one.filter) + " predictor " + std::to_string(p.predictor) + ", " + std::to_string(p.colors) + "×" +
         std::to_string(p.bitsPerComponent) + " bits, early " + std::to_string(p.earlyChange);
}

// Noise, runs, repetitions and zeros, in turn.
std::string Sample(size_t size) {
  std::mt19937 random(7);
  std::string data;
  while (data.size() < size) {
    size_t const length = random() % 700;
    switch (random() % 4) {
      case 0:
        for (size_t i = 0; i < length; ++i) data += char(random());
        break;
      case 1:
        data.append(length, char(random()));
        break;
      case 2:
        for (size_t i = 0; i < length; ++i) data += "0 0 m 1 1 l S\n"[i % 14];
        break;
      default:
        data.append(length, '\0');
    }
  }
  data.resize(size);
  return data;
}

std::string EncodeBySteps(Case const& one, std::string_view data, size_t step) {
  std::string encoded;
  auto const writer = Encode(one.filter, one.parameters, std::make_unique<Collector>(encoded));
  WriteBySteps(*writer, data, step);
  return encoded;
}

std::string DecodeBySteps(Case const& one, std::string_view data, size_t step) {
  return ReadBySteps(*Decode(one.filter, one.parameters, std::make_unique<SlowReader>(data, step)), step);
}

TEST(Filters, GiveBackWhatWasEncoded) {
  std::string const all = Sample(200000);
  for (Case const& one : AllCases()) {
    for (size_t const size : {0, 1, 2, 3, 5, 128, 129, 4096, 32769, 70000}) {
      std::string_view const data = std::string_view(all).substr(all.size() - size);
      for (size_t const step : {size_t{1}, size_t{1000}, size_t{300000}}) {
        if (step == 1 && size > 4096) continue;
        ASSERT_TRUE(data == DecodeBySteps(one, EncodeBySteps(one, data, step), step))
            << NameOf(one) << ", " << size << " bytes by " << step;
      }
      std::string const encoded = Encode(one.filter, one.parameters, data);
      ASSERT_TRUE(data == Decode(one.filter, one.parameters, encoded)) << NameOf(one) << ", " << size << " bytes whole";
    }
  }
}

TEST(Filters, WriteWhatOtherReadersRead) {
  std::vector<Case> cases = AllCases();
  std::string const all = Sample(200000);
  std::string file =
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[]/Count 0>> endobj\n";
  std::string numbers;
  std::vector<std::string_view> expected;
  for (size_t i = 0; i < cases.size(); ++i) {
    FilterParameters& p = cases[i].parameters;
    p.columns = (p.columns + 7) / 8 * 8;  // some readers clear the bits behind a row, and fill up the last one
    size_t const row = size_t(p.columns / 8 * p.colors * p.bitsPerComponent);
    std::string_view const data = std::string_view(all).substr(0, std::max(row, 20000 / row * row));
    expected.push_back(data);
    std::string const encoded = EncodeBySteps(cases[i], data, 1000), number = std::to_string(i + 3);
    char parameters[200];
    snprintf(parameters, sizeof parameters, "<</Predictor %d/Colors %d/BitsPerComponent %d/Columns %d/EarlyChange %d>>",
             p.predictor, p.colors, p.bitsPerComponent, p.columns, p.earlyChange);
    file += number + " 0 obj <</Length " + std::to_string(encoded.size()) + "/Filter/" + cases[i].filter +
            "/DecodeParms" + parameters + ">> stream\n" + encoded + "\nendstream endobj\n";
    numbers += " " + number;
  }
  file += "trailer <</Root 1 0 R>>\n";
  std::string const path = testing::TempDir() + "filters" + std::to_string(getpid()) + ".pdf";
  std::ofstream(path, std::ios::binary) << file;
  std::string const read = OutputOfTool("mutool show -b " + path + numbers);
  size_t at = 0;
  for (size_t i = 0; i < cases.size(); at += expected[i++].size()) {
    ASSERT_TRUE(expected[i] == read.substr(at, expected[i].size())) << NameOf(cases[i]);
  }
  EXPECT_EQ(at, read.size());
  unlink(path.c_str());
}

// What can be read of damaged data comes out, as with other readers.
TEST(Filters, ReadDamagedData) {
  std::string const text = "0 0 m 1 1 l S 0 0 m 1 1 l S 0 0 m 1 1 l S", noise = Sample(5000).substr(0, 300);
  std::string const packed = Deflate(text), stored = Deflate(noise, 0);
  std::string const bare = packed.substr(2, packed.size() - 6);
  FilterParameters const rows{12, 1, 8, 4, 1}, pairs{2, 1, 8, 4, 1};
  struct {
    Case filter;
    std::string encoded, decoded;
  } const cases[] = {
      {{"FlateDecode"}, packed + "\r\nendstream", text},
      {{"FlateDecode"}, packed.substr(0, packed.size() - 4), text},                    // no checksum
      {{"FlateDecode"}, packed.substr(0, packed.size() - 1) + "?", text},              // a wrong one
      {{"FlateDecode"}, bare, text},                                                   // no header
      {{"FlateDecode"}, "\x78\x90" + bare, text},                                      // a wrong one
      {{"FlateDecode"}, "\r\n" + packed, text},                                        //
      {{"FlateDecode"}, stored.substr(0, 200), noise.substr(0, 200 - 7)},              //
      {{"FlateDecode"}, "not packed", ""},                                             //
      {{"FlateDecode"}, "", ""},                                                       //
      {{"FlateDecode", rows}, Deflate(std::string("\2abcd\2\1\1")), "abcdbc"},         // a row cut short
      {{"FlateDecode", rows}, Deflate(std::string("\2abcd\2")), "abcd"},               //
      {{"FlateDecode", rows}, Deflate(std::string("\7abcd\2\1\1\1\1")), "abcdbcde"},   // an unknown kind of row
      {{"FlateDecode", pairs}, Deflate(std::string("a\1\1\1b\1")), "abcdbc"},          //
      {{"FlateDecode", {7, 0, 0, 0, 1}}, packed, text},                                // an unknown predictor
      {{"LZWDecode"}, "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01", "-----A---B"},           // as in the standard
      {{"LZWDecode"}, "\x80\x0B\x60\x50\x22\x0C", "-----A"},                           // cut short
      {{"LZWDecode"}, "Not really compressed.", "\x9C"},                               // a code that is not known yet
      {{"ASCIIHexDecode"}, "4 1\n4g2 4", "AB@"},                                       // odd digits, dirt, no end
      {{"ASCIIHexDecode"}, "41>42", "A"},                                              //
      {{"ASCII85Decode"}, " 9jq\no^\x80z9j~>9jqo^", std::string("Man \0\0\0\0M", 9)},  //
      {{"ASCII85Decode"}, "9jqo^9", "Man "},                                           // a digit alone says nothing
      {{"RunLengthDecode"}, "\2abc\xFFx\5ab", "abcxxab"},                              //
      {{"RunLengthDecode"}, "\2abc\xFF", "abc"},                                       //
      {{"RunLengthDecode"}, "\1ab\x80yz", "ab"},                                       //
  };
  for (auto const& [filter, encoded, decoded] : cases) {
    std::string const name = NameOf(filter) + ", case " + std::to_string(&filter - &cases[0].filter);
    EXPECT_EQ(decoded, Decode(filter.filter, filter.parameters, encoded)) << name;
    for (size_t const step : {1, 100000}) EXPECT_EQ(decoded, DecodeBySteps(filter, encoded, step)) << name;
  }
}

TEST(Filters, GiveTheSameWhateverSizeIsExpected) {
  std::string const data = Sample(300000), packed = Deflate(data);
  for (size_t const size : {packed.size(), packed.size() - 1, packed.size() / 2}) {
    std::string const known = DecodeBySteps({"FlateDecode"}, packed.substr(0, size), 300000);
    ASSERT_EQ(size < packed.size() / 2 + 1, known.size() < data.size());
    for (size_t const expected : {size_t{1}, data.size() / 3, data.size(), size_t{1} << 30}) {
      FilterParameters parameters;
      parameters.expectedSize = expected;
      ASSERT_TRUE(known == DecodeBySteps({"FlateDecode", parameters}, packed.substr(0, size), 300000)) << expected;
    }
  }
}

// An attachment that holds a picture between texts, for example.
TEST(Filters, PackOnlyWhatGetsSmaller) {
  std::string noise, text;
  for (uint32_t random = 1; noise.size() < 3000000;) noise += char((random = random * 1103515245 + 12345) >> 24);
  while (text.size() < 1000000) text += "0 0 m 1 1 l S\n";
  std::string const data = text + noise + text, packed = EncodeBySteps({"FlateDecode"}, data, 20000);
  EXPECT_LT(packed.size(), noise.size() + 400000);
  EXPECT_TRUE(Decode("FlateDecode", {}, packed) == data);
}

TEST(Filters, RefuseWhatTheyCannotDo) {
  EXPECT_FAILS(Unsupported, Decode("DCTDecode", {}, ""));
  EXPECT_FAILS(Unsupported, Encode("JPXDecode", {}, ""));
  EXPECT_FAILS(Unsupported, Encode("Crypt", {}, ""));
  EXPECT_FAILS(BadArgument, Encode("FlateDecode", {3}, ""));
  FilterParameters const bad[] = {
      {2, 0, 8, 1, 1}, {12, 1, 3, 1, 1}, {12, 1, 8, 0, 1}, {15, 1 << 30, 16, 1 << 30, 1}, {12, 256, 16, INT32_MAX, 1}};
  for (FilterParameters const& parameters : bad) {
    EXPECT_FAILS(Damaged, Decode("FlateDecode", parameters, ""));
    EXPECT_FAILS(BadArgument, Encode("LZWDecode", parameters, ""));
  }
}

TEST(Filters, StopAtTheLimitGiven) {
  std::string const zeros(10 << 20, '\0');
  for (char const* const filter : {"FlateDecode", "LZWDecode", "RunLengthDecode"}) {
    std::string const packed = Encode(filter, {}, zeros);
    EXPECT_FAILS(MemoryLimit, Decode(filter, {}, packed, zeros.size() - 1)) << filter;
    EXPECT_TRUE(zeros == Decode(filter, {}, packed, zeros.size())) << filter;
  }
}

}  // namespace
