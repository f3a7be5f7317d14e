// Records that several tables take.
#pragma once

#include "engine/api/codes_documents.h"
#include "engine/api/types.h"

enum class ColorFamily : int16_t;
enum class InkType : uint8_t;
enum class PreviewOption : uint8_t;

// The procedures of a progress monitor; each gets the monitor's data last. The engine begins, sets duration and value,
// and ends also after a failure.
struct CoreProgressRecord {
  FIELD(0, uint64_t, size, sizeof(CoreProgressRecord));
  FIELD(8, void (*)(void* data), begin);
  FIELD(16, void (*)(void* data), end);
  FIELD(24, void (*)(int32_t duration, void* data), setDuration);
  FIELD(32, void (*)(int32_t value, void* data), setValue);
  FIELD(40, int32_t (*)(void* data), getDuration);
  FIELD(48, int32_t (*)(void* data), getValue);
  FIELD(56, void (*)(CoreTextHandle text, void* data), setText);  // the text stays the engine's
};
static_assert(sizeof(CoreProgressRecord) == 64);

struct CorePageRangeRecord {
  FIELD(0, int32_t, first);
  FIELD(4, int32_t, last);  // included; PagePosition::ToEnd is the last page
  FIELD(8, PageSpec, pages, PageSpec::AllPages);
  FIELD(12, uint16_t, paperSource);  // 0 is the printer's default
  RESERVED(14, 16);
};
static_assert(sizeof(CorePageRangeRecord) == 16);

// A color of a device space.
struct CoreColorValueRecord {
  FIELD(0, ColorFamily, family);
  RESERVED(2, 4);
  FIELD(4, Fixed[4], components);  // those beyond the family's own are 0
};
static_assert(sizeof(CoreColorValueRecord) == 20);

// A printing ink.
struct CoreInkRecord {
  FIELD(0, uint64_t, size, sizeof(CoreInkRecord));
  FIELD(8, Atom, name);
  FIELD(12, Bool16, isProcess);  // cyan, magenta, yellow or black
  FIELD(14, PreviewOption, preview);
  FIELD(15, uint8_t[3], rgb);  // of the full ink; so is cmyk
  RESERVED(18, 20);
  FIELD(20, float, frequency);  // of the screen
  FIELD(24, float, angle);      // of the screen
  FIELD(28, InkType, type);
  RESERVED(29, 36);
  FIELD(36, float[4], cmyk);
  FIELD(52, float, density);
  FIELD(56, Atom, alias, Atom::None);
  RESERVED(60, 64);
};
static_assert(sizeof(CoreInkRecord) == 64);
