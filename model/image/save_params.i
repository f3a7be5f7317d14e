%{
#include "image/save_params.h"
%}

/// Settings for writing images to files. Settings that do not fit the type of the file or the colors of the image are
/// refused when an image is saved.
EXPORT(ImageSaveParams)
struct CImageSaveParams {
  /// Creates settings with the defaults of each format.
  CImageSaveParams();
  ~CImageSaveParams();
  /// Whether black and white are exchanged. For gray images only.
  FIELD(bool, ReverseGray)
  /// Whether a TIFF file says that 0 is white; the samples stay as they are. For gray images only.
  FIELD(bool, TIFFBlackIsOne)
  /// Whether the shades of gray become black and white dots, in a TIFF file.
  FIELD(bool, HalftoneGrayImages)
  /// The compression of the file: `None` for TIFF, BMP and PNG, `Flate` for PNG, `LZW` for TIFF, `CCITTG3` and
  /// `CCITTG4` for TIFF files of gray images, which become black and white, and `DCT` for JPEG. `JPX` has no effect.
  FIELD(ImageCompression, Compression)
  /// The quality of JPEG files, from 1 (small) to 100 (good); 0 stands for 75.
  PROPERTY(uint32_t, JPEGQuality)
  /// The gray above which a pixel becomes white where `CCITTG3` and `CCITTG4` leave only black and white. Pale ticks and
  /// lines vanish then, unless `HalftoneGrayImages` makes them dots.
  FIELD(uint8_t, MonochromeThreshold)
  /// Whether a TIFF file keeps the transparency of CMYK images.
  FIELD(bool, TIFFCMYKAlpha)
  /// Whether saving throws when the file cannot have the colors of the image, instead of converting them.
  FIELD(bool, RaiseExceptionIfNotUsableColor)
  /// Whether a TIFF file keeps spot colors as they are.
  FIELD(bool, WriteSeparationColorsToTIFF)
  /// Whether the colors are saved without their transparency. Otherwise PNG files keep it, and so do TIFF files of
  /// images in color; others show the image on white.
  FIELD(bool, DisableAlphaChannelGeneration)
  /// The order of the bytes of numbers in a TIFF file.
  FIELD(TIFFByteOrder, TIFFByteOrder)
};
