// Colour spaces of all families, and what their colours are elsewhere.
//
//   Ref<ColorSpace> const space = ColorSpace::From(GetEntry(spaces, name));
//   double rgb[3];
//   space->To(output)->Convert(operands, rgb);         // one colour, as content sets it
//   space->To(output)->Convert(row, pixels, width);    // a row of an image, one byte for each component
//
// A space never changes. Who changes the object that it was made from gets a new one from it. Spaces are for their
// thread; the conversions that they make may be shared by threads.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/api/codes.h"
#include "engine/base/counted.h"
#include "engine/colour/icc.h"

class ColorSpace;
class Function;

// Where colours go: gray, RGB or CMYK, from 0 to 1 or in whole bytes or words. In CMYK, 0 is no ink.
struct ColorOutput {
  Profile profile;
  RenderIntent intent = RenderIntent::RelativeColorimetric;
  bool blackPointCompensation = false;

  // "DefaultGray", "DefaultRGB" and "DefaultCMYK" of the page or form that the colours stand in, or null. Without them
  // device colours are those of the thread's working spaces.
  Ref<ColorSpace> defaultGray, defaultRgb, defaultCmyk;
};

// Never changes; any thread may use it. Each call converts `count` colours that lie one behind the other. Colours that
// repeat cost next to nothing.
class ColorConversion {
 public:
  virtual ~ColorConversion() = default;

  int Inputs() const { return inputs_; }    // components of the colour space
  int Outputs() const { return outputs_; }  // 1, 3 or 4 for a profile

  // As content sets colours; values outside the space's limits are clipped.
  void Convert(double const* colors, double* results, size_t count = 1) const;

  // Samples of images: the lowest and the highest one stand for the limits of the component (ColorSpace::Limits). Of an
  // Indexed space they are the index itself.
  void Convert(uint8_t const* samples, uint8_t* results, size_t count) const;
  void Convert(uint16_t const* samples, uint16_t* results, size_t count) const;

 protected:
  ColorConversion(int inputs, int outputs) : inputs_(inputs), outputs_(outputs) {}

 private:
  int const inputs_, outputs_;
};

class ColorSpace : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::ColorSpace;
  static constexpr int kMostComponents = 32;

  // ---- Making one ---------------------------------------------------------------------------------------------------

  // From a name or an array; the short names of inline images count, too. Throws BadArgument for what is no colour
  // space and for one that contains itself. The same object gives the same space until something in it changes.
  static Ref<ColorSpace> From(QorObj object);

  // DeviceGray, DeviceRGB, DeviceCMYK (also by the name CalCMYK), DeviceRGBA, Lab, LabA or Pattern; BadArgument for any
  // other name. The thread has one of each.
  static Ref<ColorSpace> Named(Atom family);
  static Ref<ColorSpace> Device(ColorFamily family);

  // ---- What it is ---------------------------------------------------------------------------------------------------

  Atom Family() const;     // such as "DeviceRGB", "ICCBased" or "Pattern"
  QorObj Object() const;   // its name or array
  int Components() const;  // 0 for Pattern
  bool IsPattern() const;
  bool IsIndexed() const;

  // What a component may be, and what the samples of an image mean when they have no "Decode".
  struct Limits {
    double low = 0, high = 1;
  };
  std::vector<Limits> const& ComponentLimits() const;

  // For images with a "Decode" array or samples of 1, 2 or 4 bits: the whole byte that ColorConversion takes for each
  // sample of a component whose lowest sample means `decode.low` and whose highest one `decode.high`.
  std::array<uint8_t, 256> SampleBytes(int component, int bits, Limits decode) const;

  std::vector<double> const& InitialColor() const;

  // The same colours for the same components, wherever the two come from.
  bool Equals(ColorSpace const& other) const;

  // What it builds on: the base of Indexed, the colours of uncoloured patterns, the alternate of Separation, DeviceN
  // and ICCBased. May be null.
  Ref<ColorSpace> const& Base() const;

  // ---- Converting ---------------------------------------------------------------------------------------------------

  // Made once for each output and kept with the space. Not for Pattern.
  std::shared_ptr<ColorConversion const> To(ColorOutput const& output) const;

  // ---- Inks ---------------------------------------------------------------------------------------------------------

  // The inks that its colours consist of, one for each amount that ToInks gives: "Cyan", "Magenta", "Yellow" and
  // "Black" for DeviceCMYK and what is spelled otherwise there, the colorants of Separation and DeviceN, those of the
  // base for Indexed. "All" means every ink there is, "None" no mark. Empty for all other spaces.
  std::vector<Atom> const& Inks() const;
  std::shared_ptr<ColorConversion const> ToInks() const;

  // A Separation space for one of the inks alone, as DeviceN spaces may describe them; null when this one does not.
  Ref<ColorSpace> SpaceOfInk(Atom ink) const;

  // ---- Indexed ------------------------------------------------------------------------------------------------------

  int HighestIndex() const;                     // 0 to 255; 0 for other families
  std::vector<uint8_t> const& Palette() const;  // a sample for each component of the base, HighestIndex() + 1 times
};
