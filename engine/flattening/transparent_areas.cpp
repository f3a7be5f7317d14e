#include "engine/flattening/transparent_areas.h"

#include <algorithm>
#include <map>

#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/content/graphic_state.h"
#include "engine/content/inner_content.h"
#include "engine/content/interpreter.h"
#include "engine/content/painted_walk.h"
#include "engine/content/shown_image.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/flattening/text_boxes.h"
#include "engine/images/image.h"
#include "engine/objects/object.h"

namespace {

double SizeOf(Box const& box) { return box.IsEmpty() ? 0 : box.Width() * box.Height(); }

Box Around(Box box, Box const& other) {
  box.Add(other);
  return box;
}

bool Overlap(Box const& a, Box const& b) { return !a.Intersection(b).IsEmpty(); }

class AreaFinder : public Sink {
 public:
  AreaFinder(Document& document, Box const& pageBox, OpaquePaints const& opaque, size_t mostAreas)
      : pageBox_(pageBox),
        opaque_(opaque),
        mostAreas_(mostAreas),
        interpreter_(document, *this),
        mixing_(interpreter_) {}

  size_t CountThings() const { return count_; }

  PageTransparency Run(QorObj page) {
    knockouts_ = GetBoolean(GetEntry(GetEntry(page, Names::Group), Names::K));
    interpreter_.RunPage(page);
    for (Found& found : found_) {
      if (found.isOpen) Close(found, kEndOfPage, nullptr);
    }
    MergeCrowded();
    PageTransparency transparency;
    for (Found& found : found_) {
      Describe(found);
      transparency.areas.push_back(std::move(found.area));
    }
    std::stable_sort(transparency.areas.begin(), transparency.areas.end(),
                     [](TransparentArea const& a, TransparentArea const& b) { return a.end < b.end; });
    transparency.colors = WithEdges(all_, false);
    transparency.covering = std::move(covering_);
    if (!blends_) FindGround(transparency.areas);
    return transparency;
  }

 private:
  // What is painted, and where.
  enum : uint8_t { kFine = 1, kRectangle = 2, kPhotograph = 4, kBand = 8, kOpaque = 16, kSmooth = 32 };
  struct Thing {
    Box box;
    uint8_t what;
    SeenColors colors;
  };
  struct Found {
    TransparentArea area;
    Clip clip;  // of all things in it, if they have the same one
    bool hasOneClip = true;
    Clip clipOfPicture;
    bool isOpen = true;       // no place for its picture has come yet
    bool isCovered = false;   // by something that was painted after that
    size_t thingsBefore = 0;  // its picture
    size_t first = 0;         // of the things, the number of the first in it
  };

  unsigned Wishes() const override { return kPainted | kClips | kOperators; }

  void TakePath(PaintedPath const& path) override {
    bool const fills = Fills(path.paint) && IsSeen(path.state.effects->fillOpacity),
               strokes = Strokes(path.paint) && IsSeen(path.state.effects->strokeOpacity);
    Box box = Box::Empty();
    if (fills) box.Add(Bounds(path.path, path.state.matrix));
    if (strokes) box.Add(StrokeBounds(path.path, path.state.line, path.state.matrix));
    constexpr double kThin = 3;  // points
    uint8_t what = kFine;
    if (strokes) {
      if (path.state.line.width * path.state.matrix.MeanScale() > kThin) what = kBand;
    } else if (RectangleOf(path.path, path.state.matrix) && std::min(box.Width(), box.Height()) > kThin) {
      what = kRectangle;
    }
    if (fills && path.state.fill.Space()->IsPattern()) {
      bool const isGradient = path.state.fill.Pattern() && path.state.fill.Pattern()->IsShading();
      what = isGradient && what == kRectangle ? kPhotograph : kFine;
    }
    bool const mixes = mixing_.Mixes(path);
    SeenColors const colors = ColorsOf(path.state, fills, strokes, mixes);
    Take(path.range, path.state, box, what, colors, mixes);
  }

  void TakeText(ShownText const& text) override {
    constexpr double kEdge = 0.5;  // points: pixels that the letters touch
    TextRenderMode const mode = text.state.text.mode;
    bool const mixes = mixing_.Mixes(text);
    SeenColors colors = ColorsOf(text.state, Fills(mode), Strokes(mode), mixes);
    ForEachGlyph(text, [&](InnerContent const& glyph) { colors |= ColorsIn(glyph, mixes); });
    Take(text.range, text.state, textBoxes_.Around(text).Grown(kEdge), kFine, colors, mixes);
  }

