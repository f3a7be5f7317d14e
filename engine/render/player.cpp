/*
 * Paints a display list into one band of a surface. Play sets up the row buffers and the bottom
 * layer, and PlayItems walks the items: Take readies an item's paint and masks, the coverage
 * functions turn outlines and glyphs into stretches of pixels, and Solid and Mask bring these to
 * the current layer, mostly through Put. A group is painted into a layer of its own that Push
 * opens, LayDown mixes into the one below and Pop clears. Masks are made on demand by the same
 * coverage code, or by playing items into a layer, which is why Take and MaskOf can call each
 * other. Layers, masks and row buffers are shared state of the Player, so the order of these calls
 * matters.
 */
#include "engine/render/player.h"

#include <cmath>
#include <cstring>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/mapping.h"

using Item = DisplayList::Item;

namespace {

// Up to this width a single color goes through MixColor instead of a color row and a spread alpha.
constexpr int kShort = 24;  // pixels of a row, such as one of a letter
// The number of masks kept follows from the size of the band: at 1000 x 100 pixels, 16777216 /
// 100000 gives 167. Large bands still keep 12, even if that takes more than the limit in bytes.
constexpr size_t kFewestMasksKept = 12, kMostMasksKept = 500, kMostMaskBytes = 1 << 24;

// The channels that overprinting leaves alone; null: they become 0.
void CopyOthers(uint64_t painted, int channels, uint8_t* to, uint8_t const* from, size_t bytes) {
  // With 4 channels and painted = 0b0011, the bytes 2, 6, 10 ... and then 3, 7, 11 ... are
  // replaced. Rows must begin at the first channel of a pixel.
  for (int k = 0; k < channels; k++) {
    if (painted >> k & 1) continue;
    for (size_t i = k; i < bytes; i += channels) to[i] = from ? from[i] : 0;
  }
}

}  // namespace

// A group while it is painted, or the surface itself. All bytes are 0 before and after.
struct Player::Layer {
  PixelBox box;
  PixelKind kind;
  bool isIsolated = true, isKnockout = false;
  // Points into memory, except in the bottom layer, where it is the surface's own.
  uint8_t* pixels = nullptr;
  uint8_t* alpha = nullptr;  // null: opaque
  uint8_t* shape = nullptr;  // kept only below knockout groups
  size_t rowBytes = 0, alphaRowBytes = 0;
  std::vector<uint8_t> memory;
  struct Stretch {
    int begin, end;
  };
  // Whatever writes into a layer must report it here through Touch: LayDown carries over these
  // stretches and no others, and Pop clears no others. Empty for the surface, which is neither
  // laid down nor cleared.
  std::vector<Stretch> touched;  // of each row

  // What lies below it, for those that are within many others (ReadBelow).
  std::vector<uint8_t> below;      // of each row its colors, and then their alpha
  std::vector<bool> isBelowKnown;  // for each row; empty: for none
  // One answer is enough for all rows, since it depends on which layers lie below and not on their
  // pixels.
  bool isBelowOpaque = false;

  uint8_t* At(int x, int y) const { return pixels + (y - box.top) * rowBytes + size_t(x - box.left) * kind.channels; }
  uint8_t* AlphaAt(int x, int y) const { return alpha + (y - box.top) * alphaRowBytes + (x - box.left); }
  uint8_t* ShapeAt(int x, int y) const { return shape + (y - box.top) * alphaRowBytes + (x - box.left); }
  void Touch(int x, int y, int count) {
    if (touched.empty()) return;
    Stretch& row = touched[y - box.top];
    row.begin = std::min(row.begin, x);
    row.end = std::max(row.end, x + count);
  }
};

// A mask as far as it lies in the band.
struct Player::BandMask {
  int32_t index = -1;
  PixelBox box;
  // The value for each pixel that is not in the box.
  uint8_t outside = 0;
  std::vector<uint8_t> bytes;

  // Only for places within the box; Multiply sees to the rest.
  uint8_t* At(int x, int y) { return bytes.data() + size_t(y - box.top) * box.Width() + (x - box.left); }

  // Splits the stretch at the borders of the box. With a box from 10 to 20, x = 5 and count = 20,
  // the first 5 values are multiplied by outside, the next 10 by the mask's bytes, the last 5 by
  // outside again.
  void Multiply(int x, int y, int count, uint8_t* values) {
    int const begin = std::clamp(box.left, x, x + count), end = std::clamp(box.right, begin, x + count);
    if (y < box.top || y >= box.bottom || begin >= end) return MultiplyRow(values, outside, count);
    if (begin > x) MultiplyRow(values, outside, begin - x);
    MultiplyRow(values + (begin - x), At(begin, y), end - begin);
    if (end < x + count) MultiplyRow(values + (end - x), outside, x + count - end);
  }
};

Player::Player() = default;
Player::~Player() = default;

