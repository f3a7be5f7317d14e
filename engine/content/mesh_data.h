// What the data of mesh shadings are made of.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "engine/base/geometry.h"

// Numbers of any width up to 32 bits, one behind the other.
class MeshBits {
 public:
  explicit MeshBits(std::string data = {}) : data_(std::move(data)) {}

  bool Has(size_t count) const { return place_ + count <= data_.size() * 8; }
  uint32_t Take(int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; i++, place_++) {
      value = value << 1 | (static_cast<uint8_t>(data_[place_ / 8]) >> (7 - place_ % 8) & 1);
    }
    return value;
  }
  void Put(uint32_t value, int count) {
    for (int i = count; i-- > 0; place_++) {
      if (place_ % 8 == 0) data_ += '\0';
      data_.back() = static_cast<char>(data_.back() | (value >> i & 1) << (7 - place_ % 8));
    }
  }
  void EndByte() { place_ = (place_ + 7) / 8 * 8; }
  std::string const& Data() const { return data_; }

 private:
  std::string data_;
  size_t place_ = 0;
};

// The points of a patch lie around its edge as files have them, then come the four within. This finds those, for a
// patch that has an edge alone.
inline void AddInnerPoints(Point (&p)[16]) {
  auto const inner = [&](int corner, int next, int other, int far, int farOther, int a, int b, int opposite) {
    return (p[corner] * -4 + (p[next] + p[other]) * 6 - (p[far] + p[farOther]) * 2 + (p[a] + p[b]) * 3 - p[opposite]) *
           (1.0 / 9);
  };
  p[12] = inner(0, 1, 11, 3, 9, 8, 4, 6);
  p[13] = inner(3, 4, 2, 6, 0, 11, 7, 9);
  p[14] = inner(6, 7, 5, 9, 3, 2, 10, 0);
  p[15] = inner(9, 10, 8, 0, 6, 5, 1, 3);
}

// The number of each point by column and row. The colors of the four corners are those of points 0, 3, 6 and 9.
inline constexpr int kPatchPoints[4][4] = {{0, 1, 2, 3}, {11, 12, 13, 4}, {10, 15, 14, 5}, {9, 8, 7, 6}};
