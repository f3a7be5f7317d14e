// TrueType fonts for printers that draw them by themselves, with the hints that they have for coarse pixels. Raise for
// what is no sound TrueType program.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/fonts/font_program.h"
#include "engine/postscript/printed_glyph.h"

// Defines a font of Type 42 under that name, whose codes have one byte.
std::string Type42Program(std::string_view fontName, FontProgram const& font, std::vector<PrintedGlyph> const& glyphs);

// Defines a CIDFont of Type 2, whose codes are the CIDs.
std::string CidTrueTypeProgram(std::string_view fontName, FontProgram const& font,
                               std::vector<PrintedGlyph> const& glyphs);
