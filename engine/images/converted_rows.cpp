#include "engine/images/converted_rows.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/values.h"
#include "engine/objects/object.h"

bool HasMatte(Image const& image) {
  if (!image.space || image.space->IsIndexed()) return false;
  if (image.softMaskInData == 2) return image.matte.size() >= image.shape.components;
  if (!image.softMask) return false;
  QorObj const matte = GetEntry(image.softMask, Names::Matte);
  return IsArray(matte) && CountItems(matte) >= image.shape.components;
}

namespace {

bool IsPlain(Image const& image) {
  std::vector<Limits> const& limits = image.space->ComponentLimits();
  return std::equal(limits.begin(), limits.end(), image.decode.begin(),
                    [](Limits a, Limits b) { return a.low == b.low && a.high == b.high; });
}

class Bytes : public RowReader {
 public:
  explicit Bytes(Image const& image)
      : RowReader({image.shape.width, image.shape.height, image.shape.components, 8}),
        rows_(image.Rows()),
        unpacker_(rows_->Shape()),
        row_(rows_->Shape().RowBytes()),
        samples_(shape_.RowBytes() + Unpacker::kMargin) {
    uint32_t const bits = rows_->Shape().bits;
    for (int i = 0; i < shape_.components; i++) {
      levels_.push_back(image.space->SampleBytes(i, std::min<int>(bits, 8), image.decode[i]));
      for (int byte = 0; byte < 256; byte++) isSame_ = isSame_ && levels_[i][byte] == byte;
    }
    isSame_ = isSame_ && bits == 8;
    if (!HasMatte(image)) return;
    Attempt([&] {
      std::unique_ptr<RowReader> alpha = image.AlphaRows();
      if (!alpha) alpha = std::make_unique<Bytes>(Image::OfMask(image.softMask));
      PictureShape const& mask = alpha->Shape();
      if (mask.width != shape_.width || mask.height != shape_.height || mask.components != 1 || mask.bits != 8) return;
      alphaRow_.resize(shape_.width);
      std::vector<double> matte = image.softMask ? NumbersOf(GetEntry(image.softMask, Names::Matte)) : image.matte;
      matte.resize(shape_.components);
      for (int i = 0; i < shape_.components; i++) {
        Limits const limits = image.space->ComponentLimits()[i];
        matte_.push_back(Limits().Clip((matte[i] - limits.low) / (limits.high - limits.low)) * 255);
      }
      alpha_ = std::move(alpha);
    });
  }

  bool Next(uint8_t* row) override {
    if (isSame_ && !alpha_) return rows_->Next(row);
    if (!rows_->Next(row_.data())) return false;
    unpacker_.Unpack(row_.data(), samples_.data());
    size_t const count = shape_.RowBytes(), components = shape_.components;
    for (size_t i = 0; i < count; i += components) {
      for (size_t j = 0; j < components; j++) row[i + j] = levels_[j][samples_[i + j]];
    }
    if (alpha_ && alpha_->Next(alphaRow_.data())) TakeOutMatte(row);
    return true;
  }

 private:
  void TakeOutMatte(uint8_t* sample) const {
    for (uint8_t const alpha : alphaRow_) {
      for (double const matte : matte_) {
        if (alpha) *sample = static_cast<uint8_t>(Limits{0, 255}.Clip(matte + (*sample - matte) * 255 / alpha) + 0.5);
        sample++;
      }
    }
  }

  std::unique_ptr<RowReader> const rows_;
  Unpacker const unpacker_;
  std::vector<uint8_t> row_, samples_;
  std::vector<std::array<uint8_t, 256>> levels_;  // by component and sample
  bool isSame_ = true;                            // the samples are what they mean
  std::unique_ptr<RowReader> alpha_;              // of a matte
  std::vector<uint8_t> alphaRow_;
  std::vector<double> matte_;
};

// Samples that mean what they say, with as many bits as before.
class Decoded : public RowReader {
 public:
  explicit Decoded(Image const& image) : RowReader(image.shape), rows_(image.Rows()), row_(shape_.RowBytes()) {
    uint32_t const highest = (1u << shape_.bits) - 1;
    bool const isIndexed = image.space && image.space->IsIndexed();
    double most = highest;
    if (isIndexed) {
      size_t const colors = image.space->Palette().size() / std::max(1, image.space->Base()->Components());
      most = std::min(most, double(std::max<size_t>(colors, 1) - 1));
    }
    for (int k = 0; k < shape_.components; k++) {
      Limits const own = image.space && !isIndexed ? image.space->ComponentLimits()[k] : Limits();
      double const scale = isIndexed ? 1 : highest / (own.high - own.low);
      Limits const limits{(image.decode[k].low - own.low) * scale, (image.decode[k].high - own.low) * scale};
      std::vector<uint16_t>& table = tables_.emplace_back();
      for (uint32_t i = 0; i <= highest; i++) {
        double const value = limits.low + i * (limits.high - limits.low) / highest;
        table.push_back(static_cast<uint16_t>(Limits{0, most}.Clip(value) + 0.5));
        isSame_ = isSame_ && table.back() == i;
      }
    }
  }

