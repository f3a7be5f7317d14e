// Content that is painted by way of something else: tiling patterns, glyphs of Type 3 fonts, soft masks. A sink that
// gets what they paint runs them when and as often as it likes:
//
//   void TakePath(PaintedPath const& path) override {
//     if (std::optional<InnerContent> const tile = TileOf(path.state.fill)) interpreter_.Run(*tile);
//   }
//
// Who only asks what there is derives from PaintedWalk (painted_walk.h), which does this for all of them.
#pragma once

#include "engine/content/sink.h"
#include "engine/objects/object.h"

struct ContentSource;

struct InnerContent {
  enum Kind : uint8_t { Tile, Glyph, Mask };  // a mask is a form: BeginForm and EndForm are told, too
  Kind kind;
  QorObj stream;
  QorObj resources;       // of the font; null: its own, or those around it
  GraphicState state;     // that it begins with; its matrix leads from the content's space to the outermost content's
  bool isColored = true;  // else its colors are those of the state
  std::shared_ptr<ContentSource const> source = {};  // null: read when it is run
};

// The first tile of a color, the one at the pattern's origin; nothing for other colors.
std::optional<InnerContent> TileOf(Color const& color);

std::optional<InnerContent> MaskOf(Effects const& effects);

// The procedure takes each one (InnerContent& glyph) that content draws; none for fonts other than Type 3, and for
// invisible text.
template <class Procedure>
void ForEachGlyph(ShownText const& text, Procedure&& procedure);

// Leads from the space of a pattern to that of the outermost content. A pattern stays where the content has it that
// chose it, also in forms and glyphs that are painted with it.
Matrix PlaceOf(Pattern const& pattern);

// ---------------------------------------------------------------------------------------------------------------------

template <class Procedure>
void ForEachGlyph(ShownText const& text, Procedure&& procedure) {
  Font const& font = *text.state.text.font;
  if (font.Type() != FontKind::Type3 || text.state.text.mode == TextRenderMode::Invisible) return;
  InnerContent glyph{InnerContent::Glyph, {}, font.GlyphResources(), text.state};
  glyph.state.line = {};
  glyph.state.text = {};
  text.ForEachCharacter([&](FontCode code, Matrix const& place, Point) {
    glyph.stream = font.ProcedureOf(code);
    if (TypeOf(glyph.stream) != ObjectType::Stream) return;
    glyph.state.matrix = font.GlyphMatrix() * place;
    glyph.source = nullptr;
    procedure(glyph);
  });
}
