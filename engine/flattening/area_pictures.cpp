#include "engine/flattening/area_pictures.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/codecs/codec.h"
#include "engine/color/profiles.h"
#include "engine/content/color_rules.h"
#include "engine/content/graphic_state.h"
#include "engine/content/resource_walk.h"
#include "engine/crypto/crypto.h"
#include "engine/document/pages.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/objects/object.h"
#include "engine/render/inks.h"

constexpr double kPointsPerInch = 72;
constexpr double kMostBytes = size_t{1} << 27;  // of one picture

// The pixels of a picture, and where on the page its unit square lies.
struct AreaPainter::Raster {
  Matrix place;
  uint32_t width, height;
  bool isPicture = false;  // it is one of the page's pictures
  bool isSmooth = false;   // viewers are to smooth them
};

struct AreaPainter::Part {
  PictureShape shape;
  PictureBytes bytes;
  PictureBytes hidden;    // a bit for each pixel that need not be covered; empty: none
  std::vector<Ink> inks;  // of the components; empty: RGB or CMYK
  bool isSmooth = false;
};

// ---- Pixels ---------------------------------------------------------------------------------------------------------

void AreaPainter::TurnTo(QorObj page) {
  if (page_ != page.value) shared_ = {}, ground_ = {}, appearances_ = 0, page_ = page.value;
}

PictureBytes AreaPainter::Draw(QorObj page, PageDrawing drawing, MixingColors const& colors, PictureShape const& shape,
                               PictureBytes const* ground) {
  TurnTo(page);
  drawing.pictures = &shared_;
  drawing.isForPrint = true;
  PictureBytes pixels;
  if (ground && !ground->empty()) {
    pixels = *ground;
    drawing.flags = drawing.flags & ~DrawFlags::ClearToPaper;
  } else {
    pixels.resize(shape.RowBytes() * shape.height);
  }
  drawing.mixesAsPageSays = !colors.isRgbAlone;
  drawing.colors = colors.Output();
  drawing.bitmap.format = colors.format;
  drawing.bitmap.width = static_cast<int>(shape.width);
  drawing.bitmap.height = static_cast<int>(shape.height);
  drawing.bitmap.rowBytes = shape.RowBytes();
  drawing.bitmap.pixels = pixels.data();
  for (Ink const& ink : colors.inks) drawing.bitmap.inks.push_back(ink.name);
  DrawPage(document_, page, drawing);
  return pixels;
}

// Which pixels a picture has to cover.
struct AreaPainter::Cover {
  uint32_t left = UINT32_MAX, top = UINT32_MAX, right = 0, bottom = 0;  // around them
  std::vector<bool> pixels;                                             // empty: all

  void Add(uint32_t x, uint32_t y) {
    left = std::min(left, x), right = std::max(right, x + 1);
    top = std::min(top, y), bottom = std::max(bottom, y + 1);
  }
};

