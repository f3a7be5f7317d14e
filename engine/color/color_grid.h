// What a costly conversion of 3 or 4 components gives at evenly spaced colors, with straight lines between them. Each
// of these colors is worked out when it is first needed, so that a new grid costs nothing. Threads may share one.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

class ColorGrid {
 public:
  using Exact = std::function<void(uint16_t const* color, uint16_t* result)>;  // for one color

  ColorGrid(int inputs, int outputs, Exact exact);  // 3 or 4 inputs, 1 to 4 outputs

  void Convert(uint8_t const* colors, uint8_t* results, size_t count) const { Run(colors, results, count); }
  void Convert(uint16_t const* colors, uint16_t* results, size_t count) const { Run(colors, results, count); }

 private:
  template <class Sample>
  void Run(Sample const* colors, Sample* results, size_t count) const;
  template <int inputs, int outputs, class Sample>
  void Run(Sample const* colors, Sample* results, size_t count) const;
  uint64_t Fill(uint32_t node) const;
  uint64_t At(uint32_t node) const {
    uint64_t const known = nodes_[node].load(std::memory_order_relaxed);
    return known ? known : Fill(node);
  }

  struct Freer {
    void operator()(void* block) const { std::free(block); }
  };

  int const inputs_, outputs_;
  uint32_t const size_;  // nodes on each axis
  Exact const exact_;
  std::unique_ptr<std::atomic<uint64_t>[], Freer> const nodes_;  // four words each, inverted; 0: not known yet
};
