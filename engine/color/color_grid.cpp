#include "engine/color/color_grid.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace {

using Four = float __attribute__((vector_size(16)));
using Words = uint16_t __attribute__((vector_size(16)));
using TwoNodes = uint64_t __attribute__((vector_size(16)));
using FourNumbers = int32_t __attribute__((vector_size(16)));

// Zeros that cost no memory before they are written.
std::atomic<uint64_t>* NewNodes(size_t count) {
  void* const block = std::calloc(count, sizeof(uint64_t));
  if (!block) throw std::bad_alloc();
  return static_cast<std::atomic<uint64_t>*>(block);
}

constexpr uint32_t Power(uint32_t base, int exponent) { return exponent ? base * Power(base, exponent - 1) : 1; }

constexpr uint32_t SizeFor(int inputs) { return inputs == 4 ? 17 : 33; }

// Where samples lie on an axis, in nodes: 16 bits before the point and 16 behind it.
template <uint32_t size>
uint32_t PlaceOf(uint16_t sample) {
  return static_cast<uint32_t>((uint64_t{sample} * (size - 1) << 16) / 65535);
}
template <uint32_t size>
uint32_t PlaceOf(uint8_t sample) {
  static constexpr auto kPlaces = [] {
    std::array<uint32_t, 256> places{};
    for (uint32_t i = 0; i < 256; i++) places[i] = (i * (size - 1) << 16) / 255;
    return places;
  }();
  return kPlaces[sample];
}

}  // namespace

ColorGrid::ColorGrid(int inputs, int outputs, Exact exact)
    : inputs_(inputs),
      outputs_(outputs),
      size_(SizeFor(inputs)),
      exact_(std::move(exact)),
      nodes_(NewNodes(Power(size_, inputs))) {}

uint64_t ColorGrid::Fill(uint32_t node) const {
  uint16_t color[4], result[4] = {};
  uint32_t rest = node;
  for (int i = inputs_ - 1; i >= 0; i--, rest /= size_) {
    color[i] = static_cast<uint16_t>(rest % size_ * 65535 / (size_ - 1));
  }
  exact_(color, result);
  uint64_t words;
  std::memcpy(&words, result, sizeof words);
  // Inverted, so that white and no ink differ from what is not known. What is still 0 then is worked out each time.
  words = ~words;
  nodes_[node].store(words, std::memory_order_relaxed);
  return words;
}

// Among the nodes around a color, it takes those on the way from the lowest to the highest one, along the axes in the
// order of the color's distance on them.
template <int inputs, int outputs, class Sample>
void ColorGrid::Run(Sample const* colors, Sample* results, size_t count) const {
  constexpr uint32_t kSize = SizeFor(inputs), kHighest = static_cast<Sample>(~0);
  Sample const* last = nullptr;
  for (Sample const* const end = colors + count * inputs; colors < end; colors += inputs, results += outputs) {
    if (last && !std::memcmp(last, colors, inputs * sizeof(Sample))) {
      std::memcpy(results, results - outputs, outputs * sizeof(Sample));
      continue;
    }
    last = colors;
    uint32_t node = 0;
    uint32_t axes[4] = {};  // distance to the lower node in the upper half, step to the next one in the lower half
#pragma GCC unroll 4
    for (int i = 0; i < inputs; i++) {
      uint32_t const place = PlaceOf<kSize>(colors[i]);
      constexpr uint32_t kSteps[] = {kSize * kSize * kSize, kSize * kSize, kSize, 1};
      uint32_t const step = kSteps[4 - inputs + i];
      node += (place >> 16) * step;
      axes[i] = place << 16 | step;
    }
    auto const order = [](uint32_t& a, uint32_t& b) {
      uint32_t const x = a, y = b;
      a = std::max(x, y), b = std::min(x, y);
    };
    order(axes[0], axes[1]);
    order(axes[2], axes[3]);
    order(axes[0], axes[2]);
    order(axes[1], axes[3]);
    order(axes[1], axes[2]);

    auto const wide = [](uint64_t words) {  // as numbers of 32 bits first, which costs a single instruction
      Words const four = reinterpret_cast<Words>(TwoNodes{words, 0});
      return __builtin_convertvector(
          reinterpret_cast<FourNumbers>(__builtin_shufflevector(four, Words{}, 0, 8, 1, 9, 2, 10, 3, 11)), Four);
    };
    FourNumbers const parts = {static_cast<int32_t>(axes[0] >> 16), static_cast<int32_t>(axes[1] >> 16),
                               static_cast<int32_t>(axes[2] >> 16), static_cast<int32_t>(axes[3] >> 16)};
    FourNumbers const next = {parts[1], parts[2], parts[3], 0};
    Four const weights = __builtin_convertvector(parts - next, Four);
    uint64_t words = At(node);
    Four sum = wide(words) * static_cast<float>((1 << 16) - parts[0]);
#pragma GCC unroll 4
    for (int i = 0; i < inputs; i++) {
      node += axes[i] & 0xFFFF;
      if (axes[i] >> 16) words = At(node);
      sum += wide(words) * weights[i];
    }
    sum = kHighest + 0.5f - sum * (kHighest / 65535.0f / 65536);
    FourNumbers const rounded = __builtin_convertvector(sum, FourNumbers);
    for (int i = 0; i < outputs; i++) results[i] = static_cast<Sample>(rounded[i]);
  }
}

template <class Sample>
void ColorGrid::Run(Sample const* colors, Sample* results, size_t count) const {
  auto const run = [&](auto inputs) {
    constexpr int kInputs = decltype(inputs)::value;
    switch (outputs_) {
      case 1:
        return Run<kInputs, 1>(colors, results, count);
      case 3:
        return Run<kInputs, 3>(colors, results, count);
      default:
        return Run<kInputs, 4>(colors, results, count);
    }
  };
  inputs_ == 4 ? run(std::integral_constant<int, 4>()) : run(std::integral_constant<int, 3>());
}

template void ColorGrid::Run(uint8_t const*, uint8_t*, size_t) const;
template void ColorGrid::Run(uint16_t const*, uint16_t*, size_t) const;
