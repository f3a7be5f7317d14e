// Colors of pictures, tints and gradients. `ratio` is our speed by that of Little CMS in its own loop.
#include <benchmark/benchmark.h>
#include <lcms2.h>

#include <chrono>
#include <cmath>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/thread.h"
#include "engine/color/color_space.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

// Times the engine's color code on three jobs of fixed size: a CMYK picture against Little CMS,
// two inks that pass through a PostScript tint program, and a gradient stitched from eight pieces.
// Picture, Numbers and FunctionObject make the inputs in memory, outside the timed loops. The
// benchmarks are registered before main runs, but their bodies call the engine, so main starts its
// thread before it runs them and ends it afterwards.
constexpr int kWidth = 2000, kHeight = 500;

// Smooth, with a little noise, as photographs are.
std::vector<uint8_t> Picture(int components) {
  std::vector<uint8_t> samples(size_t{kWidth} * kHeight * components);
  // A fixed start makes the same picture in every run, so times can be compared.
  uint32_t random = 1;
  for (size_t i = 0; i < samples.size(); i++) {
    // Dividing by components first gives the pixel. With four components, sample 8003 belongs to
    // pixel 2000: x is 0 and y is 1 / 500.
    double const x = i / components % kWidth / double{kWidth}, y = i / components / kWidth / double{kHeight};
    random = random * 1103515245 + 12345;
    // The sine part stays within 20 to 220 and the top three random bits add 0 to 7, so the sum of
    // at most 227 fits a byte.
    samples[i] = static_cast<uint8_t>(120 + 100 * std::sin(7 * x * (i % components + 1) + 5 * y) + (random >> 29));
  }
  return samples;
}

