/*
 * Handles the parts of a graphic state that are more than a number: clips, dashes and the effects
 * of ExtGState dictionaries. A clip is a chain in which each part points to the one before and
 * holds the box of all so far, so that states can share what they have in common. Effects are
 * shared as well, which is why each change here is made to a copy. ApplyExtGState reads a
 * dictionary into a state, and ExtGStateOf gives a dictionary for effects again.
 */
#include "engine/content/graphic_state.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/path_shapes.h"
#include "engine/content/interpreter.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

// Further lengths are ignored, which bounds the memory and time that one dash array can take.
constexpr int32_t kMostDashes = 1000;

void Cut(GraphicState& state, std::shared_ptr<ClipPart> part, Box const& box) {
  // The box can only shrink: 0 to 10 cut by 5 to 20 leaves 5 to 10. It has to be worked out before
  // the old clip is moved into the chain.
  part->box = state.clip ? state.clip->box.Intersection(box) : box;
  part->before = std::move(state.clip);
  state.clip = std::move(part);
}

}  // namespace

// Left to themselves, the destructors would call each other once for each part, and a long chain
// could exhaust the stack. The loop stops at a part that someone else still holds.
ClipPart::~ClipPart() {
  // The last owner of a long chain takes it apart from the end.
  for (Clip next = std::move(before); next && next.use_count() == 1;) {
    // The part let go of here has already lost its `before`, so its own destructor finds nothing
    // to do.
    next = std::move(const_cast<ClipPart&>(*next).before);
  }
}

Matrix ReadMatrix(QorObj array) {
  // Anything but six items gives a default Matrix rather than a half-read one.
  if (CountItems(array) != 6) return {};
  double n[6];
  for (int i = 0; i < 6; i++) n[i] = GetDouble(GetItem(array, i));
  return {n[0], n[1], n[2], n[3], n[4], n[5]};
}

QorObj NewMatrix(Matrix const& m) { return NewNumbers({}, {m.a, m.b, m.c, m.d, m.e, m.f}); }

void AddToClip(GraphicState& state, Path path, bool isEvenOdd) {
  auto part = std::make_shared<ClipPart>();
  part->matrix = state.matrix;
  part->isEvenOdd = isEvenOdd;
  // Measured while the path is still here, since the next line moves it away. The path keeps its
  // own coordinates, with the matrix beside it, while the box is in those after the matrix.
  Box const box = Bounds(path, state.matrix);
  part->path = std::move(path);
  Cut(state, std::move(part), box);
}

void AddToClip(GraphicState& state, std::vector<ClipGlyph> glyphs) {
  // The glyphs clip together, as one shape, so their boxes add up instead of cutting each other.
  // Each counts with the box of its whole font. Without glyphs the box stays empty.
  Box box = Box::Empty();
  for (ClipGlyph const& glyph : glyphs) box.Add(glyph.font->GetMeasures().box.Transformed(glyph.matrix));
  auto part = std::make_shared<ClipPart>();
  part->glyphs = std::move(glyphs);
  Cut(state, std::move(part), box);
}

// Whether the clip surely cuts nothing off the box. In doubt the answer is false: for glyphs, for
// a path that is no rectangle, and for a chain of more than 64 parts. No clip at all gives true.
bool Leaves(Clip const& clip, Box const& box) {
  constexpr double kHair = 0.01;
  int most = 64;  // parts that are looked at
  for (ClipPart const* part = clip.get(); part; part = part->before.get()) {
    std::optional<Box> const hole =
        part->glyphs.empty() && most-- ? RectangleOf(part->path, part->matrix) : std::nullopt;
    // The hole is widened a little against rounding: a box up to 10.005 still fits one that ends
    // at 10, while 10.02 does not.
    if (!hole || hole->Grown(kHair).Intersection(box) != box) return false;
  }
  return true;
}

std::shared_ptr<std::vector<double> const> MakeDashes(std::vector<double> lengths) {
  // Null stands for a solid line. An empty list counts as solid, too, as do lengths that are all
  // 0, which would never advance along the line; 3 and 0 remain dashes.
  bool const isSolid = std::all_of(lengths.begin(), lengths.end(), [](double length) { return length == 0; });
  return isSolid ? nullptr : std::make_shared<std::vector<double> const>(std::move(lengths));
}

