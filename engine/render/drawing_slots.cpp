// Drawing pages into buffers and onto surfaces, and their inks.
#include <algorithm>

#include "engine/api/kx_extras.h"
#include "engine/api/quillery.h"
#include "engine/api/raruziv_drawing.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/color/output_intent.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"
#include "engine/render/cairo_surface.h"
#include "engine/render/inks.h"
#include "engine/render/page_drawing.h"

namespace {

constexpr int kLargest = 32767;  // pixels of a side

Box BoxOf(FloatRect const& rect) { return Box::Between({rect.left, rect.bottom}, {rect.right, rect.top}); }

PageDrawing NewDrawing(DrawFlags flags) {
  Switches const& switches = Part<Switches>();
  PageDrawing drawing;
  drawing.flags = flags;
  drawing.areLinesAdjusted = switches.thinLineHeuristics;
  drawing.colors.blackPointCompensation = switches.blackPointCompensation;
  return drawing;
}

// For a CancelScope. Callers may close the document while they are asked.
std::function<bool()> Asking(Page const& page, CoreCancelProc cancel, void* data) {
  if (!cancel) return nullptr;
  // Keeps the document's handle and not the page, whose reference could dangle once the document
  // is closed. The handle is looked up after `cancel` returns, since that very call may have
  // closed it; then the drawing is given up even if the answer was to go on.
  return [=, document = page.document.Handle()] { return cancel(data) || !Document::Find(document); };
}

void Tell(PageDrawing& drawing, CoreRenderProgressProc progress, void* data) {
  if (!progress) return;
  // Copies the function and its data, so that the drawing can be moved afterwards, as the callers
  // of DrawOnto do.
  drawing.report = [=](RenderStage stage, double done) {
    progress(static_cast<float>(done), "VXKL", static_cast<int32_t>(stage), data);
  };
}

std::vector<Atom> InksOf(CoreDrawRecord const& record) {
  constexpr int kMostInks = 32;
  int const count = record.inkCount;
  if (!count || !record.inks) Fail(EngineError::BadArgument);
  if (count > kMostInks) Refuse("Drawing more than 32 inks");
  std::vector<Atom> inks;
  for (int i = 0; i < count; i++) {
    CoreInkRecord const& ink = record.inks[i];
    Atom const name = ink.name;
    bool const isKnown = name == Names::Cyan || name == Names::Magenta || name == Names::Yellow || name == Names::Black;
    // An ink marked as process must bear one of these four names; without the mark, any name
    // passes.
    if (ink.isProcess && !isKnown) Fail(EngineError::BadArgument);
    inks.push_back(name);
  }
  return inks;
}

// Picks the layout of a pixel from the color space. BlueGreenRed counts for the three-channel
// formats only; the others ignore it. Profiles are told apart by their number of components alone,
// so one with two is refused.
PageBitmap::Format FormatOf(CoreDrawRecord const& record) {
  bool const isSwapped = Has(record.flags, DrawFlags::BlueGreenRed);
  Atom const name = record.colorSpace;
  if (name == Names::DeviceGray) return PageBitmap::Gray;
  if (name == Names::DeviceRGB) return isSwapped ? PageBitmap::Bgr : PageBitmap::Rgb;
  if (name == Names::DeviceRGBA) return PageBitmap::Rgba;
  if (name == Names::DeviceCMYK) return PageBitmap::Cmyk;
  if (name == Names::DeviceN) return PageBitmap::Inks;
  if (name == Names::ICCBased) {
    int const components = ProfileOf(record.profile)->Components();
    if (components == 1) return PageBitmap::Gray;
    if (components == 3) return isSwapped ? PageBitmap::Bgr : PageBitmap::Rgb;
    if (components == 4) return PageBitmap::Cmyk;
  }
  Refuse("Drawing in this color space");
}

// The bytes that the drawing takes; draws when there is a buffer.
uint64_t Draw(CorePage handle, CoreDrawRecord const& record) {
  // Callers can ask twice: without a buffer for the size, then with one to draw. Color space, inks
  // and destination are checked both times.
  Page& page = Page::Of(handle);
  if (!record.destination || !record.matrix || record.bitsPerComponent != 8) Fail(EngineError::BadArgument);
  PageDrawing drawing = NewDrawing(record.flags);
  PageBitmap& bitmap = drawing.bitmap;
  bitmap.format = FormatOf(record);
  if (bitmap.format == PageBitmap::Inks) bitmap.inks = InksOf(record);

  // As callers round the sides of rectangles.
  Box const destination = BoxOf(*record.destination);
  // Left and right go to the nearest whole number, the bottom down and the top up. From 10.4 to
  // 20.6 across gives 10 to 21, a width of 11; from 5.7 to 9.2 upward gives 5 to 10, a height of
  // 5.
  double const left = std::floor(destination.left + 0.5), bottom = std::floor(destination.bottom);
  double const width = std::floor(destination.right + 0.5) - left, height = std::ceil(destination.top) - bottom;
  // Written with `!` so that a side that is not a number ends here as well, before the casts to
  // int.
  if (!(width > 0) || !(height > 0)) return 0;
  if (width > kLargest || height > kLargest) Fail(EngineError::BadArgument);
  bitmap.width = static_cast<int>(width);
  bitmap.height = static_cast<int>(height);
  bitmap.rowBytes = size_t(bitmap.width) * bitmap.Channels();
  // Rows fill up to a multiple of four bytes unless the caller wants them closed: 33 bytes become
  // 36.
  if (!record.areRowsClosed) bitmap.rowBytes = (bitmap.rowBytes + 3) / 4 * 4;
  uint64_t const size = uint64_t{bitmap.rowBytes} * bitmap.height;
  if (!record.buffer) return size;
  if (record.bufferSize < size) Fail(EngineError::BadArgument);
  // Asked only when there is a buffer; the size alone is told without this permission.
  if (!record.ignoreCopyPermission &&
      page.document.Part<Security>().Request(1, PermOperation::Copy, nullptr) != PermStatus::Granted) {
    Fail(EngineError::NotPermitted, "Its pages must not be copied, unless BypassCopyPerm is set.");
  }

  bitmap.pixels = static_cast<uint8_t*>(record.buffer);
  FloatMatrix const& m = *record.matrix;
  // Moves the destination's corner to the bitmap's origin, after the caller's matrix. It takes the
  // rounded sides, or the page would lie a fraction of a pixel off the bitmap's grid.
  drawing.matrix = Matrix{m.a, m.b, m.c, m.d, m.h, m.v} * Matrix::Move(-left, -bottom);
  if (record.update) {
    Box const part = BoxOf(*record.update);
    // An empty update, or one equal to the destination as it was before rounding, leaves `part`
    // unset.
    if (part != destination && part != Box()) drawing.part = part;
  }
  drawing.smoothing = record.smoothing;
  if (record.profile) drawing.colors.profile = ProfileOf(record.profile);
  // The record's own profile goes first; the page's, set through SetPageProfile, steps in for CMYK
  // only.
  if (!drawing.colors.profile && bitmap.format == PageBitmap::Cmyk) {
    drawing.colors.profile = std::static_pointer_cast<IccProfile const>(page.drawingProfile);
  }
  drawing.colors.intent = record.intent;
  drawing.layers = record.context;
  // Only ink drawings without a profile need it. It is declared out here so that it lasts until
  // DrawPage is done.
  std::optional<PressScope> press;
  if (bitmap.format == PageBitmap::Inks && !drawing.colors.profile) press.emplace(page.document.Store().Catalog());
  CancelScope const scope(Asking(page, record.cancel, record.cancelData));
  Tell(drawing, record.progress, record.progressData);
  DrawPage(page.document, page.object, drawing);
  return size;
}

void DrawOnto(CorePage handle, void* surface, FixedMatrix const& matrix, FixedRect const& update, PageDrawing drawing) {
  Page& page = Page::Of(handle);
  // The matrix is taken as it comes, with no move to a corner as in Draw. Callers set up the
  // CancelScope themselves, around this call.
  drawing.matrix = FromFixed(matrix);
  if (Box const part = FromFixed(update); part != Box()) drawing.part = part;
  DrawOntoSurface(page.document, page.object, surface, std::move(drawing));
}

// Carries over three switches one by one, since the two sets of flags are types of their own; any
// other switch is dropped.
SmoothFlags SmoothingOf(SmoothSwitches switches) {
  SmoothFlags flags = SmoothFlags::None;
  if (Has(switches, SmoothSwitches::Text)) flags |= SmoothFlags::Text;
  if (Has(switches, SmoothSwitches::LineArt)) flags |= SmoothFlags::LineArt;
  if (Has(switches, SmoothSwitches::Images)) flags |= SmoothFlags::Images;
  return flags;
}

void EnumerateInks(CorePage handle, CoreCallback callback, void* data) {
  Page& page = Page::Of(handle);
  auto const procedure = reinterpret_cast<CoreInkProc>(callback.function);
  if (!procedure) Fail(EngineError::BadArgument);
  for (Ink const& ink : InksOf(page.document, page.object)) {
    // Lives on the stack for one call, so the callback has to copy what it wants to keep. A false
    // answer from it ends the enumeration without an error.
    CoreInkRecord record;
    record.name = KeepAtom(ink.name);
    record.isProcess = ink.isProcess;
    std::copy(ink.rgb.begin(), ink.rgb.end(), record.rgb);
    std::copy(ink.cmyk.begin(), ink.cmyk.end(), record.cmyk);
    record.frequency = 60;
    record.angle = static_cast<float>(ink.angle);
    record.density = 1;
    if (!procedure(&record, data)) return;
  }
}

}  // namespace