  void TakeImage(ShownImage const& shown) override {
    uint8_t what = 0;
    SeenColors colors = SeenColors::None;
    TransparentArea::Picture picture{shown.state.matrix};
    Attempt([&] {
      Image const image = ImageOf(shown);
      auto const count = [&](Atom key, uint32_t own) {
        return std::max<uint32_t>(own, std::max(0, GetInteger(GetEntry(image.softMask, key))));
      };
      picture.width = count(Names::Width, image.shape.width), picture.height = count(Names::Height, image.shape.height);
      what = image.isStencil ? kFine : kPhotograph;
      if (image.isInterpolated) what |= kSmooth;
      bool const isSoft = !IsNull(image.softMask) || image.softMaskInData || IsSoft(shown.state);
      colors =
          image.isStencil ? ColorsOf(shown.state, true, false, mixing_.Mixes(shown)) : ::ColorsOf(*image.space, isSoft);
    });
    Take(shown.range, shown.state, Box{0, 0, 1, 1}.Transformed(shown.state.matrix), what, colors, mixing_.Mixes(shown),
         picture);
  }

  void TakeShading(PaintedShading const& shading) override {
    SeenColors colors = SeenColors::None;
    Attempt([&] {
      colors = ::ColorsOf(*ColorSpace::From(GetEntry(shading.shading, Names::ColorSpace)), IsSoft(shading.state));
    });
    Take(shading.range, shading.state, pageBox_, kPhotograph, colors, mixing_.Mixes(shading));
  }

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;
    bool const mixes = !inMixingForm_ && mixing_.Mixes(form) && !opaque_.count(place_.Of(form.range));
    if (mixes) {
      std::optional<Box> const own = ReadBox(GetEntry(form.stream, Names::BBox));
      Box const box = own ? own->Transformed(form.matrix * form.state.matrix) : pageBox_;
      Take(form.range, form.state, box, 0, SeenColors::None, true);
    }
    if (mixes) isInSoftForm_ = IsSoft(form.state);
    if (mixes || inMixingForm_) inMixingForm_++;
    place_.Enter(form.range);
    mixing_.Enter(form);
    knockouts_ += GetBoolean(GetEntry(form.group, Names::K));
    if (GetBoolean(GetEntry(form.group, Names::I))) isolated_.emplace_back();
    texts_.push_back(std::exchange(isInText_, false));
    return true;
  }
  void EndForm(PlacedForm const& form) override {
    knockouts_ -= GetBoolean(GetEntry(form.group, Names::K));
    if (inMixingForm_ && !--inMixingForm_) isInSoftForm_ = false;
    place_.Leave();
    mixing_.Leave();
    if (GetBoolean(GetEntry(form.group, Names::I))) {
      Box whole = Box::Empty();
      for (Painted const& painted : isolated_.back()) whole.Add(painted.box);
      isolated_.pop_back();
      AddTo(isolated_.back(), {whole});
    }
    isInText_ = texts_.back();
    texts_.pop_back();
  }

  void BeginMarkedContent(MarkedContent const& mark) override { marks_.push_back(mark.isShown); }
  void EndMarkedContent(Range) override {
    if (!marks_.empty()) marks_.pop_back();
  }

  void TakeOperator(Operator const& op) override {
    using Info = OperatorInfo;
    if (op.info.Does(Info::kBeginsText | Info::kEndsText)) isInText_ = op.info.Does(Info::kBeginsText);
    if (op.info.Does(Info::kBuildsPath | Info::kClips | Info::kEndsPath)) isInPath_ = !op.info.Does(Info::kEndsPath);
    bool const isBetweenThings = !isInText_ && !isInPath_ && !inMixingForm_ && (marks_.empty() || marks_.back());
    if (!openCount_ || !isBetweenThings || !op.state.matrix.Inverse()) return;
    for (Found& found : found_) {
      if (!found.isOpen) continue;
      bool const isFree = (found.hasOneClip && found.clip == op.state.clip) || Leaves(op.state.clip, found.area.box);
      if (isFree) Close(found, place_.Behind(op.range), op.state.clip);
    }
  }

