// Fonts of documents, and the words on their pages. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/codes_text.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// They stop when they answer 0.
using CoreFontProc = Bool16 (*)(CoreDocFont font, void* data);
using CoreWordProc = Bool16 (*)(CoreWordFinder finder, CoreWord word, int32_t page, void* data);

// Glyph units, 1000 to the em; 0 where the font says nothing.
struct CoreFontMetricsRecord {
  RESERVED(0, 20);
  FIELD(20, int16_t, missingWidth);
  FIELD(22, int16_t, stemV);
  FIELD(24, int16_t, stemH);
  FIELD(26, int16_t, capHeight);
  FIELD(28, int16_t, xHeight);
  FIELD(30, int16_t, ascent);
  FIELD(32, int16_t, descent);
  FIELD(34, int16_t, leading);
  FIELD(36, int16_t, maxWidth);
  FIELD(38, int16_t, averageWidth);
  FIELD(40, int16_t, italicAngle);  // degrees
  RESERVED(42, 52);
};
static_assert(sizeof(CoreFontMetricsRecord) == 52);

// How words are found.
struct CoreWordFinderRecord {
  FIELD(0, uint64_t, size, sizeof(CoreWordFinderRecord));
  FIELD(8, Bool16, disableTaggedPdf);    // ignore the structure tree's order
  FIELD(10, Bool16, noXYSort);           // content order instead of reading order
  FIELD(12, Bool16, preserveSpaces);     // a word keeps the spaces that follow it
  FIELD(14, Bool16, noLigatureExp);      // ligatures stay one character
  FIELD(16, Bool16, noEncodingGuess);    // no guessing for fonts without Unicode data
  FIELD(18, Bool16, unknownToStdEnc);    // read those fonts as StandardEncoding
  FIELD(20, Bool16, ignoreCharGaps);     // gaps do not end a word
  FIELD(22, Bool16, ignoreLineGaps);     // gaps do not end a region
  FIELD(24, Bool16, noAnnots);           // skip text in annotations
  FIELD(26, Bool16, noHyphenDetection);  // hyphenated words stay in two parts
  FIELD(28, Bool16, trustNBSpace);       // a no-break space does not end a word
  FIELD(30, Bool16, noExtCharOffset);    // no effect
  FIELD(32, Bool16, noStyleInfo);        // no style transitions
  RESERVED(34, 72);
  FIELD(72, Bool16, preserveRedundantChars);  // keep characters drawn twice
  FIELD(74, Bool16, disableCharReordering);   // right-to-left text in drawing order
  FIELD(76, Bool16, noSkewedQuads);           // upright quads only
  FIELD(78, Bool16, noTextRenderMode3);       // skip invisible text
  FIELD(80, Bool16, preciseQuad);             // quads from glyph outlines
  RESERVED(82, 88);
};
static_assert(sizeof(CoreWordFinderRecord) == 88);

