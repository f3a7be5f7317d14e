// Patterns to paint with: gradients, which callers can make and change, and any other.
//
//   CAxialShadingPattern const sky(CNamedColorSpace::MakeDeviceRGB(), {{0, 0}, {0, 792}}, {blueToWhite});
//   CColor const color(sky);
#pragma once

#include <memory>
#include <vector>

#include "color/color_space.h"
#include "color/function.h"
#include "framework/geometry.h"

class CColor;

using CPatternImpl = CoreReferenceImpl<CorePattern>;

class CPattern : public HasImplementation<CPatternImpl> {
 public:
  explicit CPattern(CoreReference<CorePattern> pattern);
  CPattern(CPattern const&) = default;
  virtual ~CPattern() = default;

  std::unique_ptr<CPDFObject> GetPDFObject() const;
  virtual WString ToString() const { return u"[ Pattern ]"; }

  // ---- For the engine -----------------------------------------------------------------------------------------------

  CorePattern GetCorePattern() const { return implementation_->Get(); }
  QorObj GetQorObj() const;  // its dictionary or stream

  // The color space of content that is painted with it. Throws InternalError for what is no shading.
  virtual CoreReference<CoreColorSpace> MakePaintSpace() const;
};

// Makes an object of the class of its type, over a reference of its own.
std::unique_ptr<CPattern> MakePattern(CorePattern pattern);

// A shading of any type. Null stands for an entry that it does not have, and removes it.
class CShadingPattern : public CPattern {
 public:
  using CPattern::CPattern;

  std::unique_ptr<CColorSpace> GetColorSpace() const;
  void SetColorSpace(CColorSpace const& space);

  // The background, in the shading's own color space.
  std::unique_ptr<CColor> GetBackgroundColor() const;
  void SetBackgroundColor(CColor const* color);

  std::unique_ptr<CRect> GetBoundingBox() const;
  void SetBoundingBox(CRect const* box);
  bool GetAntiAlias() const { return Qor::GetBoolean(Entry("AntiAlias")); }
  void SetAntiAlias(bool on);

  WString ToString() const override { return u"[ ShadingPattern ]"; }
  CoreReference<CoreColorSpace> MakePaintSpace() const override;

 protected:
  QorObj Shading() const { return Qor::GetByKey(GetQorObj(), "Shading"); }
  QorObj Entry(char const* key) const { return Qor::GetByKey(Shading(), key); }
  void SetNumbers(char const* key, std::vector<double> const* numbers);
};

// Colors that change along a line, from the first point to the second.
class CAxialShadingPattern : public CShadingPattern {
 public:
  using CShadingPattern::CShadingPattern;
  CAxialShadingPattern(CColorSpace const& space, std::vector<CPoint> const& coordinates,
                       FunctionVector const& functions);

  std::vector<CPoint> GetCoords() const;
  void SetCoords(std::vector<CPoint> const& points);

  // The way from a place on the line to colors: one function for all components, or one for each.
  FunctionVector GetFunction() const;
  void SetFunction(FunctionVector const& functions);

  // The function's inputs at both ends; 0 and 1 unless it says otherwise.
  std::unique_ptr<std::vector<double>> GetDomain() const;
  void SetDomain(std::vector<double> const* domain);

  // Whether the colors of the ends go on beyond them.
  std::unique_ptr<std::vector<bool>> GetExtend() const;
  void SetExtend(std::vector<bool> const* extend);

  WString ToString() const override;
};
