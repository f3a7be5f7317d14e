// One page as PostScript that stands by itself but for its fonts, in the space of the page.
//
//   GlyphFonts fonts;
//   std::string const program = PageProgram(document, page, box, fonts, options);
//   out.Write(ProgramPrologue(options.dialect) + fonts.Program() + program);
//
// Text stays text, and paths and pictures are what they were. Transparency, which the language does not know, makes a
// picture of the whole page: whoever wants less than that flattens it first.
#pragma once

#include <string>

#include "engine/base/geometry.h"
#include "engine/document/document.h"
#include "engine/editing/appearances.h"
#include "engine/postscript/device_state.h"
#include "engine/postscript/glyph_fonts.h"
#include "engine/postscript/program_colors.h"
#include "engine/postscript/program_data.h"

// What becomes of inks that a page prints over others.
enum class Overprint : uint8_t {
  Printed,  // the printer does so, too
  Ignored,  // they cover the others
  Shown,    // printers that can only cover show the colors that it gives: pictures do where it changes any
};

struct PageProgramOptions {
  Dialect dialect;
  double pictureResolution = 300, gradientResolution = 150;  // pixels per inch, of what has to become pixels
  bool isPicture = false;                                    // the whole page, in any case
  bool hasContent = true;                                    // besides its annotations
  std::vector<Appearance> appearances = {};                  // of these
  CoreOCContext layers = {};
  ProgramColors colors;
  Overprint overprint = Overprint::Printed;
  DeviceSettings device;  // that the printer gets
};

// Raises Cancelled.
std::string PageProgram(Document& document, QorObj page, Box const& visible, GlyphFonts& fonts,
                        PageProgramOptions const& options);

// What these programs are written in: goes before the first one.
std::string ProgramPrologue(Dialect const& dialect);
