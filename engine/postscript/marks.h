// Marks beside a page, for those who cut, fold and check the sheets.
#pragma once

#include <string>

#include "engine/api/codes_printing.h"
#include "engine/base/geometry.h"
#include "engine/postscript/program_colors.h"

struct PageMarksSettings {
  PageMarks which = PageMarks::None;
  bool isWestern = false;        // single lines; else the double ones of Japan, at the corners and in the middle
  double lineWidth = 0;          // points; 0: as is usual
  std::string information = {};  // UTF-8: what is written below the page
};

// Makes the text beside a page: the name of the file, the page, the ink of a plate, and the time.
std::string PageInformation(std::string file, int32_t page, std::string const& ink = {});

// What they take on each side of the page.
inline constexpr double kMarksWidth = 36;

// Draws the marks in the page's space. `trim` is the page as it is cut, `bleed` what is printed beyond that, and all
// marks lie outside of `page`.
std::string MarksProgram(PageMarksSettings const& settings, Box const& page, Box const& trim, Box const& bleed,
                         ProgramColors const& colors);
