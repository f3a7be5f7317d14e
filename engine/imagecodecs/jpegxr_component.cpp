#include "engine/imagecodecs/jpegxr_component.h"

#include <algorithm>

namespace jpegxr {

Component::Component(Layout const& layout)
    : layout_(layout),
      rows_(layout.blocksDown * 4),
      stride_(size_t{layout.columns.back()} * layout.blocksAcross * 4),
      samples_(2 * rows_ * stride_) {}

int32_t* Component::Next() {
  size_t const half = samples_.size() / 2;
  if (hasStarted_) start_ += rows_;
  hasStarted_ = true;
  std::copy(samples_.begin() + half, samples_.end(), samples_.begin());
  return &samples_[half];
}

void Component::Transform(bool isLast) {
  TransformLowpass();
  uint32_t const end = start_ + rows_;
  uint32_t ready = end;
  if (layout_.overlap == 2) {
    uint32_t const size = 4 * layout_.blocksAcross;
    for (uint32_t row = start_; row < end + isLast; row += size) Smooth(row, 4);
    if (!isLast) ready -= size / 2;
  }
  for (; done_ < ready; done_ += 4) {
    Grid const row = At(done_);
    for (size_t x = 0; x < stride_; x += 4) Transform4x4(row.From(x, 0));
    if (layout_.overlap) Smooth(done_, 1);
  }
  if (layout_.overlap && isLast) Smooth(end, 1);
  end_ = layout_.overlap && !isLast ? ready - 2 : ready;
}

// The first coefficients of all blocks.
void Component::TransformLowpass() {
  Grid const row = At(start_);
  for (size_t x = 0; x < stride_; x += 4 * layout_.blocksAcross) {
    Grid const all{&row.At(x, 0), 4, 4 * stride_};
    if (layout_.blocksAcross == 4) {
      Transform4x4(all);
    } else {
      if (layout_.blocksDown == 4) {
        int32_t &first = all.At(0, 0), &second = all.At(0, 2);
        first -= (second + 1) >> 1;
        second += first;
        Transform2x2(all.From(0, 2));
      }
      Transform2x2(all);
    }
  }
  if (!layout_.isLowpassHalved) return;
  for (uint32_t y = 0; y < rows_; y += 4) {
    for (size_t x = 0; x < stride_; x += 4) row.At(x, y) *= 2;
  }
}

void Component::Smooth(uint32_t row, uint32_t step) {
  uint32_t const size = step == 1 ? 4 : layout_.blocksAcross, half = size / 2 * step;
  auto const smooth = [&](uint32_t first, Seam seam) {
    for (size_t i = 1; i < layout_.columns.size(); i++) {
      size_t const left = size_t{4} * layout_.blocksAcross * layout_.columns[i - 1];
      size_t const right = size_t{4} * layout_.blocksAcross * layout_.columns[i];
      Grid const around{&At(first).At(left, 0), step, step * stride_};
      SmoothSeam(around, (right - left) / step, static_cast<int>(size), seam, layout_.hasNewScaling);
    }
  };
  bool const isSide = row % rows_ == 0 && std::binary_search(layout_.rows.begin(), layout_.rows.end(), row / rows_);
  if (!isSide) return smooth(row - half, Seam::Inner);
  if (row > 0) smooth(row - half, Seam::Lower);
  if (row / rows_ < layout_.rows.back()) smooth(row, Seam::Upper);
}

}  // namespace jpegxr
