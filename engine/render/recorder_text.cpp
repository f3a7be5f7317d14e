// Text, and clips made of it.
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/objects/object.h"
#include "engine/render/recorder.h"
#include "engine/render/stencil_glyphs.h"

namespace {

// SizeOf adds up the lengths of two axes, so it is compared with twice this value. Upright text of
// 48 pixels gives 48 + 48 = 96, which is not above the limit, and still comes from the glyph
// cache.
constexpr double kLargest = 48;  // pixels of an em: larger glyphs are paths

double SizeOf(Matrix const& glyph) { return std::hypot(glyph.a, glyph.b) + std::hypot(glyph.c, glyph.d); }
double SizeOf(ShownText const& text) {
  TextState const& state = text.state.text;
  return SizeOf(Matrix::Scale(state.size * state.scale, state.size) * text.matrix);
}

// Rejects NaN too, since comparisons with it are false. Below 1 << 24, the quarter pixels that
// AddGlyph computes stay within 1 << 26 and fit into an int.
bool IsPlaced(Matrix const& glyph) {
  constexpr double kFar = 1 << 24;
  return std::abs(glyph.e) < kFar && std::abs(glyph.f) < kFar;  // and both are numbers
}

}  // namespace

void Recorder::TakeText(ShownText const& text) {
  if (IsLeftOut(text.range)) return;
  GraphicState const& state = text.state;
  TextRenderMode const mode = state.text.mode;
  bool const hasProcedures = state.text.font->Type() == FontKind::Type3;  // these never clip
  // A Type3 font goes on to RunGlyphs even in clip mode, while other fonts have nothing to paint
  // in it.
  if (mode == TextRenderMode::Invisible || (mode == TextRenderMode::Clip && !hasProcedures)) return;
  Item const around = ShapeIn(state);
  if (around.box.IsEmpty()) return;
  if (hasProcedures) return RunGlyphs(text, around);
  bool const isFilled = mode != TextRenderMode::Stroke && mode != TextRenderMode::StrokeClip;
  bool const isStroked = mode == TextRenderMode::Stroke || mode == TextRenderMode::StrokeClip ||
                         mode == TextRenderMode::FillStroke || mode == TextRenderMode::FillStrokeClip;
  Effects const& effects = *state.effects;
  bool const isOpaque = (effects.fillOpacity == 1 || !isFilled) && (effects.strokeOpacity == 1 || !isStroked);
  bool const isMixed = !(isOpaque && IsPlain(effects)), isOverwriting = effects.textKnockout && isMixed;
  // Small letters are painted one after the other anyway.
  bool const showsOverlaps = !effects.textKnockout && isMixed && (isStroked || SizeOf(text) > 2 * kLargest);
  // TakeCharacters calls back into TakeText for each character. The recursion ends because it
  // answers false for a text of one character, which is then painted below.
  if (showsOverlaps && TakeCharacters(text)) return;
  size_t const place = list_.items.size();
  // The object goes on only if nothing else was added to the list since its last item. Otherwise a
  // new one starts here, as AddToTextObject needs the items of an object to lie in one unbroken
  // run.
  if (textObject_.number != text.textObject || textObject_.end != place) {
    textObject_ = {text.textObject, place, place, list_.masks.size()};
  }
  PixelBox used;
  auto const paint = [&](Use use) {
    Attempt([&] {  // the page goes on without a font that cannot be read
      // Fill and stroke each start from a fresh copy, since FillText changes the kind, range and
      // box of the item it is given.
      Item item = around;
      bool const isVisible = use == Use::Fill ? FillText(text, item) : StrokeText(text, item);
      if (!isVisible) return;
      used.Add(item.box);
      // Large letters come out of FillText as contours, not as glyphs, and take the ordinary way.
      bool const isAtOnce = item.kind == Kind::Glyphs && isOverwriting;
      isAtOnce ? PaintOverwriting(item, text) : Paint(item, state, use, SmoothFlags::Text);
    });
  };
  if (isFilled && isStroked) {
    PaintTogether(state, around, [&] { paint(Use::Fill), paint(Use::Stroke); });
  } else {
    paint(isFilled ? Use::Fill : Use::Stroke);
  }
  if (!used.IsEmpty()) AddToTextObject(used, isOverwriting);
}

