#include <algorithm>
#include <cstring>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/images/image_codecs.h"
#include "engine/objects/object.h"

namespace {

class PlainRows : public RowReader {
 public:
  PlainRows(std::unique_ptr<Reader> samples, PictureShape const& shape)
      : RowReader(shape), samples_(std::move(samples)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    size_t const size = shape_.RowBytes(), read = ReadFully(*samples_, reinterpret_cast<char*>(row), size);
    std::memset(row + read, 0, size - read);
    next_++;
    return true;
  }

 private:
  std::unique_ptr<Reader> samples_;
  uint32_t next_ = 0;
};

// Cut to another size, or filled up with zeros.
class FittedRows : public RowReader {
 public:
  FittedRows(std::unique_ptr<RowReader> rows, PictureShape const& shape)
      : RowReader(shape), rows_(std::move(rows)), row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    size_t const size = shape_.RowBytes(), kept = std::min(size, row_.size());
    if (!rows_->Next(row_.data())) std::fill(row_.begin(), row_.end(), uint8_t{0});
    std::memcpy(row, row_.data(), kept);
    std::memset(row + kept, 0, size - kept);
    next_++;
    return true;
  }

 private:
  std::unique_ptr<RowReader> rows_;
  std::vector<uint8_t> row_;
  uint32_t next_ = 0;
};

template <class Value>
void Take(QorObj parameters, Atom key, Value& value) {
  QorObj const entry = GetEntry(parameters, key);
  if (IsNull(entry)) return;
  if constexpr (std::is_same_v<Value, bool>) {
    value = GetBoolean(entry);
  } else {
    value = Value(std::max(GetInteger(entry), std::is_signed_v<Value> ? INT32_MIN : 0));
  }
}

FaxParameters FaxParametersOf(QorObj parameters, uint32_t height) {
  FaxParameters fax;
  Take(parameters, Names::K, fax.k);
  Take(parameters, Names::EndOfLine, fax.hasLineEnds);
  Take(parameters, Names::EncodedByteAlign, fax.isByteAligned);
  Take(parameters, Names::EndOfBlock, fax.hasBlockEnd);
  Take(parameters, Names::BlackIs1, fax.isBlack1);
  Take(parameters, Names::Columns, fax.columns);
  Take(parameters, Names::Rows, fax.rows);
  if (height > 0) fax.rows = height;
  return fax;
}

uint32_t SideOf(QorObj image, Atom key) { return uint32_t(std::max(GetInteger(GetEntry(image, key)), 0)); }

std::unique_ptr<Reader> DecodeImage(ImageData data, QorObj image) {
  PictureShape described;
  described.width = SideOf(image, Names::Width);
  described.height = SideOf(image, Names::Height);
  std::unique_ptr<RowReader> rows = ReadImageData(std::move(data), described);
  PictureShape shape = rows->Shape();
  if (described.width > 0) shape.width = described.width;
  if (described.height > 0) shape.height = described.height;
  bool const isFitting = shape.width == rows->Shape().width && shape.height == rows->Shape().height;
  if (!isFitting) rows = std::make_unique<FittedRows>(std::move(rows), shape);
  return ReadRows(std::move(rows));
}

}  // namespace

std::unique_ptr<RowReader> ReadImageData(ImageData data, PictureShape const& described, int shrink) {
  switch (data.filter) {
    case ImageFilter::None:
      break;
    case ImageFilter::Dct: {
      JpegOptions options;
      Take(data.parameters, Names::ColorTransform, options.colorTransform);
      options.shrink = shrink;
      return ReadJpeg(std::move(data.reader), options);
    }
    case ImageFilter::Jpx:
    case ImageFilter::Jbig2:
      Refuse("Decoding " + std::string(NameOf(data.filter)));
    case ImageFilter::CcittFax:
      return ReadFax(std::move(data.reader), FaxParametersOf(data.parameters, described.height));
  }
  return std::make_unique<PlainRows>(std::move(data.reader), described);
}

void SetImageDecoders() {
  for (ImageFilter const filter : {ImageFilter::Dct, ImageFilter::Jpx, ImageFilter::Jbig2, ImageFilter::CcittFax}) {
    SetImageDecoder(filter, DecodeImage);
  }
}
