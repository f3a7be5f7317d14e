// Conversions of colors from one space to an output or another space. ColorSpace::To makes them (color_space.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <vector>

#include "engine/color/function.h"
#include "engine/color/icc.h"
#include "engine/color/values.h"

// Never changes; any thread may use it. Each call converts `count` colors that lie one behind the other.
class ColorConversion {
 public:
  virtual ~ColorConversion() = default;

  int Inputs() const { return inputs_; }
  int Outputs() const { return outputs_; }

  // Converts colors as content sets them to numbers from 0 to 1. What is outside the space's limits is clipped.
  virtual void Convert(double const* colors, double* results, size_t count) const = 0;

  // Samples of images: 0 and the highest one stand for the limits of the component. Of an Indexed space they are the
  // index itself. Colors that repeat cost next to nothing.
  virtual void Convert(uint8_t const* samples, uint8_t* results, size_t count) const = 0;
  virtual void Convert(uint16_t const* samples, uint16_t* results, size_t count) const = 0;

 protected:
  ColorConversion(int inputs, int outputs) : inputs_(inputs), outputs_(outputs) {}

 private:
  int const inputs_, outputs_;
};

// The highest level of a component.
template <class Number>
inline constexpr Number kFull = std::numeric_limits<Number>::max();
template <>
inline constexpr double kFull<double> = 1;

// A conversion that does alike with all kinds of numbers: Kind has a public template Run(colors, results, count).
template <class Kind>
class ConversionBy : public ColorConversion {
 public:
  void Convert(double const* colors, double* results, size_t count) const override { Run(colors, results, count); }
  void Convert(uint8_t const* colors, uint8_t* results, size_t count) const override { Run(colors, results, count); }
  void Convert(uint16_t const* colors, uint16_t* results, size_t count) const override { Run(colors, results, count); }

 protected:
  using ColorConversion::ColorConversion;

 private:
  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    static_cast<Kind const*>(this)->Run(colors, results, count);
  }
};

using Conversion = std::shared_ptr<ColorConversion const>;

inline constexpr Limits kLabLimits[] = {{0, 100}, {-128, 127}, {-128, 127}};  // of the colors of ICC profiles

Conversion KeepColors(int components);
Conversion GrayToRgb();
Conversion GrayToBlackInk(Conversion first = KeepColors(1));  // of CMYK
Conversion ThroughProfiles(std::shared_ptr<IccTransform const> transform, std::vector<Limits> limits);

// Converts by a tint transform into another space, whose limits are given, and from there as `then` does.
Conversion ThroughTint(std::shared_ptr<Function const> tint, std::vector<Limits> limits, Conversion then);

// Converts by a palette of colors of a base space, a byte for each component.
Conversion ThroughPalette(std::vector<uint8_t> palette, std::vector<Limits> limits, Conversion then);

Conversion WithoutAlpha(Conversion then);  // drops the last component first
