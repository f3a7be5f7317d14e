#include "engine/imagecodecs/jpegxr_coefficients.h"

#include <algorithm>
#include <cstdlib>

#include "engine/base/error.h"

namespace jpegxr {

namespace {

// Where the transform wants each coefficient of a block.
constexpr uint8_t kPlaces[16] = {0, 2, 1, 7, 8, 15, 12, 11, 4, 3, 5, 6, 13, 14, 9, 10};

constexpr std::array<uint8_t, 16> kAcross = {0, 1, 4, 5, 2, 8, 6, 9, 3, 12, 10, 7, 13, 11, 14, 15},
                                  kDown = {0, 4, 8, 5, 1, 12, 9, 6, 2, 13, 3, 15, 7, 10, 14, 11};

int ReadLevel(AdaptiveCode& code, Bits& bits) {  // 2 or more
  static constexpr struct { int first, bits; } kRanges[] = {{2, 0}, {3, 0}, {4, 1}, {6, 2}, {10, 2}, {14, 2}};
  int const range = code.Next(bits);
  if (range < 6) return kRanges[range].first + static_cast<int>(bits.Read(kRanges[range].bits));
  int count = static_cast<int>(bits.Read(4)) + 4;
  if (count == 19) count += static_cast<int>(bits.Read(2));
  if (count == 22) count += static_cast<int>(bits.Read(3));
  return static_cast<int>(2 + (1u << count) + bits.Read(count));
}

int ReadSigned(Bits& bits, int level) { return bits.Flag() ? -level : level; }

// How many coefficients are 0 before the next one, of those that are left.
int ReadRun(Bits& bits, int most) {
  if (most < 5) {
    int run = 1;
    while (run < most && !bits.Flag()) run++;
    return run;
  }
  static constexpr struct {
    int first, bits;
  } kRanges[3][5] = {
      {{1, 0}, {2, 0}, {3, 1}, {5, 1}, {7, 3}},
      {{1, 0}, {2, 0}, {3, 1}, {5, 1}, {7, 2}},
      {{1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 1}},
  };
  auto const& range = kRanges[most > 10 ? 0 : most > 6 ? 1 : 2][kCountTables[0].Next(bits)];
  return range.first + static_cast<int>(bits.Read(range.bits));
}

void Refine(Bits& bits, int32_t& value, int count, int step) {
  if (count == 0) return;
  int32_t const more = static_cast<int32_t>(bits.Read(count)) * step;
  if (value > 0) {
    value += more;
  } else if (value < 0) {
    value -= more;
  } else if (more) {
    value = ReadSigned(bits, more);
  }
}

}  // namespace

void TilePlane::Scan::Restart() {
  counts[0] = UINT16_MAX;
  for (int i = 1; i < 16; i++) counts[i] = static_cast<uint16_t>(34 - 2 * i);
}

int TilePlane::Scan::Take(int place) {
  int const coefficient = order[place];
  if (++counts[place] > counts[place - 1]) {
    std::swap(counts[place], counts[place - 1]);
    std::swap(order[place], order[place - 1]);
  }
  return coefficient;
}

void TilePlane::RunCodes::Adapt() {
  for (Kind& kind : kinds) {
    kind.first.Adapt();
    for (AdaptiveCode& code : kind.next) code.Adapt();
  }
  for (AdaptiveCode& code : levels) code.Adapt();
}

TilePlane::TilePlane(PlaneHeader const& header, uint32_t columns)
    : header_(header),
      columns_(columns),
      dcQuantizers_(header.dc),
      lowpassQuantizers_(header.lowpass),
      highpassQuantizers_(header.highpass),
      above_(columns),
      blockCodes_(header_.HasChroma() ? AdaptiveCode(kBlockTables) : AdaptiveCode(kCountTables)),
      lowpassScan_{kAcross},
      acrossScan_{kAcross},
      downScan_{kDown} {}

void TilePlane::ReadHeader(Band band, Bits& bits) {
  auto const read = [&](std::vector<Quantizers>& quantizers, uint32_t count) {
    quantizers.clear();
    while (count-- > 0) quantizers.push_back(ReadQuantizers(bits, header_, band));
  };
  if (band == kDc && header_.dc.empty()) read(dcQuantizers_, 1);
  if (band == kLowpass && header_.HasLowpass() && header_.lowpass.empty()) {
    if (bits.Flag()) {
      lowpassQuantizers_ = dcQuantizers_;
    } else {
      read(lowpassQuantizers_, bits.Read(4) + 1);
    }
  }
  if (band == kHighpass && header_.HasHighpass() && header_.highpass.empty()) {
    isHighpassLikeLowpass_ = bits.Flag();
    if (isHighpassLikeLowpass_) {
      highpassQuantizers_ = lowpassQuantizers_;
    } else {
      read(highpassQuantizers_, bits.Read(4) + 1);
    }
  }
}

void TilePlane::StartRow() {
  isFirstRow_ = !hasStarted_;
  hasStarted_ = true;
  column_ = 0;
}

void TilePlane::ReadMacroblock(TileBits& bits, Target const& target) {
  // One of several quantizers, where there are several.
  auto const readIndex = [](Bits& from, size_t count) {
    if (count < 2 || !from.Flag()) return 0;
    int const index = static_cast<int>(from.Read(count < 4 ? 1 : count < 6 ? 2 : count < 10 ? 3 : 4)) + 1;
    return std::min(index, static_cast<int>(count) - 1);
  };
  if (column_ % 16 == 0) {
    for (Scan* const scan : {&lowpassScan_, &acrossScan_, &downScan_}) scan->Restart();
  }
  now_ = {};
  Bits &lowpass = bits.Of(kLowpass), &highpass = bits.Of(kHighpass);
  int highpassQuantizer = 0;
  auto const readHighpassIndex = [&] {
    highpassQuantizer = isHighpassLikeLowpass_ ? now_.quantizer : readIndex(highpass, highpassQuantizers_.size());
  };
  if (!bits.isByBand && header_.HasLowpass()) now_.quantizer = readIndex(lowpass, lowpassQuantizers_.size());
  if (!bits.isByBand && header_.HasHighpass()) readHighpassIndex();
  // Bands that have been cut off leave what the neighbors tell.
  if (!bits.Of(kDc).HasEnded()) ReadDc(bits.Of(kDc));
  if (header_.HasLowpass() && !lowpass.HasEnded()) {
    if (bits.isByBand) now_.quantizer = readIndex(lowpass, lowpassQuantizers_.size());
    ReadLowpass(lowpass);
  }
  PredictLowpass();
  WriteLowpass(target);
  if (header_.HasHighpass() && !highpass.HasEnded()) {
    if (bits.isByBand) readHighpassIndex();
    ReadBlocks(highpass);
    ReadHighpass(highpass, bits.Of(kFlexbits), target, highpassQuantizer);
    PredictHighpass(target);
  }
  for (int i = 0; i < header_.components; i++) corner_[i] = above_[column_].lowpass[i][0];
  above_[column_] = left_ = now_;
  column_++;
}

// ---- The lower bands -----------------------------------------------------------------------------------------------

void TilePlane::ReadDc(Bits& bits) {
  std::array<int, 2> found{};
  uint32_t const set = header_.HasChroma() ? kDcTable.Next(bits) : 0;
  for (int i = 0; i < header_.components; i++) {
    bool const isSet = header_.HasChroma() ? set >> (2 - i) & 1 : bits.Flag();
    int const kind = i > 0, count = dcBits_.bits[kind];
    int32_t value = isSet ? ReadLevel(dcLevels_[header_.HasChroma() && kind], bits) - 1 : 0;
    found[kind] += isSet;
    value = static_cast<int32_t>(static_cast<uint32_t>(value) << count | bits.Read(count));
    now_.lowpass[i][0] = value ? ReadSigned(bits, value) : 0;
  }
  Adapt(dcBits_, found, kDc);
  if (MustAdapt()) {
    for (AdaptiveCode& code : dcLevels_) code.Adapt();
  }
}

// Runs of zeros, each with the coefficient behind it. `place` is where the first may lie, of 16.
int TilePlane::ReadCoefficients(Bits& bits, RunCodes& codes, bool isChroma, int place) {
  RunCodes::Kind& kind = codes.kinds[isChroma];
  int count = 0;
  // What a symbol says: whether the level is more than 1, and what follows: nothing, zeros first or the next at once.
  int symbol = kind.first.Next(bits);
  int isNear = symbol & 1, rest = symbol >> 2, isDense = isNear & rest;
  bool isLarge = symbol & 2;
  for (;;) {
    bool const isNegative = bits.Flag();
    int const level = isLarge ? ReadLevel(codes.levels[isDense], bits) : 1;
    if (count == 0) found_[0].skipped = isNear ? 0 : ReadRun(bits, 15 - place), place += found_[0].skipped + 1;
    found_[count++].level = isNegative ? -level : level;
    if (rest == 0 || count == 16) return count;
    isNear = rest & 1;
    int const skipped = isNear ? 0 : ReadRun(bits, 15 - place);
    found_[count].skipped = skipped;
    place += skipped + 1;
    if (place < 15) {
      symbol = kind.next[isDense].Next(bits);
    } else if (place == 15) {
      symbol = !bits.Flag() ? 0 : !bits.Flag() ? 2 : 1 + 2 * static_cast<int>(bits.Flag());
    } else {
      symbol = bits.Flag();
    }
    isLarge = symbol & 1;
    rest = symbol >> 1;
    isDense &= rest;
  }
}

// Which components have something in the lowpass band: all together or none, more often than not.
uint32_t TilePlane::ReadLowpassSet(Bits& bits, int groups) {
  uint32_t set = 0;
  if (!header_.HasChroma()) {
    for (int i = 0; i < groups; i++) set |= bits.Read(1) << i;
    return set;
  }
  uint32_t const all = (1u << groups) - 1;
  if (emptyCount_ > 0 && fullCount_ >= 0) {
    set = bits.Read(groups);
  } else {
    if (bits.Flag()) {
      set = 1;
      if (uint32_t const more = bits.Read(groups - 1)) set = more * 2 + bits.Read(1);
    }
    if (fullCount_ < emptyCount_) set = all - set;
  }
  emptyCount_ = std::clamp(emptyCount_ + (set == 0 ? -3 : 1), -8, 7);
  fullCount_ = std::clamp(fullCount_ + (set == all ? -3 : 1), -8, 7);
  return set;
}

void TilePlane::ReadLowpass(Bits& bits) {
  // Where chroma has fewer samples, the coefficients of both components alternate.
  bool const hasPair = CountOf(1) < 16;
  int const groups = hasPair ? 2 : header_.components;
  uint32_t const set = ReadLowpassSet(bits, groups);
  std::array<int, 2> found{};
  for (int group = 0; group < groups; group++) {
    bool const isChroma = group > 0, isPair = isChroma && hasPair;
    int const all = CountOf(isPair ? 1 : 0);
    if (set >> group & 1) {
      int const first = isPair ? 16 - 2 * (all - 1) : 1;
      int const count = ReadCoefficients(bits, lowpassCodes_, isChroma, first);
      found[isChroma] += count;
      int place = isPair ? 0 : 1;
      for (int i = 0; i < count; i++, place++) {
        place += found_[i].skipped;
        if (place >= (isPair ? 2 * (all - 1) : 16)) break;
        if (isPair) {
          static constexpr uint8_t kFew[] = {1, 2, 3}, kMany[] = {4, 1, 2, 3, 5, 6, 7};
          uint8_t const* const order = all == 4 ? kFew : kMany;
          now_.lowpass[1 + place % 2][order[place / 2]] = found_[i].level;
        } else {
          now_.lowpass[group][lowpassScan_.Take(place)] = found_[i].level;
        }
      }
    }
    int const fine = lowpassBits_.bits[isChroma];
    if (fine == 0) continue;
    for (int k = 1; k < all; k++) {
      for (int i = group; i <= group + isPair; i++) {
        int32_t& value = now_.lowpass[i][k];
        value = static_cast<int32_t>(static_cast<uint32_t>(value) << fine);
        Refine(bits, value, fine, 1);
      }
    }
  }
  Adapt(lowpassBits_, found, kLowpass);
  if (MustAdapt()) lowpassCodes_.Adapt();
}

void TilePlane::PredictLowpass() {
  // How many components say which way the picture changes.
  int const telling = header_.colors == Colors::Gray || header_.colors == Colors::Many ? 1 : 3;
  Macroblock const& above = above_[column_];
  auto const turn = [](int64_t across, int64_t down, Direction otherwise) {
    return across * 4 < down ? Direction::FromAbove : down * 4 < across ? Direction::FromLeft : otherwise;
  };
  Direction direction = column_ > 0 ? Direction::FromLeft : isFirstRow_ ? Direction::None : Direction::FromAbove;
  if (column_ > 0 && !isFirstRow_) {
    int64_t across = 0, down = 0;
    for (int i = 0; i < telling; i++) {
      int const weight = i > 0 || telling == 1 ? 1 : 32 / CountOf(1);
      across += std::abs(int64_t{corner_[i]} - left_.lowpass[i][0]) * weight;
      down += std::abs(int64_t{corner_[i]} - above.lowpass[i][0]) * weight;
    }
    direction = turn(across, down, Direction::FromBoth);
  }
  for (int i = 0; i < header_.components; i++) Predict(i, direction);

  int64_t across = 0, down = 0;
  for (int i = 0; i < telling; i++) {
    auto const size = [&](int k) { return std::abs(int64_t{now_.lowpass[i][k]}); };
    if (i == 0) {
      across += size(1) + size(2) + size(3);
      down += size(4) + size(8) + size(12);
    } else {
      across += size(1) + (CountOf(1) == 8 ? size(5) : 0);
      down += size(WidthOf(1)) + (CountOf(1) == 8 ? size(6) : 0);
    }
  }
  highpassDirection_ = turn(across, down, Direction::None);
}

void TilePlane::Predict(int component, Direction direction) {
  auto& values = now_.lowpass[component];
  auto const &left = left_.lowpass[component], &above = above_[column_].lowpass[component];
  int const count = CountOf(component), width = WidthOf(component);
  switch (direction) {
    case Direction::None:
      break;
    case Direction::FromBoth:
      values[0] += (left[0] + above[0] + (count < 16)) >> 1;
      break;
    case Direction::FromLeft:
      values[0] += left[0];
      if (left_.quantizer != now_.quantizer) break;
      for (int k = 1; k < width; k++) values[k] += left[k];
      if (count == 8) values[4] += left[4], values[5] += left[5];
      break;
    case Direction::FromAbove:
      values[0] += above[0];
      if (above_[column_].quantizer != now_.quantizer) break;
      if (count == 8) {  // two squares, one below the other
        values[4] += above[4];
        values[2] += above[6];
        values[6] += values[2];
      } else {
        for (int k = width; k < count; k += width) values[k] += above[k];
      }
      break;
  }
}

// And zeros for the other coefficients.
void TilePlane::WriteLowpass(Target const& target) const {
  for (int i = 0; i < header_.components; i++) {
    int const count = CountOf(i), width = WidthOf(i);
    int32_t* const samples = target.samples[i];
    for (int y = 0; y < 4 * count / width; y++) std::fill_n(samples + y * target.stride[i], 4 * width, 0);
    for (int k = 0; k < (header_.HasLowpass() ? count : 1); k++) {
      int const place = count == 16 ? kPlaces[k] : k;
      Quantizers const& quantizers = k == 0 ? dcQuantizers_[0] : lowpassQuantizers_[now_.quantizer];
      samples[4 * (place / width) * target.stride[i] + 4 * (place % width)] = now_.lowpass[i][k] * quantizers[i];
    }
  }
}

// ---- Which blocks have something in the highpass band --------------------------------------------------------------

namespace {

// Which of four, when it is known how many of them.
uint32_t ReadSet(Bits& bits, int count) {
  switch (count) {
    case 0:
      return 0;
    case 1:
      return 1u << bits.Read(2);
    case 2: {
      static constexpr uint32_t kSets[] = {3, 3, 5, 5, 6, 9, 10, 12};
      uint32_t const first = bits.Read(2);
      return kSets[first < 2 ? first * 2 : first * 2 + bits.Read(1)];
    }
    case 3:
      return 15 ^ (1u << bits.Read(2));
    default:
      return 15;
  }
}

// The same, where neighbours are likelier.
uint32_t ReadNeighbours(Bits& bits, int kind) {
  static constexpr uint32_t kRows[] = {3, 12}, kOthers[] = {5, 6, 9, 10}, kThree[] = {7, 11, 13, 14};
  switch (kind) {
    case 0:
      return 0;
    case 1:
      return 1u << bits.Read(2);
    case 2:
      return kRows[bits.Read(1)];
    case 3:
      return kOthers[bits.Read(2)];
    case 4:
      return kThree[bits.Read(2)];
    default:
      return 15;
  }
}

}  // namespace

void TilePlane::ReadBlocks(Bits& bits) {
  for (int i = 0; i < (header_.HasChroma() ? 1 : header_.components); i++) {
    uint32_t const quarters = ReadSet(bits, blockCounts_.Next(bits));
    for (int quarter = 0; quarter < 4; quarter++) {
      if (!(quarters >> quarter & 1)) continue;
      int kind = blockCodes_.Next(bits) + 1;
      uint32_t chroma = 0;
      if (kind >= 6) {
        chroma = bits.Flag() ? 1 : bits.Flag() ? 2 : 3;
        if (kind == 9) kind = bits.Flag() ? 9 : bits.Flag() ? 10 : 11;
        kind -= 6;
      }
      now_.blocks[i] |= ReadNeighbours(bits, kind) << (4 * quarter);
      for (int k = 0; k < 2; k++) {
        if (!(chroma >> k & 1)) continue;
        uint16_t& blocks = now_.blocks[1 + k];
        if (CountOf(1) == 16) {
          blocks |= ReadSet(bits, kFewTable.Next(bits) + 1) << (4 * quarter);
        } else if (CountOf(1) == 8) {
          static constexpr uint8_t kShifts[] = {0, 1, 4, 5};
          uint32_t const two = bits.Flag() ? 1 : bits.Flag() ? 4 : 5;
          blocks |= two << kShifts[quarter];
        } else {
          blocks |= 1 << quarter;
        }
      }
    }
  }
  for (int i = 0; i < header_.components; i++) PredictBlocks(i);
  if (MustAdapt()) {
    blockCounts_.Adapt();
    blockCodes_.Adapt();
  }
}

void TilePlane::PredictBlocks(int component) {
  BlockModel& model = blockModels_[component > 0];
  uint32_t blocks = now_.blocks[component];
  int const count = CountOf(component);
  if (model.state == 2) blocks ^= (1u << count) - 1;
  if (model.state == 0) {
    uint32_t const left = left_.blocks[component], above = above_[column_].blocks[component];
    if (count == 16) {
      blocks ^= column_ > 0 ? left >> 5 & 1 : isFirstRow_ ? 1 : above >> 10 & 1;
      blocks ^= 0x02 & (blocks << 1);
      blocks ^= 0x10 & (blocks << 3);
      blocks ^= 0x20 & (blocks << 1);
      blocks ^= (blocks & 0x33) << 2;
      blocks ^= (blocks & 0xCC) << 6;
      blocks ^= (blocks & 0x3300) << 2;
    } else {
      blocks ^= column_ > 0 ? left >> 1 & 1 : isFirstRow_ ? 1 : above >> (count - 2) & 1;
      blocks ^= 0x02 & (blocks << 1);
      for (int row = 2; row < count; row += 2) blocks ^= (blocks >> (row - 2) & 3) << row;
    }
  }
  now_.blocks[component] = static_cast<uint16_t>(blocks);
  int const ones = __builtin_popcount(blocks) * 16 / count;
  model.ones = std::clamp(model.ones + ones - 3, -16, 15);
  model.zeros = std::clamp(model.zeros + 16 - ones - 3, -16, 15);
  if (model.ones < 0) {
    model.state = model.ones < model.zeros ? 1 : 2;
  } else {
    model.state = model.zeros < 0 ? 2 : 0;
  }
}

// ---- The highpass band ---------------------------------------------------------------------------------------------

void TilePlane::ReadHighpass(Bits& bits, Bits& fine, Target const& target, int quantizer) {
  Scan& scan = highpassDirection_ == Direction::FromAbove ? downScan_ : acrossScan_;
  std::array<int, 2> found{};
  for (int i = 0; i < header_.components; i++) {
    bool const isChroma = i > 0;
    int const count = CountOf(i), step = highpassQuantizers_[quantizer][i], plain = highpassBits_.bits[isChroma];
    int const left = header_.bands == Bands::NoFlexbits ? 0 : std::max(0, plain - trimmedBits_);
    for (int block = 0; block < count; block++) {
      int const x = count == 16 ? (block >> 2 & 1) * 2 + (block & 1) : block % 2;
      int const y = count == 16 ? (block >> 3) * 2 + (block >> 1 & 1) : block / 2;
      int32_t* const samples = target.samples[i] + 4 * y * target.stride[i] + 4 * x;
      auto const at = [&](int k) -> int32_t& { return samples[(kPlaces[k] / 4) * target.stride[i] + kPlaces[k] % 4]; };
      if (now_.blocks[i] >> block & 1) {
        int const coefficients = ReadCoefficients(bits, highpassCodes_, isChroma, 1);
        found[isChroma] += coefficients;
        int place = 1;
        for (int n = 0; n < coefficients; n++, place++) {
          place += found_[n].skipped;
          if (place >= 16) break;
          at(scan.Take(place)) = static_cast<int32_t>(static_cast<uint32_t>(found_[n].level * step) << plain);
        }
      }
      if (left == 0) continue;
      for (int k = 1; k < 16; k++) Refine(fine, at(k), left, step << (plain - left));
    }
  }
  Adapt(highpassBits_, found, kHighpass);
  if (MustAdapt()) highpassCodes_.Adapt();
}

void TilePlane::PredictHighpass(Target const& target) const {
  if (highpassDirection_ == Direction::None) return;
  bool const isFromLeft = highpassDirection_ == Direction::FromLeft;
  for (int i = 0; i < header_.components; i++) {
    int const count = CountOf(i), width = WidthOf(i), height = count / width;
    for (int y = isFromLeft ? 0 : 1; y < height; y++) {
      for (int x = isFromLeft ? 1 : 0; x < width; x++) {
        int32_t* const samples = target.samples[i] + 4 * y * target.stride[i] + 4 * x;
        int32_t const* const from = isFromLeft ? samples - 4 : samples - 4 * target.stride[i];
        for (int n = 1; n < 4; n++) {
          int const place = kPlaces[isFromLeft ? n : 4 * n];
          size_t const offset = (place / 4) * target.stride[i] + place % 4;
          samples[offset] += from[offset];
        }
      }
    }
  }
}

void TilePlane::Adapt(BitCounts& counts, std::array<int, 2> found, Band band) {
  static constexpr int kFirst[] = {240, 12, 1}, k420[] = {120, 37, 2}, k422[] = {120, 18, 1};
  static constexpr int kOthers[3][kMostComponents] = {{0, 240, 120, 80}, {0, 12, 6, 4}, {0, 16, 8, 5}};
  found[0] *= kFirst[band];
  if (header_.colors == Colors::Yuv420) {
    found[1] *= k420[band];
  } else if (CountOf(1) == 8) {
    found[1] *= k422[band];
  } else {
    found[1] *= kOthers[band][header_.components - 1];
    if (band == kHighpass) found[1] >>= 4;
  }
  for (int i = 0; i < (header_.components > 1 ? 2 : 1); i++) {
    constexpr int kUsual = 70;
    int change = (found[i] - kUsual) >> 2;
    int &state = counts.state[i], &bits = counts.bits[i];
    if (change <= -8) {
      state += std::max(change + 4, -16);
      if (state < -8) {
        state = bits > 0 ? 0 : -8;
        if (bits > 0) bits--;
      }
    } else if (change >= 8) {
      state += std::min(change - 4, 15);
      if (state > 8) {
        state = bits < 15 ? 0 : 8;
        if (bits < 15) bits++;
      }
    }
  }
}

}  // namespace jpegxr
