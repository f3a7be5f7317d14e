/*
 * Decides whether painted things mix with what lies beneath them, for whole pages and forms and
 * for single things. The finders are walks that set one flag: they compare what is painted with
 * its graphic state or its colors, and the flag stays set for the rest of the walk. MixingThings
 * answers for single things while an interpreter runs. It keeps a stack of the groups around, so
 * Enter and Leave must come in pairs, and it remembers its answers for tiles and glyphs.
 */
#include "engine/content/transparency.h"

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/painted_walk.h"
#include "engine/content/shown_image.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"

namespace {

// An image brings its own opacity either as a separate mask stream or, where SMaskInData is not 0,
// within its own data.
bool HasOpacity(ShownImage const& image) {
  return TypeOf(GetEntry(image.stream, Names::SMask)) == ObjectType::Stream ||
         GetInteger(GetEntry(image.stream, Names::SMaskInData));
}

class TransparencyFinder : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  bool IsFound() const { return isFound_; }

  unsigned Wishes() const override { return PaintedWalk::Wishes() | kHidden; }
  // Boils a state down to the answers that Look can get from it. With a fill opacity of 1, a
  // stroke opacity of 0.5, normal blending and no soft mask, this is "f" and a blank.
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
    // A group is put on the page as one thing, with the opacity, blending and mask of the state
    // around it. Without a group, that state matters just for the things that the form paints, and
    // these are looked at one by one.
    if (!IsNull(form.group)) Look(form.state, true, false);
    return !isFound_ && PaintedWalk::BeginForm(form);
  }
  bool BeginInner(InnerContent const& inner) override { return !isFound_ && PaintedWalk::BeginInner(inner); }

 private:
  void Look(GraphicState const& state, bool fills, bool strokes) {
    // Where nothing is filled or stroked, the state must not count: IsOpaque tests blending and
    // the soft mask even when both flags are false.
    isFound_ = isFound_ || ((fills || strokes) && !IsOpaque(state, fills, strokes));
  }

  bool isFound_ = false;
};

}  // namespace

