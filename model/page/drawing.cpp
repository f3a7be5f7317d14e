// What pages have to do with drawing: into memory, onto surfaces, as images and as plates of ink.
#include <cmath>
#include <cstring>

#include "annotations/annotation.h"
#include "color/color_profiles.h"
#include "color/special_spaces.h"
#include "content/new_filter.h"
#include "engine/api/kx_extras.h"
#include "engine/api/large_pages.h"
#include "engine/api/raruziv_drawing.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/collection.h"
#include "optionalcontent/context.h"
#include "page/draw_params.h"
#include "page/page.h"
#include "page/separation_params.h"

using Separations = std::vector<boost::shared_ptr<CSeparationColorSpace>>;

namespace {

constexpr int32_t kLargest = 32767;  // pixels of a side
constexpr size_t kMostInks = 32;

void CheckSize(double width, double height) {
  Require(width >= 0 && width <= kLargest, "Bitmap is too wide");
  Require(height >= 0 && height <= kLargest, "Bitmap is too tall");
}

// What callers see as the colors of a device, unless a space has a profile of its own.
CoreProfileHolder ProfileFor(CColorSpace const& space) {
  CoreProfileHolder profile;
  WString const family = space.GetName();
  if (family == u"ICCBased") {
    std::string const bytes = ReadStreamData(Qor::GetItem(space.GetQorObj(), 1), StreamMode::Decoded);
    // Profiles of other colors, such as Lab, are of no use: nothing can be mixed in them.
    uint32_t signature = 0;
    if (RaisePassing(BrioColorHFT::ProfileFromBytes(profile.Receive(), bytes.data(), uint32_t(bytes.size()))) !=
            EngineError::None ||
        BrioColorHFT::GetColorSpace(profile.Get(), &signature) != EngineError::None ||
        (signature != FourCharacters("GRAY") && signature != FourCharacters("RGB ") &&
         signature != FourCharacters("CMYK"))) {
      throw InternalError("Can't create or use ICC based color profile.");
    }
    return profile;
  }
  ColorProfile const code = family == u"DeviceGray"   ? ColorProfile::GG22
                            : family == u"DeviceCMYK" ? ColorProfile::zqv9
                                                      : ColorProfile::sRGB;
  if (RaisePassing(BrioColorHFT::ProfileFromCode(profile.Receive(), ProfileCode(code))) != EngineError::None) {
    throw std::runtime_error("Unable to create the device profile from device profile code\n");
  }
  return profile;
}

// The thread's settings, for as long as it lives.
class DrawingSwitches {
 public:
  DrawingSwitches(bool blackPointCompensation, bool thinLines) {
    RARuziv::SetBlackPointCompensation(blackPointCompensation);
    Quillery::SetThinLineHeuristics(thinLines);
  }

 private:
  template <auto const& set>
  struct Restore {
    Bool16 const before;
    ~Restore() {
      RunAndLog([this] { set(before); });
    }
  };
  Restore<RARuziv::SetBlackPointCompensation> const blackPoint_{RARuziv::GetBlackPointCompensation()};
  Restore<Quillery::SetThinLineHeuristics> const thinLines_{Quillery::GetThinLineHeuristics()};
};

// White without alpha.
void FillWithClearPaper(uint8_t* pixels, uint64_t size) {
  constexpr uint8_t kClear[] = {255, 255, 255, 0};
  for (uint64_t i = 0; i < size; i += 4) std::memcpy(pixels + i, kClear, sizeof kClear);
}

// The engine's record, and what it points to.
struct Drawing : CoreDrawRecord {
  Drawing(CMatrix const& pageToPixels, CRect const& pixels, CRect const& part)
      : pageToPixels_(pageToPixels.ToCoreRealMatrix()), pixels_(pixels.ToCoreRealRect()), part_(part.ToCoreRealRect()) {
    matrix = &pageToPixels_;
    destination = &pixels_;
    update = &part_;
  }
  Drawing(CDrawParams const& params, CRect const& pixels)
      : Drawing(params.Matrix, pixels, params.UpdateRect.SameTypeEquals(CRect()) ? pixels : params.UpdateRect) {
    smoothing = params.SmoothFlags;
    flags = params.Flags;
    ignoreCopyPermission = params.BypassCopyPerm;
    if (uint32_t(params.RenderIntent) <= uint32_t(RenderIntent::UseProfileIntent)) intent = params.RenderIntent;
    if ((context_ = params.GetOptionalContentContext())) context = context_->GetCoreOCContext();
    if (params.CancelProc) cancel = CancelTrampoline, cancelData = params.CancelProc;
    ReportTo(params.ProgressProc);
  }
  Drawing(Drawing const&) = delete;

