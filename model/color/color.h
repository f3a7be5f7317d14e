// A color: components in a color space, or a pattern. It never changes, belongs to no document, and copies share it.
//
//   CColor const red(1, 0, 0);
//   CColor const gold(&goldSpace, {0.8});
//
// It is also how colors pass to and from the engine: whoever keeps them (a graphic state) keeps a CColor, and fills
// the engine's record with GetCoreColorSpec for each call.
#pragma once

#include <memory>
#include <vector>

#include "engine/api/content_records.h"
#include "engine/api/records.h"
#include "framework/core_reference.h"
#include "framework/strings.h"

class CColorSpace;
class CPattern;

class CColorImpl : public Disposable {
 public:
  CColorImpl(Container const& library, CoreColorSpecRecord const& color, bool isValue);

  CoreColorSpecRecord const& Record() const { return record_; }
  bool IsValue() const { return isValue_; }

 private:
  void Release() override;

  CoreColorSpecRecord const record_;
  CoreReference<CoreColorSpace> space_;  // keeps what the record names; so do the next two
  CoreReference<CoreDeviceNColors> deviceNColors_;
  CoreReference<CorePattern> pattern_;
  bool const isValue_;
};

class CColor : public HasImplementation<CColorImpl> {
 public:
  // DeviceGray, DeviceRGB and DeviceCMYK, from 0 to 1. These are values of a device and equal only to others of these,
  // as long as they have not been part of page content.
  explicit CColor(double gray) : CColor(ColorFamily::DeviceGray, {gray}) {}
  CColor(double red, double green, double blue) : CColor(ColorFamily::DeviceRGB, {red, green, blue}) {}
  CColor(double cyan, double magenta, double yellow, double black)
      : CColor(ColorFamily::DeviceCMYK, {cyan, magenta, yellow, black}) {}

  // Makes a color in any space. Outside DeviceN there may be 8 components at most, each within the limits of the space.
  CColor(CColorSpace const* space, std::vector<double> const& values);

  explicit CColor(CPattern const& pattern);  // a shading

  std::vector<double> GetValue() const;  // the components; none for a pattern
  std::unique_ptr<CColorSpace> GetSpace() const;
  std::unique_ptr<CPattern> GetPattern() const;  // null when it is none

  // Whether both have equal components in spaces of the same family, or are the same pattern.
  bool SameTypeEquals(CColor const& other) const;
  WString ToString() const;

  // ---- For the engine -----------------------------------------------------------------------------------------------

  explicit CColor(CoreColorValueRecord const& value);
  explicit CColor(CoreColorSpecRecord const& color);  // adds references of its own

  // The record for places that only take device colors; throws std::runtime_error for any other.
  CoreColorValueRecord GetCoreColorValue() const;

  // The handles in it are borrowed, and live as long as the color.
  CoreColorSpecRecord GetCoreColorSpec() const { return implementation_->Record(); }

 private:
  CColor(ColorFamily family, std::vector<double> const& values);
};
