/*
 * Undoes and applies the predictors of TIFF and PNG, which turn samples into differences from
 * their neighbours. Rows checks the parameters and works out the row's measures for both
 * directions. When reading, PredictorReader fills its buffer with whole encoded rows and
 * RowDecoder decodes them in place, keeping the last row for the next buffer. When writing,
 * PredictorWriter gathers one row at a time, filters it and passes it on, so Finish must be called
 * for a last short row to get out.
 */
#include <array>
#include <cstdlib>

#include "engine/base/error.h"
#include "engine/codecs/codec.h"

namespace {

// PNG's filters of a row. Predictors 10 to 14 ask an encoder for one of them, 15 for the best.
enum RowFilter : uint8_t { None, Sub, Up, Average, Paeth };

constexpr int kTiff = 2, kFirstPng = 10, kBestPng = 15;
constexpr size_t kLongestRow = size_t{1} << 24;  // bytes; far more than the widest image has

// Decoding thus takes 3 or 16 for no predictor at all, while ApplyPredictor refuses them.
bool HasPredictor(FilterParameters const& parameters) {
  int const predictor = parameters.predictor;  // every reader takes other numbers for none
  return predictor == kTiff || (predictor >= kFirstPng && predictor <= kBestPng);
}

// `ifBad` tells whether bad measures are the fault of the data or of the caller. Three colors of 8
// bits in 100 columns give a `size` of 300 and a `pixel` of 3; one color of 1 bit in 10 columns
// gives 2 and 1, as `pixel` is never less than a byte.
struct Rows {
  Rows(FilterParameters const& parameters, EngineError ifBad)
      : png(parameters.predictor >= kFirstPng), colors(parameters.colors), bits(parameters.bitsPerComponent) {
    bool const goodBits = bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16;
    if (!goodBits || colors < 1 || colors > 256 || parameters.columns < 1) Fail(ifBad);
    // Colors times bits is at most 4096 here, so the product fits easily into 64 bits.
    uint64_t const length = (uint64_t(colors * bits) * unsigned(parameters.columns) + 7) / 8;
    if (length > kLongestRow) Fail(ifBad);
    size = length;
    pixel = size_t(colors * bits + 7) / 8;
  }

  bool png;
  int colors, bits;
  size_t size;   // bytes of a row's samples
  size_t pixel;  // bytes from a sample to the same one of the next pixel, as PNG counts
};

// Without jumps, since nobody can foretell which of the three is the nearest.
int PaethOf(int left, int up, int upLeft) {
  // The shift makes a mask of ones when a < b and of zeros otherwise. The + 1 below turns "less"
  // into "not more", so ties go to left, then up, as PNG demands. With left 10, up 20 and upLeft
  // 12 the distances are 8, 2 and 6, and the result is up, 20.
  auto const ifLess = [](int a, int b, int value) { return value & ((a - b) >> 31); };
  int const toLeft = std::abs(up - upLeft), toUp = std::abs(left - upLeft), toUpLeft = std::abs(left + up - 2 * upLeft);
  int const other = upLeft + ifLess(toUp, toUpLeft + 1, up - upLeft);
  return other + ifLess(toLeft, std::min(toUp, toUpLeft) + 1, left - other);
}

// ---- Decoding -------------------------------------------------------------------------------------------------------

// A pixel size that is known beforehand makes the loops twice as fast. `known` is 0 for the others.
template <size_t known>
void UndoPng(uint8_t filter, uint8_t* row, uint8_t const* up, size_t size, size_t anyPixel) {
  size_t const pixel = known ? known : anyPixel;
  // The first pixel has no left neighbour, which counts as 0; Paeth then comes down to `up`.
  // `first` also guards rows shorter than a pixel.
  size_t const first = std::min(pixel, size);
  switch (filter) {
    case Sub:
      // Must run from left to right, since each byte builds on the decoded one a pixel before it.
      for (size_t i = pixel; i < size; ++i) row[i] = uint8_t(row[i] + row[i - pixel]);
      break;
    case Up:
      for (size_t i = 0; i < size; ++i) row[i] = uint8_t(row[i] + up[i]);
      break;
    case Average:
      for (size_t i = 0; i < first; ++i) row[i] = uint8_t(row[i] + up[i] / 2);
      for (size_t i = pixel; i < size; ++i) row[i] = uint8_t(row[i] + (row[i - pixel] + up[i]) / 2);
      break;
    case Paeth:
      for (size_t i = 0; i < first; ++i) row[i] = uint8_t(row[i] + up[i]);
      for (size_t i = pixel; i < size; ++i) row[i] = uint8_t(row[i] + PaethOf(row[i - pixel], up[i], up[i - pixel]));
      break;
    default:  // also an unknown filter, as other readers take it
      break;
  }
}

using PngDecoder = decltype(&UndoPng<0>);

PngDecoder PngDecoderFor(size_t pixel) {
  switch (pixel) {
    case 1:
      return UndoPng<1>;
    case 3:
      return UndoPng<3>;
    case 4:
      return UndoPng<4>;
    default:
      return UndoPng<0>;
  }
}

// Adds the left sample to every sample or, with `sign` -1, subtracts it.
void ShiftSmallSamples(uint8_t* row, size_t size, Rows const& rows, int sign) {
  // `left` holds the last plain sample of each color: the sum when adding, the sample as read when
  // subtracting. With one color of 4 bits, 0x53 decodes to 5 and 3 + 5 = 8, or 0x58; encoding that
  // gives 5 and 8 - 5 = 3 again.
  int const mask = (1 << rows.bits) - 1;
  std::array<uint8_t, 256> left{};
  int color = 0;
  for (size_t i = 0; i < size; ++i) {
    int result = 0;
    for (int shift = 8 - rows.bits; shift >= 0; shift -= rows.bits) {
      int const sample = row[i] >> shift & mask, sum = (sample + sign * left[color]) & mask;
      left[color] = uint8_t(sign > 0 ? sum : sample);
      result |= sum << shift;
      if (++color == rows.colors) color = 0;
    }
    row[i] = uint8_t(result);
  }
}

// For samples of 8 bits, PNG's Sub does the same.
void UndoTiff(uint8_t* row, size_t size, Rows const& rows) {
  if (rows.bits < 8) {
    ShiftSmallSamples(row, size, rows, 1);
  } else {
    // Samples of 16 bits have their high byte first and are added whole, so that a carry reaches
    // it: 0x01FF + 0x0001 is 0x0200. An odd last byte stays as it is.
    for (size_t i = rows.pixel; i + 1 < size; i += 2) {
      uint8_t const* left = row + i - rows.pixel;
      unsigned const sum = (row[i] << 8) + row[i + 1] + (left[0] << 8) + left[1];
      row[i] = uint8_t(sum >> 8);
      row[i + 1] = uint8_t(sum);
    }
  }
}

class RowDecoder {
 public:
  explicit RowDecoder(FilterParameters const& parameters)
      : rows_(parameters, EngineError::Damaged), undoPng_(PngDecoderFor(rows_.pixel)) {}

