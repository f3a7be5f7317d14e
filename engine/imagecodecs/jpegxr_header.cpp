#include "engine/imagecodecs/jpegxr_header.h"

#include <algorithm>
#include <functional>

#include "engine/base/error.h"

namespace jpegxr {

namespace {

[[noreturn]] void RefuseHeader() { Fail(EngineError::Damaged, "The HD Photo image is damaged."); }

// A size or place: of two bytes, or of more behind a sign.
uint64_t ReadPlace(Bits& bits) {
  uint32_t const first = bits.Read(8);
  if (first < 0xFB) return first << 8 | bits.Read(8);
  if (first == 0xFB) return bits.Read(32);
  if (first == 0xFC) {
    uint64_t const high = bits.Read(32);
    return high << 32 | bits.Read(32);
  }
  return 0;
}

int32_t QuantizerOf(uint32_t index, bool isScaled, int shift) {
  if (index == 0) return 1;
  if (isScaled) return index < 16 ? index << shift : (16 + index % 16) << (index / 16 - 1 + shift);
  if (index < 32) return (index + 3) >> 2;
  if (index < 48) return (16 + index % 16 + 1) >> 1;
  return (16 + index % 16) << (index / 16 - 3);
}

PlaneHeader ReadPlaneHeader(Bits& bits, ImageHeader const& image) {
  PlaneHeader plane;
  plane.colors = static_cast<Colors>(bits.Read(3));
  plane.isScaled = bits.Flag();
  plane.bands = static_cast<Bands>(bits.Read(4));
  if (plane.bands > Bands::Isolated) RefuseHeader();
  if (plane.bands == Bands::Isolated) Refuse("An HD Photo image with isolated bands");
  switch (plane.colors) {
    case Colors::Gray:
      plane.components = 1;
      break;
    case Colors::Cmyk:
      plane.components = 4;
      break;
    case Colors::Yuv420:
    case Colors::Yuv422:
    case Colors::Yuv444:
      plane.components = 3;
      if (plane.colors != Colors::Yuv444) plane.chromaWidth = 2;
      if (plane.colors == Colors::Yuv420) plane.chromaHeight = 2;
      bits.Read(8);  // where the samples of chroma lie
      break;
    case Colors::Many: {
      plane.components = static_cast<int>(bits.Read(4)) + 1;
      if (plane.components > kMostComponents) Refuse("An HD Photo image of more than four colors");
      bits.Read(4);
      break;
    }
    default:
      RefuseHeader();
  }
  switch (image.depth) {
    case Depth::Bits16:
    case Depth::Signed16:
    case Depth::Signed32:
      plane.shift = static_cast<int>(bits.Read(8));
      break;
    case Depth::Float:
      plane.shift = static_cast<int>(bits.Read(8));
      plane.exponentBias = static_cast<int8_t>(bits.Read(8));
      break;
    default:
      break;
  }
  if (plane.shift > 24) RefuseHeader();
  if (bits.Flag()) plane.dc = {ReadQuantizers(bits, plane, kDc)};
  if (plane.bands != Bands::DcOnly) {
    bits.Flag();  // reserved, as the next one
    if (bits.Flag()) plane.lowpass = {ReadQuantizers(bits, plane, kLowpass)};
    if (plane.bands != Bands::NoHighpass) {
      bits.Flag();
      if (bits.Flag()) plane.highpass = {ReadQuantizers(bits, plane, kHighpass)};
    }
  }
  bits.Align();
  return plane;
}

}  // namespace

Quantizers ReadQuantizers(Bits& bits, PlaneHeader const& plane, Band band) {
  enum : uint32_t { kOne, kTwo, kEach };
  uint32_t const kind = plane.components > 1 ? bits.Read(2) : kOne;
  if (kind > kEach) RefuseHeader();
  Quantizers quantizers{};
  uint32_t index = 0;
  for (int i = 0; i < plane.components; i++) {
    if (i == 0 || kind == kEach || (kind == kTwo && i == 1)) index = bits.Read(8);
    bool const isHalved = i > 0 && plane.HasChroma() && band != kHighpass;
    quantizers[i] = QuantizerOf(index, plane.isScaled, isHalved ? 0 : 1);
  }
  return quantizers;
}

int ImageHeader::PacketsPerTile() const { return !isByFrequency ? 1 : 4 - static_cast<int>(planes[0].bands); }

ImageHeader ReadImageHeader(std::string_view data) {
  constexpr std::string_view kStart{"WMPHOTO\0", 8};
  if (data.substr(0, kStart.size()) != kStart) RefuseHeader();
  Bits bits(data.substr(kStart.size()));
  ImageHeader image;
  if (bits.Read(4) != 1) Refuse("An HD Photo image of a later version");
  image.hasHardTiles = bits.Flag();
  image.hasNewScaling = bits.Read(3) != 0;
  bool const hasTiles = bits.Flag();
  image.isByFrequency = bits.Flag();
  bits.Read(3);  // how to turn it for show, which files say elsewhere
  bool const hasIndex = bits.Flag();
  image.overlap = static_cast<int>(bits.Read(2));
  bool const isShort = bits.Flag();
  bits.Flag();  // how many bits are enough for the sums
  bool const hasMargins = bits.Flag();
  image.hasTrimmedFlexbits = bits.Flag();
  bits.Read(2);  // the order of red and blue, which counts for memory only
  image.isPremultiplied = bits.Flag();
  image.hasAlpha = bits.Flag();
  image.colors = static_cast<Colors>(bits.Read(4));
  image.depth = static_cast<Depth>(bits.Read(4));
  if (image.depth == Depth::Reserved || (image.depth > Depth::Bits565 && image.depth != Depth::Black1)) RefuseHeader();
  image.width = bits.Read(isShort ? 16 : 32);
  image.height = bits.Read(isShort ? 16 : 32);
  constexpr uint32_t kMostSide = 1 << 27;
  if (image.width >= kMostSide || image.height >= kMostSide || image.overlap > 2) RefuseHeader();
  image.width++, image.height++;
  uint32_t const tilesAcross = hasTiles ? bits.Read(12) + 1 : 1, tilesDown = hasTiles ? bits.Read(12) + 1 : 1;
  std::vector<uint32_t> across{0}, down{0};
  for (uint32_t i = 1; i < tilesAcross; i++) across.push_back(across.back() + bits.Read(isShort ? 8 : 16));
  for (uint32_t i = 1; i < tilesDown; i++) down.push_back(down.back() + bits.Read(isShort ? 8 : 16));
  uint32_t right = 0, bottom = 0;
  if (hasMargins) {
    image.top = bits.Read(6);
    image.left = bits.Read(6);
    bottom = bits.Read(6);
    right = bits.Read(6);
  }
  image.columns = (image.left + image.width + right + 15) / 16;
  image.rows = (image.top + image.height + bottom + 15) / 16;
  across.push_back(image.columns);
  down.push_back(image.rows);
  auto const isRising = [](std::vector<uint32_t> const& places) {
    return std::adjacent_find(places.begin(), places.end(), std::greater_equal<>()) == places.end();
  };
  if (!isRising(across) || !isRising(down)) RefuseHeader();
  image.tileColumns = std::move(across);
  image.tileRows = std::move(down);

  image.planes.push_back(ReadPlaneHeader(bits, image));
  if (image.hasAlpha) image.planes.push_back(ReadPlaneHeader(bits, image));
  uint64_t const tiles = uint64_t{tilesAcross} * tilesDown;
  if (hasIndex) {
    if (bits.Read(16) != 1) RefuseHeader();
    for (uint64_t i = 0; i < tiles * image.PacketsPerTile(); i++) {
      if (bits.HasEnded()) RefuseHeader();
      image.offsets.push_back(ReadPlace(bits));
    }
  } else {
    if (tiles > 1 || image.isByFrequency) RefuseHeader();
    image.offsets = {0};
  }
  uint64_t const more = ReadPlace(bits);
  image.start = kStart.size() + bits.Place() + more;
  if (bits.HasEnded() || image.start > data.size()) RefuseHeader();
  return image;
}

}  // namespace jpegxr
