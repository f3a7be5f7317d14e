// One page as PostScript that stands by itself, in the space of the page.
//
//   std::string const program = PageProgram(document, page, options);
//
// Text stays text, and paths and pictures are what they were. What the language cannot do, above all transparency,
// makes a picture of the whole page.
#pragma once

#include <functional>
#include <string>

#include "engine/base/geometry.h"
#include "engine/document/document.h"

struct PageProgramOptions {
  int level = 2;                   // of the language, 2 or 3
  double pictureResolution = 300;  // pixels per inch of pages that become pictures
  bool isPicture = false;          // in any case
  bool hasAnnotations = true;
  CoreOCContext layers = {};
  std::function<bool()> isCancelled = {};
};

// Raises Cancelled.
std::string PageProgram(Document& document, QorObj page, Box const& visible, PageProgramOptions const& options);

// What these programs are written in: goes before the first one.
std::string ProgramPrologue(int level);
