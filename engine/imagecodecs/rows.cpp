#include "engine/imagecodecs/rows.h"

#include <algorithm>
#include <cstring>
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

}  // namespace

void RowReader::CheckEnd(uint32_t row) const {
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
