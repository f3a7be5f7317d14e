// Takes whatever objects it gets for color spaces, functions and profiles, and converts colors with them.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/color/color.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"

namespace {

constexpr int kCount = 40;  // more than are worked on at a time

void Use(Function const& function) {
  std::vector<double> inputs(kCount * function.Inputs()), outputs(kCount * function.Outputs());
  for (size_t i = 0; i < inputs.size(); i++) inputs[i] = static_cast<double>(i * 37 % 101) / 50 - 0.5;
  function.Evaluate(inputs.data(), outputs.data(), kCount);
  std::vector<double> one(function.Outputs());
  function.Evaluate(&inputs[7 * function.Inputs()], one.data(), 1);
  if (!std::equal(one.begin(), one.end(), &outputs[7 * function.Outputs()])) std::abort();
}

template <class Number>
void Use(ColorConversion const& conversion, double highest) {
  std::vector<Number> colors(kCount * conversion.Inputs()), results(kCount * conversion.Outputs());
  for (size_t i = 0; i < colors.size(); i++) colors[i] = static_cast<Number>(i * 37 % 101 * highest / 100);
  conversion.Convert(colors.data(), results.data(), kCount);
  // Whatever the space, there must be a color.
  if (!std::all_of(results.begin(), results.end(), [=](Number n) { return n >= 0 && n <= highest; })) std::abort();
}

void Use(ColorSpace& space, std::vector<ColorOutput> const& outputs) {
  Color const color{Ref<ColorSpace>(&space)};
  space.Equals(*color.Space());
  for (Atom const ink : space.Inks()) space.SpaceOfInk(ink);
  Use<double>(*space.ToInks(), 1);
  for (ColorOutput const& output : outputs) {
    Conversion const conversion = space.To(output);
    Use<double>(*conversion, 1);
    Use<uint8_t>(*conversion, 255);
    Use<uint16_t>(*conversion, 65535);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (!IsThreadStarted()) {
    StartOptions options;
    options.profileDirectories = {PROFILES_DIR};
    StartThread(options);
  }
  static std::vector<ColorOutput> const outputs = {{WorkingProfile(WorkingSpace::Rgb)},
                                                   {WorkingProfile(WorkingSpace::Cmyk)}};
  std::string const text = "%PDF-1.7\n" + std::string(reinterpret_cast<char const*>(data), size) +
                           "\n9999 0 obj<</Type/Catalog>>endobj trailer<</Root 9999 0 R>>";
  auto file = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  file->Write(0, text.data(), text.size());
  IgnoreFailure([&] {
    auto const store = ObjectStore::Open(std::move(file), Damage::Repair);
    store->SuppressErrors(true);
    for (QorObj const object : store->IndirectObjects()) {
      IgnoreFailure([&] { Use(*Function::From(object)); });
      IgnoreFailure([&] { Use(*ColorSpace::From(object), outputs); });
    }
  });
  return 0;
}
