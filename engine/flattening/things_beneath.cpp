#include "engine/flattening/things_beneath.h"

#include <algorithm>
#include <optional>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/transparency.h"
#include "engine/flattening/text_boxes.h"
#include "engine/objects/object.h"
#include "engine/render/pixel_colors.h"

namespace {

constexpr size_t kMostThings = 1 << 16;
constexpr size_t kMostBytes = 1 << 18;   // that show what lies beneath one thing
constexpr size_t kMostOfPage = 1 << 20;  // the same for all of them
constexpr int kMostDepth = 3;
constexpr int64_t kMostSteps = 1 << 25;      // from thing to thing
constexpr double kHair = 0.02, kThin = 0.1;  // points
constexpr uint8_t kAllInks = 0xFF;

// What is painted, as others see it beneath them.
struct Thing {
  Box box;
  uint32_t size = 0;
  size_t textObject = 0;
  bool isPlain = true;       // in colors that are known
  bool canBeShown = false;   // in a pattern
  bool isFull = false;       // covers all of its box with one color
  uint8_t inks = kAllInks;   // that it changes on plates: a bit for each of CMYK
  size_t mixing = SIZE_MAX;  // its place among those that mix
};

// A group that mixes as one thing, or whose things take the place of each other.
struct WholeGroup {
  size_t begin, mixingBegin;
  std::shared_ptr<Effects const> effects;
  bool mixes, isKnockout;
  int depth;
  bool isLost = false;  // something that mixes in it has no plain colors
  // A group within it, whose things lie upon each other.
  size_t innerBegin = SIZE_MAX;
  int innerDepth = 0;
};

class BeneathFinder : public Sink {
 public:
  BeneathFinder(Document& document, QorObj page, Box const& pageBox)
      : pageBox_(pageBox), interpreter_(document, *this), mixing_(interpreter_) {
    Attempt([&] {
      QorObj const space = GetEntry(GetEntry(page, Names::Group), Names::CS);
      if (!IsNull(space)) pageComponents_ = ColorSpace::From(space)->Components();
    });
    if (GetBoolean(GetEntry(GetEntry(page, Names::Group), Names::K))) isLost_ = true;
  }

  ThingsBeneath Run(QorObj page) {
    if (!isLost_) interpreter_.RunPage(page);
    if (isLost_) return {};
    return std::move(found_);
  }

 private:
  // ---- Groups -------------------------------------------------------------------------------------------------------

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;
    place_.Enter(form.range);
    mixing_.Enter(form);
    depth_++;
    if (IsNull(form.group)) return true;
    bool const isIsolated = GetBoolean(GetEntry(form.group, Names::I)),
               isKnockout = GetBoolean(GetEntry(form.group, Names::K));
    if (isIsolated) isolated_.push_back(depth_);
    if (isIsolated && MixesElsewhere(form.group) && !otherSpace_) otherSpace_ = depth_;
    bool const mixes = mixing_.Mixes(form);
    if (group_) {
      if (mixes || isKnockout) {
        group_->isLost = true;
      } else if (!group_->innerDepth) {
        group_->innerBegin = things_.size();
        group_->innerDepth = depth_;
      }
    } else if (mixes || isKnockout) {
      group_ = WholeGroup{things_.size(), found_.mixing.size(), form.state.effects, mixes, isKnockout, depth_};
      bool const isAlone = isolated_.size() > size_t{isIsolated};  // it has nothing to blend with yet
      group_->isLost = !HasConstantEffects(*form.state.effects) || (isAlone && !HasNormalBlending(*form.state.effects));
    }
    return true;
  }

  void EndForm(PlacedForm const& form) override {
    place_.Leave();
    mixing_.Leave();
    if (group_ && group_->innerDepth == depth_) group_->innerBegin = SIZE_MAX, group_->innerDepth = 0;
    if (group_ && group_->depth == depth_) {
      if (group_->isLost) {
        for (size_t i = group_->begin; i < things_.size(); i++) things_[i].isPlain = false;
        found_.mixing.erase(found_.mixing.begin() + static_cast<ptrdiff_t>(group_->mixingBegin), found_.mixing.end());
      } else if (group_->mixes) {
        found_.groups.push_back(place_.Of(form.range));
      }
      group_.reset();
    }
    if (otherSpace_ == depth_) otherSpace_ = 0;
    if (!isolated_.empty() && isolated_.back() == depth_) isolated_.pop_back();
    depth_--;
  }