  void Close(Found& found, PaintPlace end, Clip const& clip) {
    found.area.end = std::move(end);
    found.clipOfPicture = clip;
    found.isOpen = found.isCovered = false;
    found.thingsBefore = things_.size();
    openCount_--;
  }

  void Take(Range range, GraphicState const& state, Box box, uint8_t what, SeenColors colors, bool mixes,
            std::optional<TransparentArea::Picture> const& picture = {}) {
    box = box.Intersection(pageBox_);
    if (state.clip) box = box.Intersection(state.clip->box);
    if (box.IsEmpty() || !(IsSeen(state.effects->fillOpacity) || IsSeen(state.effects->strokeOpacity))) return;
    MaskDetail const mask = DetailOfMask(state);
    if (mask.pixelsPerPoint > 0) what |= mask.hasEdges ? kPhotograph | kFine : kPhotograph;
    count_++;
    all_ |= colors;
    blends_ = blends_ || !HasNormalBlending(*state.effects) || (mixes && MayHaveInner(state));
    if (things_.size() < kMostThings) {
      things_.push_back({box, what, colors});
      if (!mixes && !inMixingForm_ && Hides(state, box, what)) things_.back().what |= kOpaque;
    } else {
      rest_ |= what;
      restOfColors_ |= colors;
    }
    if (inMixingForm_) return;  // which is one thing
    Effects const& effects = *state.effects;
    bool const overprints = effects.fillOverprint || effects.strokeOverprint,
               isPlain = !picture && !(what & kPhotograph);
    Painted const painted{box, isPlain ? std::optional(std::pair(state.fill, state.stroke)) : std::nullopt};
    if (!mixes && overprints && CoversGround(painted)) covering_.push_back(place_.Of(range));
    AddTo(isolated_.back(), painted);
    if (mixes && !opaque_.count(place_.Of(range))) {
      Found& found = AreaFor(box, picture.has_value());
      found.area.only = found.area.things.empty() ? picture : std::nullopt;
      if (found.area.only) Refine(*found.area.only, mask);
      if (found.area.things.empty()) found.first = things_.size() - 1;
      return AddTo(found, place_.Of(range), state, box);
    }
    for (Found& found : found_) found.isCovered = found.isCovered || (!found.isOpen && Overlap(found.area.box, box));
  }

  // What pixels must show of a soft mask, however few the picture seen through it has.
  struct MaskDetail {
    bool hasEdges = false;      // of letters or shapes
    double pixelsPerPoint = 0;  // 0: there is no mask
  };

  struct MaskWalk : PaintedWalk {
    using PaintedWalk::PaintedWalk;

    void TakePath(PaintedPath const& path) override {
      Add(path.state.clip);
      detail.hasEdges |= Strokes(path.paint) || !RectangleOf(path.path, path.state.matrix);
    }
    void TakeText(ShownText const& text) override {
      detail.hasEdges |= text.state.text.mode != TextRenderMode::Invisible;
    }
    void TakeImage(ShownImage const& shown) override {
      Add(shown.state.clip);
      Attempt([&] {
        PictureShape const shape = ImageOf(shown).shape;
        Matrix const& place = shown.state.matrix;
        double const across = std::hypot(place.a, place.b), down = std::hypot(place.c, place.d);
        if (across > 0) detail.pixelsPerPoint = std::max(detail.pixelsPerPoint, shape.width / across);
        if (down > 0) detail.pixelsPerPoint = std::max(detail.pixelsPerPoint, shape.height / down);
      });
    }
    void TakeShading(PaintedShading const& shading) override { Add(shading.state.clip); }

    void Add(Clip const& clip) {
      for (ClipPart const* part = clip.get(); part; part = part->before.get()) {
        detail.hasEdges |= !RectangleOf(part->path, part->matrix);
      }
    }

    static constexpr double kGradient = 2;  // pixels per point, which show no steps
    MaskDetail detail{false, kGradient};
  };

  MaskDetail DetailOfMask(GraphicState const& state) const {
    std::optional<InnerContent> const mask = MaskOf(*state.effects);
    if (!mask) return {false, IsNull(state.effects->softMask) ? 0 : MaskWalk::kGradient};
    Matrix const& m = mask->state.matrix;
    auto const [known, isNew] = masks_.try_emplace({mask->stream.value, m.a, m.b, m.c, m.d});
    if (!isNew) return known->second;
    MaskWalk walk(interpreter_);
    walk.RunInner(*mask);
    return known->second = walk.detail;
  }

