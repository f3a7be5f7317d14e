// The fonts installed on the machine and in the font directories given at start-up. The rules are those of
// zuridid_read.h.
#pragma once

#include "engine/api/content_records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

using CoreSystemFontProc = Bool16 (*)(CoreSystemFont font, void* data);  // 0 stops

// All 0.
struct CoreSystemFontRecord {
  FIELD(0, uint32_t[5], unused);
};
static_assert(sizeof(CoreSystemFontRecord) == 20);

namespace PDSysFont {

// Calls the procedure for each installed font, by name.
inline constexpr Slot<Table::PDSysFont, 1, void(CoreSystemFontProc proc, void* clientData)> EnumFonts{};

// Finds a font by its PostScript, full or family name, ignoring case, blanks and punctuation; null when there is none.
// The standard 14 fonts and their usual aliases find a font of the same widths and keep the name asked for.
// WritingMode::Vertical in the query gives a vertical variant, whose record says so.
inline constexpr Slot<Table::PDSysFont, 2, CoreSystemFont(CoreFontRecord const* query, uint32_t size, FontMatch flags)>
    FindFont{};

// The font it was made from, else what FindFont has for its name without subset prefix.
inline constexpr Slot<Table::PDSysFont, 4, CoreSystemFont(CoreFont font, FontMatch flags)> MatchFont{};

// The type is "TrueType" for TrueType outlines, "Type0" for CID-keyed fonts, else "Type1". All zeros for a null font.
inline constexpr Slot<Table::PDSysFont, 5, void(CoreSystemFont font, CoreFontRecord* info, uint32_t size)>
    GetFontInfo{};

// Zeroes the record.
inline constexpr Slot<Table::PDSysFont, 9, void(CoreSystemFont font, CoreSystemFontRecord* info, uint32_t size)>
    GetFileInfo{};

}  // namespace PDSysFont
