// Color spaces that build on others: palettes and spot colors.
//
//   CIndexedColorSpace const flag(CNamedColorSpace::MakeDeviceRGB(), 1, {255, 0, 0, 255, 255, 255});
//   CSeparationColorSpace const gold(u"Gold", CNamedColorSpace::MakeDeviceCMYK(), tint);
#pragma once

#include <memory>
#include <vector>

#include "color/color_space.h"
#include "color/ink.h"

class CFunction;
class CPage;
class CPDFDict;

class CIndexedColorSpace : public CColorSpace {
 public:
  using CColorSpace::CColorSpace;

  // The palette has a byte for each component of the base, for the colors 0 to `highest`.
  CIndexedColorSpace(CColorSpace const& base, int32_t highest, std::vector<int32_t> const& palette);

  std::unique_ptr<CColorSpace> GetBase() const { return MakeColorSpaceFromQorObj(Item(1)); }
  int32_t GetHiVal() const { return ZURIdidRead::GetHighestIndex(GetPDEColorSpace().Get()); }
  std::vector<int32_t> GetLookup() const;
  WString ToString() const override;
};

// What Separation and DeviceN have in common: a tint transform leads from the amounts of ink to colors of another
// space, for devices without these inks.
class TintColorSpace : public CColorSpace {
 public:
  std::unique_ptr<CColorSpace> GetAlternate() const { return MakeColorSpaceFromQorObj(Item(2)); }
  std::unique_ptr<CFunction> GetFunction() const;

 protected:
  using CColorSpace::CColorSpace;
  WString DescribeTint(WString const& inks) const;
};

class CSeparationColorSpace : public TintColorSpace {
 public:
  explicit CSeparationColorSpace(CoreReference<CoreColorSpace> space) : CSeparationColorSpace(std::move(space), {}) {}
  CSeparationColorSpace(WString const& name, CColorSpace const& alternate, CFunction const& tintTransform);

  // Makes a space for an ink of the page: the one that the page has for it, else a new one that looks as the ink says.
  CSeparationColorSpace(CPage const& page, CInk const& ink);

  WString GetSeparationName() const;
  CInk GetInk() const;  // that it was made for, else one without a name
  WString ToString() const override;

 private:
  CSeparationColorSpace(CoreReference<CoreColorSpace> space, CInk const& ink);
};

class CDeviceNColorSpace : public TintColorSpace {
 public:
  using TintColorSpace::TintColorSpace;
  CDeviceNColorSpace(std::vector<WString> const& names, CColorSpace const& alternate, CFunction const& tintTransform);

  std::vector<WString> GetNames() const;
  CPDFDict GetAttributes() const;  // a missing one is made
  WString ToString() const override;
};
