#include "engine/content/shading_colors.h"

#include <cmath>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/function.h"
#include "engine/content/mesh_data.h"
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

// A sampled function in place of one or of an array of them.
QorObj ConvertFunction(QorDoc store, QorObj object, ColorSpace const& space, Conversion const& conversion) {
  std::shared_ptr<Function const> const function = Function::From(object);
  std::vector<Limits> const domain = LimitsOf(GetEntry(IsArray(object) ? GetItem(object, 0) : object, Names::Domain));
  int const inputs = function->Inputs(), outputs = conversion->Outputs();
  if (inputs < 1 || inputs > 2 || domain.size() != static_cast<size_t>(inputs) ||
      function->Outputs() != conversion->Inputs()) {
    Fail(EngineError::BadObject);
  }
  size_t const steps = inputs == 1 ? 1024 : 128, count = inputs == 1 ? steps : steps * steps;
  std::vector<double> places, old(count * function->Outputs()), colors(count * outputs);
  for (size_t i = 0; i < count; i++) {
    for (int input = 0; input < inputs; input++) {
      double const step = static_cast<double>(input ? i / steps : i % steps) / static_cast<double>(steps - 1);
      places.push_back(domain[input].low + step * (domain[input].high - domain[input].low));
    }
  }
  function->Evaluate(places.data(), old.data(), count);
  conversion->Convert(old.data(), colors.data(), count);
  std::string samples;
  for (double const color : colors) {
    auto const sample = static_cast<uint16_t>(std::lround(Limits().Clip(color) * UINT16_MAX));
    samples += static_cast<char>(sample >> 8);
    samples += static_cast<char>(sample);
  }
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::FunctionType, NewInteger({}, 0));
  PutEntry(entries, Names::Domain, NumberArray(Flat(domain)));
  PutEntry(entries, Names::Range, NumberArray(Flat(space.ComponentLimits())));
  PutEntry(entries, Names::Size, NumberArray(std::vector<double>(inputs, static_cast<double>(steps))));
  PutEntry(entries, Names::BitsPerSample, NewInteger({}, 16));
  return NewFlateStream(store, samples, entries);
}

// ---- Meshes that have a color at each corner -----------------------------------------------------------------------

void ConvertMesh(QorObj shading, Conversion const& conversion) {
  constexpr int kBits = 16;  // of each new component
  constexpr size_t kMostData = size_t{1} << 28;
  auto const bitsOf = [&](Atom key) {
    int32_t const bits = GetInteger(GetEntry(shading, key));
    if (bits < 0 || bits > 32) Fail(EngineError::BadObject);
    return bits;
  };
  int const type = GetInteger(GetEntry(shading, Names::ShadingType));
  bool const hasFlags = type != 5, arePatches = type >= 6;
  int const flagBits = hasFlags ? bitsOf(Names::BitsPerFlag) : 0, pointBits = bitsOf(Names::BitsPerCoordinate) * 2,
            colorBits = bitsOf(Names::BitsPerComponent), inputs = conversion->Inputs(), outputs = conversion->Outputs();
  std::vector<Limits> decode = LimitsOf(GetEntry(shading, Names::Decode));
  if (!pointBits || !colorBits || decode.size() != 2 + static_cast<size_t>(inputs)) Fail(EngineError::BadObject);

  MeshBits old(BytesOf(shading, kMostData)), changed;
  std::vector<double> color(inputs), result(outputs);
  double const highest = std::pow(2.0, colorBits) - 1;
  while (old.Has(flagBits + pointBits)) {
    uint32_t const flag = old.Take(flagBits);
    bool const isFirst = !hasFlags || (flag & 3) == 0;
    int const points = !arePatches ? 1 : (isFirst ? 12 : 8) + (type == 7 ? 4 : 0);
    int const colors = !arePatches ? 1 : isFirst ? 4 : 2;
    size_t const place = static_cast<size_t>(flagBits) + points * pointBits;
    size_t const rest = static_cast<size_t>(points) * pointBits + static_cast<size_t>(colors) * inputs * colorBits;
    // Readers do not agree on where the next one begins then.
    if ((flagBits + rest) % 8 || (place + static_cast<size_t>(colors) * outputs * kBits) % 8) {
      Refuse("Converting the colors of a mesh whose parts do not fill whole bytes");
    }
    if (!old.Has(rest)) break;
    changed.Put(flag, flagBits);
    for (int i = 0; i < points * 2; i++) changed.Put(old.Take(pointBits / 2), pointBits / 2);
    for (int i = 0; i < colors; i++) {
      for (int j = 0; j < inputs; j++) {
        Limits const limits = decode[2 + j];
        color[j] = limits.low + old.Take(colorBits) / highest * (limits.high - limits.low);
      }
      conversion->Convert(color.data(), result.data(), 1);
      for (double const value : result) {
        changed.Put(static_cast<uint32_t>(std::lround(Limits().Clip(value) * UINT16_MAX)), kBits);
      }
    }
  }
  decode.resize(2);
  decode.resize(2 + static_cast<size_t>(outputs));
  ReplaceWithFlate(shading, changed.Data());
  PutEntry(shading, Names::BitsPerComponent, NewInteger({}, kBits));
  PutEntry(shading, Names::Decode, NumberArray(Flat(decode)));
}

}  // namespace

QorObj WithColors(QorDoc store, QorObj shading, ColorSpace const& space, Conversion const& conversion) {
  QorObj const changed = Copy(shading, store, Indirect::Yes);
  PutEntry(changed, Names::ColorSpace, space.Object());
  if (!conversion) return changed;
  if (QorObj const function = GetEntry(shading, Names::Function); !IsNull(function)) {
    PutEntry(changed, Names::Function, ConvertFunction(store, function, space, conversion));
  } else {
    ConvertMesh(changed, conversion);
  }
  if (std::vector<double> const background = NumbersOf(GetEntry(shading, Names::Background)); !background.empty()) {
    if (background.size() != static_cast<size_t>(conversion->Inputs())) Fail(EngineError::BadObject);
    std::vector<double> result(conversion->Outputs());
    conversion->Convert(background.data(), result.data(), 1);
    PutEntry(changed, Names::Background, NumberArray(result));
  }
  return changed;
}