// Paints what the list shows within the band. Row buffers and layers stay allocated for the next
// call and only grow; masks and the pointer to the paint do not outlive the call.
void Player::Play(DisplayList const& list, Surface const& surface, PixelBox const& band) {
  list_ = &list;
  band_ = band.Intersection(surface.box);
  if (band_.IsEmpty()) return;
  // Masks are found by their index in the list and are cut to the band, so those of another list
  // or band must not be found.
  masks_.clear();
  masksKept_ = std::clamp(kMostMaskBytes / (size_t(band_.Width()) * band_.Height()), kFewestMasksKept, kMostMasksKept);
  // The row buffers serve all layers, so the one with the most channels decides their size.
  int channels = surface.kind.channels;
  for (DisplayList::Layer const& layer : list.layers) channels = std::max<int>(channels, layer.kind.channels);
  for (DisplayList::Mask const& mask : list.masks) channels = std::max<int>(channels, mask.pixels.channels);
  size_t const width = band_.Width() + kRowMargin, bytes = width * channels;
  // These five always have the same size, on which Memory relies.
  if (colorRow_.size() < bytes) {
    for (auto* row : {&colorRow_, &colors_, &backdrop_, &spread_, &spreadShape_}) row->resize(bytes);
  }
  // full_ holds nothing but 255 and is passed on as coverage or as the color of an alpha row, so
  // nobody may write to it.
  if (full_.size() < width) {
    for (auto* row : {&backdropAlpha_, &shape_, &alpha_}) row->resize(width);
    full_.assign(width, 255);
  }

  // The bottom layer borrows the surface's memory and keeps none itself.
  if (layers_.empty()) layers_.push_back(std::make_unique<Layer>());
  Layer& base = *layers_.front();
  base.box = surface.box;
  base.kind = surface.kind;
  base.pixels = surface.pixels;
  base.rowBytes = surface.rowBytes;
  base.alpha = surface.alpha;
  base.alphaRowBytes = surface.alphaRowBytes;
  depth_ = 1;
  PlayItems(0, static_cast<uint32_t>(list.items.size()));
  clip_ = softMask_ = nullptr;
  masks_.clear();
  // Take compares addresses to see whether the color row still holds. A paint of the next list
  // could have the same address.
  paint_ = nullptr;
}

// Counts the five color rows and the layers; masks and the rows of one byte for each pixel are
// left out.
size_t Player::Memory() const {
  size_t bytes = colorRow_.size() * 5;
  for (auto const& layer : layers_) bytes += layer->memory.size() + layer->below.size();
  return bytes;
}

// Paints count items from first on into the current layer. What belongs to a group follows its
// item directly, and item.count tells how many items that are.
void Player::PlayItems(uint32_t first, uint32_t count) {
  // What a group holds may reach a pixel farther than the group, where its clip is turned.
  PixelBox const visible = band_.Intersection(layers_[depth_ - 1]->box);
  for (uint32_t i = first; i < first + count; i++) {
    // Hands over the work done since the last item and starts again from 0.
    EndIfCancelled(std::exchange(work_, 0));
    Item const& item = list_->items[i];
    PixelBox const box = item.box.Intersection(visible);
    if (item.kind == Item::MaskContent) {
      // The content of a mask is not painted where it stands in the list; FillSoftMask plays items
      // when a mask is needed.
      i += item.count;
    } else if (item.kind == Item::Layer) {
      if (!box.IsEmpty()) PlayLayer(item, box);
      // Skips the content even if the group was not visible. For a group at 5 with 3 items, i
      // becomes 8 and the loop goes on at 9.
      i += item.count;
    } else if (!box.IsEmpty()) {
      PlayItem(item, box);
    }
  }
}

void Player::PlayItem(Item const& item, PixelBox const& box) {
  // Must come first: the painting functions rely on the paint, the masks and isPlain_ that it
  // sets.
  Take(list_->paints[item.paint], item.clip);
  switch (item.kind) {
    case Item::Path:
      return Cover({item.first, item.count}, FillRule::Winding, box, *this);
    case Item::EvenOddPath:
      return Cover({item.first, item.count}, FillRule::EvenOdd, box, *this);
    case Item::Rectangle:
      for (int y = box.top; y < box.bottom; y++) Solid(box.left, y, box.Width(), 255);
      return;
    case Item::Square:
      for (int y = box.top; y < box.bottom; y++) {
        PixelStretch const row = MiddlesIn<4>(&list_->points[list_->ContourBegin(item.first)], y, box);
        // Pixels are covered fully or not at all here, so there are no soft edges.
        if (row.begin < row.end) Solid(row.begin, y, row.end - row.begin, 255);
      }
      return;
    case Item::Glyphs:
      return CoverGlyphs(item.first, item.count, box, *this);
    case Item::Mesh:
      return PlayMesh(item, box);
    case Item::Layer:
    case Item::MaskContent:
      return;
  }
}

// ---- Coverage -------------------------------------------------------------------------------------------------------

template <class Painter>
void Player::Cover(DisplayList::Contours contours, FillRule rule, PixelBox const& box, Painter&& painter) {
  constexpr uint32_t kPointsBetween = 1 << 12;
  cells_.Begin(box);
  float const top = static_cast<float>(box.top), bottom = static_cast<float>(box.bottom);
  float const width = static_cast<float>(box.Width()), height = bottom - top;
  float lengths = 0;  // of all lines here
  uint32_t i = list_->ContourBegin(contours.first);
  for (uint32_t contour = contours.first; contour < contours.first + contours.count; contour++) {
    uint32_t const end = list_->contourEnds[contour];
    // An empty contour has no last point; end - 1 would belong to another one.
    if (i == end) continue;
    PixelPoint before = list_->points[end - 1];
    for (; i < end; i++) {
      if (i % kPointsBetween == 0) EndIfCancelled();
      PixelPoint const point = list_->points[i];
      // Only the height rules out a line. One to the left of the box must stay, as it still
      // decides whether the pixels to its right are inside.
      bool const isOutside = (before.y <= top && point.y <= top) || (before.y >= bottom && point.y >= bottom);
      if (!isOutside) {
        cells_.Line(before.x, before.y, point.x, point.y);
        // Each line is counted with no more than the size of the box, so that a huge one does not
        // pass for endless work. One of 30 across and 40 down adds 70, which makes 280 units of
        // work below.
        lengths += std::min(std::abs(point.x - before.x), width) + std::min(std::abs(point.y - before.y), height);
      }
      before = point;
    }
  }
  work_ += i - list_->ContourBegin(contours.first) + static_cast<int64_t>(4 * lengths);
  if (rule == FillRule::EvenOdd) {
    cells_.Sweep<FillRule::EvenOdd>(painter);
  } else {
    cells_.Sweep<FillRule::Winding>(painter);
  }
}

