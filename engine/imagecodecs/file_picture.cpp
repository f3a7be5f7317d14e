#include "engine/imagecodecs/file_picture.h"

#include <algorithm>

#include "engine/base/error.h"

namespace {

// Some of the components of a picture.
class PickedRows : public RowReader {
 public:
  PickedRows(std::unique_ptr<RowReader> rows, int first, int count)
      : RowReader({rows->Shape().width, rows->Shape().height, uint8_t(count), rows->Shape().bits}),
        rows_(std::move(rows)),
        first_(first),
        row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    size_t const bytes = shape_.bits / 8, all = bytes * rows_->Shape().components, part = bytes * shape_.components;
    uint8_t const* from = row_.data() + bytes * first_;
    for (uint32_t x = 0; x < shape_.width; x++, from += all, row += part) std::copy_n(from, part, row);
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  int const first_;
  std::vector<uint8_t> row_;
};

// The opacity of colors in a palette.
class PaletteOpacityRows : public RowReader {
 public:
  PaletteOpacityRows(std::unique_ptr<RowReader> rows, std::string const& opacity)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 8}),
        rows_(std::move(rows)),
        unpacker_(rows_->Shape()),
        row_(rows_->Shape().RowBytes()),
        samples_(shape_.width + Unpacker::kMargin) {
    opacity_.fill(0xFF);
    std::copy_n(opacity.begin(), std::min(opacity.size(), opacity_.size()), opacity_.begin());
  }

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    unpacker_.Unpack(row_.data(), samples_.data());
    std::transform(samples_.begin(), samples_.begin() + shape_.width, row, [this](uint8_t i) { return opacity_[i]; });
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  Unpacker const unpacker_;
  std::vector<uint8_t> row_, samples_;
  std::array<uint8_t, 256> opacity_;
};

}  // namespace

std::unique_ptr<RowReader> FilePicture::ColorRows() const {
  return hasOpacity ? std::make_unique<PickedRows>(rows(), 0, shape.components - 1) : rows();
}

std::unique_ptr<RowReader> FilePicture::OpacityRows() const {
  if (!paletteOpacity.empty()) return std::make_unique<PaletteOpacityRows>(rows(), paletteOpacity);
  return hasOpacity ? std::make_unique<PickedRows>(rows(), shape.components - 1, 1) : nullptr;
}

FilePicture ReadFilePicture(std::string data) {
  static constexpr struct {
    std::string_view start;
    FilePicture (*read)(std::string data);
  } kKinds[] = {
      {"\xFF\xD8", ReadJpegFile},      {"\x89PNG", ReadPngFile},   {{"II\x2A\0", 4}, ReadTiffFile},
      {{"MM\0\x2A", 4}, ReadTiffFile}, {"II\xBC", ReadJpegXrFile},  // HD Photo
  };
  for (auto const& kind : kKinds) {
    if (data.compare(0, kind.start.size(), kind.start) == 0) return kind.read(std::move(data));
  }
  Fail(EngineError::CannotRead, "It is neither JPEG nor PNG, TIFF or HD Photo.");
}
