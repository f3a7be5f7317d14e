// How a page is drawn into memory or onto a surface.
//
//   CDrawParams params;
//   params.DestRect = {0, 0, 612, 792};             // pixels
//   params.Matrix = {1, 0, 0, -1, 0, 792};          // from the page to them
//   std::vector<uint8_t> pixels = page.DrawContents(params);
#pragma once

#include <memory>

#include "engine/api/codes_color.h"
#include "framework/geometry.h"
#include "page/callbacks.h"

class CColorSpace;
class COptionalContentContext;

struct CDrawParams {
  CDrawParams();

  CMatrix Matrix;
  CRect DestRect;
  CRect UpdateRect;  // in the space of the page; empty for all
  DrawFlags Flags = DrawFlags::None;
  ::SmoothFlags SmoothFlags = ::SmoothFlags::None;
  ::RenderIntent RenderIntent = ::RenderIntent::RelativeColorimetric;
  bool BypassCopyPerm = false;
  bool EnableBlackPointCompensation = false;
  bool EnableThinLineHeuristics = false;
  CCancelProc* CancelProc = nullptr;  // the caller's, as the next
  CRenderProgressProc* ProgressProc = nullptr;

  std::unique_ptr<CColorSpace> GetColorSpace() const;  // of the pixels
  void SetColorSpace(CColorSpace const* space);
  std::unique_ptr<COptionalContentContext> GetOptionalContentContext() const;  // null: the document's own
  void SetOptionalContentContext(COptionalContentContext const* context);

 private:
  std::shared_ptr<CColorSpace const> colorSpace_;  // never changed, so that copies share it
  std::shared_ptr<COptionalContentContext const> context_;
};

// How a page becomes an image of so many pixels.
class CPageImageParams {
 public:
  CPageImageParams();  // RGB at 300 pixels per inch
  CPageImageParams(CColorSpace const* space, SmoothFlags smoothing, int32_t width, int32_t height,
                   double horizontalResolution, double verticalResolution, DrawFlags flags);

  std::unique_ptr<CColorSpace> GetImageColorSpace() const;
  void SetImageColorSpace(CColorSpace const* space);

  // Pixels per inch. They count where the size in pixels is 0; one of that alone keeps the proportions.
  double GetHorizontalResolution() const { return horizontalResolution_; }
  void SetHorizontalResolution(double resolution);
  double GetVerticalResolution() const { return verticalResolution_; }
  void SetVerticalResolution(double resolution);
  int32_t PixelWidth = 0, PixelHeight = 0;

  ::SmoothFlags Smoothing = ::SmoothFlags::None;
  DrawFlags PageDrawFlags = DrawFlags::None;
  ::RenderIntent RenderIntent = ::RenderIntent::RelativeColorimetric;
  bool BlackPointCompensation = false;
  bool ThinLineHeuristics = false;
  bool BypassCopyPerm = false;
  bool CalibrateDeviceSpacesWhenPrinting = false;

 private:
  std::shared_ptr<CColorSpace const> colorSpace_;  // never changed
  double horizontalResolution_ = 300, verticalResolution_ = 300;
};

// A bitmap of the caller, who has locked its rows.
struct BitmapDescription {
  int32_t width, height;
  int32_t stride;  // bytes from one row to the next
  PixelFormat format;
  uint8_t* pixels;  // of the uppermost row
};