  void ReportTo(CRenderProgressProc* procedure) {
    progress = procedure ? RenderProgressTrampoline : nullptr;
    progressData = procedure;
  }

  // In the working space, unless the colors have a profile.
  void DrawColors(CColorSpace const& space, CoreProfileHolder itsProfile) {
    colorSpace = space.GetNameAtom();
    Require(colorSpace != Core::MakeAtom("DeviceN"), "It takes a list of inks to draw in DeviceN.");
    isOnPaper_ = space.GetName() == u"DeviceRGBA" || space.GetNumComponents() < 4;
    profile_ = std::move(itsProfile);
    profile = profile_.Get();
  }

  // One byte for each of them, in this order.
  void DrawInks(Separations const& separations) {
    if (separations.size() > kMostInks) {
      throw Refusal("The number of specified inks (" + std::to_string(separations.size()) +
                    ") is higher than the implementation limit of (" + std::to_string(kMostInks) + ").");
    }
    for (auto const& separation : separations) {
      CInk ink = separation->GetInk();
      ink.ColorantName = separation->GetSeparationName();
      inks_.push_back(ink.GetCoreInk());
    }
    count_ = static_cast<uint8_t>(inks_.size());
    colorSpace = Core::MakeAtom("DeviceN");
    isOnPaper_ = false;
    inkCount = count_;
    inkCountToo = &count_;
    inks = inks_.data();
  }

  // The bytes that it takes.
  uint64_t Measure(CPage const& page) const { return KXExtras::DrawPage(page.GetCorePage(), this); }

  void DrawInto(CPage const& page, uint8_t* pixels, uint64_t size) {
    if (Has(flags, DrawFlags::RegenerateAppearances)) GenerateMissingAppearances(page);
    buffer = pixels;
    bufferSize = size;
    KXExtras::DrawPage(page.GetCorePage(), this);
  }

  // Onto paper, where the pixels have one. Paper is transparent where they can be.
  template <class Bytes = PictureBytes>
  Bytes Draw(CPage const& page) {
    uint64_t const size = Measure(page);
    Bytes pixels;
    pixels.reserve(size);
    ExpectUse(pixels.data(), size);
    pixels.resize(size, isOnPaper_ ? 0xFF : 0);
    if (colorSpace == Core::MakeAtom("DeviceRGBA")) FillWithClearPaper(pixels.data(), pixels.size());
    if (!pixels.empty()) DrawInto(page, pixels.data(), pixels.size());
    return pixels;
  }

