%{
#include "image/save_params.h"
%}

/// How images are written to files. Settings that do not fit the type of the file or the colors of the image are
/// refused when one is saved.
EXPORT(ImageSaveParams)
struct CImageSaveParams {
  /// With the defaults of each format.
  CImageSaveParams();
  ~CImageSaveParams();
  /// Exchanges black and white. For gray images only.
  FIELD(bool, ReverseGray)
  /// Says in a TIFF file that 0 is white, without changing the samples. For gray images only.
  FIELD(bool, TIFFBlackIsOne)
  /// Makes black and white dots of the shades of gray, in a TIFF file.
  FIELD(bool, HalftoneGrayImages)
  /// How the file is compressed: `None` for TIFF, BMP and PNG, `Flate` for PNG, `LZW` for TIFF, `CCITTG3` and `CCITTG4`
  /// for TIFF files of gray images, which become black and white, and `DCT` for JPEG. `JPX` has no effect.
  FIELD(ImageCompression, Compression)
  /// From 1, small, to 100, good; 0 is 75. For JPEG files only.
  PROPERTY(uint32_t, JPEGQuality)
  /// What is lighter becomes white where `CCITTG3` and `CCITTG4` leave only black and white.
  FIELD(uint8_t, MonochromeThreshold)
  /// Keeps the transparency of CMYK images in a TIFF file.
  FIELD(bool, TIFFCMYKAlpha)
  /// Throws when the file cannot have the colors of the image, instead of converting them.
  FIELD(bool, RaiseExceptionIfNotUsableColor)
  /// Keeps spot colors in a TIFF file as they are.
  FIELD(bool, WriteSeparationColorsToTIFF)
  /// Saves the colors without their transparency. Else PNG and TIFF files keep it, and others show the image on white.
  FIELD(bool, DisableAlphaChannelGeneration)
  /// In which order the bytes of numbers lie in a TIFF file.
  FIELD(TIFFByteOrder, TIFFByteOrder)
};
