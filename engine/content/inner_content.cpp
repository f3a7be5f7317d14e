/*
 * Builds the content that a pattern color or a soft mask brings along, with the state it begins
 * in. Nothing runs here: a caller hands the result to an interpreter, and an empty one means there
 * is nothing to run.
 */
#include "engine/content/inner_content.h"

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/objects/object.h"

Matrix PlaceOf(Pattern const& pattern) {
  return ReadMatrix(GetEntry(pattern.Object(), Names::Matrix)) * pattern.Space();
}

std::optional<InnerContent> TileOf(Color const& color) {
  Ref<Pattern> const& pattern = color.Pattern();
  if (!pattern || pattern->IsShading()) return {};
  constexpr int kUncolored = 2;
  InnerContent tile{InnerContent::Tile, pattern->Object(), {}, Interpreter::InitialState(PlaceOf(*pattern))};
  tile.isColored = GetInteger(GetEntry(tile.stream, Names::PaintType)) != kUncolored;
  Ref<ColorSpace> const& base = color.Space()->Base();
  // An uncolored tile is a stencil: the components given with the pattern become a plain color in
  // the base space, for filling and stroking alike.
  if (!tile.isColored && base) {
    tile.state.fill = tile.state.stroke = Color(base, color.Components(), base->Components());
  }
  return tile;
}

std::optional<InnerContent> MaskOf(Effects const& effects) {
  if (IsNull(effects.softMask)) return {};
  QorObj const form = GetEntry(effects.softMask, Names::G);
  if (TypeOf(form) != ObjectType::Stream) return {};
  return InnerContent{InnerContent::Mask, form, {}, Interpreter::InitialState(effects.softMaskMatrix)};
}
