// Postal addresses, as letters and bills have them beside other texts. Many programs draw both line by line.
#pragma once

#include <unordered_set>
#include <vector>

#include "engine/words/wrapped_cells.h"

// Meant as a base for the steps that order a page: it changes only the order of line numbers, and
// notes in inherited sets which lines belong together.
class PostalAddresses : public WrappedCells {
 public:
  using WrappedCells::WrappedCells;

 protected:
  void PutAddressesTogether(std::vector<uint32_t>& lines);

 private:
  struct Beside {
    // Null where nothing stands on that side. They point to the lines themselves, so they can be
    // looked up in `inAddresses`.
    Line const *before = nullptr, *behind = nullptr;  // the nearest ones
    // Lines on both sides, within the part of `byHeight` that is searched.
    size_t count = 0;
  };
  Beside BesideOf(uint32_t number, std::vector<uint32_t> const& byHeight) const;
  std::vector<uint32_t> ColumnFrom(uint32_t first, std::vector<uint32_t> const& byHeight) const;
  std::vector<uint32_t> AddressIn(std::vector<uint32_t> const& column, std::vector<uint32_t> const& byHeight) const;
  bool IsNumbered(std::vector<uint32_t> const& column, size_t place) const;
  std::vector<uint32_t> AddressAround(size_t street, size_t town, std::vector<uint32_t> const& column,
                                      std::vector<uint32_t> const& byHeight) const;
  bool IsPartOfTable(std::vector<uint32_t> const& column, std::vector<uint32_t> const& byHeight,
                     std::unordered_set<Line const*> const& inAddresses) const;
};
