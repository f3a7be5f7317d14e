/*
 * Turns the outlines of glyphs into masks of coverage and keeps both for later use. GlyphCache
 * finds or makes the GlyphSet for a font, matrix and kind of edges; the set makes the shape of a
 * glyph once, through ShapeOf, and has GlyphDrawer draw a mask for each quarter-pixel place when
 * it is first wanted. Smooth masks come from Cells, sharp ones from SharpPainter. All sets of a
 * cache share one drawer, whose points and cells are overwritten by each drawing, so its calls
 * must not overlap.
 */
#include "engine/render/glyphs.h"

#include <cstring>

#include "engine/render/outlines.h"
#include "engine/render/stencil_glyphs.h"

Path const* OutlineOf(Font const& font, FontCode code, Matrix& matrix) {
  Path const* const outline = font.OutlineOf(font.GlyphOf(code));
  // The stretch comes first, along the glyph's own x axis. Without an outline the caller's matrix
  // stays as it was.
  if (outline) matrix = Matrix::Scale(font.StretchOf(code), 1) * matrix;
  return outline;
}

namespace {

// Covers the pixels whose middles lie inside, row by row, and one wherever a stem or a bar passes between them.
class SharpPainter {
 public:
  // The constructor does all the work. It only ever writes 255, so the mask must come filled with
  // 0.
  SharpPainter(std::vector<PixelPoint> const& points, std::vector<uint32_t> const& contourEnds, GlyphMask& mask)
      : points_(points), contourEnds_(contourEnds), mask_(mask) {
    for (int y = 0; y < mask.height; y++) {
      Cross(&PixelPoint::y, &PixelPoint::x, mask.top + y + 0.5, mask.left, [&](double from, double to) {
        // Finds the first pixel whose middle is not before the place: 1.2 to 3.6 gives 1 to 4, so
        // pixels 1, 2 and 3.
        auto const begin = static_cast<int>(std::ceil(from - 0.5)), end = static_cast<int>(std::ceil(to - 0.5));
        for (int x = begin; x < end; x++) Cover(x, y);
        // No middle was hit: 1.6 to 2.3 gives 2 and 2. The pixel at 1.95, number 1, is covered so
        // that a thin stem doesn't vanish.
        if (begin == end) Cover(static_cast<int>(std::floor((from + to) / 2)), y);
      });
    }
    // Columns only add what the rows can miss, such as a flat bar between the middles of two rows.
    for (int x = 0; x < mask.width; x++) {
      Cross(&PixelPoint::x, &PixelPoint::y, mask.left + x + 0.5, mask.top, [&](double from, double to) {
        if (std::ceil(from - 0.5) == std::ceil(to - 0.5)) Cover(x, static_cast<int>(std::floor((from + to) / 2)));
      });
    }
  }

 private:
  void Cover(int x, int y) {
    if (x >= 0 && x < mask_.width && y >= 0 && y < mask_.height) mask_.coverage[size_t(y) * mask_.width + x] = 255;
  }

  // Where a line across the mask lies inside, counted from `start`.
  template <class Take>
  void Cross(float PixelPoint::*across, float PixelPoint::*along, double line, int start, Take&& take) {
    crossings_.clear();
    uint32_t i = 0;
    for (uint32_t const end : contourEnds_) {
      // Starting from the last point adds the edge that closes the contour.
      PixelPoint before = points_[end - 1];
      for (; i < end; i++) {
        PixelPoint const point = points_[i];
        double const from = before.*across - line, to = point.*across - line;
        // A point right on the line counts as behind it, so a corner there is crossed once and not
        // twice. Edges along the line drop out, and the division below never gets 0.
        if ((from < 0) != (to < 0)) {
          double const place = before.*along - from * (double{point.*along} - before.*along) / (to - from);
          crossings_.push_back({place - start, to > from ? 1 : -1});
        }
        before = point;
      }
    }
    std::sort(crossings_.begin(), crossings_.end(), [](auto const& a, auto const& b) { return a.place < b.place; });
    int winding = 0;
    double begin = 0;
    for (Crossing const& crossing : crossings_) {
      // Contours that overlap give one stretch: ways 1, 1, -1, -1 at 1, 2, 3, 4 are taken as 1 to
      // 4.
      if (!winding) begin = crossing.place;
      winding += crossing.way;
      if (!winding) take(begin, crossing.place);
    }
  }