template <class Action>
double Seconds(Action action) {
  auto const start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Both sides read the same samples, so `format` must have as many 8-bit components as the profile
// `from`.
void RowsOfAPicture(benchmark::State& state, ColorProfile from, uint32_t format) {
  Profile const source = BuiltInProfile(ProfileCode(from)), screen = BuiltInProfile(ProfileCode(ColorProfile::sRGB));
  int const components = source->Components();
  std::vector<uint8_t> const samples = Picture(components);
  std::vector<uint8_t> pixels(size_t{kWidth} * kHeight * 3);
  auto const open = [](Profile const& profile) {
    return cmsOpenProfileFromMem(profile->Bytes().data(), static_cast<uint32_t>(profile->Bytes().size()));
  };
  cmsHTRANSFORM const theirs = cmsCreateTransform(open(source), format, open(screen), TYPE_RGB_8, 1, 0);
  Conversion const ours = ColorSpace::Device(components)->To({screen});
  double ourSeconds = 0, theirSeconds = 0;
  for (auto _ : state) {
    double const seconds = Seconds([&] {
      for (int y = 0; y < kHeight; y++) {
        // Offsets count bytes: row 1 of a CMYK picture starts at sample 8000 and goes to pixel
        // byte 6000.
        ours->Convert(&samples[size_t{kWidth} * y * components], &pixels[size_t{kWidth} * y * 3], kWidth);
      }
    });
    // With UseManualTime only this time is reported, so the run of Little CMS below doesn't count
    // as ours.
    state.SetIterationTime(seconds);
    ourSeconds += seconds;
    // Taking turns in one loop lets changes in the machine's speed touch both sums.
    theirSeconds += Seconds([&] { cmsDoTransform(theirs, samples.data(), pixels.data(), kWidth * kHeight); });
  }
  // Above 1 we are faster: 10 ms for us and 30 ms for them give 3.
  state.counters["ratio"] = theirSeconds / ourSeconds;
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
BENCHMARK_CAPTURE(RowsOfAPicture, Cmyk, ColorProfile::zqv9, TYPE_CMYK_8)->UseManualTime();

QorObj Numbers(std::vector<int> const& numbers) {
  QorObj const array = NewArray({});
  for (size_t i = 0; i < numbers.size(); i++) PutItem(array, static_cast<int32_t>(i), NewInteger({}, numbers[i]));
  return array;
}

QorObj FunctionObject(int type, std::vector<std::pair<char const*, QorObj>> const& entries, char const* program = "") {
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, MakeAtom("FunctionType"), NewInteger({}, type));
  for (auto const& [key, value] : entries) PutEntry(dictionary, MakeAtom(key), value);
  // Type 4 keeps its program in the body of a stream. Other types are whole in their dictionary,
  // and `program` is ignored.
  return type == 4 ? NewStream(TemporaryStore().Handle(), *ReadCopy(program), Encoding::AsGiven, dictionary)
                   : Copy(dictionary, TemporaryStore().Handle(), Indirect::Yes);
}

// A picture in two inks, as programs for print write their tint transforms.
void TintTransform(benchmark::State& state) {
  // Each 3 1 roll tucks a finished output below the two inputs, which leaves C, M, Y, K in order.
  // Inks (1, 0) give 0.9, 0.2, 0.3, 0.05. The Range needs four pairs, one for each component of
  // DeviceCMYK.
  QorObj const tint = FunctionObject(
      4, {{"Domain", Numbers({0, 1, 0, 1})}, {"Range", Numbers({0, 1, 0, 1, 0, 1, 0, 1})}},
      "{ 2 copy 0.1 mul exch 0.9 mul add 3 1 roll 2 copy 0.7 mul exch 0.2 mul add 3 1 roll 2 copy 0.6 mul exch 0.3 mul "
      "add 3 1 roll 0.4 mul exch 0.05 mul add }");
  QorObj const space = NewArray(TemporaryStore().Handle(), Indirect::Yes), inks = NewArray({});
  PutItem(inks, 0, NewName({}, "Blue"));
  PutItem(inks, 1, NewName({}, "Green"));
  PutItem(space, 0, NewName({}, "DeviceN"));
  PutItem(space, 1, inks);
  PutItem(space, 2, NewName({}, "DeviceCMYK"));
  PutItem(space, 3, tint);
  Conversion const conversion = ColorSpace::From(space)->To({BuiltInProfile(ProfileCode(ColorProfile::sRGB))});
  std::vector<uint8_t> const samples = Picture(2);
  std::vector<uint8_t> pixels(size_t{kWidth} * kHeight * 3);
  for (auto _ : state) conversion->Convert(samples.data(), pixels.data(), kWidth * kHeight);
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
BENCHMARK(TintTransform);

// From the object to the colors that a shading is drawn with.
void StitchedGradient(benchmark::State& state) {
  constexpr int kColors = 1024;
  QorObj const pieces = NewArray({}), bounds = NewArray({}), encode = NewArray({});
  for (int i = 0; i < 8; i++) {
    // The bits of i are the first color: piece 5 runs from (1, 0, 1) to (0, 1, 0). Input 5.25
    // falls a quarter of the way into it, which gives (0.75, 0.25, 0.75).
    PutItem(pieces, i,
            FunctionObject(2, {{"Domain", Numbers({0, 1})},
                               {"N", NewInteger({}, 1)},
                               {"C0", Numbers({i & 1, i >> 1 & 1, i >> 2 & 1})},
                               {"C1", Numbers({0, 1, 0})}}));
    // Bounds lie only between pieces, so eight pieces have seven, 1 to 7.
    if (i) PutItem(bounds, i - 1, NewInteger({}, i));
    PutItem(encode, 2 * i, NewInteger({}, 0));
    PutItem(encode, 2 * i + 1, NewInteger({}, 1));
  }
  QorObj const object =
      FunctionObject(3, {{"Domain", Numbers({0, 8})}, {"Functions", pieces}, {"Bounds", bounds}, {"Encode", encode}});
  std::vector<double> inputs, colors(3 * kColors);
  // Dividing by kColors - 1 puts the last input on 8, the end of the domain.
  for (int i = 0; i < kColors; i++) inputs.push_back(i * 8.0 / (kColors - 1));
  // From stands inside the loop so that reading the object is timed, too.
  for (auto _ : state) Function::From(object)->Evaluate(inputs.data(), colors.data(), kColors);
}
BENCHMARK(StitchedGradient);

}  // namespace

int main(int count, char** arguments) {
  StartOptions options;
  options.profileDirectories = {PROGRAMS_DIR "/Resources/Color/Profiles"};
  StartThread(options);
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
  EndThread();
}
