/*
 * Makes colors from device values, from a space with values, from a pattern or from a core record,
 * and reads them back. They end in a CColorImpl, which keeps a record of bare handles and a
 * reference for each handle. Device colors given by numbers go through ValueOf and are flagged as
 * values; a color wrapped from a core record is not, even in a device space. DeviceN values live
 * in an object of their own and other values in the array of the record, so making and reading a
 * color both have two branches.
 */
#include "color/color.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <stdexcept>
#include <string>

#include "color/calibrated_spaces.h"
#include "color/pattern.h"
#include "engine/api/brio_support.h"
#include "framework/core_errors.h"

namespace {

constexpr size_t kMostComponents = std::size(decltype(CoreColorSpecRecord::components){});
constexpr char kWrongCount[] = "incorrect number of color values for given color space";

// By ColorFamily.
constexpr struct {
  std::string_view name;
  char const* outOfRange;
  size_t componentCount;
  char16_t const* components[4];
} kDeviceSpaces[] = {
    {"DeviceGray", "Grayscale value out of range (0.0 - 1.0)", 1, {u"Gray"}},
    {"DeviceRGB", "RGB color values out of range (0.0 - 1.0)", 3, {u"Red", u"Green", u"Blue"}},
    {"DeviceCMYK", "CMYK color values out of range (0.0 - 1.0)", 4, {u"Cyan", u"Magenta", u"Yellow", u"Black"}},
};

// The end of the table for any other space.
auto FindDeviceSpace(Atom family) {
  // The place in the table is the ColorFamily, so callers get the family by subtracting the start:
  // DeviceRGB is entry 1. Reordering the table would therefore swap the families.
  return std::find_if(
      std::begin(kDeviceSpaces), std::end(kDeviceSpaces),
      [name = std::string_view(Core::GetAtomText(family))](auto const& space) { return name == space.name; });
}

CoreColorValueRecord ValueOf(ColorFamily family, std::vector<double> const& values) {
  auto const& space = kDeviceSpaces[size_t(family)];
  Require(values.size() == space.componentCount, kWrongCount);
  CoreColorValueRecord record;
  record.family = family;
  for (size_t i = 0; i < values.size(); i++) {
    // NaN fails too, since it compares false with both bounds.
    Require(values[i] >= 0 && values[i] <= 1, space.outOfRange);
    record.components[i] = BrioSupport::DoubleToFixed(values[i]);
  }
  return record;
}

boost::intrusive_ptr<CColorImpl> MakeImplementation(CoreColorValueRecord const& value) {
  size_t const family = size_t(value.family);
  Require(family < std::size(kDeviceSpaces), "Incompatible color space");
  // The names are whole literals that end in a zero, so data() can serve as a C string. The
  // reference is held until CColorImpl has added its own.
  CoreReference<CoreColorSpace> const space(
      ZURIdidWrite::CreateNamedColorSpace(Core::MakeAtom(kDeviceSpaces[family].name.data())));
  CoreColorSpecRecord record;
  record.space = space.Get();
  std::copy(std::begin(value.components), std::end(value.components), record.components);
  return Disposable::New<CColorImpl>(CurrentLibrary(), record, true);
}

// The lowest and the highest value of each component.
std::vector<double> LimitsOf(CColorSpace const& space, int32_t componentCount) {
  std::vector<double> limits(size_t(2 * componentCount));
  for (size_t i = 1; i < limits.size(); i += 2) limits[i] = 1;
  WString const family = space.GetName();
  std::vector<double> own;
  if (family == u"Lab") {
    own = dynamic_cast<CLabColorSpace const&>(space).GetRange();
    // L* comes first with 0 to 100, so a Lab space with the default range gives 0, 100, -100, 100,
    // -100, 100.
    own.insert(own.begin(), {0, 100});
  } else if (family == u"ICCBased") {
    own = dynamic_cast<CICCBasedColorSpace const&>(space).GetRange();
  } else if (family == u"Indexed") {
    own = {0, double(ZURIdidRead::GetHighestIndex(space.GetPDEColorSpace().Get()))};
  }
  // Copies only as many numbers as both lists have, so a range of another length is not read past
  // its end and does not overrun the limits. Components it leaves out keep 0 to 1.
  std::copy_n(own.begin(), std::min(own.size(), limits.size()), limits.begin());
  return limits;
}

std::string OneDecimal(double value) {
  // Room for the largest double: a sign, 309 digits, the point and one decimal make 312.
  char digits[400];
  return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 1).ptr};
}

