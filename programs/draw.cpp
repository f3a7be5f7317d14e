// Draws a page with the engine alone, and can tell how long that takes:
//   draw FILE PICTURE.png [PAGE] [DPI] [PASSWORD]    PICTURE.png may be PICTURE.ppm, or "-" for none
//   draw --times N FILE … draws it N times and prints the shortest time, in milliseconds
//   draw --planes FILE … writes a gray picture for each ink, with its name behind PICTURE; black is the full ink
#include <png.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "engine/api/large_pages.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/objects/object.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"
#include "programs/start.h"

namespace {

// Draws one page into memory and writes it as PNG, as PPM or as a gray PNG for each ink. main
// strips the options and calls Run, which finds the size in pixels and the matrix; TurnedBy turns
// the page so that its visible box starts at the origin with y pointing down. Unturned, the box's
// top left corner goes to (0, 0); at 90 degrees the bottom left one does. `times` of 0 sends Run
// to WritePlanes, otherwise it draws that often. The writers return 0 for success, which becomes
// the exit code.
Matrix TurnedBy(int rotation, Box const& box) {
  switch (rotation) {
    case 90:
      return {0, 1, 1, 0, -box.bottom, -box.left};
    case 180:
      return {-1, 0, 0, 1, box.right, -box.bottom};
    case 270:
      return {0, -1, -1, 0, box.top, box.right};
    default:
      return {1, 0, 0, -1, -box.left, box.top};
  }
}

int WritePng(std::string const& path, int width, int height, uint32_t format, uint8_t const* pixels, size_t rowBytes) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = height;
  image.format = format;
  image.flags = PNG_IMAGE_FLAG_FAST;
  // libpng returns nonzero for success, the reverse of an exit code, hence the negation below.
  int const isWritten = png_image_write_to_file(&image, path.c_str(), 0, pixels, static_cast<int>(rowBytes), nullptr);
  if (!isWritten) std::fprintf(stderr, "%s\n", image.message);
  return !isWritten;
}

// `drawing` is a copy, so the new format and the pointer to local pixels don't reach the caller.
int WritePlanes(Document& document, QorObj page, PageDrawing drawing, std::string const& picture) {
  PageBitmap& bitmap = drawing.bitmap;
  bitmap.format = PageBitmap::Inks;
  for (Ink const& ink : InksOf(document, page)) bitmap.inks.push_back(ink.name);
  size_t const count = bitmap.inks.size();
  bitmap.rowBytes = bitmap.width * count;
  // Without inks the maximum prevents a division by zero; both buffers are then empty and no
  // picture is written.
  std::vector<uint8_t> pixels(bitmap.rowBytes * bitmap.height), plane(pixels.size() / std::max<size_t>(count, 1));
  bitmap.pixels = pixels.data();
  DrawPage(document, page, drawing);
  int result = 0;
  for (size_t k = 0; k < count; k++) {
    // Samples of a pixel lie side by side: with four inks, ink 2 of pixel 10 is at 42. Full ink,
    // 255, turns into black, 0.
    for (size_t i = 0; i < plane.size(); i++) plane[i] = 255 - pixels[i * count + k];
    std::string const name = picture + "(" + std::string(AtomText(bitmap.inks[k])) + ").png";
    result |= WritePng(name, bitmap.width, bitmap.height, PNG_FORMAT_GRAY, plane.data(), bitmap.width);
  }
  return result;
}

int Run(char const* path, char const* picture, int number, double dpi, char const* password, int times) {
  CorePathBody place{path};
  DocumentFile source;
  source.place = FilePlace(nullptr, &place);
  Document& document = Document::Open(source, Damage::Guess);
  // Must come before the pages are read; the password is tried only on a locked file.
  if (document.Store().IsLocked() && !document.Store().Unlock(password)) Fail(EngineError::PasswordNeeded);
  Pages& pages = document.Part<Pages>();
  QorObj const page = pages.At(number - 1);
  Box const box = VisibleBox(document, page);
  int const rotation = pages.Rotation(page);
  bool const isSideways = rotation % 180 == 90;
  double const scale = dpi / 72;
  PageDrawing drawing;
  // The offsets of TurnedBy are in units of the page, so scaling comes after the turn.
  drawing.matrix = TurnedBy(rotation, box) * Matrix::Scale(scale, scale);
  PageBitmap& bitmap = drawing.bitmap;
  // Part of a pixel gets a whole one, but the 0.01 keeps rounding errors from adding another: 612
  // units at 150 dpi stay 1275 pixels. A turn by 90 or 270 swaps the sides.
  bitmap.width = std::max(1, static_cast<int>(std::ceil((isSideways ? box.Height() : box.Width()) * scale - 0.01)));
  bitmap.height = std::max(1, static_cast<int>(std::ceil((isSideways ? box.Width() : box.Height()) * scale - 0.01)));
  if (!times) return WritePlanes(document, page, drawing, picture);
  bitmap.rowBytes = size_t(bitmap.width) * 3;
  double shortest = 1e9;
  LargePages<uint8_t> memory;
  for (int i = 0; i < times; i++) {
    auto const start = std::chrono::steady_clock::now();
    // Freeing and allocating are timed with the drawing. The last buffer stays, as the picture is
    // written from it.
    if (bitmap.pixels) memory.deallocate(bitmap.pixels, bitmap.rowBytes * bitmap.height);
    bitmap.pixels = memory.allocate(bitmap.rowBytes * bitmap.height);
    DrawPage(document, page, drawing);
    // The shortest time is the one least disturbed by other work on the machine.
    shortest = std::min(shortest, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  if (times > 1) std::printf("%.2f\n", shortest * 1000);
  if (!std::strcmp(picture, "-")) return 0;
  if (std::string_view(picture).find(".ppm") != std::string_view::npos) {
    std::FILE* const file = std::fopen(picture, "wb");
    if (!file) return 1;
    // The header is followed by bare RGB bytes, which fits rows of exactly three bytes a pixel.
    std::fprintf(file, "P6\n%d %d\n255\n", bitmap.width, bitmap.height);
    std::fwrite(bitmap.pixels, bitmap.rowBytes, bitmap.height, file);
    return std::fclose(file);
  }
  return WritePng(picture, bitmap.width, bitmap.height, PNG_FORMAT_RGB, bitmap.pixels, bitmap.rowBytes);
}

}  // namespace

int main(int count, char** arguments) {
  int times = 1;
  if (count > 2 && !std::strcmp(arguments[1], "--times")) {
    times = std::atoi(arguments[2]);
    // Moving both makes arguments[1] the next word again, so --planes can follow --times; it then
    // sets `times` to 0.
    arguments += 2, count -= 2;
  }
  if (count > 1 && !std::strcmp(arguments[1], "--planes")) {
    times = 0;
    arguments++, count--;
  }
  if (count < 3) {
    std::fprintf(stderr, "draw [--times N] FILE PICTURE.png [PAGE] [DPI] [PASSWORD]\n");
    return 2;
  }
  StartWithResources();
  // Stays 1 if Run throws.
  int result = 1;
  try {
    result = Run(arguments[1], arguments[2], count > 3 ? std::atoi(arguments[3]) : 1,
                 count > 4 ? std::atof(arguments[4]) : 150, count > 5 ? arguments[5] : "", times);
  } catch (CoreError const& error) {
    std::fprintf(stderr, "%s %s\n", error.what(), error.Detail().c_str());
  }
  // _Exit neither flushes streams nor runs destructors, so without this a time printed into a pipe
  // could be lost.
  std::fflush(stdout);
  _Exit(result);
}
