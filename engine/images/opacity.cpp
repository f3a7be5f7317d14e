#include "engine/images/opacity.h"

#include <algorithm>

#include "engine/images/converted_rows.h"

namespace {

class HiddenByKey : public RowReader {
 public:
  HiddenByKey(std::unique_ptr<RowReader> rows, std::vector<Image::Key> key)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 1}),
        rows_(std::move(rows)),
        key_(std::move(key)),
        row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    uint32_t const bits = rows_->Shape().bits;
    size_t sample = 0;
    for (uint32_t x = 0; x < shape_.width; x++) {
      bool isHidden = true;
      for (Image::Key const& key : key_) {
        uint32_t const value = Sample(sample++, bits);
        isHidden = isHidden && value >= key.low && value <= key.high;
      }
      if (isHidden) row[x / 8] |= 0x80 >> x % 8;
    }
    return true;
  }

 private:
  uint32_t Sample(size_t index, uint32_t bits) const {
    if (bits == 8) return row_[index];
    if (bits == 16) return row_[2 * index] << 8 | row_[2 * index + 1];
    size_t const bit = index * bits;
    return row_[bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1);
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<Image::Key> const key_;
  std::vector<uint8_t> row_;
};

// A stencil paints where its samples mean 0.
class OpacityOfBits : public RowReader {
 public:
  OpacityOfBits(std::unique_ptr<RowReader> rows, bool isPaintedBy1)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 8}),
        rows_(std::move(rows)),
        row_(rows_->Shape().RowBytes()),
        flip_(isPaintedBy1 ? 0 : 0xFF) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    for (uint32_t x = 0; x < shape_.width; x++) row[x] = (row_[x / 8] ^ flip_) & 0x80 >> x % 8 ? 255 : 0;
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
  int const flip_;
};

// A mask that is no stencil, although it should be, shows what is light.
class DarkRows : public RowReader {
 public:
  explicit DarkRows(std::unique_ptr<RowReader> rows)
      : RowReader({rows->Shape().width, rows->Shape().height, 1, 1}),
        rows_(std::move(rows)),
        row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    for (uint32_t x = 0; x < shape_.width; x++) {
      if (row_[x] < 128) row[x / 8] |= 0x80 >> x % 8;
    }
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
};

}  // namespace

std::unique_ptr<RowReader> KeyRows(Image const& image) {
  return std::make_unique<HiddenByKey>(image.Rows(), image.key);
}

std::unique_ptr<RowReader> HiddenRows(Image const& image) {
  if (!image.key.empty()) return KeyRows(image);
  std::unique_ptr<RowReader> rows;
  Attempt([&] {
    Image const mask = Image::OfMask(image.mask);
    if (mask.shape.components != 1) return;
    rows = mask.isStencil ? DecodedRows(mask) : std::make_unique<DarkRows>(ByteRows(mask));
  });
  return rows;
}

namespace {

// Of the mask's own size.
std::unique_ptr<RowReader> OpacityRows(Image const& image) {
  if (std::unique_ptr<RowReader> inData = image.AlphaRows()) return inData;
  if (!image.key.empty()) return std::make_unique<OpacityOfBits>(KeyRows(image), false);
  if (!image.softMask && !image.mask) return nullptr;
  Image const mask = Image::OfMask(image.softMask ? image.softMask : image.mask);
  if (mask.space) return ByteRows(mask);
  return std::make_unique<OpacityOfBits>(mask.Rows(), mask.decode[0].low > mask.decode[0].high);
}

}  // namespace

SeenRows RowsWithOpacity(Image const& image) {
  SeenRows rows{DecodedRows(image), OpacityRows(image)};
  if (!rows.opacity || rows.opacity->Shape().components != 1) return {std::move(rows.colors), nullptr};
  PictureShape const colors = rows.colors->Shape(), opacity = rows.opacity->Shape();
  uint32_t const width = std::max(colors.width, opacity.width), height = std::max(colors.height, opacity.height);
  // A small picture may come with a mask whose size nobody expects.
  constexpr uint64_t kMostSamples = 1 << 30;
  bool const isLarger = width > colors.width || height > colors.height;
  if (isLarger && uint64_t{width} * height * colors.components > kMostSamples) Fail(EngineError::MemoryLimit);
  return {Enlarge(std::move(rows.colors), width, height), Enlarge(std::move(rows.opacity), width, height)};
}
