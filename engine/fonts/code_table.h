// What a font knows of its codes, CIDs or glyphs, for those that asked: a look at a table, and no more memory than the
// neighbourhoods that are used.
//
//   CodeTable<Width> widths;
//   widths[cid] = …;
//   if (Width const* width = widths.Find(cid)) …
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>

template <class T>  // T() stands for nothing
class CodeTable {
 public:
  T& operator[](uint32_t code) {
    if (code >> 16) return others_[code];
    std::unique_ptr<Page>& page = pages_[code >> 8];
    if (!page) page = std::make_unique<Page>();
    return (*page)[code & 0xFF];
  }

  // Null when nothing near it is known.
  T const* Find(uint32_t code) const {
    if (code >> 16) {
      auto const found = others_.find(code);
      return found == others_.end() ? nullptr : &found->second;
    }
    Page const* const page = pages_[code >> 8].get();
    return page ? &(*page)[code & 0xFF] : nullptr;
  }

 private:
  using Page = std::array<T, 256>;
  std::array<std::unique_ptr<Page>, 256> pages_;
  std::unordered_map<uint32_t, T> others_;
};