  // An isolated group may have inks of its own.
  bool MixesElsewhere(QorObj group) const {
    bool isElsewhere = false;
    QorObj const space = GetEntry(group, Names::CS);
    if (IsNull(space)) return false;
    Attempt([&] {
      int const components = ColorSpace::From(space)->Components();
      isElsewhere = components != 3 && components != pageComponents_;
    });
    return isElsewhere;
  }

  static bool HasConstantEffects(Effects const& effects) {
    return IsNull(effects.softMask) && IsNull(effects.transfer) && effects.textKnockout;
  }

  // ---- Things -------------------------------------------------------------------------------------------------------

  void TakePath(PaintedPath const& path) override {
    GraphicState const& state = path.state;
    Thing thing;
    thing.box = Box::Empty();
    if (Fills(path.paint)) thing.box.Add(Bounds(path.path, state.matrix));
    if (Strokes(path.paint)) thing.box.Add(StrokeBounds(path.path, state.line, state.matrix));
    constexpr size_t kBytesPerNumber = 7;
    thing.size = Size(path.path.numbers.size() * kBytesPerNumber);
    thing.isFull = Fills(path.paint) && !Strokes(path.paint) && RectangleOf(path.path, state.matrix);
    Take(std::move(thing), path, path.paint);
  }

  void TakeText(ShownText const& text) override {
    GraphicState const& state = text.state;
    TextRenderMode const mode = state.text.mode;
    Thing thing;
    thing.textObject = text.textObject;
    bool const isDrawn = state.text.font->Type() == FontKind::Type3;
    PaintOp paint = Fills(mode) || isDrawn ? PaintOp::Fill : PaintOp::None;
    if (Strokes(mode) && !isDrawn) paint = paint | PaintOp::Stroke;
    if (paint == PaintOp::None) return Take({Box::Empty()}, text, paint);
    constexpr size_t kBytesPerCharacter = 4;
    size_t length = 0;
    for (ShownText::Piece const& piece : text.pieces) length += piece.string.size();
    thing.size = Size(length * kBytesPerCharacter);
    thing.box = isDrawn ? pageBox_ : textBoxes_.Around(text);
    thing.isPlain = !isDrawn;
    Take(std::move(thing), text, paint);
  }

  void TakeImage(ShownImage const& image) override {
    Thing thing;
    thing.box = Box{0, 0, 1, 1}.Transformed(image.state.matrix);
    thing.size = Size(0);
    thing.isPlain = image.stream && GetBoolean(GetEntry(image.stream, Names::ImageMask));
    Take(std::move(thing), image, PaintOp::Fill);
  }

  void TakeShading(PaintedShading const& shading) override {
    Thing thing;
    thing.box = pageBox_;
    thing.isPlain = false;
    Take(std::move(thing), shading, PaintOp::Fill);
  }

  // With what stands around it.
  static uint32_t Size(size_t bytes) {
    constexpr size_t kAround = 60;
    return static_cast<uint32_t>(std::min(kMostBytes, bytes) + kAround);
  }

  static bool HasPlainColors(GraphicState const& state, PaintOp paint) {
    auto const isPlain = [](Color const& color) {
      return !color.Space()->IsPattern() && !PixelColors::PaintsNothing(*color.Space());
    };
    return IsNull(state.effects->transfer) && (!Fills(paint) || isPlain(state.fill)) &&
           (!Strokes(paint) || isPlain(state.stroke));
  }

  // As far as it is seen.
  bool Overprints(GraphicState const& state, PaintOp paint) const {
    auto const isInInks = [&](Color const& color) {
      return Has(ColorsOf(*color.Space(), false), SeenColors::Cmyk) || pageComponents_ == 4;
    };
    return (Fills(paint) && state.effects->fillOverprint && isInInks(state.fill)) ||
           (Strokes(paint) && state.effects->strokeOverprint && isInInks(state.stroke));
  }

