#include "engine/postscript/sheet.h"

#include "engine/base/quarter_turns.h"

namespace {

// Something of that size, turned by 90 degrees clockwise as often as told, with its lower left corner where it was.
struct Placed {
  Matrix matrix;
  double width, height;

  void Turn(int quarters) {
    for (; quarters > 0; quarters--) {
      matrix = matrix * QuarterTurn(-90, width, height);
      std::swap(width, height);
    }
  }
  void Scale(double factor) {
    matrix = matrix * Matrix::Scale(factor, factor);
    width *= factor;
    height *= factor;
  }
};

// The paper that is as large as a page, upright or not; empty when there is none.
PaperSize OwnPaper(std::vector<PaperSize> const& papers, double width, double height) {
  PaperSize own;
  double least = 5;  // points, up to which printers take sizes for the same
  for (PaperSize const& paper : papers) {
    double const upright = std::max(std::abs(paper.width - width), std::abs(paper.height - height));
    double const turned = std::max(std::abs(paper.width - height), std::abs(paper.height - width));
    if (std::min(upright, turned) >= least) continue;
    least = std::min(upright, turned);
    own = paper;
  }
  return own;
}

// Whether there is more room for it the other way round. Square labels are so only nearly, and stay upright.
bool FitsBetterTurned(Placed const& page, PaperSize const& paper) {
  constexpr double kSquare = 1.02;
  double const upright = std::min(paper.width / page.width, paper.height / page.height);
  return std::min(paper.width / page.height, paper.height / page.width) > kSquare * upright;
}

}  // namespace

Sheet PlaceOnSheet(Box const& visible, int rotation, double unit, CorePrintRecord const& options,
                   Papers const& papers) {
  Placed page{Matrix::Move(-visible.left, -visible.bottom), visible.Width(), visible.Height()};
  page.Turn(rotation / 90 + (options.rotate ? 1 : 0));
  page.Scale(options.scale > 0 ? unit * options.scale / 100 : unit);

  Sheet sheet{page.width, page.height};
  PaperSize const own = options.setPageSize ? OwnPaper(papers.printer, page.width, page.height) : PaperSize();
  bool const hasOwn = own.width > 0, takesAny = options.setPageSize && papers.printer.empty();
  PaperSize const paper = hasOwn ? own : takesAny ? PaperSize() : papers.usual;
  if (paper.width > 0 && paper.height > 0) {
    sheet = {paper.width, paper.height};
    bool const mayTurn = hasOwn || options.rotateAndCenter;
    if (mayTurn && FitsBetterTurned(page, paper)) page.Turn(1);
    double const fit = std::min(paper.width / page.width, paper.height / page.height);
    constexpr double kHair = 1e-3;  // sizes of paper are rounded
    if ((fit < 1 - kHair && options.shrinkToFit) || (fit > 1 + kHair && options.expandToFit)) page.Scale(fit);
    if (mayTurn || options.centerCropBox) {
      page.matrix = page.matrix * Matrix::Move((paper.width - page.width) / 2, (paper.height - page.height) / 2);
    }
  }

  MirrorPrint const mirror = options.mirrorPrint;
  if (mirror == MirrorPrint::Horizontal || mirror == MirrorPrint::Both) {
    page.matrix = page.matrix * Matrix{-1, 0, 0, 1, sheet.width, 0};
  }
  if (mirror == MirrorPrint::Vertical || mirror == MirrorPrint::Both) {
    page.matrix = page.matrix * Matrix{1, 0, 0, -1, 0, sheet.height};
  }
  sheet.place = page.matrix;
  sheet.unit = unit;
  return sheet;
}
