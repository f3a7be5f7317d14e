#include "engine/imagecodecs/rows.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/base/error.h"

namespace {

class RowBytes : public Reader {
 public:
  explicit RowBytes(std::unique_ptr<RowReader> rows)
      : rows_(std::move(rows)), row_(rows_->Shape().RowBytes()), used_(row_.size()) {}

  size_t Read(char* buffer, size_t count) override {
    size_t done = 0;
    while (done < count) {
      if (used_ == row_.size()) {
        if (count - done >= row_.size()) {  // whole rows need no copy
          if (row_.empty() || !rows_->Next(reinterpret_cast<uint8_t*>(buffer + done))) break;
          done += row_.size();
          continue;
        }
        if (!rows_->Next(row_.data())) break;
        used_ = 0;
      }
      size_t const part = std::min(count - done, row_.size() - used_);
      std::memcpy(buffer + done, row_.data() + used_, part);
      used_ += part;
      done += part;
    }
    return done;
  }

 private:
  std::unique_ptr<RowReader> rows_;
  std::vector<uint8_t> row_;
  size_t used_;
};

class PlainRows : public RowReader {
 public:
  PlainRows(std::unique_ptr<Reader> data, PictureShape const& shape, uint8_t missing)
      : RowReader(shape), data_(std::move(data)), missing_(missing) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    size_t const size = shape_.RowBytes();
    size_t const read = data_ ? ReadFully(*data_, reinterpret_cast<char*>(row), size) : 0;
    if (read < size && data_) CheckEnd(next_);
    next_++;
    if (read < size) {
      data_.reset();
      std::memset(row + read, missing_, size - read);
    }
    return true;
  }

 private:
  std::unique_ptr<Reader> data_;  // null when they have ended
  uint8_t const missing_;
  uint32_t next_ = 0;
};

// A byte for each sample of fewer than 8 bits becomes what rows have.
void Pack(uint8_t const* samples, PictureShape const& shape, uint8_t* row) {
  size_t const count = size_t{shape.width} * shape.components, bits = shape.bits;
  std::fill_n(row, shape.RowBytes(), uint8_t{0});
  for (size_t i = 0, bit = 0; i < count; i++, bit += bits) row[bit / 8] |= samples[i] << (8 - bits - bit % 8);
}

class EnlargedRows : public RowReader {
 public:
  EnlargedRows(std::unique_ptr<RowReader> rows, uint32_t width, uint32_t height)
      : RowReader({width, height, rows->Shape().components, rows->Shape().bits}),
        rows_(std::move(rows)),
        unpacker_(rows_->Shape()),
        row_(rows_->Shape().RowBytes()),
        size_(std::max<size_t>(shape_.bits / 8, 1) * shape_.components),
        samples_(size_ * rows_->Shape().width + Unpacker::kMargin),
        enlarged_(size_ * width) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    PictureShape const& from = rows_->Shape();
    uint64_t const wanted = uint64_t{next_++} * from.height / shape_.height;
    if (read_ <= wanted) {
      for (; read_ <= wanted; read_++) rows_->Next(row_.data());
      if (from.bits < 8) unpacker_.Unpack(row_.data(), samples_.data());
      uint8_t const* const points = from.bits < 8 ? samples_.data() : row_.data();
      uint8_t* to = enlarged_.data();
      for (uint64_t x = 0; x < shape_.width; x++) {
        to = std::copy_n(&points[x * from.width / shape_.width * size_], size_, to);
      }
    }
    if (from.bits < 8) {
      Pack(enlarged_.data(), shape_, row);
    } else {
      std::copy(enlarged_.begin(), enlarged_.end(), row);
    }
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  Unpacker const unpacker_;
  std::vector<uint8_t> row_;
  size_t const size_;  // of a pixel in bytes, with one at least for each sample
  std::vector<uint8_t> samples_, enlarged_;
  uint32_t next_ = 0;
  uint64_t read_ = 0;
};

