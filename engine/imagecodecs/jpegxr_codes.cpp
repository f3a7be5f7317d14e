#include "engine/imagecodecs/jpegxr_codes.h"

#include <algorithm>

namespace jpegxr {

void Bits::Fill() {
  while (held_ <= 56) {
    uint64_t const byte = at_ < end_ ? *at_++ : 0;
    window_ |= byte << (56 - held_);
    held_ += 8;
  }
}

void CodeTable::Add(uint8_t symbol, std::string_view code) {
  unsigned first = 0;
  for (char const bit : code) first = first * 2 + (bit == '1');
  int const spare = 8 - static_cast<int>(code.size());
  lengths_[symbol] = static_cast<uint8_t>(code.size());
  std::fill_n(&entries_[first << spare], 1 << spare, Entry{symbol, lengths_[symbol]});
}

void AdaptiveCode::Adapt() {
  constexpr int kEnough = 8, kMost = 64;
  int const before = present_;
  if (present_ > 0 && forLower_ < -kEnough) {
    present_--;
  } else if (present_ < last_ && forUpper_ > kEnough) {
    present_++;
  }
  forLower_ = present_ == before ? std::clamp(forLower_, -kMost, kMost) : 0;
  forUpper_ = present_ == before ? std::clamp(forUpper_, -kMost, kMost) : 0;
}

#define CODES(...) CodeTable((std::string_view const[]){__VA_ARGS__})

CodeTable const kCountTables[] = {
    CODES("1", "01", "001", "0000", "0001"),
    CODES("1", "000", "001", "010", "011"),
};
CodeTable const kBlockTables[] = {
    CODES("010", "00000", "0010", "00001", "00010", "1", "011", "00011", "0011"),
    CODES("1", "001", "010", "0001", "000001", "011", "00001", "0000000", "0000001"),
};
CodeTable const kLevelTables[] = {
    CODES("01", "10", "11", "001", "0001", "00000", "00001"),
    CODES("1", "01", "001", "0001", "00001", "000000", "000001"),
};
CodeTable const kFirstTables[] = {
    CODES("00001", "000001", "0000000", "0000001", "00100", "010", "00101", "1", "00110", "0001", "00111", "011"),
    CODES("0010", "00010", "000000", "000001", "0011", "010", "00011", "11", "011", "100", "00001", "101"),
    CODES("11", "001", "0000000", "0000001", "00001", "010", "0000010", "011", "100", "101", "0000011", "0001"),
    CODES("001", "11", "0000000", "00001", "00010", "010", "0000001", "011", "00011", "100", "000001", "101"),
    CODES("010", "1", "0000001", "0001", "0000010", "011", "00000000", "0010", "0000011", "0011", "00000001", "00001"),
};
CodeTable const kNextTables[] = {
    CODES("1", "00000", "001", "00001", "01", "0001"),
    CODES("01", "0000", "10", "0001", "11", "001"),
    CODES("0000", "0001", "01", "10", "11", "001"),
    CODES("00000", "00001", "01", "1", "0001", "001"),
};
CodeTable const kDcTable = CODES("10", "001", "00001", "0001", "11", "010", "00000", "011");
CodeTable const kFewTable = CODES("1", "01", "000", "001");

}  // namespace jpegxr