boost::intrusive_ptr<CColorImpl> MakeImplementation(CColorSpace const* space, std::vector<double> const& values) {
  Require(space, "Color space must not be null");
  Atom const family = space->GetNameAtom();
  if (auto const device = FindDeviceSpace(family); device != std::end(kDeviceSpaces)) {
    // A device space given as an object takes the same way as a ColorFamily, so both colors carry
    // the same flag, which SameTypeEquals compares.
    return MakeImplementation(ValueOf(ColorFamily(device - kDeviceSpaces), values));
  }

  auto const core = space->GetPDEColorSpace();
  // Declared outside the branch because the record keeps only the bare handle; the object must
  // live until CColorImpl adds a reference of its own at the end.
  CoreReference<CoreDeviceNColors> deviceNColors;
  CoreColorSpecRecord record;
  record.space = core.Get();
  std::vector<Fixed> components;
  for (double const value : values) components.push_back(BrioSupport::DoubleToFixed(value));
  if (Core::MakeAtom("DeviceN") == family) {
    deviceNColors = CoreReference<CoreDeviceNColors>(
        ZURIdidWrite::CreateDeviceNColors(components.data(), int32_t(components.size())));
    record.deviceNColors = deviceNColors.Get();
  } else {
    int32_t const count = space->GetNumComponents();
    Require(values.size() == size_t(count), kWrongCount);
    // Has to come before the copy below, as the array in the record has only kMostComponents
    // places.
    Require(values.size() <= kMostComponents, "Only colors in a DeviceN space may have more than 8 values");
    std::vector<double> const limits = LimitsOf(*space, count);
    for (size_t i = 0; i < values.size(); i++) {
      double const low = limits[2 * i], high = limits[2 * i + 1];
      if (values[i] >= low && values[i] <= high) continue;
      // The place counts from 0: an a* of 120 in a Lab space with the default range gives "color
      // value 1 out of range (-100.0 - 100.0)".
      throw Refusal("color value " + std::to_string(i) + " out of range (" + OneDecimal(low) + " - " +
                    OneDecimal(high) + ")");
    }
    std::copy(components.begin(), components.end(), record.components);
  }
  return Disposable::New<CColorImpl>(CurrentLibrary(), record, false);
}

QorObj PatternObjectOf(CoreColorSpecRecord const& color) {
  QorObj object;
  if (color.pattern) ZURIdidRead::GetPatternObject(color.pattern, &object);
  return object;
}

WString Join(std::vector<double> const& values) {
  WString text;
  for (double const value : values) text += (text.empty() ? u"" : u", ") + NumberToWString(value);
  return text;
}

}  // namespace

CColorImpl::CColorImpl(Container const& library, CoreColorSpecRecord const& color, bool isValue)
    : Disposable(library),
      record_(color),
      space_(AddCoreReference(color.space)),
      deviceNColors_(AddCoreReference(color.deviceNColors)),
      pattern_(AddCoreReference(color.pattern)),
      isValue_(isValue) {}

// Gives up the references. The handles in record_ keep their values, but nothing here keeps their
// objects alive any longer.
void CColorImpl::Release() {
  space_ = {};
  deviceNColors_ = {};
  pattern_ = {};
}

CColor::CColor(ColorFamily family, std::vector<double> const& values) : CColor(ValueOf(family, values)) {}
CColor::CColor(CoreColorValueRecord const& value) : HasImplementation(MakeImplementation(value)) {}
CColor::CColor(CColorSpace const* space, std::vector<double> const& values)
    : HasImplementation(MakeImplementation(space, values)) {}
