// Samples of a picture, one row after the other from its top.
//
//   std::vector<uint8_t> row(rows->Shape().RowBytes());
//   while (rows->Next(row.data())) Take(row);
//
// Samples stand as in the data of an image XObject: components interleaved, rows filled up to whole bytes, 16 bits with
// the high byte first.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/base/stream.h"
#include "engine/codecs/filters.h"

struct PictureShape {
  uint32_t width = 0, height = 0;
  uint8_t components = 1, bits = 8;  // 1, 2, 4, 8 or 16 bits

  uint64_t RowBytes() const { return (uint64_t{width} * components * bits + 7) / 8; }
};

// Packed samples as a byte each. Of 16 bits the upper ones are enough.
class Unpacker {
 public:
  static constexpr size_t kMargin = 8;  // bytes behind the samples that may be written, too

  explicit Unpacker(PictureShape const& shape);

  // Other bytes for the samples of a single component from now on. False where these are bytes themselves.
  bool Replace(std::array<uint8_t, 256> const& bytes);

  void Unpack(uint8_t const* row, uint8_t* samples) const;

 private:
  PictureShape const shape_;
  std::array<std::array<uint8_t, 8>, 256> samples_{};  // in each byte
};

// Odd ones break rules where nobody sees it. In damaged ones, something is missing or not what it was.
enum class PictureState : uint8_t { Sound, Odd, Damaged };

class RowReader {
 public:
  explicit RowReader(PictureShape shape) : shape_(shape) {}
  virtual ~RowReader() = default;

  PictureShape const& Shape() const { return shape_; }
  // False when all rows have been read. What is missing in damaged data is filled as most readers do; only what makes
  // no picture at all raises.
  virtual bool Next(uint8_t* row) = 0;

  // How often this thread has met a picture that lacks some of its data. Whoever puts a new one in its place compares
  // it before and after reading: others may make out more of the old one.
  static uint32_t DamageMet();

 protected:
  static void NoteDamage();
  // Checks data that end before this row. Raises when too much is missing for a damaged picture: a few bytes may claim
  // to be a huge one.
  void CheckEnd(uint32_t row) const;

  PictureShape shape_;
};

std::unique_ptr<Reader> ReadRows(std::unique_ptr<RowReader> rows);  // their bytes as a stream

// Makes rows of such a stream. What is missing at the end counts as `missing`.
std::unique_ptr<RowReader> RowsOf(std::unique_ptr<Reader> data, PictureShape const& shape, uint8_t missing = 0);

// The picture as it stands upright, by its orientation as Exif counts it: 1 does already.
std::unique_ptr<RowReader> TurnUpright(std::unique_ptr<RowReader> rows, int orientation);

// Each pixel so often that the picture gets this size, which is no smaller than its own.
std::unique_ptr<RowReader> Enlarge(std::unique_ptr<RowReader> rows, uint32_t width, uint32_t height);

// Gives Flate the best predictor for each row of samples.
FilterParameters RowPrediction(PictureShape const& shape);
