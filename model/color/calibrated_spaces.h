// Color spaces that say what their colors look like, by a white point or by a profile.
//
//   CCalRGBColorSpace const space({0.9505, 1, 1.089});
#pragma once

#include <memory>
#include <vector>

#include "color/color_space.h"

class CPDFStream;

// What those with a white point have in common. All points are X, Y, Z, where the Y of the white one is 1.
class WhitePointColorSpace : public CColorSpace {
 public:
  std::vector<double> GetWhitePoint() const { return Numbers("WhitePoint", {}); }
  std::vector<double> GetBlackPoint() const { return Numbers("BlackPoint", {0, 0, 0}); }
  WString ToString() const override;

 protected:
  using CColorSpace::CColorSpace;

  std::vector<double> Numbers(char const* key, std::vector<double> const& orElse) const;
};

class CCalGrayColorSpace : public WhitePointColorSpace {
 public:
  using WhitePointColorSpace::WhitePointColorSpace;
  explicit CCalGrayColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint = {0, 0, 0},
                              double gamma = 1);

  double GetGamma() const;
};

class CCalRGBColorSpace : public WhitePointColorSpace {
 public:
  using WhitePointColorSpace::WhitePointColorSpace;

  // A gamma for each component, and the XYZ of full red, green and blue.
  explicit CCalRGBColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint = {0, 0, 0},
                             std::vector<double> const& gamma = {1, 1, 1},
                             std::vector<double> const& matrix = {1, 0, 0, 0, 1, 0, 0, 0, 1});

  std::vector<double> GetGamma() const { return Numbers("Gamma", {1, 1, 1}); }
  std::vector<double> GetMatrix() const { return Numbers("Matrix", {1, 0, 0, 0, 1, 0, 0, 0, 1}); }
};

class CLabColorSpace : public WhitePointColorSpace {
 public:
  using WhitePointColorSpace::WhitePointColorSpace;

  // The range is that of a*, then that of b*.
  explicit CLabColorSpace(std::vector<double> const& whitePoint, std::vector<double> const& blackPoint = {0, 0, 0},
                          std::vector<double> const& range = {-100, 100, -100, 100});

  std::vector<double> GetRange() const { return Numbers("Range", {-100, 100, -100, 100}); }
};

class CICCBasedColorSpace : public CColorSpace {
 public:
  using CColorSpace::CColorSpace;

  // The space has a copy of the profile. Without a number of components, the profile tells it.
  explicit CICCBasedColorSpace(CPDFStream const& profile);
  CICCBasedColorSpace(CPDFStream const& profile, int32_t componentCount);

  CPDFStream GetStream() const;  // the profile

  // The space for readers that cannot use the profile; null when there is none, and to remove it.
  std::unique_ptr<CColorSpace> GetAlternate() const;
  void SetAlternate(CColorSpace const* alternate);

  // The lowest and the highest value of each component.
  std::vector<double> GetRange() const;
  void SetRange(std::vector<double> const& range);

  WString ToString() const override;
};