 private:
  FloatMatrix pageToPixels_;
  FloatRect pixels_, part_;
  std::unique_ptr<COptionalContentContext> context_;
  std::vector<CoreInkRecord> inks_;
  uint8_t count_ = 0;
  CoreProfileHolder profile_;
  bool isOnPaper_ = true;
};

// ---- Sizes ----------------------------------------------------------------------------------------------------------

// An empty part of a page stands for what viewers show.
bool IsAll(CRect const& part) { return part.SameTypeEquals(CRect()); }

CRect VisibleBox(CPage const& page) {
  FixedRect box;
  RARuziv::GetPageBox(page.GetCorePage(), Atom::None, &box);
  return CRect(box);
}

// A part of a page as an image of whole pixels, as it is displayed.
struct ImagePlace {
  int32_t width, height;
  CMatrix matrix;  // from the page
};

ImagePlace PlaceImage(CPage const& page, CRect const& part, CPageImageParams const& params, double defaultResolution) {
  CRect const rect = IsAll(part) ? VisibleBox(page) : part;
  int32_t const rotation = page.GetRotation();
  bool const isLying = rotation == 90 || rotation == 270;
  double const across = isLying ? rect.GetHeight() : rect.GetWidth(), up = isLying ? rect.GetWidth() : rect.GetHeight();
  auto const resolution = [&](double given) { return given > 0 ? given : defaultResolution; };
  double const rows = params.PixelHeight, columns = params.PixelWidth;
  double const horizontal = resolution(params.GetHorizontalResolution());
  double const vertical = resolution(params.GetVerticalResolution());
  double sx = horizontal / 72, sy = vertical / 72;
  constexpr double kRounding = 0.001;  // boxes have single precision
  double width = std::floor(across * sx + kRounding), height = std::floor(up * sy + kRounding);
  if (columns && rows) {
    sx = columns / across, sy = rows / up;
    width = columns, height = rows;
  } else if (columns) {
    sx = sy = columns / across;
    width = columns, height = std::floor(static_cast<float>(sx) * static_cast<float>(up) + 0.5F);
  } else if (rows) {
    sx = sy = rows / up;
    width = std::floor(static_cast<float>(sy) * static_cast<float>(across) + 0.5F), height = rows;
  }
  Require(width <= kLargest, "Bitmap is too wide");
  Require(height <= kLargest, "Bitmap is too tall");
  double const l = rect.LLx, b = rect.LLy;
  CMatrix const matrix = rotation == 90    ? CMatrix(0, sy, sx, 0, -sx * b, -sy * l)
                         : rotation == 180 ? CMatrix(-sx, 0, 0, sy, width + sx * l, -sy * b)
                         : rotation == 270 ? CMatrix(0, -sy, -sx, 0, width + sx * b, height + sy * l)
                                           : CMatrix(sx, 0, 0, -sy, -sx * l, height + sy * b);
  return {width > 0 ? int32_t(width) : 0, height > 0 ? int32_t(height) : 0, matrix};
}

// The same drawing for a bitmap whose first pixel is this one. Far from 0, the engine's numbers are not exact.
CDrawParams BeginAt(double left, double top, CDrawParams params) {
  if (params.UpdateRect.SameTypeEquals(params.DestRect)) params.UpdateRect = {};  // all
  params.Matrix = CMatrix::Multiply(params.Matrix, {1, 0, 0, 1, -left, -top});
  return params;
}

// ---- Callers' bitmaps -----------------------------------------------------------------------------------------------

BitmapDescription const& Given(BitmapDescription const* bitmap) {
  Require(bitmap && bitmap->pixels, "Data buffer can't be NULL");
  return *bitmap;
}

// The pixels that a bitmap stands for.
CRect PixelsOf(BitmapDescription const& bitmap) {
  CheckSize(bitmap.width, bitmap.height);
  return {0, 0, double(bitmap.width), double(bitmap.height)};
}

// Draws once the bitmap's memory has proved to be as large as the drawing.
void DrawIntoBitmap(CPage const& page, Drawing& drawing, BitmapDescription const& bitmap, char const* disagreement) {
  uint64_t const size = drawing.Measure(page);
  if (bitmap.stride < 0 || size != uint64_t(bitmap.stride) * uint64_t(bitmap.height)) throw BadInput(disagreement);
  if (drawing.colorSpace != Core::MakeAtom("DeviceRGBA")) return drawing.DrawInto(page, bitmap.pixels, size);

  FillWithClearPaper(bitmap.pixels, size);
  drawing.DrawInto(page, bitmap.pixels, size);
  for (uint64_t i = 0; i < size; i += 4) std::swap(bitmap.pixels[i], bitmap.pixels[i + 2]);  // callers have blue first
}

// ---- Images ---------------------------------------------------------------------------------------------------------

struct DrawnImage {
  ImagePlace place;
  PictureBytes pixels;
};

// The samples of a part of the page; of inks, when there are any.
DrawnImage DrawImage(CPage const& page, CRect const& rect, CPageImageParams const& params, Separations const& inks,
                     CRenderProgressProc* progress) {
  CLibraryImpl& library = *CLibraryImpl::Current();
  library.MakeRoom();
  library.SweepAfterCall();
  Require(params.RenderIntent != RenderIntent::UseProfileIntent, "UseProfileIntent not permitted for graphic state.");
  Require(uint32_t(params.RenderIntent) < uint32_t(RenderIntent::UseProfileIntent), "Unknown rendering intent.");
  std::unique_ptr<CColorSpace> const space = params.GetImageColorSpace();
  bool const hasAlpha = inks.empty() && space->GetName() == u"DeviceRGBA";
  ImagePlace const place = PlaceImage(page, rect, params, 72);
  Require(place.width > 0 && place.height > 0, "The image would have no pixels.");
  CRect const all{0, 0, double(place.width), double(place.height)};
  Drawing drawing(place.matrix, all, all);
  drawing.areRowsClosed = true;
  drawing.smoothing = params.Smoothing;
  drawing.flags = params.PageDrawFlags & ~DrawFlags::BlueGreenRed;  // images have another order
  if (!hasAlpha) drawing.flags |= DrawFlags::ClearToPaper;
  drawing.ignoreCopyPermission = params.BypassCopyPerm;
  drawing.intent = params.RenderIntent;
  drawing.ReportTo(progress);

  if (inks.empty()) {
    drawing.DrawColors(*space, ProfileFor(*space));
  } else {
    drawing.DrawInks(inks);
  }
  DrawingSwitches const switches(params.BlackPointCompensation, params.ThinLineHeuristics);
  ScopeGuard const after([&] {
    KXExtras::SetPrintCalibration(false);
    KXExtras::SetPageProfile(page.GetCorePage(), {});
  });
  if (Has(drawing.flags, DrawFlags::ApplyCalibration)) {
    KXExtras::SetPrintCalibration(params.CalibrateDeviceSpacesWhenPrinting);
  }
  if (Has(drawing.flags, DrawFlags::CmykOutputProfile) && space->GetName() == u"DeviceCMYK") {
    KXExtras::SetPageProfile(page.GetCorePage(), ProfileFor(*space).Get());
  }
  DrawnImage image{place, PictureBytes(drawing.Measure(page))};
  if (hasAlpha) FillWithClearPaper(image.pixels.data(), image.pixels.size());  // else the drawing begins with paper
  drawing.DrawInto(page, image.pixels.data(), image.pixels.size());
  return image;
}

// How large an image is where its resolution holds.
CMatrix SizeInPoints(ImagePlace const& place, CPageImageParams const& params) {
  auto const points = [](int32_t pixels, double resolution) {
    return pixels * 72 / (resolution > 0 ? resolution : 72);
  };
  return {points(place.width, params.GetHorizontalResolution()), 0, 0,
          points(place.height, params.GetVerticalResolution()),  0, 0};
}

// An image that lies in no content yet.
CoreReference<CoreElement> MakeElement(ImagePlace const& place, CPageImageParams const& params,
                                       CColorSpace const& space, PictureBytes pixels) {
  constexpr char const* kIntents[] = {"Perceptual", "RelativeColorimetric", "Saturation", "AbsoluteColorimetric"};
  CoreImageRecord info;
  info.attributes = ImageAttributes::XObject;
  info.width = place.width;
  info.height = place.height;
  info.bitsPerComponent = 8;
  info.intent = Core::MakeAtom(kIntents[uint32_t(params.RenderIntent)]);
  CMatrix const points = SizeInPoints(place, params);
  DoubleMatrix const matrix{points.A, 0, 0, points.D, 0, 0};
  return CoreReference<CoreElement>(
      KXExtras::CreateImageOfPixels(&info, &matrix, space.GetPDEColorSpace().Get(), &pixels));
}

// Takes one of the interleaved components out, where 255 is none of the ink.
void TakePlate(PictureBytes const& pixels, size_t component, size_t components, uint8_t* plate) {
  for (size_t i = component; i < pixels.size(); i += components) *plate++ = 255 - pixels[i];
}

}  // namespace