  std::vector<PixelPoint> const& points_;
  std::vector<uint32_t> const& contourEnds_;
  GlyphMask& mask_;
  struct Crossing {
    double place;
    int way;
  };
  std::vector<Crossing> crossings_;
};

}  // namespace

GlyphShape ShapeOf(Font const& font, FontCode code, Matrix const& wanted) {
  GlyphShape shape;
  Matrix matrix = wanted;
  Path const* const outline = OutlineOf(font, code, matrix);
  if (!outline) return shape;
  DisplayList list;  // of its own: callers who are asked whether to go on may draw meanwhile
  list.points.reserve(outline->numbers.size());
  ContourWriter writer(list);
  ForEachSegment(*outline, matrix, writer);
  writer.Finish();
  shape.points = std::vector(list.points);  // copies take no more memory than they need
  shape.contourEnds = std::vector(list.contourEnds);
  shape.bounds = writer.Bounds();
  return shape;
}

std::unique_ptr<GlyphMask const> GlyphDrawer::Draw(GlyphShape const& shape, double x, double y, PixelBox const& box,
                                                   GlyphEdges edges) {
  Box const& bounds = shape.bounds;
  if (bounds.IsEmpty()) return nullptr;
  // The 1 is added after rounding down, so the pixel that holds the right or top bound is within
  // the box.
  PixelBox const part =
      PixelBox{static_cast<int>(std::floor(bounds.left + x)), static_cast<int>(std::floor(bounds.bottom + y)),
               static_cast<int>(std::floor(bounds.right + x)) + 1, static_cast<int>(std::floor(bounds.top + y)) + 1}
          .Intersection(box);
  if (part.IsEmpty()) return nullptr;
  points_.resize(shape.points.size());
  for (size_t i = 0; i < points_.size(); i++) {
    points_[i] = {static_cast<float>(shape.points[i].x + x), static_cast<float>(shape.points[i].y + y)};
  }

  auto mask = std::make_unique<GlyphMask>();
  mask->left = part.left, mask->top = part.top;
  mask->width = part.Width(), mask->height = part.Height();
  // The new bytes are 0, and both ways of drawing leave out pixels that aren't covered.
  mask->coverage.resize(size_t(mask->width) * mask->height + kMixMargin);
  mask->isSharp = edges == GlyphEdges::Sharp;
  if (mask->isSharp) {
    SharpPainter(points_, shape.contourEnds, *mask);
    return mask;
  }
  cells_.Begin(part);
  uint32_t begin = 0;
  for (uint32_t const end : shape.contourEnds) {
    PixelPoint before = points_[end - 1];
    for (; begin < end; begin++) {
      PixelPoint const point = points_[begin];
      cells_.Line(before.x, before.y, point.x, point.y);
      before = point;
    }
  }
  struct Painter {
    GlyphMask& mask;
    // Sweep gives places in the coordinates of the box, so the mask's corner is taken off.
    uint8_t* At(int x, int y) { return &mask.coverage[size_t(y - mask.top) * mask.width + (x - mask.left)]; }
    void Solid(int x, int y, int count, uint8_t coverage) { memset(At(x, y), coverage, count); }
    void Mask(int x, int y, int count, uint8_t const* coverage) { memcpy(At(x, y), coverage, count); }
  };
  cells_.Sweep<FillRule::Winding>(Painter{*mask});
  return mask;
}

