// The samples of images, how they are stored, and how they leave the document.
#include <algorithm>
#include <stdexcept>

#include "engine/api/core.h"
#include "framework/core_errors.h"
#include "image/image.h"
#include "image/remade.h"

// The size is asked for and checked before the stream is opened and memory taken, so an image over
// INT32_MAX bytes fails early.
std::vector<uint8_t> CImage::GetData() const {
  uint64_t const size = ZURIdidWrite::GetSampleByteCount(GetPDEElement());
  Require(size <= INT32_MAX, "The image is too large to be handed out as a whole.");
  SampleStream const samples(GetPDEElement());
  std::vector<uint8_t> data(size);
  // The vector starts out as zeros, so samples that the stream does not deliver read as 0.
  samples.Read(data.data(), data.size());
  return data;
}

std::vector<uint8_t> CImage::internalGetColorSpaceTable() const {
  CoreColorSpace const space = Space();
  int32_t const components = ZURIdidRead::GetBaseComponentCount(space);
  // Without base components there is no palette, and the caller gets an empty table.
  if (!components) return {};
  // Indexes start at 0, hence the one more: a highest index of 255 over 3 components makes 256 * 3
  // = 768 bytes.
  std::vector<uint8_t> table(size_t(ZURIdidRead::GetHighestIndex(space) + 1) * size_t(components));
  ZURIdidRead::GetPalette(space, table.data());
  return table;
}

// ---- Compression ----------------------------------------------------------------------------------------------------

ImageCompression CImage::GetCompression() const {
  CoreFilterListRecord filters;
  ZURIdidRead::GetImageFilter(GetPDEElement(), &filters);
  if (!filters.count) return ImageCompression::NONE;
  std::string_view const name = Core::GetAtomText(filters.filter);
  if (name == "DCTDecode") return ImageCompression::DCT;
  if (name == "LZWDecode") return ImageCompression::LZW;
  if (name == "FlateDecode") return ImageCompression::FLATE;
  if (name == "CCITTFaxDecode") {
    // The filter's name does not tell the two CCITT groups apart; K does. A positive K, which
    // mixes one- and two-dimensional rows, matches neither case and ends in the exception below,
    // as does a filter with another name.
    int32_t const k = Qor::GetInteger(Qor::GetByKey(filters.decodeParameters, "K"));
    if (k == 0) return ImageCompression::CCITTG3;
    if (k < 0) return ImageCompression::CCITTG4;
  }
  throw std::runtime_error("Compression type not supported");
}

// Until pictures can leave documents.
void CImage::InternalGetData(uint8_t*, uint64_t, uint32_t) const { Core::Raise(EngineError::Unsupported); }
void CImage::SetCompression(ImageCompression) { Core::Raise(EngineError::Unsupported); }
void CImage::Save(WString const&, ImageType) const { Core::Raise(EngineError::Unsupported); }
void CImage::Save(WString const&, ImageType, CImageSaveParams const&) const { Core::Raise(EngineError::Unsupported); }
