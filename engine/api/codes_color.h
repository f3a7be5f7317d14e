// Colors, their profiles and conversions.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// The color profiles that came with the library. 0 is none.
enum class ColorProfile : int32_t {
  LD50 = 1,   // Lab, with the white of daylight (D50)
  pXYZ = 2,   // XYZ, with the white of daylight (D50)
  fXYZ = 3,   // the same as pXYZ
  sRGB = 4,   // RGB of most screens and cameras; for page images in DeviceRGB
  aRGB = 5,   // RGB of old desktops, with a gamma of 1.8
  AS98 = 6,   // RGB with a wide gamut and a gamma of 2.2
  cmat = 7,   // RGB for proofs on a monitor, with a gamma of 1.8
  GG18 = 8,   // gray with a gamma of 1.8
  GG22 = 9,   // gray with a gamma of 2.2; for page images in DeviceGray
  DG10 = 10,  // gray ink whose dots grow by 10 % on paper
  DG15 = 11,  // gray ink whose dots grow by 15 % on paper
  DG20 = 12,  // gray ink whose dots grow by 20 % on paper
  DG25 = 13,  // gray ink whose dots grow by 25 % on paper
  DG30 = 14,  // gray ink whose dots grow by 30 % on paper
  mRGB = 15,  // RGB of the monitor: the same as sRGB
  sysR = 16,  // RGB of the system: the same as sRGB
  sysC = 17,  // CMYK of the system: the same as zqv9
  sysG = 18,  // gray of the system: the same as GG22
  sysI = 19,  // colors of what is read in: the same as sRGB
  sysO = 20,  // colors of what is printed: the same as zqv9
  sysP = 21,  // colors of proofs: the same as zqv9
  wRGB = 22,  // what RGB without a profile means now (Library.ChangeWorkingSpaceRGB)
  wCMY = 23,  // what CMYK without a profile means now (Library.ChangeWorkingSpaceCMYK)
  wGry = 24,  // what gray without a profile means now (Library.ChangeWorkingSpaceGray)
  zqv5 = 25,  // the same as zqv9
  zqv9 = 26,  // CMYK of offset presses; for page images in DeviceCMYK
};

enum class ColorFamily : int16_t {  // A color space of devices.
  DeviceGray = 0,
  DeviceRGB = 1,
  DeviceCMYK = 2,
};

enum class WorkingSpace : int32_t {  // What device colors are taken for.
  Rgb = 0,
  Cmyk = 1,
  Gray = 2,
};

// How colors are converted that the target does not have.
enum class RenderIntent : int32_t {
  Perceptual = 0,            // all colors move a little, so that photographs look natural
  RelativeColorimetric = 1,  // colors stay as they are wherever the target has them; the default when drawing
  Saturation = 2,            // bright colors stay bright, as charts want it
  AbsoluteColorimetric = 3,  // colors stay as measured, the white of the paper included
  UseProfileIntent = 4,      // as the color profile says; refused by graphic states and page images
};

// Which objects a conversion rule is for.
enum class ObjectAttrs : uint32_t {
  None = 0,       // all objects
  Image = 0x1,    // images in the content
  Text = 0x2,     // letters
  LineArt = 0x4,  // lines and areas
  Shading = 0x8,  // gradients
};

enum class ColorSpaceAttrs : uint32_t {  // Which color spaces a conversion rule is for.
  None = 0,                              // all color spaces
  Gray = 0x001,                          // with one component, for gray
  Rgb = 0x002,                           // with red, green and blue
  Cmyk = 0x004,                          // with the four process inks
  Lab = 0x008,                           // measured by how people see colors
  Device = 0x010,                        // without a profile
  Calibrated = 0x020,                    // with a profile or measured values (CalGray, CalRGB, Lab, ICCBased)
  Separation = 0x040,                    // with one ink of its own name
  DeviceN = 0x080,                       // with several inks of their own names
  Indexed = 0x100,                       // with a palette
};

enum class ConvertAction : int32_t {  // What happens to a color.
  Keep = 0,                           // the color stays as it is
  Convert = 1,                        // the color is converted to the profile; in rules for inks, to CMYK
  Decalibrate = 2,  // its numbers stay, and its profile goes; in rules for inks, the ink gets its other name
};

// Four characters as a number, the first in the highest byte.
constexpr uint32_t FourCharacters(char const (&text)[5]) {
  return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 |
         uint8_t(text[3]);
}

// Color values of one byte per component, as BrioColorHFT::Convert takes them.
enum class ColorFormat : uint32_t {
  Gray = FourCharacters("g8k0"),  // in profiles "GRAY"
  Rgb = FourCharacters("rgb "),   // in profiles "RGB "
  Cmyk = FourCharacters("cmyw"),  // in profiles "CMYK"
  Lab = FourCharacters("lab "),   // in profiles "Lab "
};

// The engine's code for a color profile (BrioColorHFT::ProfileFromCode): the name's four characters. 0 for none.
constexpr uint32_t ProfileCode(ColorProfile profile) {
  constexpr char names[][5] = {"LD50", "pXYZ", "fXYZ", "sRGB", "aRGB", "AS98", "cmat", "GG18", "GG22",
                               "DG10", "DG15", "DG20", "DG25", "DG30", "mRGB", "sysR", "sysC", "sysG",
                               "sysI", "sysO", "sysP", "wRGB", "wCMY", "wGry", "zqv5", "zqv9"};
  auto index = static_cast<uint32_t>(profile) - 1;
  return index < sizeof names / sizeof *names ? FourCharacters(names[index]) : 0;
}

template <>
struct IsFlags<ObjectAttrs> : std::true_type {};
template <>
struct IsFlags<ColorSpaceAttrs> : std::true_type {};