// Has all of it in memory, with a byte at least for each sample.
class TurnedRows : public RowReader {
 public:
  TurnedRows(std::unique_ptr<RowReader> rows, int orientation)
      : RowReader(rows->Shape()), rows_(std::move(rows)), orientation_(orientation) {
    if (orientation >= 5) std::swap(shape_.width, shape_.height);
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!next_) Turn();
    size_t const count = size_t{shape_.width} * shape_.components, bits = shape_.bits;
    uint8_t const* samples = &turned_[next_++ * count * std::max<size_t>(bits / 8, 1)];
    if (bits >= 8) {
      std::copy_n(samples, count * bits / 8, row);
      return true;
    }
    Pack(samples, shape_, row);
    return true;
  }

 private:
  void Turn() {
    // Where the first point goes, and how far those to its right and below it are from there.
    bool const isLyingDown = orientation_ >= 5;
    bool const fromRight = orientation_ == 2 || orientation_ == 3 || orientation_ == 6 || orientation_ == 7;
    bool const fromBottom = orientation_ == 3 || orientation_ == 4 || orientation_ == 7 || orientation_ == 8;
    ptrdiff_t const columns = shape_.width, h = fromRight ? -1 : 1, v = fromBottom ? -columns : columns;
    ptrdiff_t const right = isLyingDown ? v : h, down = isLyingDown ? h : v;
    ptrdiff_t const first = (fromBottom ? (shape_.height - 1) * columns : 0) + (fromRight ? columns - 1 : 0);

    PictureShape const& from = rows_->Shape();
    size_t const size = std::max<size_t>(from.bits / 8, 1) * from.components;
    turned_.resize(size * from.width * from.height);
    Unpacker const unpacker(from);
    std::vector<uint8_t> row(from.RowBytes()), samples(size * from.width + Unpacker::kMargin);
    for (ptrdiff_t y = 0; y < from.height && rows_->Next(row.data()); y++) {
      if (from.bits < 8) unpacker.Unpack(row.data(), samples.data());
      uint8_t const* point = from.bits < 8 ? samples.data() : row.data();
      uint8_t* to = &turned_[(first + y * down) * size];
      for (uint32_t x = 0; x < from.width; x++, point += size, to += right * ptrdiff_t(size)) {
        std::copy_n(point, size, to);
      }
    }
  }

  std::unique_ptr<RowReader> const rows_;
  int const orientation_;
  std::vector<uint8_t> turned_;
  uint32_t next_ = 0;
};

}  // namespace

std::unique_ptr<RowReader> TurnUpright(std::unique_ptr<RowReader> rows, int orientation) {
  if (orientation < 2 || orientation > 8) return rows;
  return std::make_unique<TurnedRows>(std::move(rows), orientation);
}

std::unique_ptr<RowReader> Enlarge(std::unique_ptr<RowReader> rows, uint32_t width, uint32_t height) {
  if (rows->Shape().width == width && rows->Shape().height == height) return rows;
  return std::make_unique<EnlargedRows>(std::move(rows), width, height);
}

namespace {

thread_local uint32_t damageMet = 0;

}  // namespace

uint32_t RowReader::DamageMet() { return damageMet; }
void RowReader::NoteDamage() { damageMet++; }

void RowReader::CheckEnd(uint32_t row) const {
  if (row + 1 < shape_.height) NoteDamage();  // some programs forget the last bytes
  constexpr uint64_t kAlways = uint64_t{1} << 26, kTimes = 32;
  uint64_t const size = shape_.RowBytes();
  if ((shape_.height - row) * size > kAlways + kTimes * row * size) Fail(EngineError::Damaged);
}

std::unique_ptr<Reader> ReadRows(std::unique_ptr<RowReader> rows) {
  return std::make_unique<RowBytes>(std::move(rows));
}

std::unique_ptr<RowReader> RowsOf(std::unique_ptr<Reader> data, PictureShape const& shape, uint8_t missing) {
  return std::make_unique<PlainRows>(std::move(data), shape, missing);
}

Unpacker::Unpacker(PictureShape const& shape) : shape_(shape) {
  int const count = shape.bits < 8 ? 8 / shape.bits : 0;
  for (int byte = 0; byte < 256 && count; byte++) {
    for (int i = 0; i < count; i++) {
      samples_[byte][i] = static_cast<uint8_t>(byte >> (8 - shape.bits * (i + 1)) & ((1 << shape.bits) - 1));
    }
  }
}

bool Unpacker::Replace(std::array<uint8_t, 256> const& bytes) {
  if (shape_.bits >= 8) return false;
  for (auto& samples : samples_) {
    for (uint8_t& sample : samples) sample = bytes[sample];
  }
  return true;
}

void Unpacker::Unpack(uint8_t const* row, uint8_t* samples) const {
  size_t const count = size_t{shape_.width} * shape_.components;
  if (shape_.bits == 8) {
    std::copy_n(row, count, samples);
  } else if (shape_.bits == 16) {
    for (size_t i = 0; i < count; i++) samples[i] = row[2 * i];
  } else {
    int const inByte = 8 / shape_.bits;
    for (size_t i = 0; i < count; i += inByte) std::copy_n(samples_[*row++].data(), kMargin, samples + i);
  }
}

FilterParameters RowPrediction(PictureShape const& shape) {
  constexpr int kBestForEachRow = 15;
  FilterParameters parameters;
  parameters.predictor = kBestForEachRow;
  parameters.colors = shape.components;
  parameters.bitsPerComponent = shape.bits;
  parameters.columns = static_cast<int>(std::min<uint32_t>(shape.width, INT32_MAX));
  return parameters;
}