namespace RARuziv {

// ---- Fonts of a document --------------------------------------------------------------------------------------------

// Calls the procedure once per font used on those pages, both ends included, forms and annotations too. `first` above
// `last`: no font, no error.
inline constexpr Slot<Table::RARuziv, 95,
                      void(CoreDoc doc, int32_t first, int32_t last, CoreFontProc proc, void* data,
                           CoreProgressRecord const* monitor, void* monitorData)>
    EnumFonts{};

// The same for the fonts that this session has already read from the file.
inline constexpr Slot<Table::RARuziv, 96, void(CoreDoc doc, CoreFontProc proc, void* data)> EnumLoadedFonts{};

// Raises for anything but a font dictionary.
inline constexpr Slot<Table::RARuziv, 359, CoreDocFont(QorObj object)> GetFontFromObject{};
inline constexpr Slot<Table::RARuziv, 135, QorObj(CoreDocFont font)> GetFontObject{};

// `plain` 1: without its subset tag.
inline constexpr Slot<Table::RARuziv, 516, void(CoreDocFont font, Bool16 plain, CoreTextHandle name)> GetFontName{};

// "Type0", "Type1", "TrueType", "Type3" and so on.
inline constexpr Slot<Table::RARuziv, 119, Atom(CoreDocFont font)> GetFontSubtype{};

// 1 for a font with standard Latin letters, else 0.
inline constexpr Slot<Table::RARuziv, 120, int32_t(CoreDocFont font)> GetFontCharSet{};
inline constexpr Slot<Table::RARuziv, 121, FontEncoding(CoreDocFont font)> GetFontEncoding{};

// Works without a descriptor, too. `size` is that of the record.
inline constexpr Slot<Table::RARuziv, 124, void(CoreDocFont font, CoreFontMetricsRecord* metrics, int32_t size)>
    GetFontMetrics{};

// "FontBBox" in glyph units.
inline constexpr Slot<Table::RARuziv, 125, void(CoreDocFont font, FixedRect* bounds)> GetFontBounds{};

// 256 glyph names by character code, null where there is none. One block, for BrioSupport::Free.
inline constexpr Slot<Table::RARuziv, 659, char const**(CoreDocFont font)> GetGlyphNames{};

// ---- Finding words --------------------------------------------------------------------------------------------------

// Finder for one request, for DestroyWordFinder. Copies the options; null means all 0. `algorithm` changes nothing;
// `unicode` is 1.
inline constexpr Slot<Table::RARuziv, 384,
                      CoreWordFinder(CoreDoc doc, uint16_t algorithm, Bool16 unicode,
                                     CoreWordFinderRecord const* options)>
    CreateWordFinder{};

// Calls the procedure for each word of the page; 0 when it stopped, else 1. The words live as long as the finder.
inline constexpr Slot<Table::RARuziv, 235, Bool16(CoreWordFinder finder, int32_t page, CoreWordProc proc, void* data)>
    EnumWords{};

// The words of a page in reading order. The table and its words live until ReleaseWords. `reserved1` gives nothing,
// `reserved2` is null.
inline constexpr Slot<Table::RARuziv, 231,
                      void(CoreWordFinder finder, int32_t page, void** reserved1, CoreWord const** words,
                           CoreWord const** reserved2, int32_t* count)>
    AcquireWords{};
inline constexpr Slot<Table::RARuziv, 233, void(CoreWordFinder finder, int32_t page)> ReleaseWords{};

// Its words and styles go with it.
inline constexpr Slot<Table::RARuziv, 234, void(CoreWordFinder finder)> DestroyWordFinder{};

// ---- Every word -----------------------------------------------------------------------------------------------------

// Length of the word's text in bytes, two per UTF-16 unit.
inline constexpr Slot<Table::RARuziv, 236, uint16_t(CoreWord word)> GetWordLength{};

// Big-endian UTF-16, at most `size` bytes, no terminator.
inline constexpr Slot<Table::RARuziv, 237, void(CoreWord word, uint8_t* buffer, int32_t size)> GetWordText{};

// Quad of each UTF-16 unit of the text, without gaps; 0 past the last unit.
inline constexpr Slot<Table::RARuziv, 386, Bool16(CoreWord word, int32_t index, FixedQuad* quad)> GetCharQuad{};

// One quad per piece of the word, two when it is hyphenated over two lines; 0 past the last.
inline constexpr Slot<Table::RARuziv, 245, Bool16(CoreWord word, uint16_t index, FixedQuad* quad)> GetWordQuad{};

// WordAttributes: part 0 is the low half, part 1 the high one.
inline constexpr Slot<Table::RARuziv, 391, uint16_t(CoreWord word, int32_t part)> GetWordAttributes{};

// ---- Styles ---------------------------------------------------------------------------------------------------------

// Byte offsets in the text where a style starts, the first at 0. Answers the number written; when that is `capacity`,
// ask again with more room.
inline constexpr Slot<Table::RARuziv, 242, int16_t(CoreWord word, int16_t* offsets, uint16_t capacity)>
    GetStyleTransitions{};
inline constexpr Slot<Table::RARuziv, 243, CoreStyle(CoreWordFinder finder, CoreWord word, int32_t transition)>
    GetStyle{};
inline constexpr Slot<Table::RARuziv, 249, CoreDocFont(CoreStyle style)> GetStyleFont{};

// Gives the size as seen on the page.
inline constexpr Slot<Table::RARuziv, 250, Fixed(CoreStyle style)> GetStyleFontSize{};

// Fill color, converted to a device space if need be.
inline constexpr Slot<Table::RARuziv, 251, void(CoreStyle style, CoreColorValueRecord* color)> GetStyleColor{};

}  // namespace RARuziv
