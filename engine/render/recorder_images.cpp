// Images.
#include <cstring>

#include "engine/base/cancel.h"
#include "engine/base/mapping.h"
#include "engine/base/names.h"
#include "engine/content/shown_image.h"
#include "engine/images/converted_rows.h"
#include "engine/images/remade_image.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/render/recorder.h"

namespace {

// Paints images into the display list, either as stencils in the current color or as sources of
// colored pixels. TakeImage settles which pixels the square of the image covers, then hands over
// to PaintStencil or PaintImage. Both get their samples from PixelsIn, which keeps whole images
// for the next time and counts their bytes as held by the list. PaintImage joins colors, alpha and
// matte in an ImageSource, whose Read takes multiplied alpha and matte out of the colors only when
// a row is asked for.
class ImageSource : public Source {
 public:
  using Pixel = std::array<uint8_t, PixelKind::kMostChannels>;

  ImageSource(PlacedBitmap colors, int channels, PlacedBitmap alpha, bool isMultiplied, std::optional<Pixel> matte)
      : colors_(std::move(colors)),
        channels_(channels),
        alpha_(std::move(alpha)),
        isMultiplied_(isMultiplied),
        matte_(matte) {}

  bool HasAlpha() const override { return bool(alpha_); }

  // The alpha of the row has to be there before the colors are put right, since both corrections
  // divide by it. Without a bitmap for alpha the row is opaque and the colors stay as they were
  // read.
  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    colors_.Read(x, y, count, colors);
    if (!alpha_) {
      memset(alpha, 255, count);
      return;
    }
    alpha_.Read(x, y, count, alpha);
    if (isMultiplied_) DivideRow(channels_, colors, alpha, count);
    if (!matte_) return;
    // The colors are mixed with the matte already: c = m + (c' - m) / alpha.
    for (int i = 0; i < count; i++) {
      for (int k = 0; k < channels_; k++, colors++) {
        // Nothing can be divided by an alpha of 0, and such a pixel is not seen anyway. Else, with
        // matte 255, color 200 and alpha 128, the result is 255 + (-55 * 255) / 128 = 146. Rounded
        // samples can lead out of the range of a byte, hence the clamp.
        if (!alpha[i]) continue;
        int const matte = (*matte_)[k];
        *colors = static_cast<uint8_t>(std::clamp(matte + (*colors - matte) * 255 / alpha[i], 0, 255));
      }
    }
  }

 private:
  PlacedBitmap const colors_;
  int const channels_;
  PlacedBitmap const alpha_;
  bool const isMultiplied_;
  std::optional<Pixel> const matte_;
};

}  // namespace

void Recorder::TakeImage(ShownImage const& shown) {
  if (IsLeftOut(shown.range)) return;
  Item item = ShapeIn(shown.state);
  ImagePlace const place(shown.state.matrix);
  // An upright image needs no outline: its box of whole pixels is its shape. A turned one gets the
  // outline of the unit square, and leaves here if no path comes of it.
  if (place.isUpright) {
    constexpr Box kSquare{0, 0, 1, 1};
    PixelBox const pixels = PixelsOf(kSquare.Transformed(place.matrix));
    item.box = item.box.Intersection(UpToEdges(pixels, kSquare.Transformed(shown.state.matrix)));
  } else if (!item.box.IsEmpty()) {
    Path square;
    square.Rectangle(0, 0, 1, 1);
    if (!AddPath(square, place.matrix, false, item)) return;
    // Soft edges would leave seams between the parts of a picture. Only what is very thin needs them, to be seen.
    uint32_t const corners = list_.contourEnds[item.first] - list_.ContourBegin(item.first);
    if (std::min(place.width, place.height) >= 1 && corners == 4) item.kind = Kind::Square;
  }
  if (item.box.IsEmpty()) return;
  // The effects are still worked out for an image that is not read, because how it mixes counts
  // even then.
  if (!options_.readsPictures) return void(EffectsOf(shown.state, Use::Fill, SmoothFlags::Images));
  constexpr int64_t kWorkForImage = 3000;
  EndIfCancelled(kWorkForImage);
  // What fails while the image is read or painted ends here, so the content after it is still
  // recorded.
  Attempt([&] {
    Image const image = ImageOf(shown);
    image.isStencil ? PaintStencil(image, place, item, shown.state) : PaintImage(image, place, item, shown.state);
  });
}