template <class Painter>
void Player::CoverGlyphs(uint32_t first, uint32_t count, PixelBox const& box, Painter&& painter) {
  constexpr uint32_t kGlyphsBetween = 1 << 6;
  // The short way paints the color of paint_ into the layer. While a mask is filled the painter is
  // another type, and paint_ may be null or that of another item.
  bool const mixes = std::is_same_v<Painter, Player&> && MixesColor();
  Layer const& layer = *layers_[depth_ - 1];
  for (uint32_t i = first; i < first + count; i++) {
    if (i % kGlyphsBetween == 0) EndIfCancelled();
    DisplayList::PlacedGlyph const& glyph = list_->glyphs[i];
    GlyphMask const& mask = *glyph.mask;
    int const x = glyph.x + mask.left, y = glyph.y + mask.top;
    PixelBox const part = box.Intersection({x, y, x + mask.width, y + mask.height});
    if (part.IsEmpty()) continue;
    // The first visible byte of the glyph. If it is 10 wide and begins 2 rows above and 3 pixels
    // left of the part, that is byte 23.
    uint8_t const* row = mask.coverage.data() + size_t(part.top - y) * mask.width + (part.left - x);
    // A soft glyph under a sharp paint must go through Mask, which makes its coverage sharp.
    bool const isReady = mixes && (mask.isSharp || !paint_->isSharp);
    // MixColor reads and rewrites up to kMixMargin bytes behind each row. These are at most as
    // many pixels, so this keeps it within the columns of the band.
    if (isReady && part.Width() <= kShort && part.right + kMixMargin <= band_.right) {
      // Needs no Touch, since MixesColor allows only a layer without alpha, which is the surface.
      MixColor(layer.kind.channels, layer.At(part.left, part.top), layer.rowBytes, paint_->color.data(),
               {row, size_t(mask.width), part.Width(), part.Height()});
      continue;
    }
    for (int line = part.top; line < part.bottom; line++, row += mask.width) {
      painter.Mask(part.left, line, part.Width(), row);
    }
  }
}

// ---- Painting -------------------------------------------------------------------------------------------------------

void Player::Take(DisplayList::Paint const& paint, int32_t clip) {
  HeldMask softMask = MaskOf(paint.softMask);  // these two may take other paints
  // The first mask is held by a local variable meanwhile, so its count is above 1 and MaskOf
  // cannot reuse its memory for the second.
  HeldMask cut = MaskOf(clip);
  softMask_ = std::move(softMask);
  clip_ = std::move(cut);
  // The color row stays valid for the same paint in the same layer. Push and Pop set paint_ to
  // null, so that a change of layers leads here, too.
  if (&paint != paint_) colorRowBytes_ = 0;
  paint_ = &paint;
  Layer const& layer = *layers_[depth_ - 1];
  // True if coverage alone decides what is painted. Layers that are knockout groups or keep a
  // shape are ruled out, because the short ways in Solid and Mask would not keep the shape up to
  // date.
  isPlain_ =
      paint.IsPlain() && !clip_ && paint.channels == DisplayList::kAllChannels && !layer.isKnockout && !layer.shape;
}

// The paint's color, again and again.
uint8_t const* Player::ColorRow(int count) {
  int const channels = layers_[depth_ - 1]->kind.channels;
  size_t const bytes = size_t(count) * channels;
  if (!colorRowBytes_) {
    std::copy_n(paint_->color.data(), channels, colorRow_.data());
    colorRowBytes_ = channels;
  }
  while (colorRowBytes_ < bytes) {
    size_t const more = std::min(colorRowBytes_, bytes - colorRowBytes_);
    memcpy(colorRow_.data() + colorRowBytes_, colorRow_.data(), more);
    colorRowBytes_ += more;
  }
  return colorRow_.data();
}

// Paints a stretch of even coverage. Opaque and plain, it is written straight into the layer;
// otherwise it becomes a row of coverage for Mask.
void Player::Solid(int x, int y, int count, uint8_t coverage) {
  work_ += 8 + count / 4;
  if (coverage != 255 || !isPlain_ || (paint_->source && paint_->source->HasAlpha())) {
    if (coverage == 255) return Mask(x, y, count, full_.data());
    // Mask recognizes this very row and does not copy it onto itself.
    uint8_t* const row = shape_.data();
    memset(row, coverage, count);
    return Mask(x, y, count, row);
  }
  Layer& layer = *layers_[depth_ - 1];
  layer.Touch(x, y, count);
  if (paint_->source) {
    // The source has no alpha here, so what it may leave in alpha_ is not used.
    paint_->source->Read(x, y, count, layer.At(x, y), alpha_.data());
  } else {
    memcpy(layer.At(x, y), ColorRow(count), size_t(count) * layer.kind.channels);
  }
  if (layer.alpha) memset(layer.AlphaAt(x, y), 255, count);
}

// Into the surface itself, which needs no more.
bool Player::MixesColor() const {
  Layer const& layer = *layers_[depth_ - 1];
  // A source has more than one color, and a layer with alpha would need its alpha and its touched
  // stretch updated as well. MixColor takes up to four channels.
  return isPlain_ && !paint_->source && !layer.alpha && layer.kind.channels <= 4 && layer.kind.channels != 2;
}

