// The tables of a TrueType program that know its glyphs by their numbers.
//
//   GlyphTables tables{head, hhea, maxp, hmtx, loca, glyf};
//   if (OrderGlyphs(tables, {0, 36, 72})) …
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct GlyphTables {
  std::string head, hhea, maxp, hmtx, loca, glyf;
};

// Leaves these glyphs in this order, as they are with their hints, and behind them those that they are made of. What
// the tables say of all glyphs together is true of the new ones. False for damaged tables, which may then be half done.
bool OrderGlyphs(GlyphTables& tables, std::vector<uint32_t> glyphs);