// ---- Into memory ----------------------------------------------------------------------------------------------------

void CPage::CalculateBufferDimension(int32_t& width, int32_t& height, CRect const& rect,
                                     CPageImageParams const& params) const {
  ImagePlace const place = PlaceImage(*this, rect, params, 0);
  width = place.width;
  height = place.height;
}

std::vector<uint8_t> CPage::DrawContents(CDrawParams const& params) const {
  CRect const& rect = params.DestRect;
  double const left = std::floor(rect.LLx + 0.5), top = std::floor(rect.LLy);
  double const width = std::floor(rect.URx + 0.5) - left, height = std::ceil(rect.URy) - top;
  CheckSize(width, height);
  Drawing drawing(BeginAt(left, top, params), {0, 0, width, height});
  std::unique_ptr<CColorSpace> const space = params.GetColorSpace();
  drawing.DrawColors(*space, space->GetName() == u"ICCBased" ? ProfileFor(*space) : CoreProfileHolder());
  DrawingSwitches const switches(params.EnableBlackPointCompensation, params.EnableThinLineHeuristics);
  return drawing.Draw<std::vector<uint8_t>>(*this);
}

void CPage::DrawContentsInternal(BitmapDescription const* description, CMatrix const& matrix, CRect const& part) const {
  Require(Given(description).format == PixelFormat::Rgb24, "Unsupported bitmap pixel format");
  CDrawParams params;
  params.Matrix = matrix;
  params.UpdateRect = part;
  params.SmoothFlags = SmoothFlags::Text | SmoothFlags::LineArt | SmoothFlags::Images;
  DrawContentsInternal(description, params);
}

