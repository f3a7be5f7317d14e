/*
 * Builds the steps by which colors get from one space to another. Each class does one step and
 * runs on doubles as well as on 8-bit and 16-bit samples, which stand for parts of their full
 * range or, in palettes, for indexes. Tints, palettes and the dropping of alpha hold the
 * conversion that follows and feed it their own results, so that steps nest into a chain. The
 * functions at the end make these steps. Buffers on the stack hold 32 colors, and longer input
 * goes through them in blocks.
 */
#include "engine/color/color_conversion.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "engine/base/once.h"

namespace {

// Sizes the buffers below, so no step that uses them may have more components than this.
constexpr int kMostComponents = Function::kMostInputs;
constexpr size_t kBlock = 32;  // colors that are converted at a time where that takes room

// The overloads let templates treat all kinds of numbers alike; samples cannot leave their range.
double Clipped(double value) { return Limits().Clip(value); }
uint8_t Clipped(uint8_t sample) { return sample; }
uint16_t Clipped(uint16_t sample) { return sample; }

void Take(uint16_t word, uint16_t& sample) { sample = word; }
// Rounds to the nearest byte, as 257 steps of a word make one of a byte: 32896 gives 128, and
// 65535 gives 255.
void Take(uint16_t word, uint8_t& sample) { sample = static_cast<uint8_t>((word + 128) / 257); }

// Clips first, since casting a double that does not fit is undefined. 0.5 becomes 32768.
uint16_t ToWord(double part) { return static_cast<uint16_t>(Clipped(part) * 65535 + 0.5); }

// ---- Device colors -------------------------------------------------------------------------------------------------

struct Kept : ConversionBy<Kept> {
  explicit Kept(int components) : ConversionBy(components, components) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    if constexpr (std::is_integral_v<Number>) {
      std::copy_n(colors, count * Inputs(), results);
    } else {
      std::transform(colors, colors + count * Inputs(), results, [](Number number) { return Clipped(number); });
    }
  }
};

struct GrayInRgb : ConversionBy<GrayInRgb> {
  GrayInRgb() : ConversionBy(1, 3) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    for (size_t i = 0; i < count; i++) results[3 * i] = results[3 * i + 1] = results[3 * i + 2] = Clipped(colors[i]);
  }
};

class GrayInInk : public ConversionBy<GrayInInk> {
 public:
  explicit GrayInInk(Conversion first) : ConversionBy(1, 4), first_(std::move(first)) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    Number* const grays = results + 3 * count;  // the inks never reach those that are still to come
    first_->Convert(colors, grays, count);
    for (size_t i = 0; i < count; i++) {
      // Read before the inks are written, as the last color's black goes to the very place of its
      // gray. With 2 colors the grays lie at 6 and 7, and the second color writes 4 to 7.
      Number const gray = grays[i];
      results[4 * i] = results[4 * i + 1] = results[4 * i + 2] = 0;
      results[4 * i + 3] = static_cast<Number>(kFull<Number> - gray);
    }
  }

 private:
  Conversion const first_;
};

// ---- Profiles -------------------------------------------------------------------------------------------------------

class ByProfiles : public ConversionBy<ByProfiles> {
 public:
  ByProfiles(std::shared_ptr<IccTransform const> transform, std::vector<Limits> limits)
      : ConversionBy(transform->Source()->Components(), transform->Destination()->Components()),
        transform_(std::move(transform)),
        limits_(std::move(limits)),
        isLab_(transform_->Source()->ColorSpace() == kLab) {
    isPlain_ = true;
    // Samples span the limits given, but the transform has its own for Lab. If 0 to 50 is given
    // where the transform has 0 to 100, the scale is 0.5, and a full sample becomes the part 0.5.
    // Only if no axis changes anything can samples go to the transform as they are.
    for (int i = 0; i < Inputs(); i++) {
      Limits const own = isLab_ ? kLabLimits[i] : Limits();  // of the transform
      Limits const& given = limits_[i];
      // Other spaces than Lab span their limits, whatever these are.
      axes_[i] =
          isLab_ ? Axis{(given.high - given.low) / (own.high - own.low), (given.low - own.low) / (own.high - own.low)}
                 : Axis{1, 0};
      isPlain_ = isPlain_ && axes_[i].scale == 1 && axes_[i].offset == 0;
    }
  }

  void Run(double const* colors, double* results, size_t count) const {
    double own[kMostComponents];
    for (; count; count--, colors += Inputs(), results += Outputs()) {
      for (int i = 0; i < Inputs(); i++) {
        double const value = limits_[i].Clip(colors[i]);
        double const width = limits_[i].high - limits_[i].low;
        // Lab goes to the transform in its own units, other spaces as parts of their limits.
        // Limits without width would mean a division by 0, so they give 0.
        own[i] = isLab_ ? value : width > 0 ? (value - limits_[i].low) / width : 0;
      }
      transform_->Convert(own, results, 1);
      for (int i = 0; i < Outputs(); i++) results[i] = Clipped(results[i]);
    }
  }

