// Transfer functions: what a graphic state makes of colours on their way to the page.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "engine/objects/object.h"
#include "engine/render/display_list.h"

using ByteTable = std::array<uint8_t, 256>;

// Of a function of one number, from 0 to 1; a name leaves everything as it is. Raises for anything else.
ByteTable TransferTable(QorObj function);

class Transfer {
 public:
  // Of an entry "TR" or "TR2". Null for none.
  static std::shared_ptr<Transfer const> From(QorObj functions, PixelKind kind);

  void Apply(uint8_t* pixels, size_t count) const;

  // For a colour or for what stands in its place.
  static void Apply(std::shared_ptr<Transfer const> const& transfer, DisplayList::Paint& paint);

 private:
  std::vector<ByteTable> tables_;  // of each channel
};