  size_t EncodedRow() const { return rows_.size + rows_.png; }

  // Decodes whole rows in place and answers how many bytes they come to. Only the last row of all may be short.
  size_t Decode(char* data, size_t size) {
    auto* const bytes = reinterpret_cast<uint8_t*>(data);
    if (!rows_.png) {
      for (size_t at = 0; at < size; at += rows_.size) {
        size_t const length = std::min(rows_.size, size - at);
        if (rows_.bits == 8) {
          undoPng_(Sub, bytes + at, nullptr, length, rows_.pixel);
        } else {
          UndoTiff(bytes + at, length, rows_);
        }
      }
      return size;
    }
    // Each row loses its filter byte, so decoded rows move ahead of the encoded ones: with rows of
    // 4 bytes, 15 bytes come to 12, and the second row moves from 6 to 4. Source and target
    // overlap, hence memmove.
    size_t made = 0;
    for (size_t at = 0; at < size;) {
      uint8_t const filter = bytes[at++];
      size_t const length = std::min(rows_.size, size - at);
      // Above the first row of all PNG assumes zeros, which is what resize fills in.
      if (made == 0 && last_.size() < length) last_.resize(length);
      uint8_t const* up = made ? bytes + made - rows_.size : reinterpret_cast<uint8_t const*>(last_.data());
      std::memmove(bytes + made, bytes + at, length);
      undoPng_(filter, bytes + made, up, length, rows_.pixel);
      at += length;
      made += length;
    }
    // The caller reuses its buffer, so the row that the next call needs as `up` is copied.
    if (made >= rows_.size) last_.assign(data + made - rows_.size, rows_.size);
    return made;
  }

 private:
  Rows rows_;
  PngDecoder undoPng_;
  std::string last_;  // the row above the next one; grows only with the data
};

class PredictorReader : public Decoder {
 public:
  // The buffer must hold at least one encoded row; otherwise Produce would round its room down to
  // 0 and seem to be at the end.
  PredictorReader(RowDecoder rows, std::unique_ptr<Reader> source)
      : Decoder(std::move(source), std::max(kPiece / 2, rows.EncodedRow())), rows_(std::move(rows)) {}

 private:
  size_t Produce(char* buffer, size_t room) override {
    // Decode needs whole rows, so the source is read until they are full or it ends.
    return rows_.Decode(buffer, ReadFully(Source(), buffer, room - room % rows_.EncodedRow()));
  }

