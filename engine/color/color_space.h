// Color spaces of all families, and what their colors are elsewhere.
//
//   Ref<ColorSpace> const space = ColorSpace::From(GetEntry(spaces, name));
//   double rgb[3];
//   space->To(output)->Convert(operands, rgb, 1);    // one color, as content sets it
//   space->To(output)->Convert(row, pixels, width);  // a row of an image, one byte for each component
//
// A space never changes. Who changes the object that it was made from gets a new one from it. Spaces are for their
// thread; the conversions that they make may be shared by threads.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/base/counted.h"
#include "engine/color/color_conversion.h"
#include "engine/objects/held_object.h"

class ColorSpace;

// What device colors are in content whose resources say so: "DefaultGray", "DefaultRGB" and "DefaultCMYK", or null.
struct DefaultSpaces {
  Ref<ColorSpace> gray, rgb, cmyk;

  Ref<ColorSpace> const& Of(int components) const { return components == 1 ? gray : components == 3 ? rgb : cmyk; }
};

// The target of colors: gray, RGB or CMYK, from 0 to 1 or in whole bytes or words. In CMYK, 0 is no ink.
struct ColorOutput {
  Profile profile;
  RenderIntent intent = RenderIntent::RelativeColorimetric;
  bool blackPointCompensation = false;

  DefaultSpaces defaults = {};  // without them device colors are those of the thread's working spaces
  bool keepsGray = false;       // inks: gray that has a profile is black ink alone, too, as device gray always is

  std::shared_ptr<IccTransform const> From(Profile const& source) const;
};

class ColorSpace : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::ColorSpace;
  static constexpr int kMostComponents = 32;

  // ---- Making one ---------------------------------------------------------------------------------------------------

  // Reads a space from a name or an array; the short names of inline images count, too. Throws BadArgument for what is
  // no color space and for one that contains itself. Cheap while the document does not change.
  static Ref<ColorSpace> From(QorObj object);

  // DeviceGray, DeviceRGB, DeviceCMYK (also by the name CalCMYK), DeviceRGBA, Lab, LabA or Pattern; BadArgument for any
  // other name. The thread has one of each.
  static Ref<ColorSpace> Named(Atom family);
  static Ref<ColorSpace> Device(int components);  // 1, 3 or 4

  // ---- What it is ---------------------------------------------------------------------------------------------------

  Atom Family() const { return facts_.family; }    // such as "DeviceRGB", "ICCBased" or "Pattern"
  QorObj Object() const { return facts_.object; }  // its name or array
  int Components() const { return static_cast<int>(facts_.limits.size()); }  // 0 for Pattern
  bool IsPattern() const;
  bool IsIndexed() const;

  // What a component may be, and what the samples of an image mean when they have no "Decode".
  std::vector<Limits> const& ComponentLimits() const { return facts_.limits; }

  // The whole bytes that a conversion takes for the samples of a component whose lowest sample means `decode.low` and
  // whose highest one `decode.high`: for images with a "Decode" array or samples of 1, 2 or 4 bits.
  std::array<uint8_t, 256> SampleBytes(int component, int bits, Limits decode) const;

  std::vector<double> InitialColor() const;

  // The same colors for the same components, wherever the two come from.
  bool Equals(ColorSpace const& other) const;

  // What it builds on: the base of Indexed, the colors of uncolored patterns, the alternate of Separation, DeviceN
  // and ICCBased. May be null.
  Ref<ColorSpace> const& Base() const { return facts_.base; }

  // ---- Converting ---------------------------------------------------------------------------------------------------

  // Made once for each output and kept with the space. Throws BadArgument for Pattern, and when a tint transform is
  // none. A profile that is damaged counts as missing.
  Conversion To(ColorOutput const& output) const;

  // The profile of groups that blend in this space; null when it has none of gray, RGB or CMYK.
  virtual Profile OwnProfile() const { return nullptr; }

  // ---- Inks ---------------------------------------------------------------------------------------------------------

  // The inks that its colors consist of, one for each amount that ToInks gives: the colorants of Separation and
  // DeviceN, those of the base for Indexed; "Cyan", "Magenta", "Yellow" and "Black" for DeviceCMYK and for what DeviceN
  // calls otherwise. "All" means every ink there is, "None" no mark. Empty for all other spaces.
  virtual std::vector<Atom> Inks() const { return {}; }
  virtual Conversion ToInks() const { return KeepColors(Components()); }

  // A Separation space for one of the inks alone, as DeviceN spaces may describe them; null when this one does not.
  virtual Ref<ColorSpace> SpaceOfInk(Atom ink);

  // ---- Indexed ------------------------------------------------------------------------------------------------------

  // A byte for each component of the base, up to the highest index, which is 255 or less. Empty for other families.
  virtual std::vector<uint8_t> const& Palette() const;

  // ---- For the families (color_families.cpp) ------------------------------------------------------------------------

  struct Facts {
    Atom family;
    LastingObject object;
    std::vector<Limits> limits;
    Ref<ColorSpace> base = {};
  };

 protected:
  explicit ColorSpace(Facts facts);

  virtual Conversion MakeConversion(ColorOutput const& output) const = 0;

 private:
  // A conversion, and all that it depends on besides this space.
  struct Made {
    Profile profile;
    RenderIntent intent;
    bool blackPointCompensation;
    std::array<uint64_t, 3> defaults;  // serial numbers, since these spaces need not live on for it
    bool keepsGray;
    uint32_t workingSpaceChanges;
    Conversion conversion;

    bool IsFor(Made const& other) const;
  };

  Facts const facts_;
  uint64_t const serial_;
  mutable std::vector<Made> made_;  // the last one was used last
};
