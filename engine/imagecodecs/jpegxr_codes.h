// How JPEG XR packs numbers: plain bits, and codes that adapt to what came before.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace jpegxr {

// Reads bits. Behind the end of the data all are 0.
class Bits {
 public:
  Bits() = default;
  explicit Bits(std::string_view data)
      : at_(reinterpret_cast<uint8_t const*>(data.data())), end_(at_ + data.size()), all_(uint64_t{data.size()} * 8) {}

  uint32_t Peek(int count) {  // 1 to 32
    if (held_ < count) Fill();
    return static_cast<uint32_t>(window_ >> (64 - count));
  }
  void Skip(int count) {  // what was looked at
    window_ <<= count;
    held_ -= count;
    used_ += count;
  }
  uint32_t Read(int count) {  // 0 to 32
    if (count == 0) return 0;
    uint32_t const bits = Peek(count);
    Skip(count);
    return bits;
  }
  bool Flag() { return Read(1); }
  void Align() { Read(static_cast<int>(-used_ & 7)); }

  uint64_t Place() const { return used_ / 8; }  // in bytes, when aligned
  bool HasEnded() const { return used_ > all_; }

 private:
  void Fill();

  uint8_t const* at_ = nullptr;
  uint8_t const* end_ = nullptr;
  uint64_t window_ = 0;  // the next bits, from the highest one
  int held_ = 0;
  uint64_t used_ = 0, all_ = 0;
};

// Codes for a few symbols, of 8 bits at most.
class CodeTable {
 public:
  template <size_t count>
  explicit CodeTable(std::string_view const (&codes)[count]) : size(count) {
    for (size_t i = 0; i < count; i++) Add(static_cast<uint8_t>(i), codes[i]);
  }

  int Next(Bits& bits) const {
    Entry const entry = entries_[bits.Peek(8)];
    bits.Skip(entry.length);
    return entry.symbol;
  }
  int LengthOf(int symbol) const { return lengths_[symbol]; }

  size_t const size;

 private:
  void Add(uint8_t symbol, std::string_view code);

  struct Entry {
    uint8_t symbol, length;
  };
  std::array<Entry, 256> entries_{};
  std::array<uint8_t, 12> lengths_{};
};

extern CodeTable const kCountTables[2];  // 0 to 4
extern CodeTable const kBlockTables[2];  // blocks of three components with something in them
extern CodeTable const kLevelTables[2];  // sizes
extern CodeTable const kFirstTables[5];  // the first coefficient
extern CodeTable const kNextTables[4];   // those behind it
extern CodeTable const kDcTable, kFewTable;

// One of several tables for the same symbols: the one that would have been best of late.
class AdaptiveCode {
 public:
  template <size_t count>
  explicit AdaptiveCode(CodeTable const (&tables)[count])
      : tables_(tables), last_(count - 1), present_(count > 2 ? 1 : 0) {}

  int Next(Bits& bits) {
    int const symbol = tables_[present_].Next(bits);
    // Bits that the neighbours would have saved.
    int const lower = present_ > 0 ? present_ - 1 : 0, upper = present_ < last_ ? present_ : last_ - 1;
    forLower_ += tables_[lower].LengthOf(symbol) - tables_[lower + 1].LengthOf(symbol);
    forUpper_ += tables_[upper].LengthOf(symbol) - tables_[upper + 1].LengthOf(symbol);
    return symbol;
  }
  void Adapt();

 private:
  CodeTable const* tables_;
  int last_, present_;
  int forLower_ = 0, forUpper_ = 0;
};

}  // namespace jpegxr
