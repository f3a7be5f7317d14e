%{
#include "image/image.h"
%}

// Callers hold its data only through this.
%typemap(csbody_derived) CImage %{
  internal Image(global::System.IntPtr pointer, bool owned) : base(pointer, owned) {
    Weigh(1 << 18);  // more or less
  }
%}

/// An image in page content, or a new one from a file. Changes in it change the content.
EXPORT(Image)
class CImage : public CElement {
 public:
  /// Reads a BMP, GIF, JPEG, PNG or TIFF file; of several images, the first one. The image can be used in any document.
  /// Its `Matrix` turns photos upright that cameras store on their side: multiply that with another one, since a new one
  /// would undo it.
  CImage(WString const& path);
  CImage(WString const& path, CDocument *document);
  CImage(CDotNetStreamFile *stream);
  CImage(CDotNetStreamFile *stream, CDocument *document);
  ~CImage();

  /// The number of bits of a sample: 1, 2, 4, 8 or 16.
  READ_ONLY(int32_t, BitsPerComponent)
  /// The number of pixels from left to right. `Matrix` says how large they are.
  READ_ONLY(int32_t, Width)
  /// The number of pixels from top to bottom. `Matrix` says how large they are.
  READ_ONLY(int32_t, Height)
  /// The number of samples of a pixel, such as 3 for RGB.
  READ_ONLY(int32_t, NumberComponents)
  /// The space that gives the samples their meaning.
  READ_ONLY(std::unique_ptr<CColorSpace>, ColorSpace)
  /// Whether the image is a stencil, through which the fill color is painted.
  READ_ONLY(bool, IsImageMask)
  /// The samples without compression: rows from the top, each filled up to whole bytes.
  READ_ONLY(std::vector<uint8_t>, Data)
  /// The compression of the samples. Reading it throws for JPEG 2000 and JBIG2. Setting it stores the image again,
  /// which content shows when the image is added to it again. `DCT` loses details and is refused for images with a
  /// palette; `CCITTG3` and `CCITTG4` are for images in black and white.
  PROPERTY(ImageCompression, Compression)
  /// How colors are converted that the device does not have, such as "Perceptual". Throws for an image that stands in
  /// the content itself.
  PROPERTY(WString, Intent)
  /// An image whose gray is the opacity of this one; null for none. It may have another size.
  PROPERTY_OF(std::unique_ptr<CImage>, CImage const *, SoftMask)
  /// The colors and settings that the image is painted with.
  LIVE_PROPERTY(CGraphicState, GraphicState)
  /// The image as an object of the file; null for one that stands in the content itself.
  READ_ONLY(std::unique_ptr<CPDFStream>, Stream)
  /// Whether something was wrong with the file that it was read from.
  READ_ONLY(bool, DidWarningsOccurDuringImport)

  /// Moves the image by points, in the directions of the page.
  void Translate(double horizontal, double vertical);
  /// Turns the image around its lower left corner. Its size on the page stays the same.
  void Rotate(double degrees);
  /// Creates an image that shows the same in its place with another resolution. Throws for images that are turned by
  /// anything but a quarter.
  CImage ChangeResolution(int32_t resolution);
  CLONES(CImage)
  COLOR_CONVERT(CImage)

  /// Writes the image to a file, which replaces an existing one. Throws for settings that do not fit the type of the
  /// file and the colors.
  void Save(WString const& path, ImageType type, CImageSaveParams parameters);
  /// Writes the image to a file, which replaces an existing one.
  void Save(WString const& path, ImageType type);

  %csmethodmodifiers InternalGetData "private";
  %csmethodmodifiers internalGetColorSpaceHival "internal";
  %csmethodmodifiers internalGetNumColorSpaceComps "internal";
  %csmethodmodifiers internalGetColorSpaceTable "internal";
  %feature("action") InternalGetData
    "LockedBitmap const none; arg1->InternalGetData(arg2 ? *static_cast<LockedBitmap const *>(arg2) : none);"
  void InternalGetData(void *bitmap) const;
  int32_t internalGetColorSpaceHival();
  int32_t internalGetNumColorSpaceComps();
  std::vector<uint8_t> internalGetColorSpaceTable();
};