  template <class Sample>
  void Run(Sample const* colors, Sample* results, size_t count) const {
    if (isPlain_) return transform_->Convert(colors, results, count);
    // Bytes go through words too, so that rescaled values are not rounded to 256 steps before the
    // transform.
    uint16_t own[kBlock * kMostComponents], words[kBlock * kMostComponents];
    while (count) {
      size_t const now = std::min(count, kBlock);
      uint16_t* word = own;
      for (size_t i = 0; i < now; i++) {
        for (int j = 0; j < Inputs(); j++) {
          *word++ = ToWord(*colors++ / double{kFull<Sample>} * axes_[j].scale + axes_[j].offset);
        }
      }
      transform_->Convert(own, words, now);
      for (size_t i = 0; i < now * Outputs(); i++) Take(words[i], *results++);
      count -= now;
    }
  }

 private:
  static constexpr uint32_t kLab = FourCharacters("Lab ");
  struct Axis {
    double scale, offset;  // from the limits given to those of the transform, both as parts of 1
  };

  // isLab_ is computed from transform_, so it has to stay declared behind it.
  std::shared_ptr<IccTransform const> const transform_;
  std::vector<Limits> const limits_;
  bool const isLab_;
  bool isPlain_;
  Axis axes_[kMostComponents];
};

// ---- Tints ----------------------------------------------------------------------------------------------------------

class ByTint : public ConversionBy<ByTint> {
 public:
  // The base class is set up before the members, so it reads tint and then before they are moved
  // from.
  ByTint(std::shared_ptr<Function const> tint, std::vector<Limits> limits, Conversion then)
      : ConversionBy(tint->Inputs(), then->Outputs()),
        tint_(std::move(tint)),
        limits_(std::move(limits)),
        then_(std::move(then)) {}

  void Run(double const* colors, double* results, size_t count) const {
    double between[kBlock * kMostComponents];
    while (count) {
      size_t const now = std::min(count, kBlock);
      tint_->Evaluate(colors, between, now);
      then_->Convert(between, results, now);
      colors += now * Inputs(), results += now * Outputs(), count -= now;
    }
  }

  void Run(uint8_t const* colors, uint8_t* results, size_t count) const {
    // A single tint has just 256 values as bytes, so they are converted once, on first use, and
    // then looked up. Two tints would already need 65,536 entries.
    if (Inputs() > 1) return RunSamples(colors, results, count);
    madeTable_.Do([this] {
      uint8_t all[256];
      for (int i = 0; i < 256; i++) all[i] = static_cast<uint8_t>(i);
      table_.resize(256 * Outputs());
      RunSamples(all, table_.data(), 256);
    });
    for (; count; count--, results += Outputs()) std::copy_n(&table_[*colors++ * Outputs()], Outputs(), results);
  }
  void Run(uint16_t const* colors, uint16_t* results, size_t count) const { RunSamples(colors, results, count); }

 private:
  template <class Sample>
  void RunSamples(Sample const* colors, Sample* results, size_t count) const {
    int const inputs = Inputs(), outputs = Outputs();
    double tints[kBlock * kMostComponents], between[kBlock * kMostComponents];
    // There is room for 4 results a color, so then_ may not have more outputs.
    uint16_t words[kBlock * kMostComponents], resultWords[kBlock * 4];
    while (count) {
      // Different neighbours, and how often each comes.
      size_t repeats[kBlock], different = 0;
      // Gathers up to 32 different neighbours, however often each comes. A A A B gives 2 colors
      // with repeats 3 and 1, so a plain row costs a single evaluation.
      while (count && different < kBlock) {
        for (int i = 0; i < inputs; i++) tints[different * inputs + i] = colors[i] / double{kFull<Sample>};
        size_t& same = repeats[different++] = 0;
        // The loop tests count before it compares, so nothing behind the last color is read.
        Sample const* const first = colors;
        do {
          same++, count--, colors += inputs;
        } while (count && !std::memcmp(first, colors, inputs * sizeof(Sample)));
      }
      tint_->Evaluate(tints, between, different);
      double const* value = between;
      uint16_t* word = words;
      for (size_t i = 0; i < different; i++) {
        // The next step takes samples, which are parts of the limits: with -100 to 100, a value of
        // 50 becomes 0.75. There must be one entry in limits_ for each output of the tint.
        for (Limits const& limits : limits_) *word++ = ToWord((*value++ - limits.low) / (limits.high - limits.low));
      }
      then_->Convert(words, resultWords, different);
      for (size_t i = 0; i < different; i++) {
        Sample* const first = results;
        for (int j = 0; j < outputs; j++) Take(resultWords[i * outputs + j], *results++);
        // The first result is in place already, so 3 repeats need 2 more copies.
        for (; repeats[i] > 1; repeats[i]--) results = std::copy_n(first, outputs, results);
      }
    }
  }