bool HasTransparency(Document& document, QorObj page, bool withAnnotations) {
  TransparencyFinder finder(document);
  finder.RunPage(page);
  QorObj const annotations = withAnnotations ? GetEntry(page, Names::Annots) : QorObj();
  for (int32_t i = 0; i < CountItems(annotations) && !finder.IsFound(); i++) {
    ForEachLook(GetItem(annotations, i), [&](Look const& look) {
      // Only the normal look counts, not those for a pressed button or a pointer above it. The
      // finder keeps its flag from the page's content, so a find there leaves nothing to do here.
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

namespace {

class OverprintFinder : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  int groups = 0;  // isolated ones around
  bool isFound = false;

  std::string UseOf(GraphicState const& state) const override {
    return {groups ? 'g' : ' ', state.effects->fillOverprint ? 'f' : ' ', state.effects->strokeOverprint ? 's' : ' '};
  }

  bool BeginForm(PlacedForm const& form) override {
    // Counted before the base class decides, so that the state is already seen as within the
    // group. A form that is not entered has its count taken back below, since EndForm does so for
    // those that were entered.
    groups += IsIsolated(form);
    if (!isFound && PaintedWalk::BeginForm(form)) return true;
    groups -= IsIsolated(form);
    return false;
  }
  void EndForm(PlacedForm const& form) override { groups -= IsIsolated(form); }

  void TakePath(PaintedPath const& path) override { Look(path.state); }
  void TakeText(ShownText const& text) override { Look(text.state); }
  void TakeImage(ShownImage const& image) override { Look(image.state); }
  void TakeShading(PaintedShading const& shading) override { Look(shading.state); }

 private:
  static bool IsIsolated(PlacedForm const& form) { return GetBoolean(GetEntry(form.group, Names::I)); }
  void Look(GraphicState const& state) {
    // Either flag is enough, whether the thing fills or strokes.
    isFound = isFound || (groups && (state.effects->fillOverprint || state.effects->strokeOverprint));
  }
};

}  // namespace

bool HasOverprintInGroups(Document& document, QorObj page) {
  OverprintFinder finder(document);
  finder.RunPage(page);
  return finder.isFound;
}

bool HasOverprint(Document& document, QorObj page) {
  OverprintFinder finder(document);
  // Forms add to the count and take the same away again, so it stays at 1 or more during the walk,
  // and overprinting outside any isolated group is found, too.
  finder.groups = 1;  // that of the page
  finder.RunPage(page);
  return finder.isFound;
}

bool IsOpaque(GraphicState const& state, bool fills, bool strokes) {
  Effects const& effects = *state.effects;
  // Each opacity counts only if its kind of painting is asked for: a fill opacity of 0.5 does not
  // matter to a mere stroke. Blending and the soft mask apply to both.
  return (!fills || effects.fillOpacity == 1) && (!strokes || effects.strokeOpacity == 1) &&
         HasNormalBlending(effects) && IsNull(effects.softMask);
}

// ---- Single things --------------------------------------------------------------------------------------------------

class MixingThings::OtherColorsFinder : public PaintedWalk {
 public:
  OtherColorsFinder(Interpreter const& interpreter, Groups groups) : PaintedWalk(interpreter), groups_(groups) {}

  static bool Find(Interpreter const& interpreter, Groups groups, InnerContent const& inner) {
    if (!groups.areGray && !groups.areCmyk) return false;
    OtherColorsFinder finder(interpreter, groups);
    finder.RunInner(inner);
    return finder.isFound_;
  }

  // Whether a color would lose something in the groups around. Indexed and pattern spaces are
  // judged by their base, and a pattern without one changes nothing. Inks count as one component
  // however many they are, so they never change. RGB, with 3 components, changes in gray and in
  // CMYK groups, CMYK in gray ones only, and gray in neither.
  static bool Changes(Groups groups, ColorSpace const& space) {
    if (space.IsIndexed() || space.IsPattern()) return space.Base() && Changes(groups, *space.Base());
    bool const isInk = space.Family() == Names::Separation || space.Family() == Names::DeviceN;
    int const components = isInk ? 1 : space.Components();
    return (groups.areGray && components > 1) || (groups.areCmyk && components == 3);
  }
  // A shading is judged by its own color space. For tiles, only the color that they are given from
  // outside is judged here; MixingThings::Mixes walks their content.
  static bool Changes(Groups groups, Color const& color) {
    if (!color.Pattern() || !color.Pattern()->IsShading()) return Changes(groups, *color.Space());
    return ChangesShading(groups, GetEntry(color.Pattern()->Object(), Names::Shading));
  }
  static bool ChangesShading(Groups groups, QorObj shading) {
    bool changes = false;
    // A color space that cannot be read counts as unchanged, as the flag is set only once all has
    // succeeded.
    Attempt([&] { changes = Changes(groups, *ColorSpace::From(GetEntry(shading, Names::ColorSpace))); });
    return changes;
  }
  static bool Changes(Groups groups, GraphicState const& state, bool fills, bool strokes) {
    return (fills && Changes(groups, state.fill)) || (strokes && Changes(groups, state.stroke));
  }
  static bool Changes(Groups groups, ShownImage const& shown) {
    bool changes = false;
    Attempt([&] {
      Image const image = ImageOf(shown);
      // A stencil has no colors of its own: it is painted with the fill color of the state.
      changes = image.isStencil ? Changes(groups, shown.state, true, false) : Changes(groups, *image.space);
    });
    return changes;
  }

  void TakePath(PaintedPath const& path) override { Look(path.state, Fills(path.paint), Strokes(path.paint)); }
  void TakeText(ShownText const& text) override {
    TextRenderMode const mode = text.state.text.mode;
    Look(text.state, Fills(mode), Strokes(mode));
  }
  void TakeImage(ShownImage const& image) override { isFound_ = isFound_ || Changes(groups_, image); }
  void TakeShading(PaintedShading const& shading) override {
    isFound_ = isFound_ || ChangesShading(groups_, shading.shading);
  }

 private:
  void Look(GraphicState const& state, bool fills, bool strokes) {
    isFound_ = isFound_ || Changes(groups_, state, fills, strokes);
  }

  Groups const groups_;
  bool isFound_ = false;
};

void MixingThings::Enter(PlacedForm const& form) {
  Groups groups = Around();
  QorObj const space = GetEntry(form.group, Names::CS);
  // A group that is not isolated takes over the color space of the one around it, so its own entry
  // is not read. Flags are only added: an RGB group within a gray one still has areGray set.
  if (GetBoolean(GetEntry(form.group, Names::I)) && !IsNull(space)) {
    Attempt([&] {
      int const components = ColorSpace::From(space)->Components();
      groups.areGray |= components == 1;
      groups.areCmyk |= components == 4;
    });
  }
  // Pushed for each form, with a group or without, so that Leave can take away one for each.
  groups_.push_back(groups);
}

bool MixingThings::Mixes(InnerContent const& inner) {
  Groups const groups = Around();
  // The groups are part of the key because the same RGB tile can be opaque on the page and yet
  // change in a gray group. The resources are, because they decide what the names in the stream
  // mean.
  auto const [known, isNew] =
      inner_.try_emplace({inner.stream.value, interpreter_.ResourcesOf(inner).value, groups.areGray, groups.areCmyk});
  if (!isNew) return known->second;
  TransparencyFinder finder(interpreter_);
  finder.RunInner(inner);
  return known->second = finder.IsFound() || OtherColorsFinder::Find(interpreter_, groups, inner);
}

bool MixingThings::Mixes(GraphicState const& state, bool fills, bool strokes) {
  if (!fills && !strokes) return false;
  if (!IsOpaque(state, fills, strokes) || OtherColorsFinder::Changes(Around(), state, fills, strokes)) return true;
  // Even an opaque state can paint with tiles whose content mixes. Walking them takes longest, so
  // it comes last.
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

bool MixingThings::Mixes(ShownImage const& image) {
  // The last test is for stencils painted with tiles: the tests before it look at the fill color
  // but not into the content of its tiles.
  return HasOpacity(image) || !IsOpaque(image.state, true, false) || OtherColorsFinder::Changes(Around(), image) ||
         (GetBoolean(GetEntry(image.stream, Names::ImageMask)) && Mixes(image.state, true, false));
}

bool MixingThings::Mixes(PaintedShading const& shading) {
  return !IsOpaque(shading.state, true, false) || OtherColorsFinder::ChangesShading(Around(), shading.shading);
}

bool MixingThings::Mixes(PlacedForm const& form) { return !IsNull(form.group) && !IsOpaque(form.state, true, false); }
