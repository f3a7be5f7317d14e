#include "engine/postscript/sheet.h"

namespace {

// Something of that size, turned by 90 degrees clockwise as often as told, with its lower left corner where it was.
struct Placed {
  Matrix matrix;
  double width, height;

  void Turn(int quarters) {
    for (; quarters > 0; quarters--) {
      matrix = matrix * Matrix{0, -1, 1, 0, 0, width};
      std::swap(width, height);
    }
  }
  void Scale(double factor) {
    matrix = matrix * Matrix::Scale(factor, factor);
    width *= factor;
    height *= factor;
  }
};

}  // namespace

Sheet PlaceOnSheet(Box const& visible, int rotation, double unit, CorePrintRecord const& options, double paperWidth,
                   double paperHeight) {
  Placed page{Matrix::Move(-visible.left, -visible.bottom), visible.Width(), visible.Height()};
  page.Turn(rotation / 90 + (options.rotate ? 1 : 0));
  page.Scale(options.scale > 0 ? unit * options.scale / 100 : unit);

  Sheet sheet{page.width, page.height};
  if (paperWidth > 0 && paperHeight > 0 && !options.setPageSize) {
    sheet = {paperWidth, paperHeight};
    if (options.rotateAndCenter && (page.width > page.height) != (paperWidth > paperHeight)) page.Turn(1);
    double const fit = std::min(paperWidth / page.width, paperHeight / page.height);
    constexpr double kHair = 1e-3;  // sizes of paper are rounded
    if ((fit < 1 - kHair && options.shrinkToFit) || (fit > 1 + kHair && options.expandToFit)) page.Scale(fit);
    if (options.rotateAndCenter || options.centerCropBox) {
      page.matrix = page.matrix * Matrix::Move((paperWidth - page.width) / 2, (paperHeight - page.height) / 2);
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
