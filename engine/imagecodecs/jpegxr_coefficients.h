// The coefficients of JPEG XR pictures: one macroblock of 16 by 16 samples after the other.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/imagecodecs/jpegxr_codes.h"
#include "engine/imagecodecs/jpegxr_header.h"

namespace jpegxr {

// The bits of one tile: in one packet, or in one for each band.
struct TileBits {
  std::array<Bits, 4> packets;
  bool isByBand;
  Bits& Of(Band band) { return packets[isByBand ? band : 0]; }
};

// The place to write a macroblock to. Each block of 4 by 4 coefficients lies where its samples will be, in the order
// that the transform wants.
struct Target {
  std::array<int32_t*, kMostComponents> samples;
  std::array<size_t, kMostComponents> stride;
};

// One plane of one tile.
class TilePlane {
 public:
  TilePlane(PlaneHeader const& header, uint32_t columns);

  PlaneHeader const& Header() const { return header_; }
  uint32_t Columns() const { return columns_; }

  void ReadHeader(Band band, Bits& bits);
  void SetTrimmedBits(int bits) { trimmedBits_ = bits; }

  void StartRow();
  void ReadMacroblock(TileBits& bits, Target const& target);

 private:
  // How many plain bits follow the codes of numbers: as many as were needed of late. Of the first component, and of
  // the others.
  struct BitCounts {
    std::array<int, 2> bits, state{};
  };
  // The order in which coefficients come: the most frequent ones first.
  struct Scan {
    std::array<uint8_t, 16> order;
    std::array<uint16_t, 16> counts{};
    void Restart();
    int Take(int place);
  };
  struct RunCodes {
    struct Kind {
      AdaptiveCode first{kFirstTables}, next[2]{AdaptiveCode(kNextTables), AdaptiveCode(kNextTables)};
    };
    Kind kinds[2];  // of the first component, and of the others
    AdaptiveCode levels[2]{AdaptiveCode(kLevelTables), AdaptiveCode(kLevelTables)};
    void Adapt();
  };
  struct Coefficient {
    int skipped, level;
  };
  // What the next macroblocks look at. Of the lowpass coefficients, the first is the mean. The next three tell how rows
  // differ, every fourth how columns do; of fewer than 16, the second and the third.
  struct Macroblock {
    std::array<std::array<int32_t, 16>, kMostComponents> lowpass{};
    std::array<uint16_t, kMostComponents> blocks{};  // a bit for each that has highpass coefficients
    int quantizer = 0;                               // of the lowpass band
  };
  enum class Direction : uint8_t { FromLeft, FromAbove, FromBoth, None };

  bool MustAdapt() const { return column_ % 16 == 0 || column_ + 1 == columns_; }
  // Blocks of a component in a macroblock.
  int WidthOf(int component) const { return component > 0 ? header_.chromaWidth : 4; }
  int CountOf(int component) const { return component > 0 ? header_.chromaWidth * header_.chromaHeight : 16; }

  int ReadCoefficients(Bits& bits, RunCodes& codes, bool isChroma, int place);
  void ReadDc(Bits& bits);
  void ReadLowpass(Bits& bits);
  uint32_t ReadLowpassSet(Bits& bits, int groups);
  void PredictLowpass();
  void Predict(int component, Direction direction);
  void WriteLowpass(Target const& target) const;
  void ReadBlocks(Bits& bits);
  void PredictBlocks(int component);
  void ReadHighpass(Bits& bits, Bits& fine, Target const& target, int quantizer);
  void PredictHighpass(Target const& target) const;
  void Adapt(BitCounts& counts, std::array<int, 2> found, Band band);

  PlaneHeader const& header_;
  uint32_t const columns_;
  std::vector<Quantizers> dcQuantizers_, lowpassQuantizers_, highpassQuantizers_;
  bool isHighpassLikeLowpass_ = false;
  int trimmedBits_ = 0;

  uint32_t column_ = 0;
  bool isFirstRow_ = true, hasStarted_ = false;
  std::vector<Macroblock> above_;
  Macroblock now_, left_;
  std::array<int32_t, kMostComponents> corner_{};
  Direction highpassDirection_ = Direction::None;

  AdaptiveCode dcLevels_[2]{AdaptiveCode(kLevelTables), AdaptiveCode(kLevelTables)};
  AdaptiveCode blockCounts_{kCountTables}, blockCodes_;
  RunCodes lowpassCodes_, highpassCodes_;
  BitCounts dcBits_{{8, 8}}, lowpassBits_{{4, 4}}, highpassBits_{{0, 0}};
  int emptyCount_ = 1, fullCount_ = 1;  // of lowpass bands
  Scan lowpassScan_, acrossScan_, downScan_;
  struct BlockModel {
    int ones = -4, zeros = 4, state = 0;
  };
  BlockModel blockModels_[2];
  std::array<Coefficient, 16> found_;
};

}  // namespace jpegxr
