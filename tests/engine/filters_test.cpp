#include "engine/objects/filters.h"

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

// Delivers at most `step` bytes at a time.
class SlowReader : public Reader {
 public:
  SlowReader(std::string_view data, size_t step) : data_(data), step_(step) {}
  size_t Read(char* buffer, size_t count) override {
    count = data_.copy(buffer, std::min(count, step_));
    data_.remove_prefix(count);
    return count;
  }

 private:
  std::string_view data_;
  size_t step_;
};

struct Collector : Writer {
  explicit Collector(std::string& all) : all(all) {}
  void Write(std::string_view bytes) override { all.append(bytes); }
  std::string& all;
};

std::string EncodeBySteps(Case const& one, std::string_view data, size_t step) {
  std::string encoded;
  auto const writer = Encode(one.filter, one.parameters, std::make_unique<Collector>(encoded));
  for (size_t at = 0; at < data.size(); at += step) writer->Write(data.substr(at, step));
  writer->Finish();
  return encoded;
}

std::string DecodeBySteps(Case const& one, std::string_view data, size_t step) {
  auto const reader = Decode(one.filter, one.parameters, std::make_unique<SlowReader>(data, step));
  std::string decoded, buffer(step, '\0');
  while (size_t const got = reader->Read(buffer.data(), step)) decoded.append(buffer, 0, got);
  EXPECT_EQ(0u, reader->Read(buffer.data(), step));
  return decoded;
}

TEST(Filters, GiveBackWhatWasEncoded) {
  std::string const all = Sample(200000);
  for (Case const& one : AllCases()) {
    for (size_t const size : {0, 1, 2, 3, 4, 5, 127, 128, 129, 258, 4096, 32768, 32769, 200000}) {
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

std::string Output(std::string const& command) {
  std::string output(1 << 22, '\0');
  FILE* const pipe = popen(command.c_str(), "r");
  output.resize(fread(output.data(), 1, output.size(), pipe));
  EXPECT_EQ(0, pclose(pipe)) << command;
  return output;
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
  std::string const read = Output("mutool show -b " + path + numbers + " 2>/dev/null");
  size_t at = 0;
  for (size_t i = 0; i < cases.size(); at += expected[i++].size()) {
    ASSERT_TRUE(expected[i] == read.substr(at, expected[i].size())) << NameOf(cases[i]);
  }
  EXPECT_EQ(at, read.size());
  unlink(path.c_str());
}

}  // namespace
