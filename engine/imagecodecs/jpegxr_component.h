// One component of a JPEG XR picture: from the coefficients of its macroblocks to rows of samples.
//
//   for (uint32_t done = 0, row = 1; row <= rows; row++) {
//     Read(component.Next(), component.Stride());  // a row of macroblocks
//     component.Transform(row == rows);
//     for (; done < component.End(); done++) Take(component.Row(done));
//   }
#pragma once

#include <cstdint>
#include <vector>

#include "engine/imagecodecs/jpegxr_transform.h"

namespace jpegxr {

class Component {
 public:
  struct Layout {
    // The beginnings of parts of the picture that are not smoothed together, and the end; in macroblocks.
    std::vector<uint32_t> columns, rows;
    uint32_t blocksAcross, blocksDown;  // of a macroblock
    int overlap;                        // how many times blocks are smoothed
    bool hasNewScaling;
    bool isLowpassHalved;  // the lower bands have half their size
  };
  explicit Component(Layout const& layout);

  size_t Stride() const { return stride_; }
  int32_t* Next();  // where the next macroblocks begin
  void Transform(bool isLast);

  uint32_t End() const { return end_; }  // of the rows that are ready
  // One of those, not further back than the macroblocks before the present ones.
  int32_t const* Row(uint32_t row) const { return samples_.data() + (row + rows_ - start_) * stride_; }

 private:
  Grid At(uint32_t row) { return {const_cast<int32_t*>(Row(row)), 1, stride_}; }
  void TransformLowpass();
  // Smooths a row of samples where blocks meet, or at the end. `step` is 4 where it is about their first coefficients.
  void Smooth(uint32_t row, uint32_t step);

  Layout const layout_;
  uint32_t const rows_;  // of samples in a macroblock
  size_t const stride_;
  std::vector<int32_t> samples_;  // of the present macroblocks, and of those before
  uint32_t start_ = 0, done_ = 0, end_ = 0;
  bool hasStarted_ = false;
};

}  // namespace jpegxr
