#include "page/draw_params.h"

#include <algorithm>

#include "color/color_space.h"
#include "framework/exceptions.h"
#include "optionalcontent/context.h"

namespace {

std::unique_ptr<CColorSpace> CopyOf(CColorSpace const& space) {
  // What is a mere name need not be known to the engine, such as the one for inks.
  if (auto const* const named = dynamic_cast<CNamedColorSpace const*>(&space)) {
    return std::make_unique<CNamedColorSpace>(*named);
  }
  return MakeColorSpace(space.GetPDEColorSpace().Get());
}

void CheckFamily(CColorSpace const& space, std::initializer_list<char const*> families) {
  Atom const family = space.GetNameAtom();
  Require(std::any_of(families.begin(), families.end(), [&](char const* one) { return Core::MakeAtom(one) == family; }),
          "Invalid Color Space for exporting a PDF page to an Image.");
}

}  // namespace

CDrawParams::CDrawParams() : colorSpace_(std::make_shared<CNamedColorSpace>(CNamedColorSpace::MakeDeviceRGB())) {}

std::unique_ptr<CColorSpace> CDrawParams::GetColorSpace() const { return CopyOf(*colorSpace_); }
void CDrawParams::SetColorSpace(CColorSpace const* space) {
  Require(space, "attempt to set a null ColorSpace into DrawParams");
  colorSpace_ = CopyOf(*space);
}

std::unique_ptr<COptionalContentContext> CDrawParams::GetOptionalContentContext() const {
  return context_ ? std::make_unique<COptionalContentContext>(*context_) : nullptr;
}
void CDrawParams::SetOptionalContentContext(COptionalContentContext const* context) {
  context_ = context ? std::make_shared<COptionalContentContext>(*context) : nullptr;
}

CPageImageParams::CPageImageParams()
    : colorSpace_(std::make_shared<CNamedColorSpace>(CNamedColorSpace::MakeDeviceRGB())) {}

CPageImageParams::CPageImageParams(CColorSpace const* space, SmoothFlags smoothing, int32_t width, int32_t height,
                                   double horizontalResolution, double verticalResolution, DrawFlags flags)
    : PixelWidth(width), PixelHeight(height), Smoothing(smoothing), PageDrawFlags(flags) {
  Require(space, "Invalid Color Space for exporting a PDF page to an Image.");
  CheckFamily(*space, {"DeviceGray", "DeviceRGB", "DeviceRGBA", "DeviceCMYK"});
  Require(!width == !height, "Image Pixel Width and Height have to be either both zero or both non-zero.");
  Require((horizontalResolution == 0) == (verticalResolution == 0),
          "Horizontal and Vertical Resolution have to be either both zero or both non-zero.");
  Require(horizontalResolution >= 0 && verticalResolution >= 0,
          "Horizontal and Vertical Resolution should not be less than zero.");
  colorSpace_ = CopyOf(*space);
  if (horizontalResolution > 0) {
    horizontalResolution_ = horizontalResolution;
    verticalResolution_ = verticalResolution;
  }
}

std::unique_ptr<CColorSpace> CPageImageParams::GetImageColorSpace() const { return CopyOf(*colorSpace_); }
void CPageImageParams::SetImageColorSpace(CColorSpace const* space) {
  Require(space, "Invalid Color Space for exporting a PDF page to an Image.");
  CheckFamily(*space, {"DeviceGray", "DeviceRGB", "DeviceRGBA", "DeviceCMYK", "DeviceN", "ICCBased"});
  colorSpace_ = CopyOf(*space);
}

void CPageImageParams::SetHorizontalResolution(double resolution) {
  Require(resolution >= 0, "Horizontal resolution should not be less than zero.");
  horizontalResolution_ = resolution;
}
void CPageImageParams::SetVerticalResolution(double resolution) {
  Require(resolution >= 0, "Vertical resolution should not be less than zero.");
  verticalResolution_ = resolution;
}
