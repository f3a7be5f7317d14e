// Glyphs as masks, kept for the next time they are drawn in the same size.
#pragma once

#include <array>
#include <memory>
#include <unordered_map>

#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/render/cells.h"
#include "engine/render/display_list.h"

class StencilGlyphs;

// Sharp ones have pixels that are covered or not, and nothing in between.
enum class GlyphEdges : bool { Smooth, Sharp };

// An outline in pixels, counted from the glyph's own place.
struct GlyphShape {
  std::vector<PixelPoint> points;
  std::vector<uint32_t> contourEnds;
  Box bounds = Box::Empty();
};

GlyphShape ShapeOf(Font const& font, FontCode code, Matrix const& matrix);

// Makes masks; its memory serves all of them.
class GlyphDrawer {
 public:
  // Draws a glyph at this place, and only what lies in the box. Null when that is nothing.
  std::unique_ptr<GlyphMask const> Draw(GlyphShape const& shape, double x, double y, PixelBox const& box,
                                        GlyphEdges edges);

 private:
  std::vector<PixelPoint> points_;
  Cells cells_;
};

// The glyphs of one font in one size. Places are quarters of a pixel.
class GlyphSet {
 public:
  // The matrix leads from the glyphs' space at size 1 to pixels, without its place.
  GlyphSet(std::shared_ptr<GlyphDrawer> drawer, Ref<Font> font, Matrix const& matrix, GlyphEdges edges);

  bool IsFor(Font const& font, Matrix const& m, GlyphEdges edges) const {
    return &font == font_.Get() && edges == edges_ && m.a == matrix_.a && m.b == matrix_.b && m.c == matrix_.c &&
           m.d == matrix_.d;
  }

  // Null when it draws nothing. Lives as long as the set.
  GlyphMask const* MaskOf(FontCode code, int quarterX, int quarterY) {
    Recent const& recent = recent_[code.value % recent_.size()];
    int const place = quarterX << 2 | quarterY;
    bool const isKnown = recent.key == KeyOf(code) && recent.glyph && recent.glyph->known >> place & 1;
    return isKnown ? recent.glyph->masks[place].get() : FindMaskOf(code, place);
  }
  size_t Size() const { return size_; }  // in bytes

 private:
  struct Glyph {
    GlyphShape shape;
    std::unique_ptr<GlyphMask const> masks[16];  // by place
    uint32_t known = 0;                          // a bit for each that was made, if only to be null
  };
  static uint64_t KeyOf(FontCode code) { return uint64_t{code.size} << 32 | code.value; }
  GlyphMask const* FindMaskOf(FontCode code, int place);
  Glyph& GlyphOf(uint64_t key, FontCode code);

  std::shared_ptr<GlyphDrawer> const drawer_;
  Ref<Font> const font_;
  Matrix const matrix_;
  GlyphEdges const edges_;
  std::unordered_map<uint64_t, Glyph> glyphs_;  // by code
  struct Recent {
    uint64_t key;
    Glyph* glyph;  // null: none yet
  };
  std::array<Recent, 256> recent_{};
  size_t size_ = 0;
};

// The sets of a document. A display list shares those that it uses.
class GlyphCache : public DocumentPart {
 public:
  explicit GlyphCache(Document&) {}

  std::shared_ptr<GlyphSet> const& SetOf(Ref<Font> const& font, Matrix const& matrix, GlyphEdges edges);
  std::shared_ptr<StencilGlyphs> const& StencilsOf(Ref<Font> const& font);
  GlyphDrawer& Drawer() { return *drawer_; }

 private:
  template <class Set, class IsWanted, class Make>
  static std::shared_ptr<Set> const& Find(std::vector<std::shared_ptr<Set>>& sets, IsWanted isWanted, Make make);

  std::shared_ptr<GlyphDrawer> const drawer_ = std::make_shared<GlyphDrawer>();
  std::vector<std::shared_ptr<GlyphSet>> sets_;  // the one used last at the end
  std::vector<std::shared_ptr<StencilGlyphs>> stencils_;
};

// Gives the outline in pixels, as wide as the font wants it. Null for a glyph that draws nothing.
Path const* OutlineOf(Font const& font, FontCode code, Matrix& matrix);
