// The samples of images, how they are stored, and how they leave the document.
#include <algorithm>
#include <stdexcept>

#include "content/new_filter.h"
#include "engine/api/core.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/export.h"
#include "image/image.h"

// The byte count is known before anything is read, so an image above INT32_MAX bytes is refused
// without allocating memory for it.
std::vector<uint8_t> CImage::GetData() const {
  uint64_t const size = ZURIdidWrite::GetSampleByteCount(GetPDEElement());
  Require(size <= INT32_MAX, "The image is too large to be handed out as a whole.");
  return ReadSamples(GetPDEElement(), size);
}

// The palette in the components of its base space, entry after entry. The highest index is one
// less than the number of entries: 255 with three components makes 256 * 3 = 768 bytes. Without
// palette components the table is empty.
std::vector<uint8_t> CImage::internalGetColorSpaceTable() const {
  int32_t const components = internalGetNumColorSpaceComps();
  if (!components) return {};
  std::vector<uint8_t> table(size_t(internalGetColorSpaceHival() + 1) * size_t(components));
  ZURIdidRead::GetPalette(Space(), table.data());
  return table;
}

void CImage::InternalGetData(uint8_t* buffer, uint64_t size, int32_t stride) const {
  FillBitmap(GetPDEElement(), buffer, size, stride);
}

// ---- Compression ----------------------------------------------------------------------------------------------------

ImageCompression CImage::GetCompression() const {
  // An image without filters counts as NONE. Names other than the four below are refused rather
  // than reported as something close.
  CoreFilterListRecord filters;
  ZURIdidRead::GetImageFilter(GetPDEElement(), &filters);
  if (!filters.count) return ImageCompression::NONE;
  std::string_view const name = Core::GetAtomText(filters.filter);
  if (name == "DCTDecode") return ImageCompression::DCT;
  if (name == "LZWDecode") return ImageCompression::LZW;
  if (name == "FlateDecode") return ImageCompression::FLATE;
  if (name == "CCITTFaxDecode") {
    // K tells the fax variants apart: 0 is G3 and a negative number G4. A positive K, which mixes
    // both codings, matches neither test and falls through to the refusal.
    int32_t const k = Qor::GetInteger(Qor::GetByKey(filters.decodeParameters, "K"));
    if (k == 0) return ImageCompression::CCITTG3;
    if (k < 0) return ImageCompression::CCITTG4;
  }
  throw Refusal("Compression type not supported");
}

// Rebuilds the image with one new filter and puts the result in place of the old element. All
// checks come before that step, so a refused request leaves the image as it was.
void CImage::SetCompression(ImageCompression compression) {
  // The family looks through profiles, palettes and tints: an ICCBased space with a DeviceGray
  // alternate passes as gray here, and an indexed one over DeviceRGB passes as RGB.
  WString const family = GetDeviceFamily(*GetColorSpace()).ToString();
  bool const isGray = family == u"DeviceGray";
  Require(isGray || family == u"DeviceRGB" || family == u"DeviceCMYK", "Re-Compression of this image not supported.");
  bool const isFax = compression == ImageCompression::CCITTG3 || compression == ImageCompression::CCITTG4;
  Require(!isFax || (isGray && GetBitsPerComponent() == 1),
          "Image colorspace must be DeviceGray and 1 Bit Per Component to apply G3/G4 Compression.");

  QorObj stream;
  ZURIdidRead::GetImageObject(GetPDEElement(), &stream);
  // Filter parameters are objects and need a document to live in. That is the document of the
  // image's stream, or the library's temporary one when the image object is no stream.
  QorDoc const store = Qor::TypeOf(stream) == ObjectType::Stream ? Qor::GetStore(stream) : GetLibraryTempStore();
  CoreFilterListRecord filters;
  switch (compression) {
    case ImageCompression::NONE:
      break;
    case ImageCompression::FLATE:
      filters = NewFilter("FlateDecode").Record();
      break;
    case ImageCompression::LZW:
      filters = NewFilter("LZWDecode").Record();
      break;
    case ImageCompression::CCITTG3:
    case ImageCompression::CCITTG4: {
      // The old filter is read first, because its BlackIs1 is carried over to the new parameters.
      // Only true is written; a fax filter without the entry means false.
      CoreFilterListRecord old;
      ZURIdidRead::GetImageFilter(GetPDEElement(), &old);
      NewFilter fax("CCITTFaxDecode", store);
      // These are the values that GetCompression reads back as G4 and G3.
      fax.Set("K", compression == ImageCompression::CCITTG4 ? -1 : 0);
      if (Qor::GetBoolean(Qor::GetByKey(old.decodeParameters, "BlackIs1"))) {
        fax.Set("BlackIs1", Qor::NewBoolean(store, false, true));
      }
      filters = fax.Record();
      break;
    }
    case ImageCompression::DCT: {
      // What lies between two indexes is another color, and between black and white no stencil.
      Require(!internalGetNumColorSpaceComps() && !GetIsImageMask(), "Re-Compression of this image not supported.");
      int32_t const components = GetNumberComponents();
      Require(components == 1 || components == 3 || components == 4, "Re-Compression of this image not supported.");
      // The encoder is told the size and the number of colors, since the samples alone do not show
      // where a row ends.
      NewFilter jpeg("DCTDecode", store);
      jpeg.Set("Rows", GetHeight());
      jpeg.Set("Colors", components);
      jpeg.Set("Columns", GetWidth());
      jpeg.Set("QFactor", Qor::NewDouble(store, false, 0.5));
      filters = jpeg.Record();
      break;
    }
    default:
      return;  // stays as it is
  }
  Own().Replace(CoreReference<CoreElement>(KXExtras::RemakeImage(GetPDEElement(), 1, 1, &filters)));
}