  static void Refine(TransparentArea::Picture& picture, MaskDetail const& mask) {
    auto const count = [&](double length, uint32_t own) {
      constexpr double kMost = 1 << 20;
      return std::max(own, static_cast<uint32_t>(std::min(kMost, std::ceil(length * mask.pixelsPerPoint))));
    };
    Matrix const& place = picture.place;
    picture.width = count(std::hypot(place.a, place.b), picture.width);
    picture.height = count(std::hypot(place.c, place.d), picture.height);
  }

  // What the page or an isolated group has painted.
  struct Painted {
    Box box;
    std::optional<std::pair<Color, Color>> colors = {};  // for what is filled and for lines; none: others
  };

  // Whether it covers what lies beneath its group, which it would mix with. It must not where there is nothing, or
  // where it lies mostly upon things of the group in other colors, which it lets through.
  bool CoversGround(Painted const& thing) const {
    auto const isBelow = [&](Painted const& below) { return Overlap(below.box, thing.box); };
    bool const hasGround = std::any_of(isolated_.begin(), isolated_.end() - 1, [&](std::vector<Painted> const& group) {
      return std::any_of(group.begin(), group.end(), isBelow);
    });
    if (!hasGround) return false;
    double others = 0;
    for (Painted const& below : isolated_.back()) {
      bool const isSame = below.colors && below.colors == thing.colors;
      if (!isSame) others += SizeOf(below.box.Intersection(thing.box));
    }
    return others <= SizeOf(thing.box) / 2;
  }
  static void AddTo(std::vector<Painted>& group, Painted painted) {
    constexpr size_t kMost = 1000;
    if (group.size() < kMost) return group.push_back(std::move(painted));
    group.back().box.Add(painted.box);
    group.back().colors.reset();
  }

  // Slides are full of frames that cannot be seen.
  bool IsSeen(double opacity) const { return opacity > 0 || knockouts_; }

  // All that was painted in its place before.
  static bool Hides(GraphicState const& state, Box const& box, uint8_t what) {
    return what == kRectangle && !state.effects->fillOverprint && Leaves(state.clip, box);
  }

  static constexpr double kGap = 1.25;  // between things that are near each other

  static double Growth(Box const& a, Box const& b) {
    return SizeOf(Around(a, b)) / std::max(1e-9, SizeOf(a) + SizeOf(b));
  }

  // One in which there is something near already, or a new one. Pictures beside each other may keep their own pixels.
  Found& AreaFor(Box const& box, bool isPicture) {
    auto const growth = [&](Found const& found) { return Growth(found.area.box, box); };
    Found* nearest = nullptr;
    for (Found& found : found_) {
      if (found.isCovered && found_.size() < mostAreas_) continue;  // what covers it would become part of the picture
      if (isPicture && found.area.only && found_.size() < mostAreas_ && !Overlap(found.area.box, box)) continue;
      if (!nearest || growth(found) < growth(*nearest)) nearest = &found;
    }
    if (nearest && (found_.size() >= mostAreas_ || growth(*nearest) <= kGap)) return *nearest;
    found_.emplace_back().area.box = box;
    openCount_++;
    return found_.back();
  }

  // Among thousands of points, areas grow into each other.
  void MergeCrowded() {
    for (size_t i = 0; i < found_.size(); i++) {
      for (size_t k = 0; k < found_.size(); k++) {
        Found &early = found_[i], &late = found_[k];
        if (i == k || late.area.end < early.area.end || early.isCovered) continue;
        if (Growth(early.area.box, late.area.box) > kGap) continue;
        if (early.area.only && late.area.only && !Overlap(early.area.box, late.area.box)) continue;
        bool const isCut =
            !(early.hasOneClip && early.clip == late.clipOfPicture) && !Leaves(late.clipOfPicture, early.area.box);
        if (isCut) continue;
        Merge(early, late);
        found_.erase(found_.begin() + static_cast<ptrdiff_t>(i));
        i = SIZE_MAX;  // it may be near others now
        break;
      }
    }
  }

