/*
 * Turns any calculation into a sampled function of PDF, type 0. NewSampledFunction lays an even
 * grid over the domain, asks for all results in one call, scales them to 0 to 1 and writes them as
 * 16-bit samples in a compressed stream. In between, with one or two inputs, Samples::Thinned
 * tests how wide the spacing may be for linear interpolation to give back every sample closely
 * enough.
 */
#include "engine/color/sampled_function.h"

#include <cmath>
#include <optional>
#include <string>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

// These are steps, so there is one sample more: 1025 for one input, 17 * 17 * 17 = 4913 for three.
// The first two have to be powers of two, or the halved strides below would miss the last sample.
constexpr size_t kSteps[] = {1024, 128, 16, 8, 5, 3, 2, 2, 1, 1, 1, 1, 1, 1};  // along each input, by their number

// At equal steps along all inputs, the first one fastest. From 0 to 1.
struct Samples {
  int inputs, outputs;
  size_t perInput;
  std::vector<double> values;

  double const* At(size_t x, size_t y) const { return &values[(y * perInput + x) * outputs]; }

  // What is left of one or two inputs when only each `stride`-th sample is kept, or nothing when others cannot be told
  // from those.
  std::optional<Samples> Thinned(size_t stride) const {
    constexpr double kUnseen = 1.0 / 400;
    Samples few{inputs, outputs, (perInput - 1) / stride + 1, {}};
    size_t const rows = inputs == 1 ? 1 : perInput;
    for (size_t y = 0; y < rows; y += stride) {
      for (size_t x = 0; x < perInput; x += stride) few.values.insert(few.values.end(), At(x, y), At(x, y) + outputs);
    }
    for (size_t y = 0; y < rows; y++) {
      for (size_t x = 0; x < perInput; x++) {
        // The last sample has no neighbor to its right, so it belongs to the interval before it:
        // of 1025 samples at stride 256, number 1024 gets left = 3 and across = 1.
        size_t const left = std::min(x / stride, few.perInput - 2),
                     below = rows == 1 ? 0 : std::min(y / stride, few.perInput - 2), above = rows == 1 ? 0 : below + 1;
        double const across = static_cast<double>(x - left * stride) / static_cast<double>(stride),
                     up = static_cast<double>(y - below * stride) / static_cast<double>(stride);
        for (int i = 0; i < outputs; i++) {
          double const lower = few.At(left, below)[i] * (1 - across) + few.At(left + 1, below)[i] * across,
                       upper = few.At(left, above)[i] * (1 - across) + few.At(left + 1, above)[i] * across;
          if (std::abs(lower * (1 - up) + upper * up - At(x, y)[i]) > kUnseen) return std::nullopt;
        }
      }
    }
    return few;
  }
};

QorObj NewLimits(std::vector<Limits> const& limits) {
  std::vector<double> numbers;
  for (Limits const& one : limits) numbers.insert(numbers.end(), {one.low, one.high});
  return NewNumbers({}, numbers);
}

}  // namespace

QorObj NewSampledFunction(QorDoc store, std::vector<Limits> const& domain, std::vector<Limits> const& range,
                          Evaluation const& evaluate) {
  int const inputs = static_cast<int>(domain.size()), outputs = static_cast<int>(range.size());
  if (domain.empty() || domain.size() > std::size(kSteps)) Fail(EngineError::BadObject);
  size_t const steps = kSteps[inputs - 1];
  size_t count = 1;
  for (int i = 0; i < inputs; i++) count *= steps + 1;
  std::vector<double> places;
  places.reserve(count * inputs);
  for (size_t i = 0; i < count; i++) {
    // The index is a number with one digit for each input, the first input lowest. With two inputs
    // of 128 steps, 130 is 1 + 1 * 129, so both shares are 1 / 128.
    size_t rest = i;
    for (Limits const& limits : domain) {
      double const share = static_cast<double>(rest % (steps + 1)) / static_cast<double>(steps);
      places.push_back(limits.low + share * (limits.high - limits.low));
      rest /= steps + 1;
    }
  }
  Samples samples{inputs, outputs, steps + 1, std::vector<double>(count * outputs)};
  evaluate(places.data(), samples.values.data(), count);
  for (size_t i = 0; i < samples.values.size(); i++) {
    Limits const& limits = range[i % range.size()];
    // NaN becomes 0 here and nothing leaves 0 to 1, which the 16-bit words below depend on.
    samples.values[i] = Limits().Clip((samples.values[i] - limits.low) / (limits.high - limits.low));
  }
  // Widest first, so the first that passes is the smallest: a straight line ends up with two
  // samples. Stride 0 skips the search for more than two inputs.
  for (size_t stride = inputs > 2 ? 0 : steps; stride > 1; stride /= 2) {
    std::optional<Samples> few = samples.Thinned(stride);
    if (!few) continue;
    samples = std::move(*few);
    break;
  }
  std::string bytes;
  for (double const value : samples.values) {
    // High byte first, as PDF has it: 0.5 becomes 32768, the bytes 80 and 00 in hex.
    auto const word = static_cast<uint16_t>(std::lround(value * UINT16_MAX));
    bytes += static_cast<char>(word >> 8);
    bytes += static_cast<char>(word);
  }
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::FunctionType, NewInteger({}, 0));
  PutEntry(entries, Names::Domain, NewLimits(domain));
  PutEntry(entries, Names::Range, NewLimits(range));
  PutEntry(entries, Names::Size, NewNumbers({}, std::vector<double>(domain.size(), double(samples.perInput))));
  PutEntry(entries, Names::BitsPerSample, NewInteger({}, 16));
  return NewFlateStream(store, bytes, entries);
}
