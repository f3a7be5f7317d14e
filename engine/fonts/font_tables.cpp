#include "engine/fonts/font_tables.h"

#include <algorithm>

#include "engine/fonts/font_bytes.h"

std::string_view TableIn(std::string_view program, std::string_view name) {
  constexpr size_t kHeader = 12, kEntry = 16;
  if (program.size() < kHeader) return {};
  size_t const count = std::min<size_t>(NumberAt(program, 4, 2), (program.size() - kHeader) / kEntry);
  for (size_t entry = kHeader; entry < kHeader + kEntry * count; entry += kEntry) {
    if (program.substr(entry, 4) != name) continue;
    return program.substr(std::min<size_t>(NumberAt(program, entry + 8, 4), program.size()),
                          NumberAt(program, entry + 12, 4));
  }
  return {};
}
