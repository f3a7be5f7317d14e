#include "engine/content/transparency.h"

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/painted_walk.h"
#include "engine/content/shown_image.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"

namespace {

bool HasOpacity(ShownImage const& image) {
  return TypeOf(GetEntry(image.stream, Names::SMask)) == ObjectType::Stream ||
         GetInteger(GetEntry(image.stream, Names::SMaskInData));
}

class TransparencyFinder : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  bool IsFound() const { return isFound_; }

  unsigned Wishes() const override { return PaintedWalk::Wishes() | kHidden; }
  std::string UseOf(GraphicState const& state) const override {
    return {IsOpaque(state, true, false) ? 'f' : ' ', IsOpaque(state, false, true) ? 's' : ' '};
  }

  void TakePath(PaintedPath const& path) override { Look(path.state, Fills(path.paint), Strokes(path.paint)); }
  void TakeText(ShownText const& text) override {
    TextRenderMode const mode = text.state.text.mode;
    Look(text.state, Fills(mode), Strokes(mode));
  }
  void TakeImage(ShownImage const& image) override {
    isFound_ = isFound_ || HasOpacity(image);
    Look(image.state, true, false);
  }
  void TakeShading(PaintedShading const& shading) override { Look(shading.state, true, false); }
  bool BeginForm(PlacedForm const& form) override {
    if (!IsNull(form.group)) Look(form.state, true, false);
    return !isFound_ && PaintedWalk::BeginForm(form);
  }
  bool BeginInner(InnerContent const& inner) override { return !isFound_ && PaintedWalk::BeginInner(inner); }

 private:
  void Look(GraphicState const& state, bool fills, bool strokes) {
    isFound_ = isFound_ || ((fills || strokes) && !IsOpaque(state, fills, strokes));
  }

  bool isFound_ = false;
};

// Colors that a group with so many components can only show changed.
class OtherColorsFinder : public PaintedWalk {
 public:
  OtherColorsFinder(Interpreter const& around, int components) : PaintedWalk(around), components_(components) {}

  bool IsFound() const { return isFound_; }

  void TakePath(PaintedPath const& path) override { Look(path.state, Fills(path.paint), Strokes(path.paint)); }
  void TakeText(ShownText const& text) override {
    TextRenderMode const mode = text.state.text.mode;
    Look(text.state, Fills(mode), Strokes(mode));
  }
  void TakeImage(ShownImage const& image) override {
    Attempt([&] {
      Image const shown = ImageOf(image);
      shown.isStencil ? Look(image.state, true, false) : Look(*shown.space);
    });
  }
  void TakeShading(PaintedShading const& shading) override {
    Attempt([&] { Look(*ColorSpace::From(GetEntry(shading.shading, Names::ColorSpace))); });
  }

 private:
  void Look(GraphicState const& state, bool fills, bool strokes) {
    if (fills) Look(*state.fill.Space());
    if (strokes) Look(*state.stroke.Space());
  }
  void Look(ColorSpace const& space) {
    if (space.IsIndexed() || space.IsPattern()) return space.Base() ? Look(*space.Base()) : void();
    bool const isInk = space.Family() == Names::Separation || space.Family() == Names::DeviceN;
    isFound_ = isFound_ || (!isInk && space.Components() > 1 && space.Components() != components_);
  }

  int const components_;
  bool isFound_ = false;
};

}  // namespace

bool HasTransparency(Document& document, QorObj page, bool withAnnotations) {
  TransparencyFinder finder(document);
  finder.RunPage(page);
  QorObj const annotations = withAnnotations ? GetEntry(page, Names::Annots) : QorObj();
  for (int32_t i = 0; i < CountItems(annotations) && !finder.IsFound(); i++) {
    ForEachLook(GetItem(annotations, i), [&](Look const& look) {
      if (look.kind == Names::N && !finder.IsFound()) finder.RunForm(look.form);
    });
  }
  return finder.IsFound();
}

bool HasTransparency(Document& document, QorObj form) {
  TransparencyFinder finder(document);
  finder.RunForm(form);
  return finder.IsFound();
}

bool IsOpaque(GraphicState const& state, bool fills, bool strokes) {
  Effects const& effects = *state.effects;
  return (!fills || effects.fillOpacity == 1) && (!strokes || effects.strokeOpacity == 1) &&
         HasNormalBlending(effects) && IsNull(effects.softMask);
}

// ---- Single things --------------------------------------------------------------------------------------------------

bool MixingThings::Mixes(InnerContent const& inner) {
  auto const [known, isNew] = inner_.emplace(inner.stream.value, false);
  if (!isNew) return known->second;
  TransparencyFinder finder(interpreter_);
  finder.RunInner(inner);
  return inner_[inner.stream.value] = finder.IsFound();
}

bool MixingThings::Mixes(GraphicState const& state, bool fills, bool strokes) {
  if (!fills && !strokes) return false;
  if (!IsOpaque(state, fills, strokes)) return true;
  for (Color const* const color : {fills ? &state.fill : nullptr, strokes ? &state.stroke : nullptr}) {
    std::optional<InnerContent> const tile = color ? TileOf(*color) : std::nullopt;
    if (tile && Mixes(*tile)) return true;
  }
  return false;
}

bool MixingThings::Mixes(PaintedPath const& path) { return Mixes(path.state, Fills(path.paint), Strokes(path.paint)); }

bool MixingThings::Mixes(ShownText const& text) {
  TextRenderMode const mode = text.state.text.mode;
  if (Mixes(text.state, Fills(mode), Strokes(mode))) return true;
  bool isFound = false;
  ForEachGlyph(text, [&](InnerContent const& glyph) { isFound = isFound || Mixes(glyph); });
  return isFound;
}

bool MixingThings::Mixes(ShownImage const& image) { return HasOpacity(image) || Mixes(image.state, true, false); }

bool MixingThings::Mixes(PaintedShading const& shading) { return !IsOpaque(shading.state, true, false); }

bool MixingThings::Mixes(PlacedForm const& form) {
  return !IsNull(form.group) && (!IsOpaque(form.state, true, false) || ChangesColors(form));
}

bool MixingThings::ChangesColors(PlacedForm const& form) {
  QorObj const space = GetEntry(form.group, Names::CS);
  if (!GetBoolean(GetEntry(form.group, Names::I)) || IsNull(space)) return false;
  auto const [known, isNew] = groups_.emplace(form.stream.value, false);
  if (!isNew) return known->second;
  int components = 3;
  Attempt([&] { components = ColorSpace::From(space)->Components(); });
  if (components == 3) return false;  // which shows all colors
  OtherColorsFinder finder(interpreter_, components);
  finder.RunForm(form.stream);
  return groups_[form.stream.value] = finder.IsFound();
}
