#include "engine/redaction/marked_letters.h"

#include "engine/editing/element.h"
#include "engine/objects/object.h"

Box const& MarkedLetters::InkOf(Font const& font, FontCode code) {
  auto const [known, isNew] = inks_.try_emplace({&font, code.value}, Box::Empty());
  if (!isNew) return known->second;
  if (font.Type() != FontKind::Type3) {
    Path const* const outline = font.OutlineOf(font.GlyphOf(code));
    if (outline) known->second = Bounds(*outline, Matrix::Scale(font.StretchOf(code), 1));
  } else if (QorObj const glyph = font.ProcedureOf(code); TypeOf(glyph) == ObjectType::Stream) {
    ContentSource source = ContentSource::OfStream(glyph);
    if (QorObj const resources = font.GlyphResources(); !IsNull(resources)) source.resources = resources;
    Box const ink = ElementList::Read(document_, std::move(source))->Bounds();
    if (!ink.IsEmpty()) known->second = ink.Transformed(font.GlyphMatrix());
  }
  return known->second;
}

bool MarkedLetters::AreIn(RedactedArea const& area, Font const& font, FontCode code, Matrix const& glyph,
                          Point advance) {
  constexpr double kBesides = 0.05, kBeyond = 0.25;  // what is not its body: of its width, and of its height
  auto const [top, bottom, topEnd, bottomEnd] = CornersOf(font, code, glyph, advance);
  Point const across = topEnd - top, up = top - bottom, start = bottom + across * kBesides + up * kBeyond;
  Point const width = across * (1 - 2 * kBesides), height = up * (1 - 2 * kBeyond);
  if (area.Touches({start, start + width, start + width + height, start + height})) return true;

  Box const& ink = InkOf(font, code);
  if (ink.IsEmpty()) return false;
  Polygon const drawn = PolygonAround(ink, glyph);
  if (BoundsOf(drawn).Intersection(area.Bounds()).IsEmpty()) return false;
  // What draws far beside its place is no letter, but may be a word or a picture.
  constexpr double kFar = 0.5;
  Font::Measures const& measures = font.GetMeasures();
  Box const usual = Box{0, measures.descent, font.WidthOf(code), measures.ascent}.Grown(kFar);
  bool const isLetter = usual.Contains({ink.left, ink.bottom}) && usual.Contains({ink.right, ink.top});
  return isLetter ? area.ShareOf(drawn) > 0.5 : area.Touches(drawn);
}