// ---- Files ----------------------------------------------------------------------------------------------------------

namespace {

// Save only asks whether the gray options are allowed, so a space without a device family is an
// answer here and no error.
bool IsGray(CColorSpace const& space) {
  try {
    return GetDeviceFamily(space).ToString() == u"DeviceGray";
  } catch (std::runtime_error const&) {  // colors that no device has, such as Lab
    return false;
  }
}

}  // namespace

void CImage::Save(WString const& path, ImageType type) const { Save(path, type, CImageSaveParams()); }

// Checks the parameters against the file type and the colors before any sample is read, then
// writes a file with this one image.
void CImage::Save(WString const& path, ImageType type, CImageSaveParams const& params) const {
  Require(type != ImageType::Unknown, "This is not an acceptable image type for saving to a file.");
  // Numbers cast to ImageType may lie outside the enumeration. The test relies on Unknown being
  // its lowest value and GIF its highest.
  if (type < ImageType::Unknown || type > ImageType::GIF) Core::Raise(EngineError::BadArgument);
  // With four or more separations the image counts as DeviceN. It is then not gray, whatever its
  // color space says, and only TIFF accepts it.
  bool const isSeparated = Own().origin.separations.size() >= 4;
  bool const isGray = !isSeparated && IsGray(*GetColorSpace());
  bool const isTiff = type == ImageType::TIFF, isPng = type == ImageType::PNG, isJpeg = type == ImageType::JPEG;
  auto const packs = [&](ImageCompression compression) { return params.Compression == compression; };
  bool const isFax = packs(ImageCompression::CCITTG3) || packs(ImageCompression::CCITTG4);
  struct {
    bool isBroken;
    char const* message;
  } const rules[] = {
      {params.HalftoneGrayImages && !(isTiff && isGray),
       "HalftoneGrayImages can only be set to true for saving an image as a TIFF file with a DeviceGray Colorspace."},
      {params.TIFFBlackIsOne && !(isTiff && isGray),
       "TIFFBlackIsOne can only be set to true for saving a TIFF image with a DeviceGray Colorspace."},
      {isFax && !(isTiff && isGray),
       "This Compression type can only be set with saving a TIFF image with a DeviceGray Colorspace."},
      {packs(ImageCompression::LZW) && !isTiff,
       "Compression type can only be set to this value when saving a TIFF image."},
      {packs(ImageCompression::DCT) && !isJpeg, "Compression can only be set to DCT when saving a JPEG image."},
      {packs(ImageCompression::FLATE) && !isPng, "Compression can only be set to FLATE when saving a PNG image."},
      {packs(ImageCompression::NONE) && !isTiff && !isPng && type != ImageType::BMP,
       "Compression can only be set to NONE when saving a PNG, BMP or TIFF image."},
      {isSeparated && !isTiff, "Only TIFF image can be saved with DeviceN ColorSpace"},
      {params.GetJPEGQuality() && !isJpeg, "JPEGQuality can only be set to a non-zero value when saving a JPEG image."},
      {params.ReverseGray && !isGray,
       "ReverseGray can only be set to true for an image with a ColorSpace of DeviceGray."},
  };
  // The first broken rule in the order of the table gives the message. CCITTG4 for a PNG file
  // breaks the third one; HalftoneGrayImages set as well would break the first and be reported
  // instead.
  for (auto const& rule : rules) Require(!rule.isBroken, rule.message);

  constexpr uint32_t kUsualQuality = 75;
  CImageSaveParams options = params;
  // A quality of 0 means that none was chosen, and a JPEG file then gets 75. The change is made in
  // a copy, so the caller's parameters keep their 0.
  if (isJpeg && !options.GetJPEGQuality()) options.SetJPEGQuality(kUsualQuality);
  SaveImages({ForSaving()}, path, type, options);
}