void ApplyExtGState(QorObj dictionary, GraphicState& state) {
  auto effects = std::make_shared<Effects>(*state.effects);
  effects->given = {};
  // The dictionary can stand for the effects as long as nothing else has shaped them: when they
  // are still the initial ones, or when the same dictionary is applied again. After a second,
  // different one the field is null, and ExtGStateOf has to write the effects out.
  bool const isAlone = state.effects == Interpreter::InitialState().effects || effects->dictionary == dictionary;
  effects->dictionary = isAlone ? dictionary : QorObj();
  bool hasStrokeOverprint = false, hasFillOverprint = false;
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    Atom const name = GetName(key);
    if (name == Names::LW) state.line.width = std::abs(GetDouble(value));
    // Clamped before the cast, so that a damaged value such as 7 becomes 2 and not an enumerator
    // that does not exist.
    if (name == Names::LC) state.line.cap = static_cast<LineCap>(std::clamp(GetInteger(value), 0, 2));
    if (name == Names::LJ) state.line.join = static_cast<LineJoin>(std::clamp(GetInteger(value), 0, 2));
    if (name == Names::ML) state.line.miterLimit = GetDouble(value);
    if (name == Names::D) {
      // Item 0 holds the lengths and item 1 the phase: [[3 -2] 1] gives dashes of 3 and gaps of 2,
      // begun at 1.
      QorObj const list = GetItem(value, 0);
      std::vector<double> lengths(std::min(CountItems(list), kMostDashes));
      for (size_t i = 0; i < lengths.size(); i++)
        lengths[i] = std::abs(GetDouble(GetItem(list, static_cast<int32_t>(i))));
      state.line.dashes = MakeDashes(std::move(lengths));
      state.line.dashPhase = GetDouble(GetItem(value, 1));
    }
    if (name == Names::RI) state.intent = GetName(value);
    if (name == Names::FL) state.flatness = GetDouble(value);
    if (name == Names::Font && IsDictionary(GetItem(value, 0))) {
      state.text.font = Font::Of(GetItem(value, 0));
      state.text.size = GetDouble(GetItem(value, 1));
    }

    if (name == Names::ca) effects->fillOpacity = std::clamp(GetDouble(value), 0.0, 1.0);
    if (name == Names::CA) effects->strokeOpacity = std::clamp(GetDouble(value), 0.0, 1.0);
    if (name == Names::BM) effects->blendMode = BlendModeOf(value);
    if (name == Names::AIS) effects->alphaIsShape = GetBoolean(value);
    if (name == Names::TK) effects->textKnockout = GetBoolean(value);
    if (name == Names::SA) effects->strokeAdjust = GetBoolean(value);
    if (name == Names::OP) effects->strokeOverprint = GetBoolean(value), hasStrokeOverprint = true;
    if (name == Names::op) effects->fillOverprint = GetBoolean(value), hasFillOverprint = true;
    if (name == Names::OPM) effects->overprintMode = GetInteger(value);
    if (name == Names::SMask) {
      // The name None, like anything else that is no dictionary, takes the mask away. The matrix
      // is noted now because a mask is placed by the one in force when it is set, not by that of a
      // later painting.
      effects->softMask = IsDictionary(value) ? value : QorObj();
      effects->softMaskMatrix = state.matrix;
    }
    // TR2 wins over TR wherever the two stand in the dictionary, as BG2 and UCR2 do below over BG
    // and UCR.
    if (name == Names::TR && IsNull(GetEntry(dictionary, Names::TR2))) effects->transfer = value;
    if (name == Names::TR2) effects->transfer = value;
    if (name == Names::HT) effects->halftone = value;
    if (name == Names::BG && IsNull(GetEntry(dictionary, Names::BG2))) effects->blackGeneration = value;
    if (name == Names::BG2) effects->blackGeneration = value;
    if (name == Names::UCR && IsNull(GetEntry(dictionary, Names::UCR2))) effects->undercolorRemoval = value;
    if (name == Names::UCR2) effects->undercolorRemoval = value;
    return true;
  });
  // OP alone speaks for fills as well. This can be decided only after all entries are seen, since
  // op may come before or after OP.
  if (hasStrokeOverprint && !hasFillOverprint) effects->fillOverprint = effects->strokeOverprint;
  state.effects = std::move(effects);
}

QorObj ExtGStateOf(Effects const& effects) {
  if (!IsNull(effects.dictionary)) return effects.dictionary;
  QorObj const state = NewDictionary(TemporaryStore().Handle(), Indirect::Yes);
  // From the opacities to the soft mask, entries are written even where they have their usual
  // value, as applying the dictionary would otherwise leave in force what was set before.
  PutEntry(state, Names::ca, NewReal({}, FormatReal(effects.fillOpacity)));
  PutEntry(state, Names::CA, NewReal({}, FormatReal(effects.strokeOpacity)));
  PutEntry(state, Names::BM, NewName({}, kBlendModeNames[static_cast<int>(effects.blendMode)]));
  PutEntry(state, Names::AIS, NewBoolean({}, effects.alphaIsShape));
  PutEntry(state, Names::TK, NewBoolean({}, effects.textKnockout));
  PutEntry(state, Names::SA, NewBoolean({}, effects.strokeAdjust));
  PutEntry(state, Names::OP, NewBoolean({}, effects.strokeOverprint));
  PutEntry(state, Names::op, NewBoolean({}, effects.fillOverprint));
  PutEntry(state, Names::OPM, NewInteger({}, effects.overprintMode));
  // A missing entry would keep an earlier mask, so its absence is spelled out as None.
  PutEntry(state, Names::SMask, IsNull(effects.softMask) ? NewName({}, Names::None) : effects.softMask.Get());
  if (!IsNull(effects.transfer)) PutEntry(state, Names::TR, effects.transfer);
  if (!IsNull(effects.halftone)) PutEntry(state, Names::HT, effects.halftone);
  if (!IsNull(effects.blackGeneration)) PutEntry(state, Names::BG2, effects.blackGeneration);
  if (!IsNull(effects.undercolorRemoval)) PutEntry(state, Names::UCR2, effects.undercolorRemoval);
  return state;
}

bool HasNormalBlending(Effects const& effects) {
  // Compatible is an older name for the same blending as Normal.
  return effects.blendMode == BlendMode::Normal || effects.blendMode == BlendMode::Compatible;
}

std::shared_ptr<Effects> WithoutSoftMask(Effects const& around) {
  auto effects = std::make_shared<Effects>(around);
  // The dictionary has to go with the mask, or ExtGStateOf would hand it out and bring the mask
  // back.
  effects->softMask = effects->dictionary = {};
  effects->given = {};
  return effects;
}

std::shared_ptr<Effects const> EffectsInGroup(Effects const& around) {
  std::shared_ptr<Effects> effects = WithoutSoftMask(around);
  // These apply to the group as a whole once it is painted. Left in place, they would count twice:
  // an opacity of 0.5 would come out as 0.25.
  effects->fillOpacity = effects->strokeOpacity = 1;
  effects->blendMode = BlendMode::Normal;
  return effects;
}