GlyphSet::GlyphSet(std::shared_ptr<GlyphDrawer> drawer, Ref<Font> font, Matrix const& matrix, GlyphEdges edges)
    : drawer_(std::move(drawer)), font_(std::move(font)), matrix_(matrix), edges_(edges) {}

GlyphMask const* GlyphSet::FindMaskOf(FontCode code, int place) {
  uint64_t const key = KeyOf(code);
  Recent& recent = recent_[code.value % recent_.size()];
  if (!recent.glyph || recent.key != key) recent = {key, &GlyphOf(key, code)};
  Glyph& glyph = *recent.glyph;
  // `place` goes from 0 to 15, quarters of x in the upper two bits and of y in the lower: 6 is
  // 0.25 across and 0.5 along y. The bit in `known` is set for null masks too, so empty glyphs
  // aren't drawn again.
  if (!(glyph.known >> place & 1)) {
    constexpr int kMost = 1 << 12;
    std::unique_ptr<GlyphMask const>& mask = glyph.masks[place];
    mask = drawer_->Draw(glyph.shape, (place >> 2) / 4.0, (place & 3) / 4.0, {-kMost, -kMost, kMost, kMost}, edges_);
    glyph.known |= 1 << place;
    size_ += sizeof(GlyphMask) + (mask ? mask->coverage.size() : 0);
  }
  return glyph.masks[place].get();
}

GlyphSet::Glyph& GlyphSet::GlyphOf(uint64_t key, FontCode code) {
  auto const known = glyphs_.find(key);
  if (known != glyphs_.end()) return known->second;
  // The matrix goes without its move, since Draw adds the place. The shape is made before the
  // entry, so a failure leaves no empty glyph behind.
  GlyphShape shape = ShapeOf(*font_, code, {matrix_.a, matrix_.b, matrix_.c, matrix_.d, 0, 0});
  size_ += sizeof(Glyph) + shape.points.size() * sizeof(PixelPoint);
  Glyph& glyph = glyphs_[key];
  glyph.shape = std::move(shape);
  return glyph;
}

template <class Set, class IsWanted, class Make>
std::shared_ptr<Set> const& GlyphCache::Find(std::vector<std::shared_ptr<Set>>& sets, IsWanted isWanted, Make make) {
  constexpr size_t kMostSets = 500, kMostBytes = 1 << 25;
  // The sets lie in the order of their last use, the latest at the end, where a hit is moved. The
  // reference returned leads into the vector and holds only until the next search.
  for (size_t i = sets.size(); i-- > 0;) {
    if (!isWanted(*sets[i])) continue;
    if (i + 1 < sets.size()) std::rotate(sets.begin() + i, sets.begin() + i + 1, sets.end());
    return sets.back();
  }
  size_t bytes = 0;
  for (auto const& set : sets) bytes += set->Size();
  // Drops the half that went unused longest, rounded up, so that even a single set that is too big
  // goes. Whoever shares a dropped set still keeps it alive.
  if (sets.size() >= kMostSets || bytes > kMostBytes) sets.erase(sets.begin(), sets.begin() + (sets.size() + 1) / 2);
  sets.push_back(make());
  return sets.back();
}

std::shared_ptr<GlyphSet> const& GlyphCache::SetOf(Ref<Font> const& font, Matrix const& matrix, GlyphEdges edges) {
  return Find(
      sets_, [&](GlyphSet const& set) { return set.IsFor(*font, matrix, edges); },
      [&] { return std::make_shared<GlyphSet>(drawer_, font, matrix, edges); });
}

// The font alone decides here; matrix and edges play no part in the search.
std::shared_ptr<StencilGlyphs> const& GlyphCache::StencilsOf(Ref<Font> const& font) {
  return Find(
      stencils_, [&](StencilGlyphs& glyphs) { return glyphs.IsFor(*font); },
      [&] { return std::make_shared<StencilGlyphs>(font); });
}