namespace {

// Covers what is narrow between covered pixels, too, such as letters beneath a highlight: they stay black, but seen
// through a mask that is as thin as they are, readers make them ragged.
void FillGaps(std::vector<bool>& pixels, uint32_t width, uint32_t height) {
  constexpr uint8_t kWidest = 16;
  // The gap before this pixel, in its row or its column.
  auto const look = [&](size_t at, size_t step, uint8_t& gap) {
    if (!pixels[at]) {
      gap += gap <= kWidest;
      return;
    }
    if (gap <= kWidest) {
      for (size_t i = 1; i <= gap; i++) pixels[at - i * step] = true;
    }
    gap = 0;
  };
  for (uint32_t y = 0; y < height; y++) {
    uint8_t gap = kWidest + 1;
    for (uint32_t x = 0; x < width; x++) look(size_t{y} * width + x, 1, gap);
  }
  std::vector<uint8_t> gaps(width, kWidest + 1);
  for (uint32_t y = 0; y < height; y++) {
    for (uint32_t x = 0; x < width; x++) look(size_t{y} * width + x, width, gaps[x]);
  }
}

// What nobody sees costs room only. Encoders work on squares, and those that have something to show stay whole.
void BlankUnseen(PictureShape const& shape, PictureBytes const& hidden, uint8_t paper, PictureBytes& bytes) {
  constexpr uint32_t kSquare = 16;
  size_t const rowBytes = (shape.width + 7) / 8;
  for (uint32_t top = 0; top < shape.height; top += kSquare) {
    uint32_t const bottom = std::min(shape.height, top + kSquare);
    for (uint32_t left = 0; left < shape.width; left += kSquare) {
      uint32_t const right = std::min(shape.width, left + kSquare);
      bool isSeen = false;
      for (uint32_t y = top ? top - 1 : 0; y < std::min(shape.height, bottom + 1) && !isSeen; y++) {
        for (uint32_t x = left ? left - 1 : 0; x < std::min(shape.width, right + 1) && !isSeen; x++) {
          isSeen = !(hidden[y * rowBytes + x / 8] & 0x80 >> x % 8);
        }
      }
      for (uint32_t y = top; y < bottom && !isSeen; y++) {
        std::fill_n(&bytes[(size_t{y} * shape.width + left) * shape.components], (right - left) * shape.components,
                    paper);
      }
    }
  }
}

// Gray ones take one component: of RGB where all three are the same, of CMYK where there is only black ink.
bool MakeGray(PictureShape& shape, PictureBytes& bytes) {
  size_t const count = size_t{shape.width} * shape.height, components = shape.components;
  if (components != 3 && components != 4) return false;
  for (size_t i = 0; i < count; i++) {
    uint8_t const* const pixel = &bytes[i * components];
    if (components == 3 ? pixel[0] != pixel[1] || pixel[1] != pixel[2] : pixel[0] || pixel[1] || pixel[2]) return false;
  }
  for (size_t i = 0; i < count; i++) {
    bytes[i] = components == 3 ? bytes[i * 3] : static_cast<uint8_t>(255 - bytes[i * 4 + 3]);
  }
  bytes.resize(count);
  shape.components = 1;
  return true;
}

// A bit for each byte that is not 0.
PictureBytes BitsOf(PictureShape const& shape, PictureBytes const& bytes) {
  size_t const rowBytes = (shape.width + 7) / 8;
  PictureBytes bits;
  bits.assign(rowBytes * shape.height, 0);
  for (uint32_t y = 0; y < shape.height; y++) {
    for (uint32_t x = 0; x < shape.width; x++) {
      if (bytes[size_t{y} * shape.width + x]) bits[y * rowBytes + x / 8] |= 0x80 >> x % 8;
    }
  }
  return bits;
}

bool IsBlackAndWhite(PictureBytes const& gray) {
  return std::all_of(gray.begin(), gray.end(), [](uint8_t level) { return level == 0 || level == 255; });
}

}  // namespace

AreaPainter::Cover AreaPainter::ChangeBetween(PictureShape const& shape, PictureBytes const& a, PictureBytes const& b) {
  Cover cover;
  cover.pixels.resize(size_t{shape.width} * shape.height);
  size_t const rowBytes = shape.RowBytes(), count = shape.components;
  for (uint32_t y = 0; y < shape.height; y++) {
    uint8_t const *p = &a[y * rowBytes], *q = &b[y * rowBytes];
    if (!std::memcmp(p, q, rowBytes)) continue;
    for (uint32_t x = 0; x < shape.width; x++, p += count, q += count) {
      if (!std::memcmp(p, q, count)) continue;
      cover.pixels[size_t{y} * shape.width + x] = true;
      cover.Add(x, y);
    }
  }
  if (cover.right > 0) FillGaps(cover.pixels, shape.width, shape.height);
  return cover;
}

// What has to be covered, without inks that are not there.
AreaPainter::Part AreaPainter::PartOf(PictureShape const& shape, PictureBytes const& pixels, Cover const& cover,
                                      MixingColors const& colors) {
  Part part;
  part.shape = shape;
  part.shape.width = cover.right - cover.left;
  part.shape.height = cover.bottom - cover.top;
  size_t const all = shape.components;
  auto const at = [&](uint32_t x, uint32_t y) {
    return &pixels[(size_t{y + cover.top} * shape.width + x + cover.left) * all];
  };

  std::vector<size_t> components(colors.inks.empty() ? all : 4);
  std::iota(components.begin(), components.end(), 0);
  if (!colors.inks.empty()) {
    std::vector<uint8_t> used(all);
    for (uint32_t y = 0; y < part.shape.height; y++) {
      uint8_t const* const row = at(0, y);
      for (size_t i = 0; i < part.shape.width * all; i++) used[i % all] |= row[i];
    }
    if (std::any_of(used.begin() + 4, used.end(), [](uint8_t ink) { return ink; })) {
      components.clear();
      for (size_t i = 0; i < all; i++) {
        if (used[i]) components.push_back(i), part.inks.push_back(colors.inks[i]);
      }
    }
  }
  part.shape.components = static_cast<uint8_t>(components.size());
  part.bytes.resize(part.shape.RowBytes() * part.shape.height);
  PictureBytes hidden(cover.pixels.empty() ? 0 : size_t{part.shape.width} * part.shape.height);
  uint8_t* to = part.bytes.data();
  bool isCut = false;
  for (uint32_t y = 0; y < part.shape.height; y++) {
    for (uint32_t x = 0; x < part.shape.width; x++) {
      for (size_t const component : components) *to++ = at(x, y)[component];
      if (hidden.empty()) continue;
      bool const isHidden = !cover.pixels[size_t{y + cover.top} * shape.width + x + cover.left];
      hidden[size_t{y} * part.shape.width + x] = isHidden;
      isCut = isCut || isHidden;
    }
  }
  if (isCut) part.hidden = BitsOf(part.shape, hidden);
  return part;
}

