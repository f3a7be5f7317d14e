// A font file, or the program that a PDF file carries: Type 1, CFF, TrueType or OpenType.
//
//   std::shared_ptr<FontProgram const> const program = FontProgram::Read(bytes);
//   if (program) path = program->OutlineOf(program->GlyphOfName("uni0416"));
//
// Glyphs go by their numbers in the program; 0 is the sign for a missing one. Lengths are in ems. What is damaged gives
// what can be read of it. Only font_program.cpp knows the library behind it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/base/geometry.h"
#include "engine/base/mapping.h"

class SyllableGlyphs;

class FontProgram {
 public:
  enum class Format : uint8_t { Type1, Cff, TrueType };  // of the outlines; OpenType files have one of the latter

  // Null for what is no font at all.
  static std::shared_ptr<FontProgram const> Read(KeptBytes bytes, int index = 0);
  static std::shared_ptr<FontProgram const> Read(std::string bytes, int index = 0) {
    return Read(KeptBytes::Of(std::move(bytes)), index);
  }
  static std::shared_ptr<FontProgram const> Open(std::string const& path, int index = 0) {
    return Read(KeptBytes::OfFile(path), index);
  }

  virtual ~FontProgram() = default;

  virtual Format OutlineFormat() const = 0;
  virtual bool IsCidKeyed() const = 0;
  virtual uint32_t GlyphCount() const = 0;

  // ---- Finding glyphs; 0: there is none -----------------------------------------------------------------------------

  virtual uint32_t GlyphOfName(std::string_view name) const = 0;
  virtual uint32_t GlyphOfCharacter(char32_t character) const = 0;  // through the best Unicode table
  virtual uint32_t GlyphOfCid(uint32_t cid) const = 0;              // the CID itself where it is not CID-keyed
  virtual uint32_t GlyphOfBuiltInCode(uint8_t code) const = 0;      // Type 1 and CFF: by the encoding of its own
  // Whether there is a "cmap" table for this platform and encoding.
  virtual bool HasTable(int platform, int encoding) const = 0;
  virtual uint32_t GlyphOfTableCode(int platform, int encoding, uint32_t code) const = 0;

  virtual std::string NameOfGlyph(uint32_t glyph) const = 0;  // empty when it has none
  // The first of its characters, the sign for a part of ideographs only where it has no other; 0 when no table tells.
  virtual char32_t CharacterOfGlyph(uint32_t glyph) const = 0;
  virtual SyllableGlyphs& Syllables() const = 0;  // read once for all fonts that share the program

  // ---- Glyphs -------------------------------------------------------------------------------------------------------

  virtual double AdvanceOf(uint32_t glyph) const = 0;
  virtual double VerticalAdvanceOf(uint32_t glyph) const = 0;  // positive
  virtual Path OutlineOf(uint32_t glyph) const = 0;            // empty for one that draws nothing

  // ---- The font -----------------------------------------------------------------------------------------------------

  struct Facts {
    std::string postScriptName, family, fullName;  // UTF-8
    double ascent = 0, descent = 0, leading = 0, capHeight = 0, xHeight = 0, maxWidth = 0, averageWidth = 0;
    double italicAngle = 0;       // degrees, negative leans right
    double stemV = 0, stemH = 0;  // 0: unknown
    int weight = 400;
    Box box;
    bool isFixedPitch = false, isSerif = false, isItalic = false, isBold = false, isSymbolic = false;
    bool mayBeEmbedded = true, mayBeSubset = true;
    bool hasColours = false;  // some of its plain outlines may be empty
  };
  virtual Facts const& GetFacts() const = 0;

  virtual std::string_view Bytes() const = 0;  // of the whole file
  virtual int Index() const = 0;               // of the font in it
};
