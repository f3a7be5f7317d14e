// Records that describe page content: colors, graphic and text states, images, fonts. Bytes without a name are zero
// when the engine makes a record, and copied otherwise.
#pragma once

#include "engine/api/codes_content.h"
#include "engine/api/codes_images.h"
#include "engine/api/codes_text.h"
#include "engine/api/types.h"

// A color in any space.
struct CoreColorSpecRecord {
  FIELD(0, CoreColorSpace, space);
  FIELD(8, Fixed[8], components);               // not for DeviceN
  FIELD(40, CoreDeviceNColors, deviceNColors);  // the components of a DeviceN color, else null
  FIELD(48, CorePattern, pattern);              // of a Pattern color, else null
};
static_assert(sizeof(CoreColorSpecRecord) == 56);

struct CoreGraphicStateRecord {
  FIELD(0, GraphicStateMarks, marks);
  RESERVED(4, 8);
  FIELD(8, CoreColorSpecRecord, fill);
  FIELD(64, CoreColorSpecRecord, stroke);
  FIELD(120, Fixed, dashPhase);
  FIELD(124, int32_t, dashCount);  // 0 to 11
  FIELD(128, Fixed[11], dashes);
  FIELD(172, Fixed, lineWidth);
  FIELD(176, Fixed, miterLimit);
  FIELD(180, Fixed, flatness);
  FIELD(184, LineCap, lineCap);
  FIELD(188, LineJoin, lineJoin);
  FIELD(192, Atom, intent, Atom::None);  // rendering intent
  RESERVED(196, 200);
  FIELD(200, CoreExtGState, extended);  // or null
  FIELD(208, CoreElement, source);      // that was asked for it; engine only
  RESERVED(216, 232);
};
static_assert(sizeof(CoreGraphicStateRecord) == 232);

// A field without its mark counts as not set: font size 1, horizontal scale 100, the rest 0.
struct CoreTextStateRecord {
  FIELD(0, TextStateMarks, marks);
  FIELD(4, Fixed, characterSpacing);
  FIELD(8, Fixed, wordSpacing);
  FIELD(12, TextRenderMode, renderMode);
  FIELD(16, Fixed, fontSize);
  FIELD(20, Fixed, hScale);  // percent
  FIELD(24, Fixed, rise);
};
static_assert(sizeof(CoreTextStateRecord) == 28);

struct CoreImageRecord {
  FIELD(0, ImageAttributes, attributes);
  FIELD(4, int32_t, width);
  FIELD(8, int32_t, height);
  FIELD(12, int32_t, bitsPerComponent);
  FIELD(16, Fixed[8], decode);  // all 0 is none
  FIELD(48, Atom, intent);      // rendering intent; Atom::Empty or None for none
};
static_assert(sizeof(CoreImageRecord) == 52);

// An object in a record that aligns it to 4 bytes only. Reads and writes as a QorObj.
struct CoreLooseObj {
  uint32_t halves[2] = {};

  constexpr CoreLooseObj() = default;
  constexpr CoreLooseObj(QorObj object) : halves{uint32_t(object.value), uint32_t(object.value >> 32)} {}
  constexpr operator QorObj() const { return {{halves[0] | uint64_t(halves[1]) << 32}}; }
};

// How image or form data are encoded. The engine adds "Columns" and "Rows" for fax data where they are missing.
struct CoreFilterListRecord {
  FIELD(0, uint32_t, count);                  // 0 or 1
  FIELD(4, CoreLooseObj, decodeParameters);   // what the file records, or null
  FIELD(12, CoreLooseObj, encodeParameters);  // how the engine encodes raw samples, or null
  FIELD(20, Atom, filter);
  FIELD(24, uint16_t, unused);
  RESERVED(26, 28);
};
static_assert(sizeof(CoreFilterListRecord) == 28);

struct CoreFontRecord {
  FIELD(0, Atom, name);
  FIELD(4, Atom, type);       // "Type0", "TrueType", "Type1", "Type3" …
  FIELD(8, Atom, charSet);    // "Roman" or Atom::None
  FIELD(12, Atom, encoding);  // encoding or CMap name, or Atom::None
  FIELD(16, FontFlags, flags);
  FIELD(20, FixedRect, bounds);  // this and all measures in thousandths of the font size
  FIELD(36, int16_t, missingWidth);
  FIELD(38, int16_t, stemV);
  FIELD(40, int16_t, stemH);
  FIELD(42, int16_t, capHeight);
  FIELD(44, int16_t, xHeight);
  FIELD(46, int16_t, ascent);
  FIELD(48, int16_t, descent);
  FIELD(50, int16_t, leading);
  FIELD(52, int16_t, maxWidth);
  FIELD(54, int16_t, averageWidth);
  FIELD(56, int16_t, italicAngle);  // degrees
  RESERVED(58, 60);
  FIELD(60, Atom, cidType);  // "CIDFontType0" or "CIDFontType2" for composite fonts, else Atom::Empty
  FIELD(64, WritingMode, writingMode);
  RESERVED(66, 108);
};
static_assert(sizeof(CoreFontRecord) == 108);
