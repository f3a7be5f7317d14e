// Letters and drawings in black and white with fewer pixels. Grays that are made of dots can't have fewer.
//
//   AveragedRows averages(image, width, height);
//   if (IsLineArt(averages)) rows = std::make_unique<LineArtRows>(std::make_unique<AveragedRows>(image, width,
//   height));
#pragma once

#include <memory>
#include <vector>

#include "engine/imagecodecs/rows.h"

// Takes averages of 8 bits. False where dots, hairlines or small holes would vanish if each became black or white.
bool IsLineArt(RowReader& averages);

// Black or white, whatever is nearer. Letters stay as bold as they are.
class LineArtRows : public RowReader {
 public:
  explicit LineArtRows(std::unique_ptr<RowReader> averages);
  bool Next(uint8_t* row) override;

 private:
  std::unique_ptr<RowReader> const averages_;
  std::vector<uint8_t> above_, levels_;
};