  static uint8_t InksOf(Color const& color) {
    ColorSpace const& space = *color.Space();
    if (space.Components() != 4 || space.IsPattern() || space.Family() == Names::DeviceN) return kAllInks;
    uint8_t inks = 0;
    for (int i = 0; i < 4; i++) inks |= static_cast<uint8_t>((color.Components()[i] != 0) << i);
    return inks;
  }

  // What overprints looks the same as what covers where it lets no ink through.
  bool CoversAllInks(Thing const& thing, GraphicState const& state, PaintOp paint) {
    constexpr uint8_t kProcessInks = 0xF;
    auto const covered = [&](Color const& color, bool overprints) -> uint8_t {
      Atom const family = color.Space()->Family();
      if (!overprints) return kAllInks;
      if (family == Names::Separation || family == Names::DeviceN) return 0;
      return state.effects->overprintMode ? InksOf(color) & kProcessInks : kProcessInks;
    };
    uint8_t const byFill = covered(state.fill, state.effects->fillOverprint),
                  byStroke = covered(state.stroke, state.effects->strokeOverprint);
    if (Fills(paint) && Strokes(paint) && InksOf(state.fill) & ~byStroke) return false;
    int const all = (Fills(paint) ? byFill : kAllInks) & (Strokes(paint) ? byStroke : kAllInks);
    for (size_t i = things_.size(); i-- > 0;) {
      if (++steps_ > kMostSteps) return false;
      Thing const& below = things_[i];
      if (!Overlap(below.box, thing.box)) continue;
      if (below.inks & ~all) return false;
      if (below.isFull && below.mixing == SIZE_MAX && below.box.Intersection(thing.box) == thing.box) break;
    }
    return true;
  }

  // What the interpreter has told, as it is seen.
  template <class Painted>
  void Take(Thing thing, Painted const& painted, PaintOp paint) {
    if (things_.size() >= kMostThings) isLost_ = true;
    if (isLost_) return;
    GraphicState const& state = painted.state;
    thing.box = thing.box.Intersection(pageBox_);
    if (state.clip) thing.box = thing.box.Intersection(state.clip->box);
    bool const isSeen =
        (Fills(paint) && state.effects->fillOpacity > 0) || (Strokes(paint) && state.effects->strokeOpacity > 0);
    if (thing.box.IsEmpty() || !isSeen) {
      thing.box = Box::Empty();
      thing.isPlain = true;
      return things_.push_back(thing);
    }
    thing.isFull = thing.isFull && Leaves(state.clip, thing.box);
    if (thing.box.Width() < kThin) thing.box.left -= kThin / 2, thing.box.right += kThin / 2;
    if (thing.box.Height() < kThin) thing.box.bottom -= kThin / 2, thing.box.top += kThin / 2;
    thing.isPlain = thing.isPlain && HasPlainColors(state, paint);
    thing.canBeShown = HasSimpleClip(state.clip, thing);
    if (thing.isPlain) {
      thing.inks =
          static_cast<uint8_t>((Fills(paint) ? InksOf(state.fill) : 0) | (Strokes(paint) ? InksOf(state.stroke) : 0));
    }
    bool const mixes = mixing_.Mixes(painted) || (group_ && group_->mixes);
    if (Overprints(state, paint)) thing.isPlain = thing.isPlain && mixes && CoversAllInks(thing, state, paint);
    if (mixes) {
      thing.isPlain = thing.isPlain && Mix(thing, painted.range, state, paint);
      thing.isFull = thing.isFull && thing.isPlain && found_.mixing.back().below.empty();
      if (!thing.isPlain && group_ && group_->mixes) group_->isLost = true;
    }
    things_.push_back(thing);
  }

  // One that can be spelled again.
  static bool HasSimpleClip(Clip const& clip, Thing& thing) {
    if (Leaves(clip, thing.box)) return true;
    int most = 16;
    for (ClipPart const* part = clip.get(); part; part = part->before.get()) {
      if (!part->glyphs.empty() || !most--) return false;
      thing.size += Size(part->path.numbers.size() * 7);
    }
    return true;
  }

  // ---- What lies beneath --------------------------------------------------------------------------------------------