// Turns coverage into two rows for Put. The shape is where the thing is, from coverage and clip;
// alpha is how much of it is seen, with the source's alpha, opacity and soft mask on top. They
// differ in knockout groups: coverage 255 at opacity 128 removes all that was there, and puts in
// only half of the new color.
void Player::Mask(int x, int y, int count, uint8_t const* coverage) {
  if (count <= kShort && !paint_->isSharp && MixesColor()) {
    Layer& layer = *layers_[depth_ - 1];
    return MixColor(layer.kind.channels, layer.At(x, y), paint_->color.data(), coverage, count);
  }
  uint8_t const* straight;
  bool hasAlpha = false;
  if (paint_->source) {
    paint_->source->Read(x, y, count, colors_.data(), alpha_.data());
    hasAlpha = paint_->source->HasAlpha();
    straight = colors_.data();
  } else {
    straight = ColorRow(count);
  }
  // Without clip, opacity and the like, shape and alpha are both the coverage.
  if (isPlain_ && !paint_->isSharp && !hasAlpha) return Put(x, y, count, straight, coverage, coverage);

  uint8_t* const shape = shape_.data();
  uint8_t* const alpha = alpha_.data();
  if (coverage != shape) memcpy(shape, coverage, count);
  if (paint_->isSharp) {
    // 127 becomes 0 and 128 becomes 255. It comes before the clip, whose edges thus stay soft.
    for (int i = 0; i < count; i++) shape[i] = shape[i] < 128 ? 0 : 255;
  }
  if (clip_) clip_->Multiply(x, y, count, shape);
  if (hasAlpha) {
    MultiplyRow(alpha, shape, count);
    // Where the source is transparent, what lay there before stays, even in a knockout group.
    if (paint_->hasGaps) memcpy(shape, alpha, count);
  } else {
    memcpy(alpha, shape, count);
  }
  if (paint_->opacity != 255) MultiplyRow(alpha, paint_->opacity, count);
  if (softMask_) softMask_->Multiply(x, y, count, alpha);
  uint8_t const* const shown = paint_->isOpacityShape ? alpha : shape;
  // A source cannot be cut up as below: each piece gets the same start of straight, which is right
  // only for a row that repeats one color.
  if (paint_->source || paint_->blendMode == BlendMode::Normal) return Put(x, y, count, straight, shown, alpha);
  // Blending takes long: only where there is something, such as letters.
  for (int begin = 0, end = 0; begin < count; begin = end) {
    while (begin < count && !shape[begin]) begin++;
    // Up to 6 empty pixels are bridged to avoid many tiny pieces. If the last covered pixel is 4,
    // one at 11 still belongs to the piece (11 - 4 = 7), one at 12 begins the next.
    constexpr int kGap = 8;
    int last = begin;
    for (end = begin; end < count && end - last < kGap; end++) {
      if (shape[end]) last = end;
    }
    // Ends at the last covered pixel, not behind the gap. At the end of the row there may be
    // nothing left to paint.
    if (begin < count) Put(x + begin, y, last + 1 - begin, straight, shown + begin, alpha + begin);
  }
}

// Mixes straight colors into the current layer, after blending and overprinting, and keeps its
// alpha, shape and touched stretch up to date. Shape matters only for knockout groups and layers
// that keep one.
void Player::Put(int x, int y, int count, uint8_t const* straight, uint8_t const* shape, uint8_t const* alpha) {
  // This rests on the order of the blend modes: up to Normal, then those before Luminosity, then
  // the rest.
  work_ += int64_t{count} * (paint_->blendMode <= BlendMode::Normal      ? 1
                             : paint_->blendMode < BlendMode::Luminosity ? 8
                                                                         : 30);
  Layer& layer = *layers_[depth_ - 1];
  layer.Touch(x, y, count);
  int const channels = layer.kind.channels;
  size_t const bytes = size_t(count) * channels;
  uint8_t* const spread = spread_.data();
  Spread(channels, spread, alpha, count);

  bool const isOverprinted = paint_->channels != DisplayList::kAllChannels;
  bool const isBlended = paint_->blendMode != BlendMode::Normal;
  if (isOverprinted && !isBlended && (!layer.alpha || (layer.isIsolated && !layer.isKnockout))) {
    // An alpha of 0 for a channel leaves it as it is, which saves reading the backdrop.
    CopyOthers(paint_->channels, channels, spread, nullptr, bytes);
  } else if (isOverprinted || isBlended) {
    uint8_t* const backdropAlpha = backdropAlpha_.data();
    uint8_t* const backdrop = backdrop_.data();
    uint8_t* const kept = spreadShape_.data();
    uint8_t* const result = colors_.data();
    // BlendRow and CopyOthers write to the colors, so the paint's color row or the pixels of a
    // layer are copied first. A source has been read into colors_ already.
    if (straight != result) memcpy(result, straight, bytes);
    bool const isOpaque = ReadBackdrop(depth_ - 1, x, y, count, backdrop, backdropAlpha);
    // Must come before BlendRow, which spoils the backdrop.
    if (isOverprinted) memcpy(kept, backdrop, bytes);
    if (isBlended) {
      BlendRow(paint_->blendMode, layer.kind, result, backdrop, isOpaque ? nullptr : backdropAlpha, count);
    }
    // Channels that are not painted take the backdrop's own values, whatever blending made of
    // them.
    if (isOverprinted) CopyOthers(paint_->channels, channels, result, kept, bytes);
    straight = result;
  }

  if (layer.isKnockout) {
    // This reuses the row that held the kept backdrop, which is no longer needed.
    Spread(channels, spreadShape_.data(), shape, count);
    ReplaceRow(layer.At(x, y), straight, spreadShape_.data(), spread, bytes);
    // Alpha is treated like a color of 255: it becomes alpha · (1 - shape) + the new alpha.
    if (layer.alpha) ReplaceRow(layer.AlphaAt(x, y), full_.data(), shape, alpha, count);
  } else {
    MixRow(layer.At(x, y), straight, spread, bytes);
    if (layer.alpha) CoverRow(layer.AlphaAt(x, y), alpha, count);
  }
  if (layer.shape) CoverRow(layer.ShapeAt(x, y), shape, count);
}

