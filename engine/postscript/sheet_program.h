// A page with all that is on its sheet: its place there, and the marks around it.
//
//   PageLayout const layout = LayOut(document, page, {}, marks, options, papers);
//   file.Add({number, ink, layout.sheet, device, SheetProgram(document, page, layout, file.Fonts(), program)});
#pragma once

#include <optional>

#include "engine/postscript/marks.h"
#include "engine/postscript/page_program.h"
#include "engine/postscript/sheet.h"

struct PageLayout {
  Box visible;  // what is printed of the page, in its own space
  Box painted;  // the same, unless something has a place beside it
  Sheet sheet;
  PageMarksSettings marks;
};

// `chosen`: what is printed of the page; none: what viewers show. Marks around it count as a part of the page.
PageLayout LayOut(Document& document, QorObj page, std::optional<Box> chosen, PageMarksSettings const& marks,
                  CorePrintRecord const& options, Papers const& papers = {});

enum class Negative : bool { No, Yes };
std::string SheetProgram(Document& document, QorObj page, PageLayout const& layout, GlyphFonts& fonts,
                         PageProgramOptions const& options, Negative negative = Negative::No);
