#include "engine/imagecodecs/jbig2_coding.h"

#include <algorithm>

#include "engine/base/error.h"

namespace jbig2 {
namespace {

struct Row {
  uint16_t unlikely;
  uint8_t afterLikely, afterUnlikely;
  bool turns;  // the unlikely answer becomes the likely one
};
constexpr Row kRows[] = {
    {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0AC1, 4, 12, false},
    {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
    {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
    {0x1C01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
    {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
    {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
    {0x1C01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
    {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0AC1, 31, 28, false}, {0x09C1, 32, 29, false},
    {0x08A1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02A1, 36, 33, false},
    {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
    {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
    {0x0005, 45, 42, false}, {0x0001, 45, 43, false}, {0x5601, 46, 46, false}};

using Kind = HuffmanLine::Kind;
constexpr Kind Below = Kind::Below, Above = Kind::Above, None = Kind::None;

std::vector<HuffmanLine> const kStandardLines[] = {
    {{0, 1, 4}, {16, 2, 8}, {272, 3, 16}, {65808, 3, 32, Above}},
    {{0, 1, 0}, {1, 2, 0}, {2, 3, 0}, {3, 4, 3}, {11, 5, 6}, {75, 6, 32, Above}, {0, 6, 0, None}},
    {{-256, 8, 8},
     {0, 1, 0},
     {1, 2, 0},
     {2, 3, 0},
     {3, 4, 3},
     {11, 5, 6},
     {-257, 8, 32, Below},
     {75, 7, 32, Above},
     {0, 6, 0, None}},
    {{1, 1, 0}, {2, 2, 0}, {3, 3, 0}, {4, 4, 3}, {12, 5, 6}, {76, 5, 32, Above}},
    {{-255, 7, 8}, {1, 1, 0}, {2, 2, 0}, {3, 3, 0}, {4, 4, 3}, {12, 5, 6}, {-256, 7, 32, Below}, {76, 6, 32, Above}},
    {{-2048, 5, 10},
     {-1024, 4, 9},
     {-512, 4, 8},
     {-256, 4, 7},
     {-128, 5, 6},
     {-64, 5, 5},
     {-32, 4, 5},
     {0, 2, 7},
     {128, 3, 7},
     {256, 3, 8},
     {512, 4, 9},
     {1024, 4, 10},
     {-2049, 6, 32, Below},
     {2048, 6, 32, Above}},
    {{-1024, 4, 9},
     {-512, 3, 8},
     {-256, 4, 7},
     {-128, 5, 6},
     {-64, 5, 5},
     {-32, 4, 5},
     {0, 4, 5},
     {32, 5, 5},
     {64, 5, 6},
     {128, 4, 7},
     {256, 3, 8},
     {512, 3, 9},
     {1024, 3, 10},
     {-1025, 5, 32, Below},
     {2048, 5, 32, Above}},
    {{-15, 8, 3}, {-7, 9, 1},  {-5, 8, 1},  {-3, 9, 0},   {-2, 7, 0},          {-1, 4, 0},           {0, 2, 1},
     {2, 5, 0},   {3, 6, 0},   {4, 3, 4},   {20, 6, 1},   {22, 4, 4},          {38, 4, 5},           {70, 5, 6},
     {134, 5, 7}, {262, 6, 7}, {390, 7, 8}, {646, 6, 10}, {-16, 9, 32, Below}, {1670, 9, 32, Above}, {0, 2, 0, None}},
    {{-31, 8, 4},    {-15, 9, 2}, {-11, 8, 2}, {-7, 9, 1},  {-5, 7, 1},    {-3, 4, 1},          {-1, 3, 1},
     {1, 3, 1},      {3, 5, 1},   {5, 6, 1},   {7, 3, 5},   {39, 6, 2},    {43, 4, 5},          {75, 4, 6},
     {139, 5, 7},    {267, 5, 8}, {523, 6, 8}, {779, 7, 9}, {1291, 6, 11}, {-32, 9, 32, Below}, {3339, 9, 32, Above},
     {0, 2, 0, None}},
    {{-21, 7, 4},    {-5, 8, 0},    {-4, 7, 0},    {-3, 5, 0},          {-2, 2, 2},
     {2, 5, 0},      {3, 6, 0},     {4, 7, 0},     {5, 8, 0},           {6, 2, 6},
     {70, 5, 5},     {102, 6, 5},   {134, 6, 6},   {198, 6, 7},         {326, 6, 8},
     {582, 6, 9},    {1094, 6, 10}, {2118, 7, 11}, {-22, 8, 32, Below}, {4166, 8, 32, Above},
     {0, 2, 0, None}},
    {{1, 1, 0},
     {2, 2, 1},
     {4, 4, 0},
     {5, 4, 1},
     {7, 5, 1},
     {9, 5, 2},
     {13, 6, 2},
     {17, 7, 2},
     {21, 7, 3},
     {29, 7, 4},
     {45, 7, 5},
     {77, 7, 6},
     {141, 7, 32, Above}},
    {{1, 1, 0},
     {2, 2, 0},
     {3, 3, 1},
     {5, 5, 0},
     {6, 5, 1},
     {8, 6, 1},
     {10, 7, 0},
     {11, 7, 1},
     {13, 7, 2},
     {17, 7, 3},
     {25, 7, 4},
     {41, 8, 5},
     {73, 8, 32, Above}},
    {{1, 1, 0},
     {2, 3, 0},
     {3, 4, 0},
     {4, 5, 0},
     {5, 4, 1},
     {7, 3, 3},
     {15, 6, 1},
     {17, 6, 2},
     {21, 6, 3},
     {29, 6, 4},
     {45, 6, 5},
     {77, 7, 6},
     {141, 7, 32, Above}},
    {{-2, 3, 0}, {-1, 3, 0}, {0, 1, 0}, {1, 3, 0}, {2, 3, 0}},
    {{-24, 7, 4},
     {-8, 6, 2},
     {-4, 5, 1},
     {-2, 4, 0},
     {-1, 3, 0},
     {0, 1, 0},
     {1, 3, 0},
     {2, 4, 0},
     {3, 5, 1},
     {5, 6, 2},
     {9, 7, 4},
     {-25, 7, 32, Below},
     {25, 7, 32, Above}},
};

}  // namespace

// ---- Arithmetic -----------------------------------------------------------------------------------------------------

std::array<Decisions::State, 94> const Decisions::kStates = [] {
  std::array<State, 94> states;
  for (size_t i = 0; i < states.size(); i++) {
    Row const& row = kRows[i / 2];
    size_t const likely = i % 2;
    states[i] = {uint32_t{row.unlikely} << 16, Context(row.afterLikely * 2 + likely),
                 Context(row.afterUnlikely * 2 + (row.turns ? 1 - likely : likely))};
  }
  return states;
}();

Decisions::Decisions(std::string_view data)
    : at_(reinterpret_cast<uint8_t const*>(data.data())), end_(at_ + data.size()) {
  value_ = 0u - ((at_ < end_ ? *at_ : 0xFFu) << 16);
  TakeByte();
  value_ = (value_ << 7) + kHalf;
  held_ -= 7;
  size_ = kHalf;
}

// 0xFF is followed by a byte with one bit less, or by a mark that ends the data. Before the mark, a writer leaves out
// whatever would come out of guessing, be it a whole picture.
void Decisions::TakeByte() {
  bool const isCut = end_ - at_ <= 1;
  uint32_t const next = isCut ? 0xFF : at_[1];
  if (at_ >= end_ || (*at_ == 0xFF && next > 0x8F)) {
    value_ -= 0xFF00;
    held_ = 8;
    guesses_ += isCut;
    return;
  }
  held_ = *at_++ == 0xFF ? 7 : 8;
  value_ -= next << (16 - held_);
}

// ---- Huffman codes --------------------------------------------------------------------------------------------------

uint32_t BitReader::Read(int count) {
  if (position_ + uint64_t(count) > uint64_t{data_.size()} * 8) Fail(EngineError::Damaged);
  uint64_t value = 0;
  for (; count > 0;) {
    int const free = int(8 - position_ % 8), step = std::min(free, count);
    value = value << step | (uint8_t(data_[position_ / 8]) >> (free - step) & ((1u << step) - 1));
    position_ += uint64_t(step);
    count -= step;
  }
  return uint32_t(value);
}

HuffmanTable::HuffmanTable(std::vector<HuffmanLine> lines) : lines_(std::move(lines)) {
  auto const isUnused = [](HuffmanLine const& line) { return line.codeLength == 0; };
  lines_.erase(std::remove_if(lines_.begin(), lines_.end(), isUnused), lines_.end());
  std::stable_sort(lines_.begin(), lines_.end(),
                   [](HuffmanLine const& a, HuffmanLine const& b) { return a.codeLength < b.codeLength; });
  for (HuffmanLine const& line : lines_) {
    if (line.codeLength > kLongest) Fail(EngineError::Damaged);
    counts_[line.codeLength]++;
  }
}

HuffmanTable HuffmanTable::Read(std::string_view data) {
  BitReader bits(data);
  bool const hasNone = (bits.Read(8), uint8_t(data[0]) & 1);
  int const codeBits = (uint8_t(data[0]) >> 1 & 7) + 1, rangeBits = (uint8_t(data[0]) >> 4 & 7) + 1;
  int32_t const low = int32_t(bits.Read(32)), high = int32_t(bits.Read(32));
  std::vector<HuffmanLine> lines;
  int64_t at = low;
  while (at < high) {
    uint8_t const length = uint8_t(bits.Read(codeBits)), range = uint8_t(bits.Read(rangeBits));
    if (range > 32) Fail(EngineError::Damaged);
    lines.push_back({int32_t(at), length, range});
    at += int64_t{1} << range;
  }
  lines.push_back({int32_t(int64_t{low} - 1), uint8_t(bits.Read(codeBits)), 32, Below});
  lines.push_back({int32_t(at), uint8_t(bits.Read(codeBits)), 32, Above});
  if (hasNone) lines.push_back({0, uint8_t(bits.Read(codeBits)), 0, None});
  return HuffmanTable(std::move(lines));
}

HuffmanTable const& HuffmanTable::Standard(size_t number) {
  static std::vector<HuffmanTable> const tables(std::begin(kStandardLines), std::end(kStandardLines));
  return tables.at(number - 1);
}

// Codes of one length follow each other, and the first of the next length comes behind them.
std::optional<int64_t> HuffmanTable::Next(BitReader& bits) const {
  uint64_t code = 0, first = 0;
  size_t before = 0;
  for (size_t length = 1; length <= kLongest; length++) {
    code = code << 1 | bits.Read(1);
    first <<= 1;
    uint32_t const count = counts_[length];
    if (code < first + count) {
      if (code < first) break;
      HuffmanLine const& line = lines_[before + size_t(code - first)];
      if (line.kind == None) return std::nullopt;
      int64_t const offset = line.rangeBits ? bits.Read(line.rangeBits) : 0;
      return line.kind == Below ? line.low - offset : line.low + offset;
    }
    first += count;
    before += count;
  }
  Fail(EngineError::Damaged);
}

// ---- Numbers --------------------------------------------------------------------------------------------------------

Source::Source(std::string_view data, bool isHuffman) : isHuffman_(isHuffman) {
  if (isHuffman) {
    bits = BitReader(data);
  } else {
    decisions = Decisions(data);
  }
}

std::optional<int64_t> Source::Next(Number kind) {
  if (isHuffman_) return tables_[size_t(kind)]->Next(bits);
  if (decisions.HasEnded()) Fail(EngineError::Damaged);

  std::array<Context, 512>& contexts = numbers_[size_t(kind)];
  uint32_t before = 1;  // the bits so far, at most 9 of them
  auto const next = [&] {
    int const bit = decisions.Next(contexts[before]);
    before = before < 256 ? before << 1 | uint32_t(bit) : ((before << 1 | uint32_t(bit)) & 511) | 256;
    return bit;
  };
  struct {
    int bits;
    int64_t offset;
  } constexpr kRanges[] = {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}};

  bool const isNegative = next();
  size_t range = 0;
  while (range < 5 && next()) range++;
  int64_t value = 0;
  for (int i = 0; i < kRanges[range].bits; i++) value = value << 1 | next();
  value += kRanges[range].offset;
  if (isNegative && value == 0) return std::nullopt;
  return isNegative ? -value : value;
}

int64_t Source::Need(Number kind) {
  std::optional<int64_t> const number = Next(kind);
  if (!number) Fail(EngineError::Damaged);
  return *number;
}

uint32_t Source::NextSymbol(int codeBits, HuffmanTable const* codes) {
  if (isHuffman_) {
    if (!codes) return bits.Read(codeBits);
    return uint32_t(codes->Next(bits).value());
  }
  symbols_.resize(size_t{1} << codeBits);
  uint32_t value = 1;
  for (int i = 0; i < codeBits; i++) value = value << 1 | uint32_t(decisions.Next(symbols_[value]));
  return value - (1u << codeBits);
}

}  // namespace jbig2
