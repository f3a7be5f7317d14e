/*
 * Turns the content of a page, form or mask into a display list. The interpreter reads the content
 * and calls back here. A path or form gets its clip from CutOf as a box and perhaps a mask, adds
 * its contours, takes a paint and ends as an item at the back of the list. Layers are a stack:
 * BeginLayer writes an item whose extent is not yet known, Add notes what falls into it, and
 * EndLayer fills that in or dissolves the layer. The constructors open the outermost layer, so
 * Finish has to come last. Clips, paints, soft masks and group colors are kept for reuse, by
 * pointers or keys that must stay valid.
 */
#include "engine/render/recorder.h"

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

namespace {

// Keeps coordinates within what an int holds, as casting a larger double to int is undefined, and
// leaves room to add and subtract them.
constexpr double kFar = 1 << 24;  // pixels

// Shares one word with a bit for each BlendMode, so the values of that enum have to stay below 31.
constexpr uint32_t kOverprints = 1u << 31;  // among ways of blending

// Rounds to the nearest byte: 0.5 becomes 127.5 + 0.5, so 128, and 1 becomes 255.
uint8_t ToByte(double part) { return static_cast<uint8_t>(Limits().Clip(part) * 255 + 0.5); }

// Filled rectangles cover whole pixels, so that neighbours leave no seam, and one at least.
PixelBox RoundedTo(Box const& box) {
  auto const round = [](double low, double high, int& first, int& last) {
    low = std::clamp(low, -kFar, kFar);
    high = std::clamp(high, -kFar, kFar);
    first = static_cast<int>(std::floor(low + 0.5));
    last = static_cast<int>(std::floor(high + 0.5));
    // Both edges went to the same place. The pixel that holds the middle is taken, not the one
    // after the rounded edge: 10.5 to 10.9 rounds to 11 and 11, but its middle 10.7 gives the
    // pixel from 10 to 11.
    if (first == last) {
      first = static_cast<int>(std::floor((low + high) / 2));
      last = first + 1;
    }
  };
  PixelBox pixels;
  round(box.left, box.right, pixels.left, pixels.right);
  round(box.bottom, box.top, pixels.top, pixels.bottom);
  return pixels;
}

// Leads what a thin rectangle shows to the whole pixels that it covers instead. Others show no difference.
Matrix MoveWithThin(Box const& exact, PixelBox const& rounded) {
  constexpr double kThin = 4;
  double const width = exact.Width(), height = exact.Height();
  // Both sides have to be above zero, as they divide below. Written as a negation, the test also
  // turns away a NaN.
  if (!(std::min(width, height) > 0 && std::min(width, height) < kThin)) return {};
  // Moves the corner to the origin, stretches, then moves it to the rounded corner. A width from
  // 10.2 to 10.4 that was rounded to 10 to 11 is stretched five times, so its whole content shows
  // in that one pixel.
  return Matrix::Move(-exact.left, -exact.bottom) *
         Matrix::Scale((rounded.right - rounded.left) / width, (rounded.bottom - rounded.top) / height) *
         Matrix::Move(rounded.left, rounded.top);
}

}  // namespace

// Rounds outwards, unlike RoundedTo, but forgives 1/64 of a pixel, so that errors of arithmetic
// claim no further row or column: 10.99 to 20.01 gives 11 to 20, not 10 to 21. A box thinner than
// that around a pixel's edge, as 10.99 to 11.01, comes out empty.
PixelBox PixelsOf(Box const& box) {
  constexpr double kHair = 1.0 / 64;
  if (box.IsEmpty()) return {};
  auto const cut = [](double value) { return static_cast<int>(std::clamp(value, -kFar, kFar)); };
  return {cut(std::floor(box.left + kHair)), cut(std::floor(box.bottom + kHair)), cut(std::ceil(box.right - kHair)),
          cut(std::ceil(box.top - kHair))};
}

Recorder::Recorder(Document& document, DisplayList& list, PixelColors const& colors, PixelBox const& box,
                   RecordingOptions const& options)
    : document_(document),
      interpreter_(document, *this),
      list_(list),
      box_(box),
      options_(options),
      scopes_{{&colors}} {
  interpreter_.layers = options.layers;
  // Null if the surface asks for no other colors. Otherwise the outermost layer is needed even if
  // nothing in it mixes, since the conversion happens where it is laid down.
  Conversion const toSurface = options.surface ? colors.To(*options.surface) : nullptr;
  BeginLayer({colors.Kind(), toSurface, true, false}, {}, {Kind::Rectangle, box_}, toSurface != nullptr);
}

