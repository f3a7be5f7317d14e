// Shadings as PostScript of level 3.
#pragma once

#include "engine/api/types.h"
#include "engine/postscript/program_colors.h"

struct ShadingProgram {
  std::string dictionary;  // to be defined by a name, or to stand where it is painted
  std::string data;        // of a mesh: which the operator that paints it reads; empty for others
};

// Raises for what is no shading, and for what the language cannot say.
ShadingProgram SpellShading(QorObj shading, ProgramColors::Target const& target);