  bool Next(uint8_t* row) override {
    if (isSame_) return rows_->Next(row);
    if (!rows_->Next(row_.data())) return false;
    size_t const count = size_t{shape_.width} * shape_.components;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    for (size_t i = 0, bit = 0; i < count; i++, bit += shape_.bits) {
      std::vector<uint16_t> const& table = tables_[i % shape_.components];
      if (shape_.bits == 16) {
        uint16_t const value = table[size_t{row_[2 * i]} << 8 | row_[2 * i + 1]];
        row[2 * i] = static_cast<uint8_t>(value >> 8);
        row[2 * i + 1] = static_cast<uint8_t>(value);
      } else {
        int const shift = 8 - shape_.bits - static_cast<int>(bit % 8);
        row[bit / 8] |= table[row_[bit / 8] >> shift & (table.size() - 1)] << shift;
      }
    }
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
  std::vector<std::vector<uint16_t>> tables_;  // by component and sample
  bool isSame_ = true;
};

class ConvertedBytes : public RowReader {
 public:
  ConvertedBytes(std::unique_ptr<RowReader> rows, Conversion conversion)
      : RowReader({rows->Shape().width, rows->Shape().height, static_cast<uint8_t>(conversion->Outputs()), 8}),
        rows_(std::move(rows)),
        conversion_(std::move(conversion)),
        row_(rows_->Shape().RowBytes()) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    conversion_->Convert(row_.data(), row, shape_.width);
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  Conversion const conversion_;
  std::vector<uint8_t> row_;
};

class ConvertedWords : public RowReader {
 public:
  ConvertedWords(std::unique_ptr<RowReader> rows, Conversion conversion)
      : RowReader({rows->Shape().width, rows->Shape().height, static_cast<uint8_t>(conversion->Outputs()), 16}),
        rows_(std::move(rows)),
        conversion_(std::move(conversion)),
        row_(rows_->Shape().RowBytes()),
        words_(row_.size() / 2),
        results_(shape_.RowBytes() / 2) {}

  bool Next(uint8_t* row) override {
    if (!rows_->Next(row_.data())) return false;
    for (size_t i = 0; i < words_.size(); i++) words_[i] = static_cast<uint16_t>(row_[2 * i] << 8 | row_[2 * i + 1]);
    conversion_->Convert(words_.data(), results_.data(), shape_.width);
    for (uint16_t const result : results_) {
      *row++ = static_cast<uint8_t>(result >> 8);
      *row++ = static_cast<uint8_t>(result);
    }
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  Conversion const conversion_;
  std::vector<uint8_t> row_;
  std::vector<uint16_t> words_, results_;
};

}  // namespace

std::unique_ptr<RowReader> ByteRows(Image const& image) {
  if (!image.space) Fail(EngineError::BadArgument);
  return std::make_unique<Bytes>(image);
}

std::unique_ptr<RowReader> DecodedRows(Image const& image) {
  bool const hasMatte = image.shape.bits == 8 && HasMatte(image);
  if (hasMatte) return ByteRows(image);
  return std::make_unique<Decoded>(image);
}

std::unique_ptr<RowReader> ConvertRows(Image const& image, Conversion const& conversion) {
  if (!image.space || conversion->Inputs() != image.shape.components) Fail(EngineError::BadArgument);
  if (image.shape.bits == 16 && IsPlain(image) && !HasMatte(image)) {
    return std::make_unique<ConvertedWords>(image.Rows(), conversion);
  }
  return std::make_unique<ConvertedBytes>(ByteRows(image), conversion);
}
