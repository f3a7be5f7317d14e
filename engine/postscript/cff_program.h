// CFF fonts, which printers know from level 3 of the language on.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/fonts/font_program.h"
#include "engine/postscript/printed_glyph.h"

// Defines glyphs of a CFF font under that name, with their hints: as a CIDFont where the program is CID-keyed. Raises
// for a program that is not sound.
std::string CffProgram(std::string_view fontName, FontProgram const& font, std::vector<PrintedGlyph> const& glyphs);

// The same of outlines.
enum class HasCids : bool { No, Yes };
std::string DrawnCffProgram(std::string_view fontName, std::vector<PrintedGlyph> const& glyphs, HasCids hasCids);