// Records apart from `around` but with its options and colors. The colors are pointed to, not
// copied, so what owns them has to outlive this recorder. Without a page, UpToEdges extends
// nothing, and as part of a mask, mixing does not throw MixesColors.
Recorder::Recorder(Recorder const& around, DisplayList& list, PixelBox const& box)
    : document_(around.document_),
      interpreter_(around.interpreter_, *this),
      list_(list),
      box_(box),
      options_(around.options_),
      scopes_{{&around.Colors()}},
      isInMask_(true) {
  options_.page = {};
  options_.draws = nullptr;
  BeginLayer({Colors().Kind(), nullptr, true, false}, {}, {Kind::Rectangle, box_}, false);
}

// Closes the layer that the constructor opened. The bits have to be cleared before EndLayer, which
// keeps an isolated layer if a way of blending other than Normal is left: a page with nothing but
// Normal and Multiply on white loses its layer, unless a conversion needs it.
void Recorder::Finish(bool isOnWhitePaper) {
  layers_.back().blendModes &= ~kOverprints;  // there is nothing around the page
  // On white, it gives the color itself, as if there was nothing, and a mean where half of something is.
  if (isOnWhitePaper) layers_.back().blendModes &= ~(1u << static_cast<int>(BlendMode::Multiply));
  EndLayer();
}

// Text objects around it go on behind it.
void Recorder::RunInner(InnerContent const& inner) {
  EndIfCancelled();
  TextObject const around = std::exchange(textObject_, {});
  auto const draws = std::exchange(options_.draws, nullptr);  // it belongs to what paints with it
  interpreter_.Run(inner);
  options_.draws = draws;
  textObject_ = around;
}

void Recorder::RunPage(ContentSource const& source, GraphicState const& state) {
  resources_ = source.resources;
  interpreter_.Run(source, state);
}

// Hands on the resources that the last RunPage kept. Unlike in RunInner, `draws` is not put back
// afterwards.
void Recorder::RunForm(QorObj stream, GraphicState const& state) {
  options_.draws = nullptr;
  interpreter_.RunForm(stream, state, resources_);
}

// ---- Clips ----------------------------------------------------------------------------------------------------------

Recorder::Cut Recorder::CutOf(Clip const& clip) {
  std::vector<Clip const*> unknown;
  Cut cut{-1, box_};
  for (Clip const* part = &clip; *part; part = &(*part)->before) {
    auto const known = cuts_.find(part->get());
    if (known != cuts_.end()) {
      cut = known->second.cut;
      break;
    }
    unknown.push_back(part);
  }
  for (; !unknown.empty(); unknown.pop_back()) {
    Clip const& part = *unknown.back();
    // Once nothing is left, later parts can't bring anything back, so no more masks are added for
    // them.
    if (!cut.box.IsEmpty()) cut = CutBy(*part, cut);
    // The map's key is a bare address. The clip held beside it keeps the part alive, so that no
    // new part can turn up at the same address and get a wrong cut.
    cuts_.emplace(part.get(), KnownCut{part, cut});
  }
  if (cuts_.size() > mostCuts_) ForgetCuts();
  return cut;
}

// Those that no state has any more.
void Recorder::ForgetCuts() {
  for (auto cut = cuts_.begin(); cut != cuts_.end();) {
    // A count of one means that just this map holds it. Erasing it may free the hold on the part
    // before it, which may then have to wait for the next time.
    cut = cut->second.clip.use_count() == 1 ? cuts_.erase(cut) : std::next(cut);
  }
  // Doubling what is left spreads the cost of the search: if 600 are still in use, the next one
  // comes after 1200.
  mostCuts_ = std::max(mostCuts_, 2 * cuts_.size());
}

Recorder::Cut Recorder::CutBy(ClipPart const& part, Cut const& before) {
  Item item{Kind::Path, before.box};
  item.clip = before.mask;
  if (!part.glyphs.empty()) return CutByGlyphs(part.glyphs, before);
  // A rectangle needs no mask, since its clip takes whole pixels: it just narrows the box and
  // leaves the earlier mask in force.
  if (std::optional<Box> const rectangle = RectangleOf(part.path, part.matrix)) {
    return {before.mask, before.box.Intersection(PixelsOf(*rectangle))};
  }
  if (!AddPath(part.path, part.matrix, part.isEvenOdd, item)) return {-1, {}};
  return CutBy(item);
}