void CPage::DrawContentsInternal(BitmapDescription const* description, CDrawParams const& params) const {
  BitmapDescription const& bitmap = Given(description);
  bool const hasAlpha = bitmap.format == PixelFormat::Argb32;
  Require(hasAlpha || bitmap.format == PixelFormat::Rgb24, "Unsupported bitmap pixel format");
  Drawing drawing(params, PixelsOf(bitmap));
  drawing.colorSpace = Core::MakeAtom(hasAlpha ? "DeviceRGBA" : "DeviceRGB");
  if (!hasAlpha) drawing.flags |= DrawFlags::BlueGreenRed;
  DrawingSwitches const switches(params.EnableBlackPointCompensation, params.EnableThinLineHeuristics);
  DrawIntoBitmap(*this, drawing, bitmap, "bitmap buffer size disagreement");
}

void CPage::DrawContentsToCSharpBitmap(BitmapDescription const* description, CRect const& rect,
                                       CPageImageParams& params, CRenderProgressProc* progress) const {
  BitmapDescription const& bitmap = Given(description);
  if (!(params.GetHorizontalResolution() > 0)) params.SetHorizontalResolution(72);
  if (!(params.GetVerticalResolution() > 0)) params.SetVerticalResolution(72);
  WString const family = params.GetImageColorSpace()->GetName();
  Require(bitmap.format != PixelFormat::Argb32 && (family == u"DeviceRGB" || family == u"DeviceGray"),
          "Unsupported bitmap pixel format");
  CRect const pixels = PixelsOf(bitmap);
  ImagePlace const place = PlaceImage(*this, rect, params, 72);
  if (place.width != bitmap.width) throw BadInput("Bitmap width disagreement");
  if (place.height != bitmap.height) throw BadInput("Bitmap height disagreement");
  Drawing drawing(place.matrix, pixels, IsAll(rect) ? pixels : rect);
  drawing.colorSpace = MakeAtom(family);
  drawing.smoothing = params.Smoothing;
  drawing.flags = params.PageDrawFlags | DrawFlags::ClearToPaper | DrawFlags::BlueGreenRed;
  drawing.ignoreCopyPermission = params.BypassCopyPerm;
  drawing.ReportTo(progress);
  DrawIntoBitmap(
      *this, drawing, bitmap,
      "Bitmap buffer size disagreement! Check the calculation for the bitmap height in the PageImageParams.");
}

// ---- Onto surfaces --------------------------------------------------------------------------------------------------

void CPage::DrawContentsInternal(void* surface, CMatrix const& matrix, CRect const& part) const {
  FixedMatrix const toSurface = matrix.ToCoreMatrix();
  FixedRect const update = part.ToCoreRect();
  RARuziv::DrawPage(GetCorePage(), nullptr, surface, DrawFlags::None, &toSurface, &update, nullptr, nullptr);
}

void CPage::DrawContentsInternal(void* surface, CDrawParams const& params) const {
  CoreWindowDrawRecord record;
  record.surface = surface;
  record.matrix = params.Matrix.ToCoreMatrix();
  record.flags = params.Flags;
  record.update = params.UpdateRect.ToCoreRect();
  auto const context = params.GetOptionalContentContext();
  if (context) record.context = context->GetCoreOCContext();
  if (params.CancelProc) record.cancel = CancelTrampoline, record.cancelData = params.CancelProc;
  if (params.ProgressProc) record.progress = RenderProgressTrampoline, record.progressData = params.ProgressProc;
  if (Has(params.Flags, DrawFlags::RegenerateAppearances)) GenerateMissingAppearances(*this);

  SmoothSwitches smoothing = SmoothSwitches::None;
  if (Has(params.SmoothFlags, SmoothFlags::Text)) smoothing |= SmoothSwitches::Text;
  if (Has(params.SmoothFlags, SmoothFlags::LineArt)) smoothing |= SmoothSwitches::LineArt;
  if (Has(params.SmoothFlags, SmoothFlags::Images)) smoothing |= SmoothSwitches::Images;
  SmoothSwitches const before = Quillery::GetSmoothing();
  ScopeGuard const after([&] { Quillery::SetSmoothing(before); });
  Quillery::SetSmoothing(smoothing);
  DrawingSwitches const switches(params.EnableBlackPointCompensation, params.EnableThinLineHeuristics);
  RARuziv::DrawPageWithRecord(GetCorePage(), &record);
}

// ---- Images ---------------------------------------------------------------------------------------------------------

CImage CPage::GetImage(CRect const& rect) const { return GetImage(rect, CPageImageParams()); }