// Each for itself. False: there is only one.
bool Recorder::TakeCharacters(ShownText const& text) {
  Font const& font = *text.state.text.font;
  Matrix place = text.textMatrix;
  for (ShownText::Piece const& piece : text.pieces) {
    for (std::string_view rest = piece.string; !rest.empty();) {
      std::string_view const string = rest;
      font.Next(rest);
      if (rest.empty() && text.pieces.size() == 1 && string.size() == piece.string.size()) return false;
      // The bytes that Next took are the difference of the two views: with 6 bytes before and 4
      // after, the code has 2. The adjustment belongs behind the last character of its piece, so
      // the others get 0.
      std::vector<ShownText::Piece> const character = {
          {string.substr(0, string.size() - rest.size()), rest.empty() ? piece.adjustment : 0}};
      ShownText single(text.state, place, character, text.range);
      single.textObject = text.textObject;
      TakeText(single);
      Point const advance = single.Advance();
      place = Matrix::Move(advance.x, advance.y) * place;
    }
  }
  return true;
}

// Those that are small pictures become one item, as letters do, for as long as nothing else comes between them.
void Recorder::RunGlyphs(ShownText const& text, Item const& around) {
  std::shared_ptr<StencilGlyphs> const stencils = document_.Part<GlyphCache>().StencilsOf(text.state.text.font);
  size_t const before = stencils->Size();
  Item item = around;
  item.kind = Kind::Glyphs;
  item.first = static_cast<uint32_t>(list_.glyphs.size());
  PixelBox used;
  // Emits the glyphs gathered so far and begins an empty range, so a second call in a row adds
  // nothing. It runs before RunInner, so that the items stay in the order of the glyphs.
  auto const paint = [&] {
    item.count = static_cast<uint32_t>(list_.glyphs.size()) - item.first;
    item.box = around.box.Intersection(used);
    if (item.count) Paint(item, text.state, Use::Fill, SmoothFlags::Images);
    item.first = static_cast<uint32_t>(list_.glyphs.size());
    used = {};
  };
  bool const isPattern = text.state.fill.Space()->IsPattern();  // which may show where glyphs overlap
  ForEachGlyph(text, [&](InnerContent const& glyph) {
    if (!IsPlaced(glyph.state.matrix)) return;
    EndIfCancelled();
    StencilGlyph* const stencil = stencils->Find(document_, glyph);
    if (!stencil || !AddStencil(*stencil, stencil->PictureMatrix() * glyph.state.matrix, around.box, used)) {
      paint();
      // The earlier value comes back afterwards, not false, since this may itself run inside a
      // letter.
      bool const isInside = std::exchange(isInLetter_, true);
      RunInner(glyph);
      isInLetter_ = isInside;
    } else if (isPattern) {
      paint();
    }
  });
  // The list keeps raw pointers to the masks, so it has to own their cache as well. Comparing with
  // the last owner saves repeated entries when one font is used several times in a row.
  if (list_.owners.empty() || list_.owners.back() != stencils) list_.owners.push_back(stencils);
  list_.Hold(stencils->Size() - before);
  paint();
}

// False: it has to be painted as any other picture.
bool Recorder::AddStencil(StencilGlyph& stencil, Matrix const& matrix, PixelBox const& visible, PixelBox& used) {
  ImagePlace const place(matrix);
  constexpr Box kSquare{0, 0, 1, 1};
  PixelBox const pixels = PixelsOf(kSquare.Transformed(place.matrix));
  if (!place.isUpright || !(UpToEdges(pixels, kSquare.Transformed(matrix)) == pixels)) return false;
  PixelBox const box = visible.Intersection(pixels);
  if (box.IsEmpty()) return true;
  GlyphMask const* const mask = stencil.MaskIn(place);
  if (!mask) return false;
  used.Add(box);
  list_.glyphs.push_back({mask, pixels.left, pixels.top});
  return true;
}

