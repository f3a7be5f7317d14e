// What cameras say of their pictures in JPEG and PNG files: the first directory of a small TIFF file. Only for this
// folder.
#pragma once

#include <cstdint>
#include <string_view>

class Exif {
 public:
  explicit Exif(std::string_view data) : data_(data), isBigEndian_(!data.empty() && data[0] == 'M') {
    if (Number(2, 2) != 42) data_ = {};
  }

  int Orientation() const { return int(Value(274)); }

  // Whole or a fraction; 0 without one.
  double Value(uint32_t tag) const {
    enum : uint32_t { kShort = 3, kLong = 4, kFraction = 5 };
    size_t const start = Number(4, 4), count = Number(start, 2);
    for (size_t i = 0; i < count; i++) {
      size_t const entry = start + 2 + 12 * i;
      if (entry + 12 > data_.size()) return 0;
      if (Number(entry, 2) != tag) continue;
      uint32_t const type = Number(entry + 2, 2);
      if (type == kShort || type == kLong) return Number(entry + 8, type == kShort ? 2 : 4);
      size_t const at = Number(entry + 8, 4);
      double const divisor = type == kFraction ? Number(at + 4, 4) : 0;
      return divisor ? Number(at, 4) / divisor : 0;
    }
    return 0;
  }

 private:
  uint32_t Number(size_t at, size_t size) const {  // 0 outside the data
    if (at + size > data_.size()) return 0;
    uint32_t number = 0;
    for (size_t i = 0; i < size; i++) number = number << 8 | uint8_t(data_[at + (isBigEndian_ ? i : size - 1 - i)]);
    return number;
  }

  std::string_view data_;
  bool const isBigEndian_;
};