// The pixels of the page that the box touches.
AreaPainter::Raster AreaPainter::RasterFor(Box const& box, double dpi) {
  constexpr double kHair = 1e-6;
  constexpr double kMostPixels = 150e6;  // A0 at 300 dpi; what is larger gets coarser ones
  double scale = dpi / kPointsPerInch;
  double const pixelCount = (box.Width() * scale + 2) * (box.Height() * scale + 2);
  if (!(pixelCount < 1e15)) Fail(EngineError::MemoryLimit);
  if (pixelCount > kMostPixels) scale *= std::sqrt(kMostPixels / pixelCount);
  double const left = std::floor(box.left * scale + kHair), right = std::ceil(box.right * scale - kHair),
               bottom = std::floor(box.bottom * scale + kHair), top = std::ceil(box.top * scale - kHair);
  double const width = std::max(1.0, right - left), height = std::max(1.0, top - bottom);
  return {{width / scale, 0, 0, height / scale, left / scale, bottom / scale},
          static_cast<uint32_t>(width),
          static_cast<uint32_t>(height)};
}

// The picture's own pixels, or fewer.
std::optional<AreaPainter::Raster> AreaPainter::RasterOf(TransparentArea::Picture const& picture, double dpi) {
  Matrix const& m = picture.place;
  auto const count = [&](double length, uint32_t own) {
    return static_cast<uint32_t>(std::clamp(std::ceil(length * dpi / kPointsPerInch), 1.0, std::max(1.0, double(own))));
  };
  if (!m.Inverse() || !picture.width || !picture.height) return {};
  return Raster{m, count(std::hypot(m.a, m.b), picture.width), count(std::hypot(m.c, m.d), picture.height), true};
}

AreaPictures AreaPainter::Paint(QorObj page, Raster const& raster, MixingColors const& colors, PageDrawing const& with,
                                PageDrawing const* without, PictureBytes* ground) {
  std::optional<Matrix> const toUnit = raster.place.Inverse();
  if (!toUnit) return {};
  double const width = raster.width, height = raster.height;
  PictureShape shape;
  shape.components = static_cast<uint8_t>(colors.Components());
  shape.width = raster.width;
  auto const mostRows = static_cast<uint32_t>(std::max(2.0, kMostBytes / static_cast<double>(shape.RowBytes())));
  AreaPictures pictures;
  for (uint32_t first = 0;;) {
    shape.height = std::min(raster.height - first, mostRows);
    auto const draw = [&](PageDrawing drawing) {
      drawing.matrix = *toUnit * Matrix{width, 0, 0, -height, 0, height - first};
      return Draw(page, std::move(drawing), colors, shape, ground);
    };
    PictureBytes pixels = draw(with);
    Cover cover;
    if (without) {
      cover = ChangeBetween(shape, pixels, draw(*without));
    } else {
      cover.Add(0, 0);
      cover.Add(shape.width - 1, shape.height - 1);
    }
    if (cover.right > 0) {
      // Viewers widen pictures to whole pixels of theirs: cut out of its picture, a line would get thicker.
      if (raster.isPicture) cover.left = cover.top = 0, cover.right = shape.width, cover.bottom = shape.height;
      Matrix const part{
          (cover.right - cover.left) / width, 0, 0, (cover.bottom - cover.top) / height, cover.left / width,
          1 - (first + cover.bottom) / height};
      Part seen = PartOf(shape, pixels, cover, colors);
      seen.isSmooth = raster.isSmooth;
      pictures.push_back({ImageOf(std::move(seen), colors), part * raster.place});
    }
    if (ground) *ground = std::move(pixels);
    if (first + shape.height >= raster.height) return pictures;
    first += shape.height - 1;  // no gap can be seen between pictures that share a row
  }
}

