// Pictures as PostScript.
#pragma once

#include <optional>
#include <string>

#include "engine/images/image.h"
#include "engine/postscript/program_text.h"

// Both fill the unit square. A stencil is painted in the color that is set.
void AddPicture(ProgramText& text, Image const& image, ColorOutput const& colors, int level);
void AddPicture(ProgramText& text, std::unique_ptr<RowReader> rows, int level);  // gray, RGB or CMYK
