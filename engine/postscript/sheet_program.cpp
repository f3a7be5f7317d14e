/*
 * Finds the place of a page on its sheet, and writes the program that paints it there. LayOut
 * comes first, and SheetProgram works from its result: the page is clipped to the painted box,
 * while the marks go around the visible one.
 */
#include "engine/postscript/sheet_program.h"

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/objects/object.h"
#include "engine/postscript/program_text.h"

PageLayout LayOut(Document& document, QorObj page, std::optional<Box> chosen, PageMarksSettings const& marks,
                  CorePrintRecord const& options, Papers const& papers) {
  PageLayout layout;
  layout.visible = chosen.value_or(VisibleBox(document, page));
  constexpr double kSmallest = 1;
  // At least one unit each way, also for a box that is empty or reversed, as PlaceOnSheet divides
  // by the size.
  layout.visible.right = std::max(layout.visible.right, layout.visible.left + kSmallest);
  layout.visible.top = std::max(layout.visible.top, layout.visible.bottom + kSmallest);
  layout.painted = layout.visible;
  layout.marks = marks;
  double const given = GetDouble(GetEntry(page, Names::UserUnit)), unit = given > 0 && std::isfinite(given) ? given : 1;
  // The box grows in units of the page: where a unit is 2 points, by half the number.
  double const around = marks.which == PageMarks::None ? 0 : kMarksWidth / unit;
  layout.sheet =
      PlaceOnSheet(layout.visible.Grown(around), document.Part<Pages>().Rotation(page), unit, options, papers);
  return layout;
}

std::string SheetProgram(Document& document, QorObj page, PageLayout const& layout, GlyphFonts& fonts,
                         PageProgramOptions const& options, Negative negative) {
  Box const &visible = layout.visible, &painted = layout.painted;
  ProgramText text;
  if (negative == Negative::Yes) {
    // The transfer turns 0.25 into 0.75. The sheet is filled before the matrix of the page
    // applies, as its size is in points.
    text.Add("{1 exch sub}settransfer 1 g 0 0 ").Number(layout.sheet.width).Number(layout.sheet.height);
    text.Add("rectfill 0 g\n");
  }
  text.Add(DeviceDefaults(options.device)).Array(layout.sheet.place).Add("concat q ");
  text.Place({painted.left, painted.bottom}).Number(painted.Width()).Number(painted.Height()).Add("rectclip\n");
  text.Add(PageProgram(document, page, painted, fonts, options)).Add("Q\n");
  if (layout.marks.which != PageMarks::None) {
    Matrix const toPoints = Matrix::Scale(layout.sheet.unit, layout.sheet.unit);
    auto const box = [&](Atom key) {
      // A box that is missing, or has nothing in common with the visible one, gives way to that.
      Box const own = ReadBox(GetEntry(page, key)).value_or(visible).Intersection(visible);
      return (own.IsEmpty() ? visible : own).Transformed(toPoints);
    };
    // With a unit of 2, a box edge at 100 becomes 200 and the scale 0.5, so it stays in place
    // while the marks do not grow with the unit.
    text.Number(1 / layout.sheet.unit, 1e7).Add("dup scale\n");
    text.Add(MarksProgram(layout.marks, visible.Transformed(toPoints), box(Names::TrimBox), box(Names::BleedBox),
                          options.colors));
  }
  return text.Take();
}