// What lies within a shape and its own clip.
Recorder::Cut Recorder::CutBy(Item const& shape) {
  DisplayList::Mask mask;
  switch (shape.kind) {
    case Kind::Path:
      mask.kind = DisplayList::Mask::Path;
      break;
    case Kind::EvenOddPath:
      mask.kind = DisplayList::Mask::EvenOddPath;
      break;
    case Kind::Glyphs:
      mask.kind = DisplayList::Mask::Glyphs;
      break;
    default:
      return {shape.clip, shape.box};
  }
  // Masks form a chain by index, so a path within an earlier path's clip is cut by both without
  // joining their contours.
  mask.before = shape.clip;
  mask.box = shape.box;
  mask.first = shape.first;
  mask.count = shape.count;
  list_.masks.push_back(mask);
  return {static_cast<int32_t>(list_.masks.size()) - 1, shape.box};
}

// The same for content that is run within it.
Clip Recorder::ClipTo(Cut const& cut) {
  auto part = std::make_shared<ClipPart>();
  part->box = BoxOf(cut.box);
  // The part has neither path nor glyphs, so its cut can't be worked out from it. It is found here
  // by CutOf, and ForgetCuts leaves it as long as the returned clip is held.
  cuts_.emplace(part.get(), KnownCut{part, cut});
  return part;
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

Recorder::Item Recorder::ShapeIn(GraphicState const& state) {
  Cut const cut = leavesClip_ ? Cut{-1, box_} : CutOf(state.clip);
  Item item{Kind::Rectangle, cut.box};
  item.clip = cut.mask;
  return item;
}

// What ends within the outermost pixels of the page covers them, since more of them may not belong to it.
PixelBox Recorder::UpToEdges(PixelBox pixels, Box const& exact) const {
  constexpr double kHair = 1.0 / 64;
  PixelBox const& page = options_.page;
  // On a page from 0 to 100, a rectangle from 0.6 to 50 was rounded to 1 to 50 and now begins at
  // 0. One that begins at exactly 1 stays, as it doesn't reach into the first pixel. Without a
  // page, or if less than a pixel wide, nothing moves.
  auto const extend = [](int& first, int& last, double low, double high, int begin, int end) {
    if (begin == end || high - low < 1) return;
    if (first == begin + 1 && low < first - kHair) first--;
    if (last == end - 1 && high > last + kHair) last++;
  };
  extend(pixels.left, pixels.right, exact.left, exact.right, page.left, page.right);
  extend(pixels.top, pixels.bottom, exact.bottom, exact.top, page.top, page.bottom);
  return pixels;
}

// False: there is nothing to see. The item's box is cut to the shape.
bool Recorder::AddPath(Path const& path, Matrix const& matrix, bool isEvenOdd, Item& item) {
  ContourWriter writer(list_);
  ForEachSegment(path, matrix, writer);
  return AddContours(writer, isEvenOdd, item);
}

bool Recorder::AddContours(ContourWriter& writer, bool isEvenOdd, Item& item) {
  DisplayList::Contours const contours = writer.Finish();
  item.kind = isEvenOdd ? Kind::EvenOddPath : Kind::Path;
  item.first = contours.first;
  item.count = contours.count;
  // Growing by 1/32 outweighs the 1/64 that PixelsOf forgives, so a shape without width still gets
  // pixels: at 11 it spans 10 to 12.
  item.box = item.box.Intersection(PixelsOf(writer.Bounds().Grown(1.0 / 32)));
  if (!item.box.IsEmpty() && item.count) return true;
  // Takes back what the writer has just put at the end of both arrays. That is right only while
  // nothing else has been added after it.
  list_.contourEnds.resize(contours.first);
  list_.points.resize(list_.ContourBegin(contours.first));
  return false;
}

void Recorder::TakePath(PaintedPath const& path) {
  if (IsLeftOut(path.range)) return;
  Item const around = ShapeIn(path.state);
  if (around.box.IsEmpty()) return;
  bool const isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
  bool const isFilled = isEvenOdd || Has(path.paint, PaintOp::Fill), isStroked = Has(path.paint, PaintOp::Stroke);
  auto const fill = [&] {
    Item item = around;
    Matrix moved;
    std::optional<Box> const rectangle = RectangleOf(path.path, path.state.matrix);
    // In a letter that is drawn smoothly, rectangles keep their exact edges. Rounded, a stem 1.4
    // pixels wide would become one or two pixels depending on where it begins: 10 to 11.4 gives
    // one, 10.3 to 11.7 gives two.
    if (rectangle && !(isInLetter_ && IsSmooth(SmoothFlags::LineArt))) {
      PixelBox const rounded = RoundedTo(*rectangle);
      moved = MoveWithThin(*rectangle, rounded);
      item.box = item.box.Intersection(UpToEdges(rounded, *rectangle));
      if (item.box.IsEmpty()) return;
    } else if (!AddPath(path.path, path.state.matrix, isEvenOdd, item)) {
      return;
    }
    // A rectangle has no contours, so its `first` must not be looked up.
    size_t const points = item.kind == Kind::Rectangle ? 0 : list_.points.size() - list_.ContourBegin(item.first);
    if (points && points == size_t{2} * item.count) {  // lines, which have no inside, but are seen
      // Drawn as a line of width 0 without dashes, but in the color of fills. The item starts
      // afresh from `around`, because AddPath has changed its kind and box.
      GraphicState thin = path.state;
      thin.line = {};
      thin.line.width = 0;
      item = around;
      if (!AddLine(path.path, thin.matrix, thin, item)) return;
    }
    Paint(item, path.state, Use::Fill, SmoothFlags::LineArt, moved);
  };
  auto const stroke = [&] {
    Item item = around;
    if (AddLine(path.path, path.state.matrix, path.state, item)) Paint(item, path.state, Use::Stroke);
  };
  if (isFilled && isStroked) {
    PaintTogether(path.state, around, [&] { fill(), stroke(); });
  } else {
    isFilled ? fill() : stroke();
  }
}

bool Recorder::AddLine(Path const& path, Matrix const& matrix, GraphicState const& state, Item& item) {
  ContourWriter writer(list_);
  LineFitting fitting;
  fitting.isAdjusted = options_.areLinesAdjusted || state.effects->strokeAdjust || !IsSmooth(SmoothFlags::LineArt);
  fitting.isWhole = options_.isForPrint;
  // A clip without a mask came down to whole pixels in CutBy, so the line is fitted to the same
  // rounded box. With a mask, the edge is soft and the exact box counts.
  fitting.isWindowSoft = item.clip >= 0;
  if (state.clip) fitting.window = fitting.isWindowSoft ? state.clip->box : BoxOf(PixelsOf(state.clip->box));
  if (!options_.page.IsEmpty()) fitting.window = fitting.window.Intersection(BoxOf(options_.page));
  AddStroke(writer, path, matrix, state.line, fitting, BoxOf(item.box));
  // The outline of a stroke may overlap itself, where the even-odd rule would leave holes.
  return AddContours(writer, false, item);
}

// What is filled and stroked at once does not show through itself.
void Recorder::PaintTogether(GraphicState const& state, Item const& around, std::function<void()> const& paint) {
  Effects const& effects = *state.effects;
  // Just the stroke's opacity matters, because the stroke comes second: if opaque, it hides the
  // fill below it. At one half, the fill would shine through the inner half of the line, so both
  // go into a knockout layer, where the stroke replaces the fill.
  bool const isOpaque = effects.strokeOpacity == 1 && IsPlain(effects);
  if (!isOpaque) BeginLayer({Colors().Kind(), nullptr, false, true}, {}, {Kind::Rectangle, around.box}, true);
  paint();
  if (!isOpaque) EndLayer();
}

// ---- Paints ---------------------------------------------------------------------------------------------------------

void Recorder::Add(Item const& item) {
  constexpr size_t kBetweenChecks = 1 << 10;
  if (list_.items.size() % kBetweenChecks == 0) list_.CheckSize();
  // What is noted here decides in EndLayer whether the layer stays and how large it is, so the
  // item's box and paint have to be final by now.
  OpenLayer& layer = layers_.back();
  DisplayList::Paint const& paint = list_.paints[item.paint];
  layer.blendModes |= 1u << static_cast<int>(paint.blendMode);
  if (paint.channels != DisplayList::kAllChannels) layer.blendModes |= kOverprints;
  layer.used.Add(item.box);
  list_.items.push_back(item);
}

uint32_t Recorder::AddPaint(DisplayList::Paint paint) {
  list_.paints.push_back(std::move(paint));
  return static_cast<uint32_t>(list_.paints.size()) - 1;
}

// All but the color.
DisplayList::Paint Recorder::EffectsOf(GraphicState const& state, Use use, SmoothFlags what) {
  Effects const& effects = *state.effects;
  DisplayList::Paint paint;
  paint.opacity = ToByte(use == Use::Fill ? effects.fillOpacity : effects.strokeOpacity);
  paint.blendMode = effects.blendMode == BlendMode::Compatible ? BlendMode::Normal : effects.blendMode;
  paint.isOpacityShape = effects.alphaIsShape;
  paint.isSharp = !IsSmooth(what);
  // May record a whole mask and so add items to the list. An index into the items has to be taken
  // after this, as BeginForm does by calling BeginLayer later.
  paint.softMask = SoftMaskOf(state);
  if (options_.stopsAtMixing && !isInMask_ && (!paint.IsPlain() || Overprints(state, use))) throw MixesColors();
  return paint;
}

std::shared_ptr<Transfer const> Recorder::TransferOf(GraphicState const& state) {
  std::shared_ptr<Transfer const> transfer;
  if (IsNull(state.effects->transfer)) return transfer;
  Attempt([&] { transfer = Transfer::From(state.effects->transfer, Colors().Kind()); });
  return transfer;
}

void Recorder::ApplyTransfer(GraphicState const& state, DisplayList::Paint& paint) {
  Transfer::Apply(TransferOf(state), paint);
}

void Recorder::Paint(Item item, GraphicState const& state, Use use, SmoothFlags what, Matrix const& moved) {
  Color const& color = use == Use::Fill ? state.fill : state.stroke;
  if (color.Space()->IsPattern()) {
    if (color.Pattern()) PaintPattern(item, color, state, use, what, moved);
    return;
  }
  // Remembers the last paint for fills and for strokes, so that a run of items in one color shares
  // one entry in the list.
  KnownPaint& known = known_[static_cast<int>(use)];
  int const components = color.Space()->Components();
  // The spaces are compared before the components, since the same space means the same number of
  // them to read on both sides.
  bool const isKnown = known.colors == &Colors() && known.effects == state.effects &&
                       known.defaults == state.defaults && known.intent == state.intent && known.what == what &&
                       known.color.Space() == color.Space() &&
                       std::equal(color.Components(), color.Components() + components, known.color.Components());
  if (!isKnown) {
    DisplayList::Paint paint = EffectsOf(state, use, what);
    if (Overprints(state, use)) {
      paint.channels = Colors().Overprinted(*color.Space(), color.Components(), state.effects->overprintMode);
    }
    bool const paintsNothing = PixelColors::PaintsNothing(*color.Space());
    Attempt([&] { Colors().Convert(*color.Space(), color.Components(), state, paint.color.data()); });
    ApplyTransfer(state, paint);
    known = {&Colors(), color, state.effects, state.defaults, state.intent, what, paintsNothing, AddPaint(paint)};
  }
  if (known.paintsNothing) return;
  item.paint = known.paint;
  Add(item);
}

// ---- Layers ---------------------------------------------------------------------------------------------------------

// The shape gives the clip and the box of the whole group.
void Recorder::BeginLayer(DisplayList::Layer const& layer, DisplayList::Paint const& paint, Item const& shape,
                          bool isNeeded) {
  Cut const cut = CutBy(shape);
  Item item{Kind::Layer, cut.box};
  item.clip = cut.mask;
  item.paint = AddPaint(paint);
  item.first = static_cast<uint32_t>(list_.layers.size());
  list_.layers.push_back(layer);
  // The index is that of the item pushed next. Within a knockout layer, items replace one another,
  // so a group there has to stay one item: dissolved, its own parts would knock each other out.
  layers_.push_back(
      {list_.items.size(), isNeeded || (!layers_.empty() && layers_.back().isKnockout), layer.isKnockout});
  list_.items.push_back(item);
  list_.depth = std::max(list_.depth, ++depth_);
}

void Recorder::EndLayer() {
  depth_--;
  OpenLayer const layer = layers_.back();
  layers_.pop_back();
  Item& item = list_.items[layer.item];
  constexpr uint32_t kNormal = 1u << static_cast<int>(BlendMode::Normal);
  bool const isIsolated = list_.layers[item.first].isIsolated;
  // An isolated layer looks the same as its items painted straight onto what is below, unless one
  // of them blends by more than Normal or overprints. Other reasons to keep a layer came with
  // BeginLayer.
  bool const isNeeded = layer.isNeeded || (isIsolated && (layer.blendModes & ~kNormal));
  uint32_t blendModes = layer.blendModes;
  if (isNeeded) {
    // Its own item doesn't count: at index 5 in a list of 9, it holds 3.
    item.count = static_cast<uint32_t>(list_.items.size() - layer.item) - 1;
    item.box = item.box.Intersection(layer.used);
    // What blends within an isolated layer doesn't see what is around it, so the layer outside
    // learns just how the group itself is laid down.
    if (isIsolated) blendModes = 0;
    blendModes |= 1u << static_cast<int>(list_.paints[item.paint].blendMode);
  } else {
    item.kind = Kind::MaskContent;  // of no mask: the items stand for themselves
    item.count = 0;
  }
  if (layers_.empty()) return;
  layers_.back().used.Add(isNeeded ? item.box : layer.used);
  layers_.back().blendModes |= blendModes;
}

// False comes before anything is pushed, so EndForm may follow only where this returned true.
bool Recorder::BeginForm(PlacedForm const& form) {
  if (form.isPostScript || IsLeftOut(form.range)) return false;
  Matrix const matrix = form.matrix * form.state.matrix;
  PixelColors const* colors = &Colors();
  bool const isGroup = !IsNull(form.group);
  if (isGroup) {
    Item shape = ShapeIn(form.state);
    if (std::optional<Box> const box = ReadBox(GetEntry(form.stream, Names::BBox))) {
      shape.box = shape.box.Intersection(PixelsOf(box->Transformed(matrix)));
    }
    if (shape.box.IsEmpty()) return false;
    shape.clip = -1;  // what is in it is clipped by itself
    DisplayList::Layer layer{Colors().Kind(), nullptr, GetBoolean(GetEntry(form.group, Names::I)),
                             GetBoolean(GetEntry(form.group, Names::K))};
    // A group that isn't isolated mixes with what is already below it, so it has to keep the
    // colors around it.
    if (layer.isIsolated) colors = ColorsOfGroup(form.group);
    layer.kind = colors->Kind();
    if (colors != &Colors()) layer.toLayerBelow = colors->To(Colors());
    DisplayList::Paint const paint = EffectsOf(form.state, Use::Fill, SmoothFlags::LineArt);
    BeginLayer(layer, paint, shape, !paint.IsPlain() || layer.isKnockout || layer.toLayerBelow);
  }
  // Comes after EffectsOf and the conversion above, which need the colors outside the group. From
  // here on, Colors() gives those inside.
  scopes_.push_back({colors, isGroup});
  place_.Enter(form.range);
  return true;
}

void Recorder::EndForm(PlacedForm const&) {
  place_.Leave();
  if (scopes_.back().isGroup) EndLayer();
  scopes_.pop_back();
}

// Those in which an isolated group mixes its colors: its own, or those around it.
PixelColors const* Recorder::ColorsOfGroup(QorObj group) {
  PixelColors const& around = Colors();
  QorObj const entry = GetEntry(group, Names::CS);
  if (IsNull(entry) || around.Kind().family == PixelKind::Inks) return &around;
  PixelColors const* result = &around;
  Attempt([&] {
    Ref<ColorSpace> const space = ColorSpace::From(entry);
    int const components = space->Components();
    // As many channels as around means no conversion: on an RGB page, a group of three components
    // mixes in the page's colors, while a gray one or one of four inks gets its own if its space
    // has a profile.
    if (components == around.Kind().channels || (components != 1 && components != 3 && components != 4)) return;
    if (Profile const profile = space->OwnProfile()) result = ColorsWith(profile);
  });
  return result;
}

// How much of something inks let through is not how bright their colors are: masks made of light stay that.
PixelColors const* Recorder::ColorsOfMask(QorObj group) {
  // Stays 4 if the space can't be read, which leads to ColorsOfGroup as inks do.
  int components = 4;
  Attempt([&] { components = ColorSpace::From(GetEntry(group, Names::CS))->Components(); });
  if (Colors().Kind().family != PixelKind::Inks || components == 4) return ColorsOfGroup(group);
  return ColorsWith(WorkingProfile(WorkingSpace::Rgb));
}

// One object for each profile, so that comparing pointers is enough to tell colors apart in known
// paints and soft masks. They are held by unique_ptr, because those pointers have to survive the
// growth of the vector.
PixelColors const* Recorder::ColorsWith(Profile const& profile) {
  for (auto const& known : groupColors_) {
    if (known->Output().profile == profile) return known.get();
  }
  groupColors_.push_back(std::make_unique<PixelColors>(Colors().InGroup(profile)));
  return groupColors_.back().get();
}

// ---- Soft masks -----------------------------------------------------------------------------------------------------

int32_t Recorder::SoftMaskOf(GraphicState const& state) {
  QorObj const dictionary = state.effects->softMask;
  if (IsNull(dictionary)) return -1;
  // The matrix and colors belong to the key, as the same dictionary placed elsewhere or mixed
  // otherwise gives other pixels.
  PlacedKey const key = KeyOf(dictionary, state.effects->softMaskMatrix, &Colors());
  auto const known = softMasks_.find(key);
  if (known != softMasks_.end()) return known->second;
  softMasks_[key] = -1;  // for one that contains itself
  std::optional<InnerContent> const content = MaskOf(*state.effects);
  if (!content) return -1;
  int32_t const mask = RecordSoftMask(*content, state);
  return softMasks_[key] = mask;
}

int32_t Recorder::RecordSoftMask(InnerContent const& content, GraphicState const& state) {
  QorObj const dictionary = state.effects->softMask, group = GetEntry(content.stream, Names::Group);
  DisplayList::Mask mask;
  bool const isLuminosity = GetName(GetEntry(dictionary, Names::S)) == Names::Luminosity;
  mask.kind = isLuminosity ? DisplayList::Mask::Luminosity : DisplayList::Mask::Alpha;
  PixelColors const* const colors = isLuminosity ? ColorsOfMask(group) : ColorsOfGroup(group);
  mask.pixels = colors->Kind();
  if (isLuminosity) {
    Attempt([&] {
      QorObj const entry = GetEntry(group, Names::CS);
      Ref<ColorSpace> const space =
          IsNull(entry) ? ColorSpace::Device(mask.pixels.family == PixelKind::Inks ? 4 : mask.pixels.channels)
                        : ColorSpace::From(entry);
      std::vector<double> backdrop = NumbersOf(GetEntry(dictionary, Names::BC));
      // A backdrop that is missing or has the wrong number of components is replaced by the
      // space's first color.
      if (backdrop.size() != size_t(space->Components())) backdrop = space->InitialColor();
      colors->Convert(*space, backdrop.data(), state, mask.backdrop.data());
    });
    // Where the group paints nothing, the mask is as bright as its backdrop.
    LuminosityRow(mask.pixels, &mask.outside, mask.backdrop.data(), 1);
  }
  Attempt([&] {
    QorObj const transfer = GetEntry(dictionary, Names::TR);
    if (IsNull(transfer) || TypeOf(transfer) == ObjectType::Name) return;
    auto table = std::make_shared<ByteTable>(TransferTable(transfer));
    // The value outside is passed through the table here, once, and has to be worked out before.
    mask.outside = (*table)[mask.outside];
    mask.transfer = std::move(table);
  });

  // Its content is like a picture of its own among the items.
  std::vector<OpenLayer> around = std::move(layers_);
  layers_.clear();
  bool const wasInMask = std::exchange(isInMask_, true);
  size_t const place = list_.items.size();
  list_.items.push_back({Kind::MaskContent, box_});
  layers_.push_back({place, true});
  list_.depth = std::max(list_.depth, ++depth_);
  scopes_.push_back({colors});
  RunInner(content);
  scopes_.pop_back();
  depth_--;
  mask.box = layers_.back().used.Intersection(box_);
  layers_ = std::move(around);
  isInMask_ = wasInMask;
  mask.first = static_cast<uint32_t>(place) + 1;
  // With the marker at 7 and 12 items in the list, the content begins at 8 and counts 4. The
  // marker holds the count too, unlike one from a dissolved layer, whose 0 leaves its items to
  // stand for themselves.
  mask.count = list_.items[place].count = static_cast<uint32_t>(list_.items.size() - place) - 1;
  // Masks used within the content were added while it ran, so this one comes after them and its
  // index is known only now.
  list_.masks.push_back(std::move(mask));
  return static_cast<int32_t>(list_.masks.size()) - 1;
}