  bool Mix(Thing& thing, Range range, GraphicState const& state, PaintOp paint) {
    if (otherSpace_ || !HasConstantEffects(*state.effects)) return false;
    MixingThing found{things_.size(), place_.Of(range), thing.box, state, paint};
    found.state.clip = {};
    found.state.text = {};
    bool const isIsolated = !isolated_.empty();
    if (!HasNormalBlending(*state.effects) && isIsolated) return false;  // which has nothing to blend with yet
    size_t end = things_.size();
    if (group_) {
      bool const isOpaque = IsOpaque(state, Fills(paint), Strokes(paint));
      if (!isOpaque && (!group_->isKnockout || !HasNormalBlending(*state.effects))) return false;
      auto effects = std::make_shared<Effects>(*state.effects);
      effects->fillOpacity *= group_->effects->fillOpacity;
      effects->strokeOpacity *= group_->effects->fillOpacity;
      effects->blendMode = group_->effects->blendMode;
      found.state.effects = std::move(effects);
      if (!isOpaque && group_->innerDepth) {
        if (group_->mixes || !FindBeneath(found, thing, group_->innerBegin, end)) return false;
      }
      end = group_->begin;
    }
    if (found.base == MixingThing::kPaper && !FindBeneath(found, thing, 0, end)) return false;
    std::reverse(found.below.begin(), found.below.end());
    allBytes_ += found.size;
    if (allBytes_ > kMostOfPage) return false;
    bool const isOutlined = thing.textObject && Strokes(paint);  // which some readers draw black when it has a pattern
    if (isOutlined && !found.below.empty()) return false;
    thing.mixing = found_.mixing.size();
    found_.mixing.push_back(std::move(found));
    return true;
  }

  static bool Overlap(Box const& a, Box const& b) {
    return std::min(a.right, b.right) - std::max(a.left, b.left) > kHair &&
           std::min(a.top, b.top) - std::max(a.bottom, b.bottom) > kHair;
  }

  // What has let paper through is no full backdrop for other ways of blending, though it looks the same.
  static bool CanMixAgain(Effects const& above) {
    return HasNormalBlending(above) || above.blendMode == BlendMode::Multiply;
  }

  // Among these, from the last one on.
  bool FindBeneath(MixingThing& found, Thing const& thing, size_t begin, size_t end) {
    for (size_t i = end; i-- > begin;) {
      if (++steps_ > kMostSteps) return false;
      Thing const& below = things_[i];
      if (!Overlap(below.box, thing.box)) continue;
      if (thing.textObject && below.textObject == thing.textObject) continue;  // one takes the place of the other
      bool const isFull = below.isFull && below.box.Grown(kHair).Intersection(thing.box) == thing.box;
      if (!below.isPlain || !(isFull || below.canBeShown)) return false;
      if (below.mixing != SIZE_MAX && !CanMixAgain(*found.state.effects)) return false;
      if (isFull) {
        found.base = i;
        break;
      }
      found.below.push_back(i);
      found.size += below.size;
      found.depth = std::max(found.depth, 1);
      if (below.mixing != SIZE_MAX) {
        found.size += found_.mixing[below.mixing].size;
        found.depth = std::max(found.depth, found_.mixing[below.mixing].depth + 1);
      }
      if (found.size > kMostBytes || found.depth > kMostDepth) return false;
    }
    return true;
  }

  Box const pageBox_;
  Interpreter interpreter_;
  MixingThings mixing_;
  PaintPlaces place_;
  int pageComponents_ = 0;  // of the space in which the page mixes; 0: it does not say so
  std::vector<Thing> things_;
  ThingsBeneath found_;
  TextBoxes textBoxes_;
  int depth_ = 0;
  std::vector<int> isolated_;  // the depths of such groups
  int otherSpace_ = 0;         // the depth of the outermost group that mixes elsewhere; 0: none
  std::optional<WholeGroup> group_;
  size_t allBytes_ = 0;
  int64_t steps_ = 0;
  bool isLost_ = false;
};

}  // namespace

ThingsBeneath FindThingsBeneath(Document& document, QorObj page, Box const& pageBox) {
  return BeneathFinder(document, page, pageBox).Run(page);
}