// What was just painted. Where it lies on other text of its object, it takes that one's place: such objects become
// groups.
void Recorder::AddToTextObject(PixelBox const& box, bool isOverwriting) {
  std::vector<Item>& items = list_.items;
  TextObject& object = textObject_;
  // The list has grown unless PaintOverwriting merged the new glyphs into the item before. Merged
  // glyphs share a mask that is painted once, so their boxes stay in `newest` and are not tested
  // against each other.
  if (items.size() != object.end) object.before.Add(std::exchange(object.newest, {}));
  object.newest.Add(box);
  constexpr int kTouching = 2;  // pixels that neighbours have in common
  PixelBox const common = object.before.Intersection(box);
  // An overlap 2 pixels wide and 30 high makes no group; one of 3 by 3 does.
  if (isOverwriting && !object.isGroup && common.Width() > kTouching && common.Height() > kTouching) {
    Item group{Kind::Layer, object.before};
    group.paint = AddPaint({});
    group.first = static_cast<uint32_t>(list_.layers.size());
    list_.layers.push_back({Colors().Kind(), nullptr, false, true});
    // The group goes in front of its items and moves them by one. With items 10 and 11 it becomes
    // item 10, `end` becomes 13 and its count 13 - 10 - 1 = 2.
    items.insert(items.begin() + static_cast<ptrdiff_t>(object.first), group);
    for (size_t i = object.masks; i < list_.masks.size(); i++) {  // whose content may be among the items that moved
      DisplayList::Mask& mask = list_.masks[i];
      if (mask.kind == DisplayList::Mask::Alpha || mask.kind == DisplayList::Mask::Luminosity) mask.first++;
    }
    // PaintOverwriting remembers its item by index, and that one has moved as well.
    overwriting_.item++;
    list_.depth = std::max(list_.depth, depth_ + 1);
    object.isGroup = true;
  }
  object.end = items.size();
  if (!object.isGroup) return;
  items[object.first].count = static_cast<uint32_t>(object.end - object.first) - 1;
  items[object.first].box.Add(box);
}

bool Recorder::FillText(ShownText const& text, Item& item) {
  Ref<Font> const& font = text.state.text.font;
  if (SizeOf(text) > 2 * kLargest) {
    ContourWriter writer(list_);
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      Matrix matrix = glyph;
      if (!IsPlaced(glyph)) return;
      if (Path const* const outline = OutlineOf(*font, code, matrix)) ForEachSegment(*outline, matrix, writer);
    });
    return AddContours(writer, false, item);
  }
  item.kind = Kind::Glyphs;
  item.first = static_cast<uint32_t>(list_.glyphs.size());
  PixelBox used;
  std::shared_ptr<GlyphSet> set;
  constexpr unsigned kBetween = 16;
  constexpr int64_t kWorkForGlyph = 100;
  unsigned count = 0;
  text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
    if (++count % kBetween == 0) EndIfCancelled(kBetween * kWorkForGlyph);
    if (!IsPlaced(glyph)) return;
    // The first glyph that is placed picks the set for the whole text; a text without any asks for
    // none.
    if (!set) set = SetOf(font, glyph);
    AddGlyph(*set, code, glyph, item.box, used);
  });
  item.count = static_cast<uint32_t>(list_.glyphs.size()) - item.first;
  item.box = item.box.Intersection(used);
  return item.count;
}

// Paints the area of all glyphs once, and that of the text object's other ones with it.
void Recorder::PaintOverwriting(Item const& glyphs, ShownText const& text) {
  OverwritingText& last = overwriting_;
  Item item = glyphs;
  item.kind = Kind::Rectangle;
  item.clip = CutBy(glyphs).mask;
  size_t const place = list_.items.size();
  Paint(item, text.state, Use::Fill, SmoothFlags::Text);
  if (list_.items.size() != place + 1) return;  // it has a pattern, or no color at all
  if (last.item + 1 == place && last.textObject == text.textObject && last.clip == glyphs.clip) {
    Item& before = list_.items[last.item];
    DisplayList::Mask& mask = list_.masks[before.clip];
    if (before.paint == list_.items.back().paint && mask.first + mask.count == glyphs.first) {
      mask.count += glyphs.count;
      mask.box.Add(glyphs.box);
      before.box.Add(glyphs.box);
      // The new item and its mask are dropped, and `last` goes on naming the earlier item, ready
      // for the next glyphs.
      list_.items.pop_back();
      list_.masks.pop_back();
      return;
    }
  }
  last = {place, text.textObject, glyphs.clip};
}

std::shared_ptr<GlyphSet> Recorder::SetOf(Ref<Font> const& font, Matrix const& matrix) {
  std::shared_ptr<GlyphSet> const& set = document_.Part<GlyphCache>().SetOf(font, matrix, EdgesOfText());
  if (list_.owners.empty() || list_.owners.back() != set) list_.owners.push_back(set);
  return set;
}

