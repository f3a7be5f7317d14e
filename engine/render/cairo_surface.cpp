/*
 * Draws a page through a Cairo context without linking the library, whose functions are looked up
 * at first use. DrawOntoSurface turns the context's clip into the size of a bitmap in real pixels,
 * has DrawPage fill that bitmap, converts the pixels to the library's format and paints them back
 * at the corner of the clip. Meanwhile the context has the identity matrix; SavedContext restores
 * its state on each way out, also when drawing raises an error.
 */
#include "engine/render/cairo_surface.h"

#include <cmath>

#include "engine/api/large_pages.h"
#include "engine/api/late_library.h"
#include "engine/base/error.h"
#include "engine/render/pixels.h"

namespace {

// Whoever has a context has the library in the process, so that it need not be linked. These are its own names and
// types.
struct Cairo {
  // Only pointers to these two types are passed around, so nothing here depends on what is inside
  // them.
  struct Context;
  struct Surface;
  // The library writes into this directly, so the order and type of the members must remain those
  // of cairo_matrix_t.
  struct Matrix {
    double xx, yx, xy, yy, x0, y0;
  };
  // The signatures must agree with the library's by hand: dlsym returns plain addresses, and the
  // compiler cannot check them. Enumerations are passed as int.
  int (*status)(Context*);
  void (*save)(Context*);
  void (*restore)(Context*);
  void (*get_matrix)(Context*, Matrix*);
  void (*identity_matrix)(Context*);
  void (*clip_extents)(Context*, double* left, double* top, double* right, double* bottom);
  Surface* (*image_surface_create_for_data)(unsigned char* pixels, int format, int width, int height, int rowBytes);
  Surface* (*get_target)(Context*);
  int (*surface_get_type)(Surface*);
  void (*surface_get_device_scale)(Surface*, double* x, double* y);
  void (*surface_set_device_scale)(Surface*, double x, double y);
  void (*surface_get_fallback_resolution)(Surface*, double* x, double* y);  // pixels per inch
  void (*surface_finish)(Surface*);
  void (*surface_destroy)(Surface*);
  void (*set_source_surface)(Context*, Surface*, double x, double y);
  void (*paint)(Context*);

  static Cairo const& Get() {
    // Filled once, at the first call, even with several threads. If the library cannot be opened
    // and this ends in an exception, the next call tries again.
    static Cairo const cairo = [] {
      Cairo functions{};
      void* const library = OpenLibrary("libcairo.so.2");
      if (!library) Refuse("Drawing onto surfaces without the Cairo library");
      // Takes the type for the cast from the member itself, so each signature is written down only
      // once.
      auto const find = [&](auto& function, char const* name) {
        function = reinterpret_cast<std::decay_t<decltype(function)>>(dlsym(library, name));
      };
      find(functions.status, "cairo_status");
      find(functions.save, "cairo_save");
      find(functions.restore, "cairo_restore");
      find(functions.get_matrix, "cairo_get_matrix");
      find(functions.identity_matrix, "cairo_identity_matrix");
      find(functions.clip_extents, "cairo_clip_extents");
      find(functions.image_surface_create_for_data, "cairo_image_surface_create_for_data");
      find(functions.get_target, "cairo_get_target");
      find(functions.surface_get_type, "cairo_surface_get_type");
      find(functions.surface_get_device_scale, "cairo_surface_get_device_scale");
      find(functions.surface_set_device_scale, "cairo_surface_set_device_scale");
      find(functions.surface_get_fallback_resolution, "cairo_surface_get_fallback_resolution");
      find(functions.surface_finish, "cairo_surface_finish");
      find(functions.surface_destroy, "cairo_surface_destroy");
      find(functions.set_source_surface, "cairo_set_source_surface");
      find(functions.paint, "cairo_paint");
      return functions;
    }();
    return cairo;
  }
};

// The context as it was, at the end.
class SavedContext {
 public:
  SavedContext(Cairo const& cairo, Cairo::Context* context) : cairo_(cairo), context_(context) { cairo.save(context); }
  ~SavedContext() { cairo_.restore(context_); }