void FillDrawingSlots() {
  Fill(KXExtras::DrawPage, [](CorePage page, CoreDrawRecord const* record) {
    // Another size means another layout of the record, so it is refused before any other field is
    // read.
    if (!record || record->size != sizeof *record) Fail(EngineError::BadArgument);
    return Draw(page, *record);
  });
  Fill(KXExtras::SetPageProfile, [](CorePage page, CoreProfile profile) {
    // Null takes the page's profile away again.
    Page::Of(page).drawingProfile = profile ? ProfileOf(profile) : nullptr;
  });
  Fill(Quillery::DrawPage, [](CorePage page, DrawFlags flags, FixedMatrix const* matrix, FixedRect const* update,
                              SmoothFlags smoothing, Atom colorSpace, int32_t bits, FixedRect const* destination,
                              void* buffer, uint32_t size, CoreCancelProc cancel, void* cancelData) {
    if (!matrix || !destination) Fail(EngineError::BadArgument);
    auto const floats = [](FixedRect const& rect) {
      return FloatRect{static_cast<float>(FromFixed(rect.left)), static_cast<float>(FromFixed(rect.top)),
                       static_cast<float>(FromFixed(rect.right)), static_cast<float>(FromFixed(rect.bottom))};
    };
    Matrix const m = FromFixed(*matrix);
    FloatMatrix const floatMatrix{static_cast<float>(m.a), static_cast<float>(m.b), static_cast<float>(m.c),
                                  static_cast<float>(m.d), static_cast<float>(m.e), static_cast<float>(m.f)};
    // The record only points to these, so they have to live until Draw returns. A missing update
    // becomes an empty rectangle, which Draw takes as none.
    FloatRect const floatDestination = floats(*destination), floatUpdate = update ? floats(*update) : FloatRect();
    CoreDrawRecord record;
    record.buffer = buffer;
    record.bufferSize = size;
    record.cancel = cancel;
    record.cancelData = cancelData;
    record.colorSpace = colorSpace;
    record.bitsPerComponent = bits;
    record.smoothing = smoothing;
    record.flags = flags;
    record.destination = &floatDestination;
    record.update = &floatUpdate;
    record.matrix = &floatMatrix;
    uint64_t const needed = Draw(page, record);
    // Matters for calls without a buffer: with one, Draw has already failed, as no 32-bit size is
    // enough for it.
    if (needed > UINT32_MAX) Fail(EngineError::BadArgument);
    return static_cast<uint32_t>(needed);
  });

  Fill(RARuziv::DrawPage, [](CorePage page, void*, void* surface, DrawFlags flags, FixedMatrix const* matrix,
                             FixedRect const* update, CoreCancelProc cancel, void* cancelData) {
    if (!matrix) Fail(EngineError::BadArgument);
    PageDrawing drawing = NewDrawing(flags);
    // Has to stand before DrawOnto is called, and lasts until it is done.
    CancelScope const scope(Asking(Page::Of(page), cancel, cancelData));
    DrawOnto(page, surface, *matrix, update ? *update : FixedRect(), std::move(drawing));
  });
  Fill(RARuziv::DrawPageWithRecord, [](CorePage page, CoreWindowDrawRecord const* record) {
    if (!record || record->size != sizeof *record) Fail(EngineError::BadArgument);
    PageDrawing drawing = NewDrawing(record->flags);
    // Here the switches decide about smoothing, not the caller's record.
    drawing.smoothing = SmoothingOf(Part<Switches>().smoothing);
    drawing.layers = record->context;
    CancelScope const scope(Asking(Page::Of(page), record->cancel, record->cancelData));
    Tell(drawing, record->progress, record->progressData);
    DrawOnto(page, record->surface, record->matrix, record->update, std::move(drawing));
  });

  Fill(RARuziv::EnumInks,
       [](CorePage page, CoreCallback procedure, void* data, int32_t) { EnumerateInks(page, procedure, data); });
}
