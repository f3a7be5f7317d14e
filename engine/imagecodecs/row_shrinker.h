// Rows and columns become fewer: each is the average of those that it stands for.
//
//   RowShrinker shrinker(old.width, old.height, old.components, width, height);
//   while (rows->Next(row)) {
//     if (shrinker.Add(row, result)) result += width * old.components;
//   }
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class RowShrinker {
 public:
  // Neither new size is larger than the old one.
  RowShrinker(int width, int height, int channels, int newWidth, int newHeight);

  // True: it completes a new row, which is written to `result`.
  bool Add(uint8_t const* row, uint8_t* result);

 private:
  int64_t EndOf(int row) const;
  template <int channels>
  void Join(float weight, uint8_t* result) const;

  int const height_, channels_, newHeight_;
  struct Column {           // a new one: the old ones that it is made of, and how much of each
    uint32_t first, whole;  // those between the first and the last one
    float ofFirst, ofWhole, ofLast;
  };
  std::vector<Column> columns_;
  int const partsOfRow_;
  int next_ = 0, row_ = 0;
  std::vector<uint32_t> sums_;
};
