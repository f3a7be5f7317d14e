// Pictures as PostScript.
#pragma once

#include "engine/images/image.h"
#include "engine/postscript/drawn_thing.h"
#include "engine/postscript/program_colors.h"
#include "engine/postscript/program_text.h"

// Each fills the unit square. A stencil is painted in the color that is set, and needs no other.

// What a mask or a color key hides stays out of it, which only level 3 can do.
void AddPicture(ProgramText& text, Image const& image, ProgramColors::Target const& target, int level);

void AddPicture(ProgramText& text, std::unique_ptr<RowReader> rows, int level);  // gray, RGB or CMYK

// What is not painted stays out of it, at any level. A null conversion keeps the colors.
void AddPicture(ProgramText& text, DrawnThing const& drawn, Conversion const& conversion, int level);

// Data for an operator that reads the program, packed as all filters of that level can read them.
void AddPacked(ProgramText& text, std::string_view bytes, int level);

// Where a stencil paints, in its unit square. Raises MemoryLimit for one that takes too much.
Path PathOfStencil(Image const& image);
