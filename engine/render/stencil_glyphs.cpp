/*
 * Recognizes glyphs that draw one small inline stencil and nothing else, and turns them into
 * coverage masks. StencilGlyphs::Find looks a glyph up by its stream and has StencilGlyph::Read
 * interpret it the first time, with a sink that keeps the picture and notes what rules it out.
 * MaskIn then shrinks the picture for a place and keeps the mask. Both add their bytes to one
 * counter that glyphs hold by reference, so it has to outlive them.
 */
#include "engine/render/stencil_glyphs.h"

#include <algorithm>
#include <cmath>

#include "engine/base/error.h"
#include "engine/content/interpreter.h"

namespace {

constexpr double kMostPixels = 1 << 16;

// Finds the picture, if there is nothing besides.
class PictureFinder : public Sink {
 public:
  unsigned Wishes() const override { return kPainted | kOperators; }
  void TakeImage(ShownImage const& shown) override {
    if (std::exchange(hasPicture, true) || !shown.inlineImage) return void(hasOthers = true);
    Image const image = Image::Of(shown.inlineImage->dictionary, shown.inlineImage->data, {});
    double const width = image.shape.width, height = image.shape.height;
    if (!image.isStencil || width * height > kMostPixels) return void(hasOthers = true);
    ImageUnpacker unpacker;
    picture = ReadPixels(unpacker, image, ImagePart::Samples, ImagePlace({width, 0, 0, height, 0, 0}),
                         {0, 0, width, height}, kMostPixels, nullptr, shown.state)
                  .colors;
    matrix = shown.state.matrix;
  }
  void TakeOperator(Operator const& shown) override {
    static constexpr std::string_view kHarmless[] = {"d0", "d1", "q", "Q", "cm", "BI"};
    hasOthers = hasOthers || std::find(std::begin(kHarmless), std::end(kHarmless), shown.name) == std::end(kHarmless);
  }

  bool hasPicture = false, hasOthers = false;
  std::shared_ptr<Bitmap const> picture;
  Matrix matrix;
};

}  // namespace

std::unique_ptr<StencilGlyph> StencilGlyph::Read(Document& document, InnerContent glyph, size_t& size) {
  PictureFinder finder;
  // Starting from the initial state makes the picture's matrix relative to the glyph, so what is
  // kept here fits wherever the glyph is shown.
  glyph.state = Interpreter::InitialState();
  bool const isSound = Attempt([&] { Interpreter(document, finder).Run(glyph); });
  if (!isSound || !finder.picture || finder.hasOthers) return nullptr;
  std::unique_ptr<StencilGlyph> stencil(new StencilGlyph(size));
  size += sizeof *stencil + finder.picture->bytes.size();
  stencil->whole_ = std::move(finder.picture);
  stencil->matrix_ = finder.matrix;
  return stencil;
}

std::shared_ptr<Bitmap const> StencilGlyph::BroughtTo(int width, int height) const {
  if (width == whole_->width && height == whole_->height) return whole_;
  Bitmap bitmap;
  bitmap.width = width;
  bitmap.height = height;
  bitmap.bytes.resize(size_t(width) * height);
  RowShrinker shrinker(whole_->width, whole_->height, 1, width, height);
  // A row of the result can take several rows of the picture; `to` moves on only when one is
  // finished.
  for (int from = 0, to = 0; from < whole_->height; from++) {
    if (shrinker.Add(whole_->Row(from), bitmap.Row(to))) to++;
  }
  return std::make_shared<Bitmap const>(std::move(bitmap));
}

GlyphMask const* StencilGlyph::MaskIn(ImagePlace const& place) {
  if (!place.isUpright || place.width > whole_->width || place.height > whole_->height) return nullptr;
  Matrix const& m = place.matrix;
  // The key leaves out the offset, so one mask serves places with the same sides. Pointers into
  // the map stay valid as it grows.
  auto const [known, isNew] = masks_.try_emplace({m.a, m.b, m.c, m.d});
  GlyphMask& mask = known->second;
  if (!isNew) return &mask;
  // Sides that run backwards are shifted to start at zero: with a = 12, d = -20 and no b or c, the
  // offset is (0, 20) and the mask 12 by 20 pixels.
  ImagePlace const atOrigin({m.a, m.b, m.c, m.d, std::max(0.0, -m.a - m.c), std::max(0.0, -m.b - m.d)});
  PlacedBitmap const bitmap(BroughtTo(static_cast<int>(place.width), static_cast<int>(place.height)), atOrigin,
                            Smoothed::None);
  mask.width = static_cast<int>(std::abs(m.a + m.c));
  mask.height = static_cast<int>(std::abs(m.b + m.d));
  mask.coverage.resize(size_t(mask.width) * mask.height + kMixMargin);
  for (int y = 0; y < mask.height; y++) bitmap.Read(0, y, mask.width, &mask.coverage[size_t(y) * mask.width]);
  size_ += sizeof mask + mask.coverage.size();
  return &mask;
}

StencilGlyph* StencilGlyphs::Find(Document& document, InnerContent const& glyph) {
  auto const known = glyphs_.find(glyph.stream.value);
  // A null entry counts as known too, so a glyph that is something else is not interpreted again.
  if (known != glyphs_.end()) return known->second.get();
  if (glyphs_.empty()) {
    sources_ = ObjectWatch(glyph.stream);
    sources_.Accept();
  }
  // Added whatever Read returns, since a change could also turn another glyph into a stencil.
  sources_.Add(glyph.stream);
  std::unique_ptr<StencilGlyph> stencil = StencilGlyph::Read(document, glyph, size_);
  return (glyphs_[glyph.stream.value] = std::move(stencil)).get();
}