CImage CPage::GetImage(CRect const& rect, CPageImageParams const& params) const {
  DrawnImage image = DrawImage(*this, rect, params, {}, nullptr);
  ImageOrigin origin;
  origin.horizontalResolution = params.GetHorizontalResolution();
  origin.verticalResolution = params.GetVerticalResolution();
  std::unique_ptr<CColorSpace> const space = params.GetImageColorSpace();
  if (space->GetName() != u"DeviceRGBA") {
    return CImage(MakeElement(image.place, params, *space, std::move(image.pixels)), origin);
  }
  size_t const count = image.pixels.size() / 4;
  PictureBytes alpha(count);
  for (size_t i = 0; i < count; i++) {
    alpha[i] = image.pixels[4 * i + 3];
    std::memmove(&image.pixels[3 * i], &image.pixels[4 * i], 3);
  }
  image.pixels.resize(3 * count);
  auto picture = MakeElement(image.place, params, CNamedColorSpace::MakeDeviceRGB(), std::move(image.pixels));
  auto const mask = MakeElement(image.place, params, CNamedColorSpace::MakeDeviceGray(), std::move(alpha));
  ZURIdidWrite::SetSoftMask(picture.Get(), mask.Get());
  return CImage(std::move(picture), origin);
}

CImage CPage::GetImage(CRect const& rect, CPageImageParams const& params, Separations const& inks) const {
  if (inks.empty()) return GetImage(rect, params);
  DrawnImage const image = DrawImage(*this, rect, params, inks, nullptr);
  CImage separated({image.pixels.begin(), image.pixels.end()}, uint32_t(image.place.width),
                   uint32_t(image.place.height), inks);
  separated.SetMatrix(SizeInPoints(image.place, params));
  separated.SetResolution(params.GetHorizontalResolution(), params.GetVerticalResolution());
  return separated;
}

// ---- Inks -----------------------------------------------------------------------------------------------------------

std::vector<CInk> CPage::ListInks() const {
  std::vector<CInk> inks;
  CoreInkProc const add = [](CoreInkRecord const* ink, void* data) {
    static_cast<std::vector<CInk>*>(data)->emplace_back(*ink);
    return Bool16(1);
  };
  CoreCallback const callback = Core::MakeCallback(nullptr, reinterpret_cast<CoreProc>(add));
  ScopeGuard const after([&] { Core::FreeCallback(callback); });
  RARuziv::EnumInks(GetCorePage(), callback, &inks, 0);
  return inks;
}

CImageCollection CPage::GetImageSeparations(CRect const& rect, CPageImageParams const& params, Separations const& inks,
                                            CRenderProgressProc* progress) const {
  CImageCollection plates;
  if (inks.empty()) return plates;
  DrawnImage const image = DrawImage(*this, rect, params, inks, progress);
  for (size_t i = 0; i < inks.size(); i++) {
    PictureBytes plate(image.pixels.size() / inks.size());
    TakePlate(image.pixels, i, inks.size(), plate.data());
    CImage one(MakeElement(image.place, params, CNamedColorSpace::MakeDeviceGray(), std::move(plate)));
    one.SetResolution(params.GetHorizontalResolution(), params.GetVerticalResolution());
    plates.Append(one);
  }
  return plates;
}

void CPage::DrawContentsSeparated(CDrawParams const& params, Separations const& inks, bool alignRows,
                                  uint8_t* const* plates) const {
  CRect const& rect = params.DestRect;
  double const columns = std::floor(rect.GetWidth() + 0.5), rows = std::ceil(rect.GetHeight());
  CheckSize(columns, rows);
  for (size_t i = 0; i < inks.size(); i++) Require(plates && plates[i], "Data buffer can't be NULL");
  if (inks.empty()) return;

  Drawing drawing(BeginAt(std::floor(rect.LLx + 0.5), std::floor(rect.LLy), params), {0, 0, columns, rows});
  drawing.areRowsClosed = true;
  drawing.DrawInks(inks);
  DrawingSwitches const switches(params.EnableBlackPointCompensation, params.EnableThinLineHeuristics);
  PictureBytes pixels = drawing.Draw(*this);
  size_t const width = size_t(columns), height = size_t(rows), stride = alignRows ? (width + 3) / 4 * 4 : width;
  for (size_t i = 0; i < inks.size(); i++) {
    TakePlate(pixels, i, inks.size(), plates[i]);
    for (size_t row = height; stride != width && row-- > 1;) {
      std::memmove(plates[i] + row * stride, plates[i] + row * width, width);
    }
  }
}
