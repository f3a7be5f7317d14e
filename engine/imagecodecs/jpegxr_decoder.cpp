#include "engine/imagecodecs/jpegxr_decoder.h"

#include <algorithm>

#include "engine/base/error.h"

namespace jpegxr {

Decoder::Decoder(std::string_view data) : data_(data), header_(ReadImageHeader(data)) {
  constexpr uint64_t kMostMemory = uint64_t{1} << 28;
  uint64_t bytes = 0;
  for (PlaneHeader const& plane : header_.planes) bytes += plane.components * header_.columns * uint64_t{2048};
  // There is at least a bit for each macroblock.
  if (uint64_t{header_.columns} * header_.rows / 8 > data.size())
    Fail(EngineError::Damaged, "The HD Photo image is cut short.");
  if (bytes > kMostMemory) Fail(EngineError::MemoryLimit, "The HD Photo image is too wide.");
  for (PlaneHeader const& plane : header_.planes) {
    for (int i = 0; i < plane.components; i++) {
      bool const isChroma = i > 0 && plane.HasChroma();
      components_.emplace_back(
          Component::Layout{header_.hasHardTiles ? header_.tileColumns : std::vector<uint32_t>{0, header_.columns},
                            header_.hasHardTiles ? header_.tileRows : std::vector<uint32_t>{0, header_.rows},
                            isChroma ? plane.chromaWidth : 4u, isChroma ? plane.chromaHeight : 4u, header_.overlap,
                            header_.hasNewScaling, isChroma && plane.isScaled});
    }
  }
}

void Decoder::StartTiles(uint32_t tileRow) {
  size_t const across = header_.tileColumns.size() - 1, packets = header_.PacketsPerTile();
  tiles_.clear();
  for (size_t i = 0; i < across; i++) {
    Tile& tile = tiles_.emplace_back();
    tile.bits.isByBand = header_.isByFrequency;
    uint32_t const columns = header_.tileColumns[i + 1] - header_.tileColumns[i];
    for (PlaneHeader const& plane : header_.planes) tile.planes.emplace_back(plane, columns);
    for (size_t packet = 0; packet < packets; packet++) {
      uint64_t const place = header_.offsets[(tileRow * across + i) * packets + packet];
      Bits& bits = tile.bits.packets[packet];
      bits = Bits(data_.substr(header_.start + std::min(place, data_.size() - header_.start)));
      bits.Read(32);  // a mark
      if (header_.hasTrimmedFlexbits && (!header_.isByFrequency || packet == kFlexbits)) {
        int const trimmed = static_cast<int>(bits.Read(4));
        for (TilePlane& plane : tile.planes) plane.SetTrimmedBits(trimmed);
      }
      for (TilePlane& plane : tile.planes) {
        for (Band const band : {kDc, kLowpass, kHighpass}) {
          if (!header_.isByFrequency || packet == band) plane.ReadHeader(band, bits);
        }
      }
    }
  }
}

void Decoder::ReadMacroblocks() {
  if (macroblockRow_ == header_.tileRows[tileRow_]) StartTiles(tileRow_++);
  std::vector<int32_t*> places;
  for (Component& component : components_) places.push_back(component.Next());
  for (Tile& tile : tiles_) {
    for (TilePlane& plane : tile.planes) plane.StartRow();
    uint32_t const columns = tile.planes[0].Columns();
    for (uint32_t column = 0; column < columns; column++) {
      size_t component = 0;
      for (TilePlane& plane : tile.planes) {
        Target target;
        for (int i = 0; i < plane.Header().components; i++, component++) {
          target.samples[i] = places[component];
          target.stride[i] = components_[component].Stride();
          places[component] += i > 0 ? 4 * plane.Header().chromaWidth : 16;
        }
        plane.ReadMacroblock(tile.bits, target);
      }
    }
    for (Bits const& bits : tile.bits.packets) hasEnded_ = hasEnded_ || bits.HasEnded();
  }
  macroblockRow_++;
  for (Component& component : components_) component.Transform(macroblockRow_ == header_.rows);
}

// Chroma may have half as many samples. Those between are the mean of their neighbours.
void Decoder::Fill(size_t index, uint32_t row, std::vector<int32_t>& samples) const {
  Component const& component = components_[index];
  PlaneHeader const& plane = header_.planes[index >= size_t(header_.planes[0].components)];
  bool const isChroma = index > 0 && index < size_t(header_.planes[0].components);
  bool const isNarrow = isChroma && plane.chromaWidth == 2, isLow = isChroma && plane.chromaHeight == 2;
  int32_t const* const upper = component.Row(isLow ? row / 2 : row);
  int32_t const* const lower = isLow && row % 2 && row / 2 + 1 < component.End() ? component.Row(row / 2 + 1) : upper;
  auto const mean = [&](uint32_t x) { return (upper[x] + lower[x] + 1) >> 1; };
  for (uint32_t i = 0; i < header_.width; i++) {
    uint32_t const x = header_.left + i;
    if (!isNarrow) {
      samples[i] = mean(x);
    } else {
      samples[i] = x % 2 && x / 2 + 1 < component.Stride() ? (mean(x / 2) + mean(x / 2 + 1) + 1) >> 1 : mean(x / 2);
    }
  }
}

bool Decoder::Next(std::vector<std::vector<int32_t>>& row) {
  if (row_ == header_.height) return false;
  uint32_t const wanted = header_.top + row_;
  auto const isReady = [&] {
    for (size_t i = 0; i < components_.size(); i++) {
      bool const isLow = i > 0 && i < size_t(header_.planes[0].components) && header_.planes[0].chromaHeight == 2;
      if (components_[i].End() <= (isLow ? (wanted + 1) / 2 : wanted)) return false;
    }
    return true;
  };
  while (macroblockRow_ < header_.rows && !isReady()) ReadMacroblocks();
  row.resize(components_.size());
  for (size_t i = 0; i < components_.size(); i++) {
    row[i].resize(header_.width);
    Fill(i, wanted, row[i]);
  }
  row_++;
  return true;
}

}  // namespace jpegxr
