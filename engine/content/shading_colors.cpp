#include "engine/content/shading_colors.h"

#include <cmath>
#include <optional>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/function.h"
#include "engine/content/mesh_colors.h"
#include "engine/objects/object.h"

namespace {

QorObj NumberArray(std::vector<double> const& numbers) {
  QorObj const array = NewArray({});
  for (double const number : numbers) InsertItem(array, CountItems(array), NewNumber({}, FormatReal(number)));
  return array;
}

std::vector<double> Flat(std::vector<Limits> const& limits) {
  std::vector<double> numbers;
  for (Limits const& one : limits) numbers.insert(numbers.end(), {one.low, one.high});
  return numbers;
}

// Colors at equal steps along one or two inputs.
struct SampledColors {
  int inputs, outputs;
  size_t steps;  // along each input
  std::vector<double> colors;

  double const* At(size_t x, size_t y) const { return &colors[(y * steps + x) * outputs]; }

  // What is left of them when only each `stride`-th one is kept, or nothing when others cannot be told from those.
  std::optional<SampledColors> Thinned(size_t stride) const {
    constexpr double kUnseen = 1.0 / 400;
    SampledColors few{inputs, outputs, (steps - 1) / stride + 1, {}};
    size_t const rows = inputs == 1 ? 1 : steps;
    for (size_t y = 0; y < rows; y += stride) {
      for (size_t x = 0; x < steps; x += stride) few.colors.insert(few.colors.end(), At(x, y), At(x, y) + outputs);
    }
    for (size_t y = 0; y < rows; y++) {
      for (size_t x = 0; x < steps; x++) {
        size_t const left = std::min(x / stride, few.steps - 2),
                     below = rows == 1 ? 0 : std::min(y / stride, few.steps - 2), above = rows == 1 ? 0 : below + 1;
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

// A sampled function in place of one or of an array of them.
QorObj ConvertFunction(QorDoc store, QorObj object, ColorSpace const& space, Conversion const& conversion) {
  std::shared_ptr<Function const> const function = Function::From(object);
  std::vector<Limits> const domain = LimitsOf(GetEntry(IsArray(object) ? GetItem(object, 0) : object, Names::Domain));
  int const inputs = function->Inputs(), outputs = conversion->Outputs();
  if (inputs < 1 || inputs > 2 || domain.size() != static_cast<size_t>(inputs) ||
      function->Outputs() != conversion->Inputs()) {
    Fail(EngineError::BadObject);
  }
  size_t const most = inputs == 1 ? 1024 : 128, steps = most + 1, count = inputs == 1 ? steps : steps * steps;
  std::vector<double> places, old(count * function->Outputs());
  for (size_t i = 0; i < count; i++) {
    for (int input = 0; input < inputs; input++) {
      double const step = static_cast<double>(input ? i / steps : i % steps) / static_cast<double>(most);
      places.push_back(domain[input].low + step * (domain[input].high - domain[input].low));
    }
  }
  function->Evaluate(places.data(), old.data(), count);
  SampledColors sampled{inputs, outputs, steps, std::vector<double>(count * outputs)};
  conversion->Convert(old.data(), sampled.colors.data(), count);
  for (size_t stride = most; stride > 1; stride /= 2) {
    std::optional<SampledColors> few = sampled.Thinned(stride);
    if (!few) continue;
    sampled = std::move(*few);
    break;
  }
  std::string samples;
  for (double const color : sampled.colors) {
    auto const sample = static_cast<uint16_t>(std::lround(Limits().Clip(color) * UINT16_MAX));
    samples += static_cast<char>(sample >> 8);
    samples += static_cast<char>(sample);
  }
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::FunctionType, NewInteger({}, 0));
  PutEntry(entries, Names::Domain, NumberArray(Flat(domain)));
  PutEntry(entries, Names::Range, NumberArray(Flat(space.ComponentLimits())));
  PutEntry(entries, Names::Size, NumberArray(std::vector<double>(inputs, static_cast<double>(sampled.steps))));
  PutEntry(entries, Names::BitsPerSample, NewInteger({}, 16));
  return NewFlateStream(store, samples, entries);
}

}  // namespace

QorObj WithColors(QorDoc store, QorObj shading, ColorSpace const& space, Conversion const& conversion) {
  QorObj const changed = Copy(shading, store, Indirect::Yes);
  PutEntry(changed, Names::ColorSpace, space.Object());
  if (!conversion) return changed;
  if (QorObj const function = GetEntry(shading, Names::Function); !IsNull(function)) {
    PutEntry(changed, Names::Function, ConvertFunction(store, function, space, conversion));
  } else {
    ConvertMeshColors(changed, conversion);
  }
  if (std::vector<double> const background = NumbersOf(GetEntry(shading, Names::Background)); !background.empty()) {
    if (background.size() != static_cast<size_t>(conversion->Inputs())) Fail(EngineError::BadObject);
    std::vector<double> result(conversion->Outputs());
    conversion->Convert(background.data(), result.data(), 1);
    PutEntry(changed, Names::Background, NumberArray(result));
  }
  return changed;
}
