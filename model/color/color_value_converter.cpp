/*
 * Converts packed one-byte components between two ICC profiles, each a built-in one or a file.
 * Both sides are opened and classified first: the signature of a profile's color space gives its
 * component count and the pixel format. Then the engine makes a transform, and the count of colors
 * is checked against the input before the output is allocated.
 */
#include "color/color_value_converter.h"

#include "color/color_profiles.h"
#include "framework/core_errors.h"

namespace {

constexpr char kFailed[] = "An error occurred during color conversion.";
constexpr char kUnsupported[] = "Unsupported ColorProfile.";

constexpr struct {
  char signature[5];
  // ICC signatures have four characters, hence the trailing space in two of them; the fifth place
  // is for the terminator.
  size_t componentCount;
} kFamilies[] = {{"GRAY", 1}, {"RGB ", 3}, {"CMYK", 4}, {"Lab ", 3}};

CoreProfileHolder Open(ColorProfile builtIn) {
  for (auto const other :
       {ColorProfile::pXYZ, ColorProfile::fXYZ, ColorProfile::sysI, ColorProfile::sysO, ColorProfile::sysP}) {
    Require(builtIn != other, kUnsupported);
  }
  uint32_t const code = ProfileCode(builtIn);
  Require(code, kUnsupported);
  CoreProfileHolder profile;
  RaisePassing(BrioColorHFT::ProfileFromCode(profile.Receive(), code));
  return profile;
}

CoreProfileHolder Open(WString const& path) { return LoadColorProfileFromFile(path); }

// One side of the conversion.
struct Side {
  CoreProfileHolder profile;
  uint32_t family = 0;  // ICC signature
  size_t componentCount = 0;

  // The visitor picks the Open overload for what the variant holds. An empty profile, as from an
  // oversized file, fails here, and a family outside the table leaves the component count at 0 and
  // fails, too.
  explicit Side(ProfileOrPath const& given)
      : profile(std::visit([](auto const& given) { return Open(given); }, given)) {
    Require(bool(profile), kFailed);
    Require(BrioColorHFT::GetColorSpace(profile.Get(), &family) == EngineError::None, kUnsupported);
    for (auto const& known : kFamilies) {
      if (family == FourCharacters(known.signature)) componentCount = known.componentCount;
    }
    Require(componentCount, kUnsupported);
  }
};

}  // namespace

std::vector<uint8_t> CColorValueConverter::ConvertValues(ProfileOrPath const& from, ProfileOrPath const& to,
                                                         RenderIntent intent, uint32_t count,
                                                         std::vector<uint8_t> const& values) const {
  Side const source(from), destination(to);
  CoreHolder<BrioColorHFT::ReleaseTransform> transform;
  Require(RaisePassing(BrioColorHFT::CreateTransform(transform.Receive(), source.profile.Get(),
                                                     destination.profile.Get(), intent)) == EngineError::None,
          kFailed);
  // Dividing cannot overflow, and Side has ruled out a count of 0. Seven RGB bytes hold 7 / 3 = 2
  // colors; the odd byte is ignored.
  Require(values.size() / source.componentCount >= count, "There are fewer values than that many colors have");
  std::vector<uint8_t> converted(count * destination.componentCount);
  Require(RaisePassing(BrioColorHFT::Convert(transform.Get(), values.data(), converted.data(), count,
                                             ColorFormat(source.family), ColorFormat(destination.family))) ==
              EngineError::None,
          kFailed);
  return converted;
}