// The pixels of an image in about the size of its place; those of the same image again are there already.
ReadImage Recorder::PixelsIn(Image const& image, ImagePart which, ImagePlace const& place, PixelBox const& visible,
                             PixelColors const* colors, GraphicState const& state) {
  QorObj const object = image.dictionary;
  // The size in whole pixels is part of the key, put into a matrix only because keys have room for
  // one: a place of 99.2 by 40.7 pixels is looked up as 100 by 41. Larger or smaller uses of the
  // same image are read anew.
  Matrix const size{std::ceil(place.width), std::ceil(place.height), 0, 0, 0, 0};
  PlacedKey const key = KeyOf(object, size, colors);
  // Only streams are objects that can come again; the dictionary of any other image does not
  // identify it.
  bool const isKept = TypeOf(object) == ObjectType::Stream;
  if (isKept) {
    auto const known = images_.find(key);
    if (known != images_.end()) return known->second;
  }
  // What device colors mean here may be different there, and what was made for this list is gone then.
  bool const isLasting = isKept && !state.defaults && GetStore(object) == document_.Store().Handle();
  SharedPictures* const shared = isLasting ? options_.pictures : nullptr;
  SharedPictures::Key sharedKey{};
  if (shared) {
    sharedKey = shared->KeyOf(object, which, place, colors, state.intent);
    if (ReadImage const* const known = shared->Find(sharedKey)) return *known;
  }
  // Whole images serve the next time, too, as long as there is plenty of memory.
  constexpr size_t kPlenty = 1 << 28;
  // Up to 2^25 pixels may be read while the list holds less than 2^28 bytes, after that only 2^16,
  // so that many large images cannot fill the memory.
  double const mostPixels = list_.heldBytes < kPlenty ? 1 << 25 : 1 << 16;
  ReadImage const pixels = ReadPixels(unpacker_, image, which, place, BoxOf(visible), mostPixels, colors, state);
  constexpr size_t kUsualRoom = 500;  // for what describes them
  list_.Hold(kUsualRoom + pixels.colors->bytes.size() + (pixels.alpha ? pixels.alpha->bytes.size() : 0));
  Box const& part = pixels.colors->part;
  // A part is not kept, since the key does not say which part it is: the same image at another
  // place of the same size may show another one.
  if (isKept && part == Box{0, 0, 1, 1}) {
    images_.emplace(key, pixels);
    if (shared) shared->Keep(sharedKey, pixels);
  }
  return pixels;
}

Smoothed Recorder::SmoothedIn(Image const& image) const {
  if (!IsSmooth(SmoothFlags::Images)) return Smoothed::None;
  return image.isInterpolated ? Smoothed::All : Smoothed::IfLittleEnlarged;  // pixels that are seen stay what they are
}

// Like a large glyph.
void Recorder::PaintStencil(Image const& image, ImagePlace const& place, Item item, GraphicState const& state) {
  std::shared_ptr<Bitmap const> const pixels =
      PixelsIn(image, ImagePart::Samples, place, item.box, nullptr, state).colors;
  // A single sample that paints fills the whole shape, so the item can be painted as it is,
  // without a mask.
  bool const isPlain = pixels->width == 1 && pixels->height == 1 && pixels->bytes[0] == 255;
  if (isPlain) return Paint(item, state, Use::Fill, SmoothFlags::Images);  // some draw all their rectangles so
  PlacedBitmap const bitmap(pixels, place, SmoothedIn(image));
  auto mask = std::make_shared<GlyphMask>();
  mask->width = item.box.Width();
  mask->height = item.box.Height();
  size_t const size = size_t(mask->width) * mask->height;
  list_.Hold(size);
  ResizeAhead(mask->coverage, size + kMixMargin);
  for (int line = 0, y = item.box.top; y < item.box.bottom; line++, y++) {
    PixelStretch row{item.box.left, item.box.right};
    // For a turned square only the pixels whose middles lie within its four corners are read in
    // this line.
    if (item.kind == Kind::Square) row = MiddlesIn<4>(&list_.points[list_.ContourBegin(item.first)], y, item.box);
    uint8_t* const coverage = mask->coverage.data() + size_t(line) * mask->width + (row.begin - item.box.left);
    bitmap.Read(row.begin, y, row.end - row.begin, coverage);
  }
  Item glyph = item;
  // The item is about to become a glyph and loses its own outline, so its shape has to live on as
  // the clip.
  glyph.clip = CutBy(item).mask;
  glyph.kind = Kind::Glyphs;
  glyph.first = static_cast<uint32_t>(list_.glyphs.size());
  glyph.count = 1;
  // The list of glyphs has a bare pointer only; the owners keep the mask alive as long as the
  // list.
  list_.glyphs.push_back({mask.get(), item.box.left, item.box.top});
  list_.owners.push_back(std::move(mask));
  Paint(glyph, state, Use::Fill, SmoothFlags::Images);
}

