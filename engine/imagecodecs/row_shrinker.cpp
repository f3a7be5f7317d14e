#include "engine/imagecodecs/row_shrinker.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "engine/base/plain_loops.h"

namespace {

// sums += values · weight
ROWS void AddRow(uint32_t* __restrict sums, uint8_t const* __restrict values, uint32_t weight, size_t count) {
  for (size_t i = 0; i < count; i++) sums[i] += values[i] * weight;
}

}  // namespace

RowShrinker::RowShrinker(int width, int height, int channels, int newWidth, int newHeight)
    : height_(height),
      channels_(channels),
      newHeight_(newHeight),
      partsOfRow_(height / newHeight < 1 << 14 ? 256 : 1),  // so that sums have room for all
      sums_(size_t(width + 1) * channels + 3) {
  columns_.reserve(newWidth);
  for (int64_t x = 0; x < newWidth; x++) {
    int64_t const from = x * width * 256 / newWidth, to = (x + 1) * width * 256 / newWidth;
    int64_t const first = from >> 8, last = (to - 1) >> 8;  // both in part
    float const share = 1 / static_cast<float>(to - from);
    columns_.push_back({static_cast<uint32_t>(first), static_cast<uint32_t>(std::max<int64_t>(last - first - 1, 0)),
                        static_cast<float>(std::min(to, (first + 1) * 256) - from) * share, 256 * share,
                        first < last ? static_cast<float>(to - last * 256) * share : 0});
  }
}

int64_t RowShrinker::EndOf(int row) const { return (int64_t(row) + 1) * height_ * partsOfRow_ / newHeight_; }

bool RowShrinker::Add(uint8_t const* row, uint8_t* result) {
  size_t const count = sums_.size() - channels_ - 3;
  int64_t const begin = int64_t(next_++) * partsOfRow_, end = begin + partsOfRow_, border = EndOf(row_);
  if (end < border) {
    AddRow(sums_.data(), row, partsOfRow_, count);
    return false;
  }
  AddRow(sums_.data(), row, static_cast<uint32_t>(border - begin), count);
  float const weight = 1 / static_cast<float>(border - EndOf(row_ - 1));
  switch (channels_) {
    case 1:
      Join<1>(weight, result);
      break;
    case 3:
      Join<3>(weight, result);
      break;
    case 4:
      Join<4>(weight, result);
      break;
    default:
      Join<0>(weight, result);
  }
  row_++;
  std::fill(sums_.begin(), sums_.end(), 0);
  if (end > border) AddRow(sums_.data(), row, static_cast<uint32_t>(end - border), count);
  return true;
}

// Four channels at once, or as many as there are. 0 stands for numbers of channels that are not known beforehand.
template <int known>
void RowShrinker::Join(float weight, uint8_t* result) const {
  using Four = float __attribute__((vector_size(16)));
  using FourNumbers = int32_t __attribute__((vector_size(16)));
  using Sum = std::conditional_t<known == 1, float, Four>;
  auto const at = [](uint32_t const* sums) {
    if constexpr (known == 1) {
      return static_cast<float>(static_cast<int32_t>(*sums));
    } else {
      FourNumbers four;
      memcpy(&four, sums, sizeof four);
      return __builtin_convertvector(four, Four);
    }
  };
  int const channels = known ? known : channels_;
  for (Column const& column : columns_) {
    for (int k = 0; k < channels; k += 4) {
      uint32_t const* sums = sums_.data() + size_t(column.first) * channels + k;
      Sum all = at(sums) * column.ofFirst;
      Sum whole{};
      for (uint32_t i = 0; i < column.whole; i++) whole += at(sums += channels);
      all = (all + whole * column.ofWhole + at(sums + channels) * column.ofLast) * weight + 0.5f;
      if constexpr (known == 1) {
        *result++ = static_cast<uint8_t>(static_cast<int>(all));
      } else {
        FourNumbers const bytes = __builtin_convertvector(all, FourNumbers);
        for (int i = 0; i < std::min(channels - k, 4); i++) *result++ = static_cast<uint8_t>(bytes[i]);
      }
    }
  }
}
