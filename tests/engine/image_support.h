// What the tests of pictures share.
#pragma once

#include <functional>
#include <vector>

#include "engine/imagecodecs/rows.h"
#include "tests/engine/support.h"

// A picture whose samples are computed: `sample(x, y, component)`.
class MadeRows : public RowReader {
 public:
  using Sample = std::function<uint32_t(uint32_t x, uint32_t y, int component)>;
  MadeRows(PictureShape shape, Sample sample) : RowReader(shape), sample_(std::move(sample)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    uint64_t bit = 0;
    for (uint32_t x = 0; x < shape_.width; x++) {
      for (int component = 0; component < shape_.components; component++) {
        uint32_t const value = sample_(x, next_, component);
        for (int i = shape_.bits; i-- > 0; bit++) row[bit / 8] |= uint8_t((value >> i & 1) << (7 - bit % 8));
      }
    }
    next_++;
    return true;
  }

 private:
  Sample sample_;
  uint32_t next_ = 0;
};

inline std::string ReadSamples(std::unique_ptr<RowReader> rows) { return ReadAll(*ReadRows(std::move(rows))); }

// How far the samples are apart that differ most; 8 bits each. 256 for pictures of different size.
inline int GreatestDifference(std::string_view one, std::string_view other) {
  if (one.size() != other.size()) return 256;
  int greatest = 0;
  for (size_t i = 0; i < one.size(); i++) greatest = std::max(greatest, std::abs(uint8_t(one[i]) - uint8_t(other[i])));
  return greatest;
}