// What lies below the next thing that is painted into a layer, multiplied by its alpha. True: it is opaque, and alpha
// was not written.
bool Player::ReadBackdrop(size_t depth, int x, int y, int count, uint8_t* colors, uint8_t* alpha) {
  Layer const& layer = *layers_[depth];
  size_t const bytes = size_t(count) * layer.kind.channels;
  if (!layer.alpha) {
    memcpy(colors, layer.At(x, y), bytes);
    return true;
  }
  // Things in a knockout group do not see each other, only what lies below the group. If it is
  // isolated, too, that is nothing.
  if (layer.isKnockout) {
    if (!layer.isIsolated) return ReadBelow(depth, x, y, count, colors, alpha);
    memset(colors, 0, bytes);
    memset(alpha, 0, count);
    return false;
  }
  if (layer.isIsolated) {
    memcpy(colors, layer.At(x, y), bytes);
    memcpy(alpha, layer.AlphaAt(x, y), count);
    return false;
  }
  bool const isOpaque = ReadBelow(depth, x, y, count, colors, alpha);
  uint8_t const* own = layer.At(x, y);
  uint8_t const* const cover = layer.AlphaAt(x, y);
  // Puts the layer's own colors over what lies below. Own 100 with alpha 128 over 200 gives 100 +
  // 200 · 127 / 255, which is 200. The limit of 255 catches what rounding adds.
  for (int i = 0; i < count; i++) {
    for (int k = 0; k < layer.kind.channels; k++, colors++, own++) {
      *colors = static_cast<uint8_t>(std::min(255, *own + Times(*colors, 255 - cover[i])));
    }
    if (!isOpaque) alpha[i] = static_cast<uint8_t>(cover[i] + Times(alpha[i], 255 - cover[i]));
  }
  return isOpaque;
}

// The same for what lies below the layer itself.
bool Player::ReadBelow(size_t depth, int x, int y, int count, uint8_t* colors, uint8_t* alpha) {
  constexpr size_t kFewLayers = 4;
  if (depth <= kFewLayers) return ReadBackdrop(depth - 1, x, y, count, colors, alpha);
  // It stays as it is until the layer is complete, and would be put together from many others each time.
  Layer& layer = *layers_[depth];
  // One row holds all its colors and then its alpha: for 100 pixels of 3 channels, 400 bytes with
  // alpha from byte 300 on.
  size_t const channels = layer.kind.channels, width = layer.box.Width(), bytes = width * channels;
  if (layer.isBelowKnown.empty()) {
    layer.isBelowKnown.resize(layer.box.Height());
    layer.below.resize(layer.isBelowKnown.size() * (bytes + width));
  }
  size_t const row = y - layer.box.top, column = x - layer.box.left;
  uint8_t* const belowColors = &layer.below[row * (bytes + width)];
  uint8_t* const belowAlpha = belowColors + bytes;
  if (!layer.isBelowKnown[row]) {
    // Reads the whole row, not just this stretch, so that further stretches in it need only a
    // copy. The layer's box lies within those of the layers below it.
    layer.isBelowOpaque = ReadBackdrop(depth - 1, layer.box.left, y, static_cast<int>(width), belowColors, belowAlpha);
    layer.isBelowKnown[row] = true;
  }
  memcpy(colors, belowColors + column * channels, size_t(count) * channels);
  if (!layer.isBelowOpaque) memcpy(alpha, belowAlpha + column, count);
  return layer.isBelowOpaque;
}

// ---- Layers ---------------------------------------------------------------------------------------------------------

Player::Layer& Player::Push(PixelBox const& box, DisplayList::Layer const& facts, bool hasShape) {
  if (depth_ == layers_.size()) layers_.push_back(std::make_unique<Layer>());
  paint_ = nullptr;  // its row has another width there
  Layer& layer = *layers_[depth_++];
  layer.box = box;
  layer.kind = facts.kind;
  layer.isIsolated = facts.isIsolated;
  layer.isKnockout = facts.isKnockout;
  layer.alphaRowBytes = box.Width();
  layer.rowBytes = layer.alphaRowBytes * facts.kind.channels;
  size_t const plane = layer.alphaRowBytes * box.Height(), colors = plane * facts.kind.channels;
  // Colors, alpha and shape lie behind each other. Room for the shape is reserved even if it is
  // not kept.
  if (layer.memory.size() < colors + 2 * plane) ResizeAhead(layer.memory, colors + 2 * plane);
  layer.pixels = layer.memory.data();
  layer.alpha = layer.pixels + colors;
  layer.shape = hasShape ? layer.alpha + plane : nullptr;
  // Begin at the right and end at the left means untouched; the first Touch sets both.
  layer.touched.assign(box.Height(), {box.right, box.left});
  layer.isBelowKnown.clear();
  return layer;
}

// Clears just what was touched. A byte written without Touch would show up in the next group that
// gets this memory.
void Player::Pop() {
  paint_ = nullptr;
  Layer& layer = *layers_[--depth_];
  for (int y = layer.box.top; y < layer.box.bottom; y++) {
    auto const [begin, end] = layer.touched[y - layer.box.top];
    if (begin >= end) continue;
    memset(layer.At(begin, y), 0, size_t(end - begin) * layer.kind.channels);
    memset(layer.AlphaAt(begin, y), 0, end - begin);
    if (layer.shape) memset(layer.ShapeAt(begin, y), 0, end - begin);
  }
}

void Player::PlayLayer(Item const& item, PixelBox const& box) {
  DisplayList::Layer const& facts = list_->layers[item.first];
  Layer const& below = *layers_[depth_ - 1];
  Layer& layer = Push(box, facts, below.isKnockout || below.shape);
  // The content is found from the item's address, so the item must be the one in the list and not
  // a copy.
  PlayItems(static_cast<uint32_t>(&item - list_->items.data()) + 1, item.count);
  // The layer still counts in depth_ here. Otherwise a layer for a mask would be put in its place
  // and overwrite it.
  Take(list_->paints[item.paint], item.clip);  // whose masks may need further layers
  // For LayDown the layer below is the current one; Pop then needs the old depth again.
  depth_--;
  LayDown(layer, facts);
  depth_++;
  Pop();
}