// Headers and logos are the same on many pages.
QorObj AreaPainter::ImageOf(Part part, MixingColors const& colors) {
  auto const view = [](PictureBytes const& bytes) {
    return std::string_view(reinterpret_cast<char const*>(bytes.data()), bytes.size());
  };
  bool const isCut = settings_.isCut && !part.hidden.empty();
  std::string kind = std::to_string(part.shape.width) + ' ' + std::to_string(part.shape.components) + ' ' +
                     std::to_string(colors.isNamed ? reinterpret_cast<uintptr_t>(colors.profile.get()) : 0) +
                     (part.isSmooth ? "~" : "") + (colors.hasInks ? "k" : "");
  for (Ink const& ink : part.inks) kind += '/' + std::string(AtomText(ink.name));
  if (isCut) BlankUnseen(part.shape, part.hidden, colors.format == PageBitmap::Rgb ? 255 : 0, part.bytes);
  Secret const digest = Hasher().Hash(Digest::Sha256, {kind, view(part.bytes), isCut ? view(part.hidden) : ""});
  QorObj& image = images_[std::string(std::string_view(digest))];
  if (image) return image;

  QorDoc const store = document_.Store().Handle();
  QorObj const entries = NewDictionary({});
  if (part.isSmooth) PutEntry(entries, Names::Interpolate, NewBoolean({}, true));
  if (isCut) {
    PictureShape shape = part.shape;
    shape.components = shape.bits = 1;
    QorObj const mask = NewDictionary({});
    PutEntry(mask, Names::ImageMask, NewBoolean({}, true));
    PutEntry(entries, Names::Mask, NewImage(store, mask, std::move(part.hidden), shape));
  }
  bool const isGray = !colors.isNamed && part.inks.empty() && MakeGray(part.shape, part.bytes);
  if (isGray && colors.hasInks) {
    for (uint8_t& level : part.bytes) level = static_cast<uint8_t>(255 - level);
    part.inks = {BlackInk()};
  }
  QorObj const space =
      isGray && part.inks.empty() ? ColorSpace::Device(1)->Object() : colors_.SpaceOf(colors, part.inks);
  if (!isGray || !IsBlackAndWhite(part.bytes)) {
    PicturePacking packing = isGray ? settings_.gray : settings_.color;
    // What decoders make of three or four components is not for any inks.
    if (part.inks.size() > 1) packing.kind = ImageFilter::None;
    return image = NewPackedImage(store, entries, space, part.shape, std::move(part.bytes), packing);
  }
  PutEntry(entries, Names::ColorSpace, space);
  PictureBytes const bits = BitsOf(part.shape, part.bytes);
  part.shape.bits = 1;
  return image = NewImage(store, entries, RowsOf(std::make_unique<ViewReader>(view(bits)), part.shape), settings_.mono);
}

// ---- What there is to draw ------------------------------------------------------------------------------------------

AreaPictures AreaPainter::Paint(QorObj page, TransparentArea const& area, std::vector<PaintPlace> const& waiting) {
  TurnTo(page);
  MixingColors const& colors = colors_.For(page, area.colors);
  std::optional<Raster> raster;
  if (area.only && !area.isFine) raster = RasterOf(*area.only, settings_.fineDpi);
  if (!raster) raster = RasterFor(area.box, area.isFine ? settings_.fineDpi : settings_.coarseDpi);
  raster->isSmooth = area.isSmooth;
  bool hasGround = false;
  if (area.ground) {
    Raster const whole = RasterFor(*area.ground, settings_.fineDpi);
    hasGround = double(whole.width) * whole.height * colors.Components() <= kMostBytes;
    if (hasGround) raster = whole;
  }
  if (hasGround && (ground_.colors != &colors || area.things.front() < ground_.end)) ground_ = {&colors};
  PaintPlace const begin = hasGround ? ground_.end : PaintPlace();

  PageDrawing with, without;
  with.flags = without.flags = DrawFlags::ClearToPaper | DrawFlags::HideAnnotations;
  with.draws = [&](PaintPlace const& place) { return !(place < begin) && place < area.end; };
  without.draws = [&](PaintPlace const& place) {
    return with.draws(place) && !std::binary_search(waiting.begin(), waiting.end(), place);
  };
  if (!hasGround) {
    // Seen through their clip twice, things would fade along its edges.
    if (area.isClipped) {
      with.leavesClip = [&](PaintPlace const& place) {
        return std::binary_search(area.things.begin(), area.things.end(), place);
      };
    }
    return Paint(page, *raster, colors, with, &without);
  }
  AreaPictures pictures = Paint(page, *raster, colors, with, &without, &ground_.pixels);
  ground_.end = area.end;
  return pictures;
}

