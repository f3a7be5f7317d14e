// How images are written to files. Each format uses what concerns it; saving checks whether the rest fits together.
#pragma once

#include <cstdint>

#include "engine/api/codes_images.h"
#include "framework/exceptions.h"

struct CImageSaveParams {
  bool ReverseGray = false;
  bool TIFFBlackIsOne = false;
  bool HalftoneGrayImages = false;
  ImageCompression Compression = ImageCompression::Default;
  uint8_t MonochromeThreshold = 128;
  bool TIFFCMYKAlpha = false;
  bool RaiseExceptionIfNotUsableColor = false;
  bool WriteSeparationColorsToTIFF = false;
  bool DisableAlphaChannelGeneration = false;
  ::TIFFByteOrder TIFFByteOrder = ::TIFFByteOrder::BigEndian;

  // 1 to 100; 0 is the default.
  uint32_t GetJPEGQuality() const { return quality_; }
  void SetJPEGQuality(uint32_t quality) {
    Require(quality <= 100, "Invalid value for JPEGQuality.");
    quality_ = quality;
  }

 private:
  uint32_t quality_ = 0;
};
