#include "engine/flattening/text_boxes.h"

#include "engine/base/cancel.h"
#include "engine/base/path_shapes.h"
#include "engine/render/glyphs.h"

Box const& TextBoxes::Around(Ref<Font> const& font, FontCode code) {
  auto const [known, isNew] = glyphs_.try_emplace({font.Get(), code.value}, Box::Empty());
  if (!isNew) return known->second;
  fonts_.emplace(font.Get(), font);
  if (font->Type() == FontKind::Type3) return known->second = BoxOfDrawnGlyph(*font, code);
  Matrix matrix;
  if (Path const* const outline = OutlineOf(*font, code, matrix)) known->second = Bounds(*outline, matrix);
  return known->second;
}

Box TextBoxes::Around(ShownText const& text) {
  GraphicState const& state = text.state;
  Ref<Font> const& font = state.text.font;
  TextRenderMode const mode = state.text.mode;
  bool const isDrawn = font->Type() == FontKind::Type3;  // whose letters are seen in every mode
  if (!isDrawn && !Fills(mode) && !Strokes(mode)) return Box::Empty();
  // Pixels that drawn ones touch; other programs may have other substitutes.
  double const margin = isDrawn ? 0.05 : font->IsEmbedded() ? 0.02 : 0.1;
  Box box = Box::Empty();
  text.ForEachCharacter([&](FontCode code, Matrix const& place, Point) {
    if (Box const& glyph = Around(font, code); !glyph.IsEmpty()) box.Add(glyph.Grown(margin).Transformed(place));
  });
  std::optional<Matrix> const back = state.matrix.Inverse();
  if (isDrawn || !Strokes(mode) || !back) return box;
  text.ForEachCharacter([&](FontCode code, Matrix const& place, Point) {
    EndIfCancelled();
    Matrix matrix = place;
    Path const* const outline = OutlineOf(*font, code, matrix);
    if (outline) box.Add(StrokeBounds(Transformed(*outline, matrix * *back), state.line, state.matrix));
  });
  return box;
}
