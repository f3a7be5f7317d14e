#include "engine/redaction/marked_letters.h"

#include <algorithm>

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

bool MarkedLetters::AreIn(RedactedArea const& area, Font const& font, FontCode code, Matrix const& glyph) {
  Font::Measures const& measures = font.GetMeasures();
  Box const& ink = InkOf(font, code);
  double const width = font.WidthOf(code);
  auto const touchesBody = [&](double bottom, double top) {
    bool const isAccent = width == 0 && !ink.IsEmpty();  // which may stand at a word's edge
    double const besides = isAccent ? -0.02 : width * 0.05, beyond = (top - bottom) * 0.25;
    return area.Touches(PolygonAround({besides, bottom + beyond, width - besides, top - beyond}, glyph));
  };
  // Where every line has its letters, whatever this one draws.
  double const high = font.Type() == FontKind::Type3 ? measures.ascent : 0.7, low = high * 0.65;
  if (touchesBody(0, ink.IsEmpty() ? high : low)) return true;
  if (ink.IsEmpty()) return false;

  Polygon const drawn = PolygonAround(ink, glyph);
  if (BoundsOf(drawn).Intersection(area.Bounds()).IsEmpty()) return false;
  // What draws far beside its place is no letter, but may be a word or a picture.
  constexpr double kFar = 0.5;
  Box const usual = Box{0, measures.descent, width, measures.ascent}.Grown(kFar);
  bool const isLetter = usual.Contains({ink.left, ink.bottom}) && usual.Contains({ink.right, ink.top});
  if (!isLetter) return area.Touches(drawn);
  // An apostrophe reaches into the line above no farther than an "l".
  return touchesBody(std::min(ink.bottom, 0.0), std::max(ink.top, low)) || area.ShareOf(drawn) > 0.5;
}
