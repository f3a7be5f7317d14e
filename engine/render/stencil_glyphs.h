// Glyphs of Type 3 fonts that are one small picture each, as older typesetters write all of their text. They are
// interpreted and unpacked once for a document, and brought to each size once.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <unordered_map>

#include "engine/content/inner_content.h"
#include "engine/objects/watch.h"
#include "engine/render/display_list.h"
#include "engine/render/pictures.h"

class StencilGlyph {
 public:
  // Null for one that draws anything else. The bytes that it takes are always added to `size`.
  static std::unique_ptr<StencilGlyph> Read(Document& document, InnerContent glyph, size_t& size);

  Matrix const& PictureMatrix() const { return matrix_; }  // from the picture to the glyph's space

  // Counted from the place's upper left corner. Null where the picture is enlarged, or lies slantwise.
  GlyphMask const* MaskIn(ImagePlace const& place);

 private:
  explicit StencilGlyph(size_t& size) : size_(size) {}
  std::shared_ptr<Bitmap const> BroughtTo(int width, int height) const;

  std::shared_ptr<Bitmap const> whole_;
  Matrix matrix_;
  std::map<std::array<double, 4>, GlyphMask> masks_;  // by the sides of the place
  size_t& size_;
};

// The glyphs of one font.
class StencilGlyphs {
 public:
  explicit StencilGlyphs(Ref<Font> font) : font_(std::move(font)) {}

  // False, too, once one of them has changed.
  bool IsFor(Font const& font) { return &font == font_.Get() && (glyphs_.empty() || !sources_.HasChanged()); }
  StencilGlyph* Find(Document& document, InnerContent const& glyph);  // null for others
  size_t Size() const { return size_; }

 private:
  Ref<Font> const font_;
  size_t size_ = 0;
  ObjectWatch sources_;
  std::unordered_map<uint64_t, std::unique_ptr<StencilGlyph>> glyphs_;  // by their streams; null: it is another
};