// Whether an appearance looks the same upon a picture of the page as upon the page.
static bool BlendsAsOnPaper(Appearance const& appearance) {
  ResourceWalk states;
  states.take = [](ResourceKind kind, QorObj object) {
    if (kind != ResourceKind::ExtGState || !HasEntry(object, Names::BM)) return true;
    BlendMode const mode = BlendModeOf(GetEntry(object, Names::BM));
    return mode == BlendMode::Normal || mode == BlendMode::Multiply;
  };
  return states.Run(GetEntry(appearance.form, Names::Resources));
}

// A part of a picture of the whole page, which pays where there are many notes. Empty where there is none.
PictureBytes AreaPainter::PageBelow(QorObj page, Box const& pageBox, Raster const& raster, MixingColors const& colors) {
  constexpr int kFew = 8;
  TurnTo(page);
  if (appearances_++ < kFew) return {};
  Raster const whole = RasterFor(pageBox, settings_.fineDpi);
  PictureShape shape;
  shape.components = static_cast<uint8_t>(colors.Components());
  shape.width = whole.width, shape.height = whole.height;
  // Both lie on the same grid, unless the page is too large for it.
  double const scale = settings_.fineDpi / kPointsPerInch;
  auto const left = std::lround((raster.place.e - whole.place.e) * scale),
             top = std::lround((whole.place.f + whole.place.d - raster.place.f - raster.place.d) * scale);
  bool const isWithin =
      left >= 0 && top >= 0 && left + raster.width <= whole.width && top + raster.height <= whole.height;
  bool const isOnGrid =
      std::lround(whole.place.a * scale) == whole.width && std::lround(raster.place.a * scale) == raster.width;
  if (!isWithin || !isOnGrid || double(shape.RowBytes()) * shape.height > kMostBytes) return {};
  if (ground_.colors != &colors || ground_.end != kEndOfPage) {
    PageDrawing drawing;
    drawing.flags = DrawFlags::ClearToPaper | DrawFlags::HideAnnotations;
    drawing.matrix =
        *whole.place.Inverse() * Matrix{double(whole.width), 0, 0, -double(whole.height), 0, double(whole.height)};
    ground_ = {&colors, kEndOfPage, Draw(page, drawing, colors, shape, nullptr)};
  }
  size_t const rowBytes = raster.width * size_t{shape.components};
  PictureBytes part(rowBytes * raster.height);
  for (size_t y = 0; y < raster.height; y++) {
    std::memcpy(&part[y * rowBytes], &ground_.pixels[(top + y) * shape.RowBytes() + left * size_t{shape.components}],
                rowBytes);
  }
  return part;
}

AreaPictures AreaPainter::Paint(QorObj page, Box const& pageBox, SeenColors colors,
                                std::vector<Appearance> const& appearances) {
  Appearance const& last = appearances.back();
  std::optional<Box> const own = ReadBox(GetEntry(last.form, Names::BBox));
  if (!own) return {};
  std::vector<Appearance> const below(appearances.begin(), appearances.end() - 1);
  PageDrawing with, without;
  with.appearances = &appearances;
  without.appearances = &below;
  Box const box = own->Transformed(ReadMatrix(GetEntry(last.form, Names::Matrix)) * last.place);
  if (box.IsEmpty()) return {};
  Raster const raster = RasterFor(box, settings_.fineDpi);
  MixingColors const& mixing = colors_.For(page, colors);
  PictureBytes ground;
  if (std::all_of(appearances.begin(), appearances.end(), BlendsAsOnPaper))
    ground = PageBelow(page, pageBox, raster, mixing);
  with.isPageThere = without.isPageThere = !ground.empty();
  return Paint(page, raster, mixing, with, &without, ground.empty() ? nullptr : &ground);
}

AreaPictures AreaPainter::PaintWhole(QorObj page, SeenColors colors, Box const& box) {
  PageDrawing drawing;
  drawing.flags = DrawFlags::ClearToPaper | DrawFlags::HideAnnotations;
  return Paint(page, RasterFor(box, settings_.fineDpi), colors_.For(page, colors), drawing, nullptr);
}