void Recorder::AddGlyph(GlyphSet& set, FontCode code, Matrix const& glyph, PixelBox const& visible, PixelBox& used) {
  // Rounds to quarters of a pixel; the low two bits pick the shifted mask, the rest is the whole
  // pixel. 10.3 gives 41, so pixel 10 and quarter 1. Floor keeps this right below zero: -0.3 gives
  // -1, so pixel -1 and quarter 3.
  int const x = static_cast<int>(std::floor(glyph.e * 4 + 0.5)), y = static_cast<int>(std::floor(glyph.f * 4 + 0.5));
  size_t const before = set.Size();
  GlyphMask const* const mask = set.MaskOf(code, x & 3, y & 3);
  // A newly drawn glyph is counted here even if it turns out not to be visible, since the set
  // keeps it anyway.
  if (set.Size() != before) list_.Hold(set.Size() - before), EndIfCancelled();
  if (!mask) return;
  DisplayList::PlacedGlyph const placed{mask, x >> 2, y >> 2};
  int const left = placed.x + mask->left, top = placed.y + mask->top;
  PixelBox const box = visible.Intersection({left, top, left + mask->width, top + mask->height});
  if (box.IsEmpty()) return;
  used.Add(box);
  list_.glyphs.push_back(placed);
  constexpr size_t kBetweenChecks = 1 << 12;
  if (list_.glyphs.size() % kBetweenChecks == 0) list_.CheckSize();
}

bool Recorder::StrokeText(ShownText const& text, Item& item) {
  Matrix const& matrix = text.state.matrix;
  // Without an inverse there is no way back into the space of the line width, so nothing is
  // painted.
  std::optional<Matrix> const toState = matrix.Inverse();
  if (!toState) return false;
  ContourWriter writer(list_);
  LineFitting fitting;
  fitting.isOfLetters = true;
  fitting.isOfFilled = Fills(text.state.text.mode);
  text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
    Matrix place = glyph;
    Path const* const outline = IsPlaced(glyph) ? OutlineOf(*text.state.text.font, code, place) : nullptr;
    if (!outline) return;
    // In the space in which the line is as wide as the state says.
    AddStroke(writer, Transformed(*outline, place * *toState), matrix, text.state.line, fitting, BoxOf(item.box));
  });
  return AddContours(writer, false, item);
}

Recorder::Cut Recorder::CutByGlyphs(std::vector<ClipGlyph> const& glyphs, Cut const& before) {
  Item item{Kind::Glyphs, before.box};
  item.clip = before.mask;
  item.first = static_cast<uint32_t>(list_.glyphs.size());
  PixelBox used;
  bool areBlank = true;  // then they clip nothing
  auto const add = [&](ClipGlyph const& glyph) {
    Matrix matrix = glyph.matrix;
    // Once one glyph has an outline, the others are no longer looked up. If the lookup throws,
    // Attempt ends this glyph and `areBlank` stays as it was.
    areBlank = areBlank && !OutlineOf(*glyph.font, glyph.code, matrix);
    if (SizeOf(glyph.matrix) <= 2 * kLargest) {
      AddGlyph(*SetOf(glyph.font, glyph.matrix), glyph.code, glyph.matrix, before.box, used);
      return;
    }
    GlyphDrawer& drawer = document_.Part<GlyphCache>().Drawer();
    auto mask = drawer.Draw(ShapeOf(*glyph.font, glyph.code, glyph.matrix), 0, 0, before.box, EdgesOfText());
    if (!mask) return;
    used.Add({mask->left, mask->top, mask->left + mask->width, mask->top + mask->height});
    // This mask is drawn at its final place, so it is put at 0, 0. The raw pointer has to be taken
    // before the next line moves the owner away.
    list_.glyphs.push_back({mask.get(), 0, 0});
    list_.owners.push_back(std::move(mask));
  };
  for (ClipGlyph const& glyph : glyphs) {
    if (IsPlaced(glyph.matrix)) Attempt([&] { add(glyph); });
  }
  item.count = static_cast<uint32_t>(list_.glyphs.size()) - item.first;
  item.box = item.box.Intersection(used);
  if (areBlank) return before;
  // Glyphs that have outlines but leave nothing visible cut away everything, unlike blank ones,
  // which leave the clip as it was.
  return item.box.IsEmpty() ? Cut{-1, {}} : CutBy(item);
}
