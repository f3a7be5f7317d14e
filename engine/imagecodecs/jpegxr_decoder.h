// The samples of a JPEG XR picture, row by row. Our own, since the only library for it falls over damaged files.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/imagecodecs/jpegxr_coefficients.h"
#include "engine/imagecodecs/jpegxr_component.h"

namespace jpegxr {

class Decoder {
 public:
  explicit Decoder(std::string_view data);  // which must stay; begins with "WMPHOTO"

  ImageHeader const& Header() const { return header_; }

  // The next row of all components, those of all planes after each other: as many numbers as the picture is wide, the
  // colors as they are packed, but all as wide and high as the first one. False behind the last one.
  bool Next(std::vector<std::vector<int32_t>>& row);

  bool HasEnded() const { return hasEnded_; }  // the data were cut short

 private:
  struct Tile {
    TileBits bits;
    std::vector<TilePlane> planes;
  };

  void StartTiles(uint32_t tileRow);
  void ReadMacroblocks();
  void Fill(size_t component, uint32_t row, std::vector<int32_t>& samples) const;

  std::string_view const data_;
  ImageHeader const header_;
  std::vector<Component> components_;  // of all planes
  std::vector<Tile> tiles_;            // beside each other
  uint32_t tileRow_ = 0, macroblockRow_ = 0, row_ = 0;
  bool hasEnded_ = false;
};

}  // namespace jpegxr