// Onto the uppermost layer, with what was taken.
void Player::LayDown(Layer& layer, DisplayList::Layer const& facts) {
  Layer& below = *layers_[depth_ - 1];
  int const channels = below.kind.channels;
  // The simple way stays with multiplied colors, as nothing needs them straight: no conversion,
  // blending, overprinting or shape.
  bool const isSimple = !facts.toLayerBelow && paint_->blendMode == BlendMode::Normal && !below.isKnockout &&
                        !below.shape && paint_->channels == DisplayList::kAllChannels;
  for (int y = layer.box.top; y < layer.box.bottom; y++) {
    auto const [x, end] = layer.touched[y - layer.box.top];
    if (x >= end) continue;
    int const count = end - x;
    work_ += int64_t{count} * (isSimple ? 3 : 15);
    uint8_t* const shape = shape_.data();
    uint8_t* const alpha = alpha_.data();
    memset(shape, 255, count);
    if (clip_) clip_->Multiply(x, y, count, shape);
    memcpy(alpha, shape, count);
    if (paint_->opacity != 255) MultiplyRow(alpha, paint_->opacity, count);
    if (softMask_) softMask_->Multiply(x, y, count, alpha);
    if (isSimple) {
      below.Touch(x, y, count);
      Spread(channels, spread_.data(), alpha, count);
      // In spite of its name, the row holds the layer's alpha here, once for each channel.
      Spread(channels, spreadShape_.data(), layer.AlphaAt(x, y), count);
      LayRow(below.At(x, y), layer.At(x, y), spreadShape_.data(), spread_.data(), size_t(count) * channels);
      if (below.alpha) LayRow(below.AlphaAt(x, y), layer.AlphaAt(x, y), layer.AlphaAt(x, y), alpha, count);
      continue;
    }
    // This spoils the layer's colors, which is fine because Pop clears them next.
    DivideRow(layer.kind.channels, layer.At(x, y), layer.AlphaAt(x, y), count);
    uint8_t const* straight = layer.At(x, y);
    if (facts.toLayerBelow) {
      facts.toLayerBelow->Convert(straight, colors_.data(), count);
      straight = colors_.data();
    }
    MultiplyRow(alpha, layer.AlphaAt(x, y), count);
    // What the group left free is not part of its shape, so in a knockout group below it removes
    // nothing.
    if (layer.shape) MultiplyRow(shape, layer.ShapeAt(x, y), count);
    Put(x, y, count, straight, paint_->isOpacityShape ? alpha : shape, alpha);
  }
}

// ---- Masks ----------------------------------------------------------------------------------------------------------

Player::HeldMask Player::MaskOf(int32_t index) {
  // Those that are missing, from the newest to the first.
  std::vector<int32_t> missing;
  HeldMask mask;
  for (; index >= 0; index = list_->masks[index].before) {
    auto const known =
        std::find_if(masks_.rbegin(), masks_.rend(), [&](HeldMask const& m) { return m->index == index; });
    if (known != masks_.rend()) {
      // Moves the mask to the end, so the list is ordered by use and the front is the one to give
      // up first.
      std::rotate(masks_.rbegin(), known, known + 1);
      mask = masks_.back();
      break;
    }
    missing.push_back(index);
  }
  // From the oldest on, since each is multiplied by the one before. If 7 follows 4, 4 follows 2
  // and only 2 is known, 4 is made first and then 7.
  for (; !missing.empty(); missing.pop_back()) {
    EndIfCancelled();
    DisplayList::Mask const& facts = list_->masks[missing.back()];
    HeldMask const before = std::move(mask);
    // Takes over the memory of the mask unused for longest, unless someone still holds it, such as
    // clip_.
    if (masks_.size() >= masksKept_ && masks_.front().use_count() == 1) {
      mask = std::move(masks_.front());
      masks_.erase(masks_.begin());
    } else {
      mask = std::make_shared<BandMask>();
    }
    mask->index = missing.back();
    mask->outside = facts.outside;
    mask->box = facts.box.Intersection(band_);
    // Sides that crossed would give a negative width or height, and a huge number of bytes.
    if (mask->box.IsEmpty()) mask->box = {};
    mask->bytes.assign(size_t(mask->box.Width()) * mask->box.Height(), 0);
    work_ += mask->bytes.size() / 2;
    // May come back to MaskOf through the items of a soft mask and change masks_. So this mask is
    // added only when it is complete.
    FillMask(*mask, facts);
    if (before) {
      for (int y = mask->box.top; y < mask->box.bottom; y++) {
        before->Multiply(mask->box.left, y, mask->box.Width(), mask->At(mask->box.left, y));
      }
    }
    masks_.push_back(mask);
    // Masks in use cannot be taken over, so the list may outgrow its limit. Here it lets go of the
    // oldest; those who hold it keep it alive.
    if (masks_.size() > 2 * masksKept_) masks_.erase(masks_.begin());
  }
  return mask;
}

void Player::FillMask(BandMask& mask, DisplayList::Mask const& facts) {
  if (mask.box.IsEmpty()) return;
  struct Painter {
    BandMask& mask;
    void Solid(int x, int y, int count, uint8_t coverage) { memset(mask.At(x, y), coverage, count); }
    // Glyphs may overlap, so coverage is joined, not replaced: 128 onto 128 gives 192.
    void Mask(int x, int y, int count, uint8_t const* coverage) { CoverRow(mask.At(x, y), coverage, count); }
  } painter{mask};
  switch (facts.kind) {
    case DisplayList::Mask::Path:
      return Cover({facts.first, facts.count}, FillRule::Winding, mask.box, painter);
    case DisplayList::Mask::EvenOddPath:
      return Cover({facts.first, facts.count}, FillRule::EvenOdd, mask.box, painter);
    case DisplayList::Mask::Glyphs:
      return CoverGlyphs(facts.first, facts.count, mask.box, painter);
    case DisplayList::Mask::Alpha:
    case DisplayList::Mask::Luminosity:
      return FillSoftMask(mask, facts);
  }
}

