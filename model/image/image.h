// A picture in page content.
//
//   CImage photo(u"photo.jpg", &document);
//   photo.Translate(72, 72);
//   page.GetContent().AddElement(photo);
//   page.UpdateContent();
//
// New pictures are in no content yet. They can be used in any document, wherever they are stored.
#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <vector>

#include "color/ink.h"
#include "content/element.h"
#include "content/graphic_state.h"
#include "pdfobjects/stream.h"

class CDotNetStreamFile;
class CSeparationColorSpace;
struct CImageSaveParams;
struct ImageToSave;
struct ImportedImage;

// A bitmap of a .NET caller, locked for writing.
struct LockedBitmap {
  RESERVED(0, 4);
  FIELD(4, uint32_t, rows);
  FIELD(8, int32_t, stride);  // bytes from one row to the next
  RESERVED(12, 16);
  FIELD(16, uint8_t*, pixels);
};

// What is known of a picture besides the element itself. All is 0 or empty where nothing is.
struct ImageOrigin {
  double horizontalResolution = 0, verticalResolution = 0;  // pixels per inch, as files shall say
  std::vector<CInk> separations;                            // what its components are
  int orientation = 1;                                      // as in Exif: how its file shall be turned to stand upright
  bool hadWarnings = false;                                 // something was wrong with its file
};

class CImageImpl : public CElementImpl {
 public:
  CImageImpl(Container const& owner, CoreReference<CoreElement> element, ImageOrigin origin)
      : CElementImpl(owner, std::move(element)), origin(std::move(origin)) {}

  using CElementImpl::Replace;
  ImageOrigin origin;
};

class CImage : public ElementKind<CImage> {
 public:
  explicit CImage(CoreReference<CoreElement> image, ImageOrigin origin = {});
  explicit CImage(ImportedImage imported);

  // The first picture of a BMP, GIF, JPEG, PNG or TIFF file. Null is the library's temporary document.
  explicit CImage(WString const& path, CDocument const* document = nullptr);
  explicit CImage(CDotNetStreamFile* stream, CDocument const* document = nullptr);

  // Amounts of ink, for each pixel a byte of each.
  CImage(std::vector<uint8_t> const& samples, uint32_t width, uint32_t height,
         std::vector<boost::shared_ptr<CSeparationColorSpace>> const& inks);

  // Files say of both what they say of this one.
  std::unique_ptr<CImage> Clone(CloneFlags flags = CloneFlags::None) const {
    std::unique_ptr<CImage> copy = ElementKind::Clone(flags);
    copy->Own().origin = Own().origin;
    return copy;
  }
  std::unique_ptr<CImage> ColorConvert(CDocument const& document, ColorProfile profile, RenderIntent intent,
                                       bool blackPointCompensation) const {
    std::unique_ptr<CImage> converted = ElementKind::ColorConvert(document, profile, intent, blackPointCompensation);
    converted->Own().origin = Own().origin;
    converted->Own().origin.separations.clear();
    return converted;
  }

  // ---- What it is ---------------------------------------------------------------------------------------------------

  int32_t GetWidth() const { return Info().width; }
  int32_t GetHeight() const { return Info().height; }
  int32_t GetBitsPerComponent() const { return Info().bitsPerComponent; }
  int32_t GetNumberComponents() const;
  std::unique_ptr<CColorSpace> GetColorSpace() const;  // DeviceGray for a stencil
  bool GetIsImageMask() const;

  // Both throw for an inline image.
  WString GetIntent() const;
  void SetIntent(WString const& intent);

  CGraphicState GetGraphicState() const { return *GraphicStateOf(GetPDEElement()); }
  void SetGraphicState(CGraphicState const& state) { SetGraphicStateOf(GetPDEElement(), &state); }

  std::unique_ptr<CPDFStream> GetStream() const;  // null for an inline image
  bool GetDidWarningsOccurDuringImport() const { return Own().origin.hadWarnings; }

  // ---- Masks --------------------------------------------------------------------------------------------------------

  bool HasSoftMask() const { return ZURIdidRead::HasSoftMask(GetPDEElement()); }
  std::unique_ptr<CImage> GetSoftMask() const;  // null when there is none
  void SetSoftMask(CImage const* mask);
  std::unique_ptr<CImage> GetExplicitMask() const;  // a stencil that cuts it out, or null

  // ---- Place and resolution -----------------------------------------------------------------------------------------

  // Moves the picture in the directions of the content, in points of its natural size.
  void Translate(double horizontal, double vertical) override;
  void Rotate(double degrees) override;  // counterclockwise around its lower left corner

  // Pixels per inch where it is; 72 for one that is neither upright nor turned by a quarter.
  double GetHorizontalResolution() const { return Resolution(true); }
  double GetVerticalResolution() const { return Resolution(false); }
  void SetResolution(double horizontal, double vertical);  // that files shall say, 0 for that where it is

  // The same picture in the same place with other pixels.
  CImage ChangeResolution(int32_t resolution) const;

  // ---- Data ---------------------------------------------------------------------------------------------------------

  // The samples as the image has them, rows filled up to whole bytes.
  std::vector<uint8_t> GetData() const;

  // Writes the samples into rows from the top, `stride` bytes apart: gray, indexes, or blue, green and red.
  void InternalGetData(uint8_t* buffer, uint64_t size, int32_t stride) const;
  void InternalGetData(LockedBitmap const& bitmap) const {
    InternalGetData(bitmap.pixels, uint64_t{bitmap.rows} * uint64_t(bitmap.stride), bitmap.stride);
  }

  // The palette of an indexed image; 0 and empty for others.
  int32_t internalGetColorSpaceHival() const { return Space() ? ZURIdidRead::GetHighestIndex(Space()) : 0; }
  int32_t internalGetNumColorSpaceComps() const { return Space() ? ZURIdidRead::GetBaseComponentCount(Space()) : 0; }
  std::vector<uint8_t> internalGetColorSpaceTable() const;

  ImageCompression GetCompression() const;
  // Stores the picture anew. Content has the old one until this is put into it again.
  void SetCompression(ImageCompression compression);

  void Save(WString const& path, ImageType type) const;
  void Save(WString const& path, ImageType type, CImageSaveParams const& params) const;
  ImageToSave ForSaving() const;

 private:
  CImageImpl& Own() const { return static_cast<CImageImpl&>(*implementation_.operator->()); }
  CoreImageRecord Info() const;
  CoreColorSpace Space() const { return ZURIdidRead::GetImageColorSpace(GetPDEElement()); }  // null for a stencil
  QorObj Dictionary() const;                                                                 // throws when inline
  double Resolution(bool isHorizontal) const;
};
