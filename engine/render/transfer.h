// Transfer functions: what a graphic state makes of colors on their way to the page.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "engine/objects/object.h"
#include "engine/render/display_list.h"

using ByteTable = std::array<uint8_t, 256>;

// Tabulates a function of one number, from 0 to 1; a name leaves everything as it is. Raises for anything else.
ByteTable TransferTable(QorObj function);

class Transfer : public ColorConversion {
 public:
  // Reads an entry "TR" or "TR2". Null for none.
  static std::shared_ptr<Transfer const> From(QorObj functions, PixelKind kind);

  void Convert(double const* colors, double* results, size_t count) const override;
  void Convert(uint8_t const* colors, uint8_t* results, size_t count) const override;
  void Convert(uint16_t const* colors, uint16_t* results, size_t count) const override;

  // Changes a color or what stands in its place.
  static void Apply(std::shared_ptr<Transfer const> const& transfer, DisplayList::Paint& paint);

 private:
  explicit Transfer(std::vector<ByteTable> tables)
      : ColorConversion(static_cast<int>(tables.size()), static_cast<int>(tables.size())), tables_(std::move(tables)) {}

  template <class Number>  // whose numbers for bytes are so far apart
  void Run(double step, Number const* colors, Number* results, size_t count) const;

  std::vector<ByteTable> const tables_;  // of each channel
};