void Player::FillSoftMask(BandMask& mask, DisplayList::Mask const& facts) {
  // An isolated layer in the mask's own kind of pixels; what is painted outside the mask must not
  // show through.
  Layer& layer = Push(mask.box, {facts.pixels, nullptr, true, false}, false);
  PlayItems(facts.first, facts.count);
  int const channels = facts.pixels.channels;
  for (int y = mask.box.top; y < mask.box.bottom; y++) {
    auto const [begin, end] = layer.touched[y - mask.box.top];
    uint8_t* const values = mask.At(mask.box.left, y);
    // For pixels that nothing touched. It is taken as it is, without the transfer below.
    memset(values, facts.outside, mask.box.Width());
    if (begin >= end) continue;
    int const count = end - begin;
    uint8_t* const part = values + (begin - mask.box.left);
    uint8_t const* const alpha = layer.AlphaAt(begin, y);
    if (facts.kind == DisplayList::Mask::Alpha) {
      memcpy(part, alpha, count);
    } else {
      // Puts the backdrop's color behind the pixels, since LuminosityRow expects them opaque.
      // Where alpha is 0, the backdrop alone counts.
      uint8_t* color = layer.At(begin, y);
      for (int i = 0; i < count; i++) {
        for (int k = 0; k < channels; k++, color++) {
          *color = static_cast<uint8_t>(*color + Times(facts.backdrop[k], 255 - alpha[i]));
        }
      }
      LuminosityRow(facts.pixels, part, layer.At(begin, y), count);
    }
    if (facts.transfer) {
      for (int i = 0; i < count; i++) part[i] = (*facts.transfer)[part[i]];
    }
  }
  Pop();
}

// ---- Meshes ---------------------------------------------------------------------------------------------------------

namespace {

using Floats = float __attribute__((vector_size(16)));
using Ints = int32_t __attribute__((vector_size(16)));

// Works on four numbers at once: comparisons of such vectors choose for each of them separately.
Floats Clamped(Floats value, Floats low, Floats high) {
  value = value > low ? value : low;
  return value < high ? value : high;
}

// An edge of a triangle, from its upper end down. It is the same for both triangles that have it.
struct Side {
  // The slope is computed from the other three, so they must be declared before it.
  double top, bottom, x, slope;

  // For a horizontal side the slope is no usable number. Neither PlayTriangle nor PlayEdge asks
  // for a place on one.
  Side(PixelPoint a, PixelPoint b) : top(a.y), bottom(b.y), x(a.x), slope((double{b.x} - x) / (bottom - top)) {}
  double At(double y) const { return x + (y - top) * slope; }
};

// Rounds up: 3.2 becomes 4, 3.0 stays 3. The place is limited first, so that it always fits into
// an int.
int PixelFrom(double place, int low, int high) {
  place = std::clamp<double>(place, low, high);
  int const pixel = static_cast<int>(place);
  return pixel + (place > pixel);
}

}  // namespace

// Paints pixels in the colors of a triangle. Outside, they are not beyond those of its corners.
class Player::TriangleColors {
 public:
  TriangleColors(DisplayList const& list, DisplayList::Mesh const& mesh, DisplayList::Triangle const& triangle,
                 Layer& layer)
      : mesh_(mesh),
        layer_(layer),
        channels_(layer.kind.channels),
        numbers_(mesh.table.empty() ? channels_ : 1),
        start_(triangle.corners[0]) {
    PixelPoint const* const p = triangle.corners;
    float const x1 = p[1].x - p[0].x, y1 = p[1].y - p[0].y, x2 = p[2].x - p[0].x, y2 = p[2].y - p[0].y;
    float const perArea = 1 / (x1 * y2 - x2 * y1);
    // Corners in one line make the divisor 0 and the result infinite. Such a triangle has no
    // gradient and must not be painted.
    hasArea_ = std::isfinite(perArea);
    for (int k = 0; k < numbers_; k += kGroup) {
      auto const colorOf = [&](int corner) {  // there is room behind the last one
        Floats color;
        memcpy(&color, list.meshColors.data() + triangle.colors[corner] + k, sizeof color);
        // The half makes cutting off the fraction in Paint round to the nearest: 99.7 becomes
        // 100.2 and then 100.
        return color + 0.5f;
      };
      Floats const a = colorOf(0), b = colorOf(1), c = colorOf(2), low = a < b ? a : b, high = a > b ? a : b;
      // The change of color for one pixel to the right and one down. For corners (0, 0), (10, 0)
      // and (0, 10) with b - a = 50 and c - a = 0, across is 50 · 10 / 100 = 5 and down is 0.
      gradients_[k / kGroup] = {a, ((b - a) * y2 - (c - a) * y1) * perArea, ((c - a) * x1 - (b - a) * x2) * perArea,
                                low < c ? low : c, high > c ? high : c};
    }
  }

  bool HasArea() const { return hasArea_; }

  // Writes opaque pixels over what is there. The layer must have alpha.
  void Paint(int x, int y, int count) const {
    float const right = x + 0.5f - start_.x, down = y + 0.5f - start_.y;
    layer_.Touch(x, y, count);
    uint8_t* const alpha = layer_.AlphaAt(x, y);
    for (int k = 0; k < numbers_; k += kGroup) {
      Gradient const& g = gradients_[k / kGroup];
      Floats value = g.first + right * g.across + down * g.down;
      uint8_t* out = layer_.At(x, y) + k;
      for (int i = 0; i < count; i++, value += g.across, out += channels_) {
        auto const color = __builtin_convertvector(Clamped(value, g.low, g.high), Ints);
        alpha[i] = 255;
        if (!mesh_.table.empty()) {
          // The number lies between those of the corners, so the index does, too.
          CopyPixel(channels_, out, mesh_.table.data() + size_t(color[0]) * channels_);
          continue;
        }
        out[0] = static_cast<uint8_t>(color[0]);
        // The last group may be incomplete: with 6 channels, the second one writes only two. More
        // would spill into the next pixel.
        if (numbers_ - k > 1) out[1] = static_cast<uint8_t>(color[1]);
        if (numbers_ - k > 2) out[2] = static_cast<uint8_t>(color[2]);
        if (numbers_ - k > 3) out[3] = static_cast<uint8_t>(color[3]);
      }
    }
  }

 private:
  static constexpr int kGroup = 4;
  struct Gradient {
    Floats first, across, down, low, high;
  };