  std::shared_ptr<Function const> const tint_;
  std::vector<Limits> const limits_;
  Conversion const then_;
  // The const Run() fills the table, hence mutable.
  mutable Once madeTable_;
  mutable std::vector<uint8_t> table_;  // of all bytes, for a single tint
};

// ---- Palettes -------------------------------------------------------------------------------------------------------

class ByPalette : public ConversionBy<ByPalette> {
 public:
  ByPalette(std::vector<uint8_t> palette, std::vector<Limits> limits, Conversion then)
      : ConversionBy(1, then->Outputs()),
        palette_(std::move(palette)),
        limits_(std::move(limits)),
        then_(std::move(then)) {
    // One by one: what makes many colors fast takes longer than these.
    size_t const count = palette_.size() / limits_.size();
    results_.reserve(size_t{256} * Outputs());
    for (size_t i = 0; i < count; i++) {
      double const index = static_cast<double>(i);
      double color[kMostComponents];
      // Uses the Run() for doubles, which needs the palette, its limits and then_, but not the
      // unfinished results_.
      Run(&index, color, 1);
      for (int k = 0; k < Outputs(); k++) results_.push_back(static_cast<uint8_t>(Clipped(color[k]) * 255 + 0.5));
    }
    for (size_t i = count; i < 256; i++) results_.insert(results_.end(), results_.end() - Outputs(), results_.end());
  }

  void Run(double const* colors, double* results, size_t count) const {
    double color[kMostComponents];
    // An entry has limits_.size() bytes. Indexes are rounded and held within the palette: with 4
    // entries, 1.5 gives entry 2, and 7 gives entry 3.
    double const highest = static_cast<double>(palette_.size() / limits_.size() - 1);
    for (; count; count--, results += Outputs()) {
      uint8_t const* const entry =
          &palette_[static_cast<size_t>(Limits{0, highest}.Clip(*colors++) + 0.5) * limits_.size()];
      for (size_t i = 0; i < limits_.size(); i++) {
        // A byte spans the limits: with -100 to 100, 51 gives -60.
        color[i] = limits_[i].low + entry[i] / 255.0 * (limits_[i].high - limits_[i].low);
      }
      then_->Convert(color, results, 1);
    }
  }

  void Run(uint8_t const* colors, uint8_t* results, size_t count) const {
    for (; count; count--, results += Outputs()) std::copy_n(&results_[*colors++ * Outputs()], Outputs(), results);
  }
  void Run(uint16_t const* colors, uint16_t* results, size_t count) const {
    for (; count; count--) {
      // A word is an index as it stands, not a part of 65535, and those above 255 count as 255.
      // The factor 257 stretches the stored bytes, so that 255 becomes 65535.
      uint8_t const* const entry = &results_[std::min<uint16_t>(*colors++, 255) * Outputs()];
      for (int i = 0; i < Outputs(); i++) *results++ = static_cast<uint16_t>(entry[i] * 257);
    }
  }

 private:
  std::vector<uint8_t> const palette_;
  std::vector<Limits> const limits_;
  Conversion const then_;
  std::vector<uint8_t> results_;  // for all bytes
};

// ---- Alpha ----------------------------------------------------------------------------------------------------------

class Opaque : public ConversionBy<Opaque> {
 public:
  explicit Opaque(Conversion then) : ConversionBy(then->Inputs() + 1, then->Outputs()), then_(std::move(then)) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    Number own[kBlock * kMostComponents];
    while (count) {
      size_t const now = std::min(count, kBlock);
      Number* place = own;
      // Alpha comes last and is left out: of 4 components, 3 are copied.
      for (size_t i = 0; i < now; i++, colors += Inputs()) place = std::copy_n(colors, Inputs() - 1, place);
      then_->Convert(own, results, now);
      results += now * Outputs(), count -= now;
    }
  }

 private:
  Conversion const then_;
};

}  // namespace

Conversion KeepColors(int components) { return std::make_shared<Kept>(components); }
Conversion GrayToRgb() { return std::make_shared<GrayInRgb>(); }
// The conversion given has to turn one gray into one gray.
Conversion GrayToBlackInk(Conversion first) { return std::make_shared<GrayInInk>(std::move(first)); }
Conversion ThroughProfiles(std::shared_ptr<IccTransform const> transform, std::vector<Limits> limits) {
  return std::make_shared<ByProfiles>(std::move(transform), std::move(limits));
}
// The limits are those of the tint's outputs, which must be as many as the inputs of the
// conversion that follows.
Conversion ThroughTint(std::shared_ptr<Function const> tint, std::vector<Limits> limits, Conversion then) {
  return std::make_shared<ByTint>(std::move(tint), std::move(limits), std::move(then));
}
// The number of limits tells how many bytes make up one entry of the palette.
Conversion ThroughPalette(std::vector<uint8_t> palette, std::vector<Limits> limits, Conversion then) {
  return std::make_shared<ByPalette>(std::move(palette), std::move(limits), std::move(then));
}
Conversion WithoutAlpha(Conversion then) { return std::make_shared<Opaque>(std::move(then)); }