CColor::CColor(CoreColorSpecRecord const& color) : HasImplementation(CurrentLibrary(), color, false) {}
CColor::CColor(CPattern const& pattern)
    : HasImplementation([&] {
        auto const space = pattern.MakePaintSpace();
        CoreColorSpecRecord record;
        record.space = space.Get();
        record.pattern = pattern.GetCorePattern();
        return Disposable::New<CColorImpl>(CurrentLibrary(), record, false);
      }()) {}

std::vector<double> CColor::GetValue() const {
  CoreColorSpecRecord const color = GetCoreColorSpec();
  int32_t const count = ZURIdidRead::GetComponentCount(color.space);
  std::vector<double> values;
  if (!color.deviceNColors) {
    for (int32_t i = 0; i < std::min(count, int32_t(kMostComponents)); i++) {
      values.push_back(BrioSupport::FixedToFloat(color.components[i]));
    }
    return values;
  }
  // A space may have more components than the color has values. With a count of 4 and three
  // values, the fourth read raises BadIndex, the loop ends and the three are returned; any other
  // error goes on to the caller.
  EngineError const error = CatchCoreError([&] {
    for (int32_t i = 0; i < count; i++) {
      values.push_back(BrioSupport::FixedToFloat(ZURIdidRead::GetDeviceNValue(color.deviceNColors, i)));
    }
  });
  if (error != EngineError::None && error != EngineError::BadIndex) Core::Raise(error);  // there may be fewer
  return values;
}

std::unique_ptr<CColorSpace> CColor::GetSpace() const { return MakeColorSpace(GetCoreColorSpec().space); }

std::unique_ptr<CPattern> CColor::GetPattern() const {
  CorePattern const pattern = GetCoreColorSpec().pattern;
  return pattern ? MakePattern(pattern) : nullptr;
}

// The flag takes part: a red wrapped from a core record differs from a red made of a ColorFamily,
// even with equal numbers. GetValue is compared besides the array of the record because DeviceN
// values are not in that array.
bool CColor::SameTypeEquals(CColor const& other) const {
  auto const a = implementation_.operator->(), b = other.implementation_.operator->();
  CoreColorSpecRecord const &x = a->Record(), &y = b->Record();
  // A pattern without colors of its own has components that are no values.
  return a->IsValue() == b->IsValue() && ZURIdidRead::GetFamily(x.space) == ZURIdidRead::GetFamily(y.space) &&
         std::equal(std::begin(x.components), std::end(x.components), y.components) && GetValue() == other.GetValue() &&
         Qor::AreEqual(PatternObjectOf(x), PatternObjectOf(y));
}

WString CColor::ToString() const {
  if (auto const pattern = GetPattern()) return u"[ space = Pattern, Pattern=" + pattern->ToString() + u" ]";
  std::vector<double> const values = GetValue();
  auto const device = FindDeviceSpace(ZURIdidRead::GetFamily(GetCoreColorSpec().space));
  if (device == std::end(kDeviceSpaces)) {
    return u"[ space = " + GetSpace()->ToString() + u", values = [ " + Join(values) + u"] ]";
  }
  WString text = u"[ space = " + StringToWString(device->name);
  for (size_t i = 0; i < values.size(); i++) {
    text += WString(u", ") + device->components[i] + u"=" + NumberToWString(values[i]);
  }
  return text + u" ]";
}

CoreColorValueRecord CColor::GetCoreColorValue() const {
  CoreColorSpecRecord const color = GetCoreColorSpec();
  Atom const family = ZURIdidRead::GetFamily(color.space);
  auto const device = FindDeviceSpace(family);
  if (device == std::end(kDeviceSpaces)) {
    throw Refusal(std::string(Core::GetAtomText(family)) + " color space can't be used here");
  }
  CoreColorValueRecord value;
  // The way back from ValueOf: the place in the table is the family, and the components are copied
  // as Fixed, with no conversion that could round them. For DeviceRGB that is entry 1 and three
  // components.
  value.family = ColorFamily(device - kDeviceSpaces);
  std::copy_n(color.components, device->componentCount, value.components);
  return value;
}