  DisplayList::Mesh const& mesh_;
  Layer& layer_;
  int const channels_, numbers_;
  PixelPoint const start_;
  bool hasArea_;
  Gradient gradients_[PixelKind::kMostChannels / kGroup];
};

// Each pixel whose middle lies in the triangle: neighbours leave no gap and have no pixel in common.
void Player::PlayTriangle(DisplayList::Triangle const& triangle, DisplayList::Mesh const& mesh, PixelBox const& box) {
  PixelPoint top = triangle.corners[0], middle = triangle.corners[1], bottom = triangle.corners[2];
  auto const order = [](PixelPoint& a, PixelPoint& b) {
    if (b.y < a.y || (b.y == a.y && b.x < a.x)) std::swap(a, b);
  };
  // Sorts by height, then from left to right. Triangles that share a side thus compute it from the
  // same ends in the same order, and get exactly the same border.
  order(top, middle), order(middle, bottom), order(top, middle);
  int const first = PixelFrom(top.y - 0.5, box.top, box.bottom), end = PixelFrom(bottom.y - 0.5, box.top, box.bottom);
  if (first >= end) return;
  // Takes the triangle as it was, since its colors belong to the unsorted corners.
  TriangleColors const colors(*list_, mesh, triangle, *layers_[depth_ - 1]);
  if (!colors.HasArea()) return;
  Side const whole(top, bottom), upper(top, middle), lower(middle, bottom);
  for (int y = first; y < end; y++) {
    // One side spans the full height; the other changes at the middle corner. Its horizontal part,
    // if there is one, is not reached by the middle of a row.
    double const one = whole.At(y + 0.5), other = (y + 0.5 < middle.y ? upper : lower).At(y + 0.5);
    // A middle on the left border is in, one on the right is out: borders at 2.5 and 5.5 give the
    // pixels 2, 3 and 4.
    int const left = PixelFrom(std::min(one, other) - 0.5, box.left, box.right);
    int const right = PixelFrom(std::max(one, other) - 0.5, box.left, box.right);
    if (left < right) colors.Paint(left, y, right - left);
  }
}

// Those that it only touches, and that are no other triangle's: the layer is cut to the outline of the mesh.
void Player::PlayEdge(DisplayList::Triangle const& triangle, DisplayList::Mesh const& mesh, PixelBox const& box) {
  constexpr double kReach = DisplayList::Triangle::kReach;
  Layer& layer = *layers_[depth_ - 1];
  PixelPoint const* const p = triangle.corners;
  auto const side = [](PixelPoint a, PixelPoint b) { return a.y < b.y ? Side(a, b) : Side(b, a); };
  Side const sides[] = {side(p[0], p[1]), side(p[1], p[2]), side(p[2], p[0])};
  int const first = PixelFrom(std::min({p[0].y, p[1].y, p[2].y}) - 1 - kReach, box.top, box.bottom);
  int const end = PixelFrom(std::max({p[0].y, p[1].y, p[2].y}) + kReach, box.top, box.bottom);
  std::optional<TriangleColors> colors;
  for (int y = first; y < end; y++) {
    double left = box.right, right = box.left;
    for (Side const& side : sides) {
      // The part of the side within this row, widened by kReach. As it is straight, its ends are
      // also its farthest points left and right.
      double const top = std::max(side.top, y - kReach), bottom = std::min(side.bottom, y + 1 + kReach);
      if (top >= bottom) continue;
      left = std::min({left, side.At(top), side.At(bottom)});
      right = std::max({right, side.At(top), side.At(bottom)});
    }
    int x = PixelFrom(left - 1 - kReach, box.left, box.right);
    int const last = PixelFrom(right + kReach, box.left, box.right);
    while (x < last) {
      uint8_t const* const row = layer.AlphaAt(x, y);
      // Alpha 0 marks a pixel that no triangle has painted. Painting makes it 255, so each is
      // filled once.
      void const* const free = memchr(row, 0, last - x);
      if (!free) break;
      x += static_cast<int>(static_cast<uint8_t const*>(free) - row);
      // Made only when a free pixel is found, as many triangles at the edge may have none.
      if (!colors) colors.emplace(*list_, mesh, triangle, layer);
      if (!colors->HasArea()) return;
      colors->Paint(x++, y, 1);
    }
  }
}

void Player::PlayMesh(Item const& item, PixelBox const& box) {
  DisplayList::Mesh const& mesh = list_->meshes[item.first];
  std::vector<DisplayList::Triangle const*> atEdge;
  for (uint32_t i = 0; i < mesh.count; i++) {
    if (i % mesh.kGroup == 0) {
      EndIfCancelled();
      auto const [top, bottom] = mesh.rows[i / mesh.kGroup];
      constexpr float kReach = DisplayList::Triangle::kReach;
      if (bottom + kReach <= static_cast<float>(box.top) || top - kReach >= static_cast<float>(box.bottom)) {
        // The group lies above or below the box. With the step of the loop, this leads to the
        // first triangle of the next one.
        i += mesh.kGroup - 1;
        continue;
      }
    }
    DisplayList::Triangle const& triangle = list_->triangles[mesh.first + i];
    PlayTriangle(triangle, mesh, box);
    // Edges wait until all triangles have painted their middles, as they may only fill what is
    // left free. A sharp paint has none.
    if (triangle.isAtEdge && !paint_->isSharp) atEdge.push_back(&triangle);
  }
  for (; !atEdge.empty(); atEdge.pop_back()) {  // what lies on top comes first, since it stays
    if (atEdge.size() % mesh.kGroup == 0) EndIfCancelled();
    PlayEdge(*atEdge.back(), mesh, box);
  }
  Layer& layer = *layers_[depth_ - 1];
  // TriangleColors does not write the shape. Both planes have the same size and no gaps between
  // rows, so one copy will do.
  if (layer.shape) memcpy(layer.shape, layer.alpha, layer.alphaRowBytes * layer.box.Height());
}
