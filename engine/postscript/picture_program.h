// Pictures as PostScript.
#pragma once

#include "engine/images/image.h"
#include "engine/postscript/drawn_thing.h"
#include "engine/postscript/program_colors.h"
#include "engine/postscript/program_data.h"

// Each fills the unit square. A stencil is painted in the color that is set, and needs no other.

// What a mask or a color key hides stays out of it at level 3. At level 2 it must have been cut first.
void AddPicture(ProgramText& text, Image const& image, ProgramColors::Target const& target, Dialect const& dialect);

// A procedure that paints a small stencil as often as it runs, for letters. Empty for a larger one.
std::string StencilProcedure(Image const& image);

inline bool IsCut(Image const& image) { return !image.isStencil && (!IsNull(image.mask) || !image.key.empty()); }

// Clips to what a mask or a color key leaves of the picture. False for one that is too complex for that.
bool CutPicture(ProgramText& text, Image const& image);

void AddPicture(ProgramText& text, std::unique_ptr<RowReader> rows, Dialect const& dialect);  // gray, RGB or CMYK

// What is not painted stays out of it, at any level. A null conversion keeps the colors.
void AddPicture(ProgramText& text, DrawnThing const& drawn, Conversion const& conversion, Dialect const& dialect);

// Outlines what a stencil paints, in its unit square. Raises MemoryLimit for one that takes too much.
Path PathOfStencil(Image const& image);