  static void Merge(Found& early, Found& late) {
    std::vector<PaintPlace>& things = late.area.things;
    auto const middle = static_cast<ptrdiff_t>(things.size());
    things.insert(things.end(), early.area.things.begin(), early.area.things.end());
    std::inplace_merge(things.begin(), things.begin() + middle, things.end());
    late.area.box.Add(early.area.box);
    late.hasOneClip = late.hasOneClip && early.hasOneClip && late.clip == early.clip;
    late.area.only.reset();
    late.first = std::min(late.first, early.first);
  }

  void AddTo(Found& found, PaintPlace place, GraphicState const& state, Box const& box) {
    if (found.area.things.empty()) found.clip = state.clip;
    found.hasOneClip = found.hasOneClip && found.clip == state.clip;
    found.area.box.Add(box);
    found.area.things.push_back(std::move(place));
    openCount_ += !found.isOpen;
    found.isOpen = true;
  }

  void Describe(Found& found) const {
    uint8_t what = rest_;
    SeenColors colors = restOfColors_;
    bool hasEdges = what & kBand, isOnPlain = !rest_, isOnRgb = false;
    auto const covers = [&](size_t i) {
      constexpr double kHair = 0.1;
      return things_[i].box.Grown(kHair).Intersection(found.area.box) == found.area.box;
    };
    size_t ground = found.first;  // what it lies upon
    while (ground > 0 && !(things_[ground].what & kOpaque && covers(ground))) ground--;
    for (size_t i = ground; i < found.thingsBefore; i++) {
      if (!Overlap(things_[i].box, found.area.box)) continue;
      what |= things_[i].what;
      colors |= things_[i].colors;
      bool const isRectangle = things_[i].what & kRectangle, hasEdge = HasEdgeIn(things_[i].box, found.area.box);
      hasEdges = hasEdges || things_[i].what & kBand || (isRectangle && hasEdge);
      if (i < found.first && !hasEdge && things_[i].what & (kRectangle | kPhotograph)) {
        isOnRgb = Has(things_[i].colors, SeenColors::Rgb);
      }
      isOnPlain = isOnPlain && (i == found.first || (isRectangle && (!hasEdge || covers(i))));
    }
    if (!isOnPlain) found.area.only.reset();  // it may have far fewer pixels than what shines through it
    // Sharp edges of what is plain and broad cost little, but not among photographs.
    found.area.isFine = what & kFine || (hasEdges && !(what & kPhotograph));
    found.area.isSmooth = what & kSmooth;
    found.area.isClipped = found.hasOneClip && found.clip && found.clip == found.clipOfPicture;
    found.area.colors = WithEdges(colors, isOnRgb);
  }

  // Tiles and glyphs that paint something themselves.
  static bool MayHaveInner(GraphicState const& state) {
    return state.fill.Space()->IsPattern() || state.stroke.Space()->IsPattern() ||
           (state.text.font && state.text.font->Type() == FontKind::Type3);
  }

  void FindGround(std::vector<TransparentArea>& areas) const {
    auto const isLarge = [&](TransparentArea const& area) {
      return area.isFine && area.end.size() == 1 && 2 * SizeOf(area.box) > SizeOf(pageBox_);
    };
    if (std::count_if(areas.begin(), areas.end(), isLarge) < 2) return;
    for (TransparentArea& area : areas) {
      if (isLarge(area)) area.ground = pageBox_;
    }
  }

  // Those of the page are none.
  bool HasEdgeIn(Box const& thing, Box const& area) const {
    constexpr double kHair = 0.1;
    return (thing.left > area.left - kHair && thing.left > pageBox_.left + kHair) ||
           (thing.bottom > area.bottom - kHair && thing.bottom > pageBox_.bottom + kHair) ||
           (thing.right < area.right + kHair && thing.right < pageBox_.right - kHair) ||
           (thing.top < area.top + kHair && thing.top < pageBox_.top - kHair);
  }

  bool IsSoft(GraphicState const& state) const { return isInSoftForm_ || !IsNull(state.effects->softMask); }
  SeenColors ColorsOf(GraphicState const& state, bool fills, bool strokes, bool mixes) const {
    SeenColors seen = SeenColors::None;
    for (Color const* const color : {fills ? &state.fill : nullptr, strokes ? &state.stroke : nullptr}) {
      if (!color) continue;
      bool const isEdge = !IsSoft(state) && ::ColorsOf(*color, true) == SeenColors::Black;
      seen |= isEdge && (mixes || inMixingForm_) ? SeenColors::BlackEdges : ::ColorsOf(*color, IsSoft(state));
      if (std::optional<InnerContent> const tile = TileOf(*color)) seen |= ColorsIn(*tile, mixes);
    }
    return seen;
  }