  RowDecoder rows_;
};

// ---- Encoding -------------------------------------------------------------------------------------------------------

// Writes the filtered row to `out`.
void ApplyPng(uint8_t filter, uint8_t const* row, uint8_t const* up, size_t size, size_t pixel, uint8_t* out) {
  // The neighbours here are plain bytes, as the decoder will have them, so `row` must stay
  // unchanged and the result goes elsewhere.
  size_t const first = std::min(pixel, size);
  switch (filter) {
    case Sub:
      std::copy_n(row, first, out);
      for (size_t i = pixel; i < size; ++i) out[i] = uint8_t(row[i] - row[i - pixel]);
      break;
    case Up:
      for (size_t i = 0; i < size; ++i) out[i] = uint8_t(row[i] - up[i]);
      break;
    case Average:
      for (size_t i = 0; i < first; ++i) out[i] = uint8_t(row[i] - up[i] / 2);
      for (size_t i = pixel; i < size; ++i) out[i] = uint8_t(row[i] - (row[i - pixel] + up[i]) / 2);
      break;
    case Paeth:
      for (size_t i = 0; i < first; ++i) out[i] = uint8_t(row[i] - up[i]);
      for (size_t i = pixel; i < size; ++i) out[i] = uint8_t(row[i] - PaethOf(row[i - pixel], up[i], up[i - pixel]));
      break;
    default:
      std::copy_n(row, size, out);
      break;
  }
}

// Foretells how well they pack.
uint64_t DistanceFromZero(uint8_t const* bytes, size_t size) {
  uint64_t distance = 0;
  // Bytes count as signed differences: 255 is -1 and adds 1, not 255.
  for (size_t i = 0; i < size; ++i) distance += unsigned(std::abs(int8_t(bytes[i])));
  return distance;
}

void ApplyTiff(uint8_t* row, size_t size, Rows const& rows) {
  if (rows.bits < 8) {
    ShiftSmallSamples(row, size, rows, -1);
  } else if (rows.bits == 8) {
    // Runs from right to left, since the left neighbour must still be plain when it is subtracted.
    // The first pixel stays as it is.
    for (size_t i = size; i-- > rows.pixel;) row[i] = uint8_t(row[i] - row[i - rows.pixel]);
  } else {
    for (size_t i = size / 2 * 2; i > rows.pixel;) {
      i -= 2;
      uint8_t const* left = row + i - rows.pixel;
      unsigned const difference = (row[i] << 8) + row[i + 1] - (left[0] << 8) - left[1];
      row[i] = uint8_t(difference >> 8);
      row[i + 1] = uint8_t(difference);
    }
  }
}

class PredictorWriter : public Writer {
 public:
  PredictorWriter(FilterParameters const& parameters, std::unique_ptr<Writer> target)
      : rows_(parameters, EngineError::BadArgument), predictor_(parameters.predictor), target_(std::move(target)) {}

  void Write(std::string_view bytes) override {
    while (!bytes.empty()) {
      // `row_` is never full here, as WriteRow empties it, so each round takes at least one byte.
      std::string_view const part = bytes.substr(0, rows_.size - row_.size());
      row_.append(part);
      bytes.remove_prefix(part.size());
      if (row_.size() == rows_.size) WriteRow();
    }
  }

  void Finish() override {
    if (!row_.empty()) WriteRow();
    target_->Finish();
  }

 private:
  void WriteRow() {
    auto* const row = reinterpret_cast<uint8_t*>(row_.data());
    if (rows_.png) {
      above_.resize(std::max(above_.size(), row_.size()));
      auto const* up = reinterpret_cast<uint8_t const*>(above_.data());
      bool const best = predictor_ == kBestPng;
      uint64_t nearest = UINT64_MAX;
      // Predictors 10 to 14 try just their own filter, 12 for instance Up (2); 15 tries all five.
      for (int filter = best ? None : predictor_ - kFirstPng; filter <= (best ? Paeth : predictor_ - kFirstPng);
           ++filter) {
        trial_.resize(1 + row_.size());
        trial_[0] = char(filter);
        auto* const out = reinterpret_cast<uint8_t*>(trial_.data()) + 1;
        ApplyPng(uint8_t(filter), row, up, row_.size(), rows_.pixel, out);
        uint64_t const distance = best ? DistanceFromZero(out, row_.size()) : 0;
        // Among equals the first filter stays. A lone filter has distance 0 and is thus chosen.
        if (distance >= nearest) continue;
        nearest = distance;
        trial_.swap(chosen_);
      }
      target_->Write(chosen_);
      // The plain row becomes the one above the next. This must wait until filtering is done, as
      // `up` points into `above_`.
      row_.swap(above_);
    } else {
      ApplyTiff(row, row_.size(), rows_);
      target_->Write(row_);
    }
    row_.clear();
  }

  Rows rows_;
  int predictor_;
  std::unique_ptr<Writer> target_;
  std::string row_, above_;  // as they came
  std::string trial_, chosen_;
};

}  // namespace

std::unique_ptr<Reader> UndoPredictor(FilterParameters const& parameters, std::unique_ptr<Reader> source) {
  if (!HasPredictor(parameters)) return source;
  return std::make_unique<PredictorReader>(RowDecoder(parameters), std::move(source));
}

void UndoPredictor(FilterParameters const& parameters, std::string& data) {
  // PNG's filter bytes drop out, so the text shrinks to what Decode reports.
  if (HasPredictor(parameters)) data.resize(RowDecoder(parameters).Decode(data.data(), data.size()));
}

std::unique_ptr<Writer> ApplyPredictor(FilterParameters const& parameters, std::unique_ptr<Writer> target) {
  if (parameters.predictor == 1) return target;
  if (!HasPredictor(parameters)) Fail(EngineError::BadArgument);
  return std::make_unique<PredictorWriter>(parameters, std::move(target));
}