void Recorder::PaintImage(Image const& image, ImagePlace const& place, Item item, GraphicState const& state) {
  if (PixelColors::PaintsNothing(*image.space)) return;
  if (Colors().Kind().family == PixelKind::Inks && image.space->Components() != 4 && HasMatte(image)) {
    // Inks are no sums of what is mixed in light, so the matte has to go before.
    Remaking remaking;
    remaking.rows = ByteRows(image);
    remaking.space = image.space;
    remaking.encoding = {Names::FlateDecode};
    Image const plain = Image::Of(RemakeImage(TemporaryStore().Handle(), image, std::move(remaking)));
    // Only an image that has lost its matte is painted by another call, so this cannot go on
    // forever. If the matte is still there, the image is painted as it came.
    if (!HasMatte(plain)) return PaintImage(plain, place, item, state);
  }
  // Samples depend on the default spaces and the intent alone, and an intent of the image itself
  // goes before that of the state.
  GraphicState around;
  around.defaults = state.defaults;
  around.intent = image.intent == Atom::None ? state.intent : image.intent;
  DisplayList::Paint paint = EffectsOf(state, Use::Fill, SmoothFlags::Images);
  paint.isSharp = false;
  if (Overprints(state, Use::Fill)) {
    paint.channels = Colors().Overprinted(*image.space, nullptr, state.effects->overprintMode);
  }
  Smoothed const smoothed = SmoothedIn(image);
  ReadImage const pixels = PixelsIn(image, ImagePart::Samples, place, item.box, &Colors(), around);
  PlacedBitmap alpha;
  if (pixels.alpha) alpha = PlacedBitmap(pixels.alpha, place, smoothed);
  std::optional<ImageSource::Pixel> matte;
  auto const readMatte = [&](std::vector<double> const& color) {
    // A matte with the wrong number of components is ignored. Else it is converted just as the
    // samples are, so that Read can subtract it from them.
    if (color.size() != size_t(image.space->Components())) return;
    Colors().Convert(*image.space, color.data(), around, matte.emplace().data());
  };
  constexpr int kMultiplied = 2;
  if (image.softMaskInData) {
    Attempt([&] {
      alpha = PlacedBitmap(PixelsIn(image, ImagePart::Alpha, place, item.box, nullptr, around).colors, place, smoothed);
      if (image.softMaskInData == kMultiplied) readMatte(image.matte);
    });
  }
  // The soft mask goes before the other one. Only the first that is there is tried, even if it
  // turns out to be damaged, and its alpha replaces what came with the samples.
  QorObj const masks[] = {image.softMask, image.mask};
  for (QorObj const object : masks) {
    if (IsNull(object)) continue;
    Attempt([&] {  // an image whose mask is damaged is seen without it
      Image const mask = Image::OfMask(object);
      alpha = PlacedBitmap(PixelsIn(mask, ImagePart::Samples, place, item.box, nullptr, around).colors, place,
                           std::max(smoothed, SmoothedIn(mask)));
      readMatte(mask.matte);
    });
    break;
  }
  paint.hasGaps = !image.softMaskInData && IsNull(image.softMask);  // soft ones cut nothing out
  paint.source = std::make_shared<ImageSource>(PlacedBitmap(pixels.colors, place, smoothed), Colors().Kind().channels,
                                               std::move(alpha), pixels.alpha != nullptr, matte);
  ApplyTransfer(state, paint);
  item.paint = AddPaint(std::move(paint));
  Add(item);
}