  // What tiles and glyphs paint with themselves.
  struct InnerColors : PaintedWalk {
    InnerColors(AreaFinder const& around, bool isMixing)
        : PaintedWalk(around.interpreter_), finder(around), mixes(isMixing) {}

    void TakePath(PaintedPath const& path) override { Add(path.state, Fills(path.paint), Strokes(path.paint)); }
    void TakeText(ShownText const& text) override {
      Add(text.state, Fills(text.state.text.mode), Strokes(text.state.text.mode));
    }
    void TakeImage(ShownImage const& shown) override {
      Attempt([&] {
        Image const image = ImageOf(shown);
        image.isStencil ? Add(shown.state, true, false) : void(seen |= ::ColorsOf(*image.space, false));
      });
    }
    void TakeShading(PaintedShading const& shading) override {
      Attempt([&] { seen |= ::ColorsOf(*ColorSpace::From(GetEntry(shading.shading, Names::ColorSpace)), false); });
    }
    void Add(GraphicState const& state, bool fills, bool strokes) {
      seen |= finder.ColorsOf(state, fills, strokes, mixes);
    }

    AreaFinder const& finder;
    bool const mixes;
    SeenColors seen = SeenColors::None;
  };
  SeenColors ColorsIn(InnerContent const& inner, bool mixes) const {
    auto const [known, isNew] = inner_.try_emplace(
        {inner.stream.value, interpreter_.ResourcesOf(inner).value, ::ColorsOf(inner.state.fill, true), mixes});
    if (!isNew) return known->second;
    InnerColors colors(*this, mixes);
    colors.RunInner(inner);
    return known->second = colors.seen;
  }

  // Ink with edges stays ink, but on RGB alone, where it would let other colors through than on the page.
  static SeenColors WithEdges(SeenColors colors, bool isOnRgb) {
    if (!Has(colors, SeenColors::BlackEdges)) return colors;
    return colors | (isOnRgb ? SeenColors::Black : SeenColors::Cmyk);
  }

  static constexpr size_t kMostThings = 1 << 18;

  Box const pageBox_;
  OpaquePaints const& opaque_;
  size_t const mostAreas_;
  Interpreter interpreter_;
  MixingThings mixing_;
  PaintPlaces place_;
  TextBoxes textBoxes_;
  std::vector<Thing> things_;
  size_t count_ = 0;
  uint8_t rest_ = 0;  // of things that are too many for the list
  SeenColors all_ = SeenColors::None, restOfColors_ = SeenColors::None;
  bool blends_ = false;  // in other ways than by opacity
  std::vector<Found> found_;
  size_t openCount_ = 0;
  int inMixingForm_ = 0;  // how many forms deep
  int knockouts_ = 0;     // groups around, in which also what cannot be seen takes the place of other things
  bool isInSoftForm_ = false;
  bool isInText_ = false, isInPath_ = false;
  std::vector<bool> texts_;                        // of the contents around
  std::vector<std::vector<Painted>> isolated_{1};  // the page, and such groups around
  std::vector<PaintPlace> covering_;
  std::vector<bool> marks_;
  // By their streams, resources and the colors that they find.
  mutable std::map<std::tuple<uint64_t, uint64_t, SeenColors, bool>, SeenColors> inner_;
  // By their forms, and how large these are drawn.
  mutable std::map<std::tuple<uint64_t, double, double, double, double>, MaskDetail> masks_;
};

}  // namespace

PageTransparency FindTransparency(Document& document, QorObj page, Box const& pageBox, OpaquePaints const& opaque) {
  // Each picture takes drawing the page: those with much on them get fewer.
  constexpr size_t kMostAreas = 40, kMostDrawn = 1 << 20;
  AreaFinder finder(document, pageBox, opaque, kMostAreas);
  PageTransparency found = finder.Run(page);
  size_t const most = std::max<size_t>(1, kMostDrawn / std::max<size_t>(1, finder.CountThings()));
  return found.areas.size() <= most ? std::move(found) : AreaFinder(document, pageBox, opaque, most).Run(page);
}
