// Takes glyphs out of CFF programs, for devices that stumble over what is damaged: all that comes out has been read and
// understood, down to the last operator. Hints and subroutines stay.
//
//   CffFont font = TakeCffGlyphs(program, {36, 37});  // behind the sign for missing ones
//   font.glyphs[1].name = "A";
//   std::string const bytes = WriteCff(font);
#pragma once

#include <vector>

#include "engine/fonts/cff_writer.h"
#include "engine/fonts/font_program.h"

// Letters with accents may bring further glyphs, which come last. The result refers to the bytes of the program. Raises
// for programs that are no CFF ones, damaged, or use what hardly any do.
CffFont TakeCffGlyphs(FontProgram const& program, std::vector<uint32_t> const& glyphs);

// How many glyphs get a code from the program itself. Raises for the same ones.
uint32_t CountCffCodes(FontProgram const& program);
