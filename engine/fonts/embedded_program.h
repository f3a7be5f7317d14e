// Font programs as documents carry them: no more of a font than its text needs.
//
//   EmbeddedProgram const program = EmbedForCids(font.Program(), {{cid, glyph}, …});
//
// Only embedded_program.cpp knows the library that takes fonts apart. What it cannot do is written by hand: Type 1
// fonts and variable ones with cubic outlines become CFF programs, without hints.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/fonts/font_program.h"

enum class EmbeddedPart : bool { Subset, Whole };  // of a font

struct EmbeddedProgram {
  enum class Kind : uint8_t { TrueType, Cff, CidCff };  // FontFile2; FontFile3 with Type1C or CIDFontType0C
  Kind kind;
  std::string bytes;
};

struct GlyphOfCid {
  uint32_t cid, glyph;
};
// Makes the program of a composite font. A TrueType program keeps the numbers of its glyphs, so whoever uses other CIDs
// writes a CIDToGIDMap; the others know the CIDs.
EmbeddedProgram EmbedForCids(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs);

struct GlyphOfByte {
  uint8_t code;
  uint32_t glyph;
  std::string name;    // as the font's encoding has it; may be empty in symbolic fonts
  char32_t character;  // of that name; not for symbolic fonts
};
// The kind of a simple font. Readers find the glyphs of a symbolic one by codes, those of others by names.
enum class IsSymbolic : bool { No, Yes };
EmbeddedProgram EmbedForBytes(FontProgram const& program, std::vector<GlyphOfByte> const& glyphs, IsSymbolic symbolic);

// Glyphs as they are drawn, in a program of their own, without hints.
struct DrawnGlyph {
  uint32_t code = 0;      // or CID
  std::string name = {};  // in simple fonts, where no two have the same
  double width = 0;       // in ems, as the outline
  Path outline = {};
};
enum class IsComposite : bool { No, Yes };
EmbeddedProgram EmbedDrawn(std::vector<DrawnGlyph> glyphs, IsComposite composite);  // by their codes

// The program with nothing but these glyphs, for fonts that a file embeds already: whatever finds them there goes on
// finding them, `needsNames`: by their names, too. CIDs count for CID-keyed programs only. Empty when none of this can
// be promised.
enum class NeedsNames : bool { No, Yes };
std::string CutProgram(FontProgram const& program, std::vector<GlyphOfCid> const& glyphs, NeedsNames needsNames);

// A TrueType program with these glyphs, as they are with their hints, from the first on: 0 is the sign for a missing
// one. Where there are codes, they find them, as readers of symbolic simple fonts look for them. Raises when it is
// damaged.
std::string OrderTrueType(FontProgram const& program, std::vector<uint32_t> const& glyphs,
                          std::vector<uint32_t> const& codes);

// A TrueType program for a device that is told the numbers of its glyphs: those asked for get new ones.
struct NumberedProgram {
  std::string bytes;
  std::vector<uint32_t> numbers;  // in the order of the glyphs
};
NumberedProgram TakeTrueTypeGlyphs(FontProgram const& program, std::vector<uint32_t> const& glyphs);

// One of the styles that a variable TrueType font names, as a font of its own. The number is that of SystemFont. Raises
// for others.
std::string MakeInstance(std::string_view file, int index);

// The glyph of a character, or of one that looks the same; 0 when there is none.
uint32_t FindGlyph(FontProgram const& program, char32_t character);
// Finds a glyph for new text: 0 also for what a font draws in colours alone, which documents do not get.
uint32_t FindPlainGlyph(FontProgram const& program, char32_t character);