 private:
  Cairo const& cairo_;
  Cairo::Context* const context_;
};

// How many pixels a unit of the context is wide and high.
struct PixelsPerUnit {
  double x = 1, y = 1;
};

PixelsPerUnit PixelsOf(Cairo const& cairo, Cairo::Context* context) {
  // Values of cairo_surface_type_t.
  constexpr int kPdf = 1, kPostScript = 2, kSvg = 10;
  Cairo::Surface* const surface = cairo.get_target(context);
  int const type = cairo.surface_get_type(surface);
  PixelsPerUnit pixels;
  if (type == kPdf || type == kPostScript || type == kSvg) {  // whose units are points
    cairo.surface_get_fallback_resolution(surface, &pixels.x, &pixels.y);
    // The resolution is per inch and a point is 1/72 inch: 300 pixels per inch give about 4.17
    // pixels per point.
    return {pixels.x / 72, pixels.y / 72};
  }
  cairo.surface_get_device_scale(surface, &pixels.x, &pixels.y);  // screens of high resolution
  // A device scale can be negative on mirrored surfaces, but a number of pixels must not be.
  return {std::abs(pixels.x), std::abs(pixels.y)};
}

}  // namespace

void DrawOntoSurface(Document& document, QorObj page, void* surface, PageDrawing drawing) {
  constexpr double kLargest = 32767;
  constexpr int kArgb32 = 0;
  if (!surface) Fail(EngineError::BadArgument, "There is no surface.");
  Cairo const& cairo = Cairo::Get();
  auto* const context = static_cast<Cairo::Context*>(surface);
  if (cairo.status(context)) Fail(EngineError::BadArgument, "Something has gone wrong with the surface before.");
  SavedContext const saved(cairo, context);
  Cairo::Matrix m;
  // The matrix has to be fetched before it is reset. With the identity in place, the clip is
  // measured in the surface's own units, however the caller has turned or scaled the context.
  cairo.get_matrix(context, &m);
  cairo.identity_matrix(context);
  double left, top, right, bottom;
  cairo.clip_extents(context, &left, &top, &right, &bottom);
  // Rounds outward to whole units, so that no partly covered edge is lost. A clip from 10.3 to
  // 50.2 at scale 2 starts at 10, ends at 51 and is 82 pixels wide.
  left = std::floor(left), top = std::floor(top);
  PixelsPerUnit const scale = PixelsOf(cairo, context);
  double const width = std::ceil((std::ceil(right) - left) * scale.x);
  double const height = std::ceil((std::ceil(bottom) - top) * scale.y);
  // Nothing is drawn for an empty clip. Written as a negation, the test also catches sizes that
  // are not numbers.
  if (!(width > 0) || !(height > 0)) return;
  // Cairo's image surfaces go no further than this. The limit also keeps the conversions to int
  // below within range.
  if (width > kLargest || height > kLargest) Refuse("Drawing onto surfaces without limits");

  PageBitmap& bitmap = drawing.bitmap;
  bitmap.format = PageBitmap::Rgba;
  bitmap.width = static_cast<int>(width);
  bitmap.height = static_cast<int>(height);
  // Rows without padding suit the library as well, since it wants them aligned to 4 bytes and each
  // pixel has 4.
  bitmap.rowBytes = size_t(bitmap.width) * 4;
  // Starts out fully transparent, so what the page leaves free lets the surface show through. The
  // memory has to last until the picture below is finished.
  PictureBytes pixels(bitmap.rowBytes * bitmap.height, 0);
  bitmap.pixels = pixels.data();
  // Applied from left to right: into the context's space, onto the surface, to the corner of the
  // clip, then to pixels. With left at 10 and scale 2, a surface x of 20.5 lands on pixel 21.
  drawing.matrix = drawing.matrix * Matrix{m.xx, m.yx, m.xy, m.yy, m.x0, m.y0} * Matrix::Move(-left, -top) *
                   Matrix{scale.x, 0, 0, scale.y, 0, 0};
  DrawPage(document, page, drawing);

  // The library wants blue first, and colors multiplied by alpha.
  for (size_t i = 0; i < pixels.size(); i += 4) {
    // Cairo keeps a pixel as a 32-bit word with alpha on top, which in little-endian memory is
    // blue, green, red, alpha. At alpha 128 a color value of 200 becomes about 100.
    uint8_t* const pixel = &pixels[i];
    std::swap(pixel[0], pixel[2]);
    for (int k = 0; k < 3; k++) pixel[k] = Times(pixel[k], pixel[3]);
  }
  Cairo::Surface* const picture = cairo.image_surface_create_for_data(pixels.data(), kArgb32, bitmap.width,
                                                                      bitmap.height, static_cast<int>(bitmap.rowBytes));
  // Makes the picture as large in units as the clip: 82 pixels at scale 2 cover 41 units. Without
  // it they would cover 82.
  cairo.surface_set_device_scale(picture, scale.x, scale.y);
  // The corner is meant in surface units, which holds because the identity matrix is still set.
  cairo.set_source_surface(context, picture, left, top);
  cairo.paint(context);
  cairo.surface_finish(picture);  // surfaces that still need it take a copy of the pixels now
  cairo.surface_destroy(picture);
}
