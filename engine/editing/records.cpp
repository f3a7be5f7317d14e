/*
 * Turns graphic and text states into the flat records of fixed-point numbers that callers hold,
 * and back. A record cannot hold all that a state does, so the way back for graphic states first
 * makes a record of the present state and keeps the exact colors, lines, flatness and effects
 * where the two agree. Effects travel as a handle to an object that is kept with them, and
 * GivenEffects finds out whether that object has been edited since. Text states have no such
 * comparison: they are overwritten from the record.
 */
#include "engine/editing/records.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/number.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/content/spelling.h"
#include "engine/editing/element.h"
#include "engine/objects/object.h"

namespace {

// Compares the whole array of components, whatever the space, so a difference in one that the
// space does not use counts as well.
bool AreSame(CoreColorSpecRecord const& a, CoreColorSpecRecord const& b) {
  return a.space == b.space && a.deviceNColors == b.deviceNColors && a.pattern == b.pattern &&
         std::equal(std::begin(a.components), std::end(a.components), std::begin(b.components));
}

// The state as a counted object, kept with the effects, so that its handle lives as long as they do.
Ref<ExtGState> const& ObjectOf(Effects const& effects) {
  // Made once for each Effects, so that asking again gives the same handle; FromRecord relies on
  // this when it compares handles to see whether the effects were replaced.
  if (effects.given) return effects.given->Object();
  auto const object = MakeRef<ExtGState>(ExtGStateOf(effects));
  // Goes along so that EffectsFrom can place the soft mask in the same space again.
  object->space = effects.softMaskMatrix;
  effects.given = std::make_shared<GivenEffects>(object);
  return effects.given->Object();
}

void Put(LineStyle const& line, CoreGraphicStateRecord& record) {
  record.dashPhase = ToFixed(line.dashPhase);
  if (line.dashes) {
    // Dashes beyond the room in the record are cut off here; LineFrom can bring them back from a
    // known line.
    record.dashCount = static_cast<int32_t>(std::min(line.dashes->size(), std::size(record.dashes)));
    for (int32_t i = 0; i < record.dashCount; i++) record.dashes[i] = ToFixed((*line.dashes)[i]);
  }
  record.lineWidth = ToFixed(line.width);
  record.miterLimit = ToFixed(line.miterLimit);
  record.lineCap = line.cap;
  record.lineJoin = line.join;
}

// The record has no room for wide lines and for many dashes. Where it is as one of the known lines would make it, that
// tells them; the last one first.
LineStyle LineFrom(CoreGraphicStateRecord const& record, std::initializer_list<LineStyle const*> known) {
  // The count comes from a caller: a negative one becomes 0, and one too large stops at the end of
  // the array.
  int32_t const count = std::clamp<int32_t>(record.dashCount, 0, std::size(record.dashes));
  std::vector<double> dashes;
  // Negative lengths lose their sign: -3 is read as 3.
  for (int32_t i = 0; i < count; i++) dashes.push_back(std::abs(FromFixed(record.dashes[i])));
  LineStyle line{FromFixed(record.lineWidth),
                 record.lineCap,
                 record.lineJoin,
                 FromFixed(record.miterLimit),
                 FromFixed(record.dashPhase),
                 MakeDashes(std::move(dashes))};
  // Each value is judged alone, so a new width does not cost the exact dashes. Later lines in the
  // list overwrite earlier ones. A line with too many dashes is cut in the same way on both sides,
  // so it compares equal and its full list returns.
  for (LineStyle const* const one : known) {
    if (!one) continue;
    CoreGraphicStateRecord old;
    Put(*one, old);
    if (record.lineWidth == old.lineWidth) line.width = one->width;
    if (record.miterLimit == old.miterLimit) line.miterLimit = one->miterLimit;
    if (record.dashPhase == old.dashPhase) line.dashPhase = one->dashPhase;
    bool const hasSameDashes = count == old.dashCount && std::equal(record.dashes, record.dashes + count, old.dashes);
    if (hasSameDashes) line.dashes = one->dashes;
  }
  return line;
}

}  // namespace

std::shared_ptr<Effects const> EffectsFrom(Ref<ExtGState> const& object, Effects const& before) {
  // A mask from a caller takes the place of the one that the element had.
  Matrix const space = IsNull(before.softMask) ? Matrix() : before.softMaskMatrix;
  // Starts from the initial state and not from the effects before, so that an entry missing in the
  // object means its default. The object's own space goes before the one taken from the old mask.
  GraphicState state = Interpreter::InitialState(object->space.value_or(space));
  ApplyExtGState(object->Object(), state);
  return state.effects;
}

GivenEffects::GivenEffects(Ref<ExtGState> object)
    : object_(std::move(object)), watch_(object_->Object()), seen_(SpellObject(object_->Object()).text) {
  // The text has been spelled by now, so what the watch reports later is measured against that
  // text.
  watch_.AddAll();
  watch_.Accept();
}

// The watch is the quick test and the spelled text the one that decides. A value changed and set
// back between two calls leaves the text equal, and the old number stands. Several edits between
// two calls count as one.
uint64_t GivenEffects::LastEdit() {
  if (!watch_.HasChanged()) return lastEdit_;
  // Accepted even if the text proves equal, or each later call would spell the object again for
  // the same change.
  watch_.Accept();
  std::string now = SpellObject(object_->Object()).text;
  if (now == seen_) return lastEdit_;
  seen_ = std::move(now);
  return lastEdit_ = NewEdit();
}

CoreGraphicStateRecord ToRecord(GraphicState const& state) {
  CoreGraphicStateRecord record;
  record.fill = state.fill.ToRecord();
  record.stroke = state.stroke.ToRecord();
  Put(state.line, record);
  record.flatness = ToFixed(state.flatness);
  record.intent = state.intent == Atom::None ? Atom::None : KeepAtom(state.intent);
  // Compares pointers: a state that shares the initial effects gets no handle, while others get
  // one even if their values are the same.
  if (state.effects != Interpreter::InitialState().effects)
    record.extended = Borrow<CoreExtGState>(ObjectOf(*state.effects));
  return record;
}

// Works on a copy that replaces the state only in the last line, so an exception leaves the state
// whole. Where a number is as ToRecord would give it, the exact one stays: a flatness of 1/3 is
// not replaced by its rounded form.
void FromRecord(CoreGraphicStateRecord const& record, GraphicState& state, GraphicState const* asRead) {
  CoreGraphicStateRecord const old = ToRecord(state);
  GraphicState changed = state;
  // Whatever raises comes first.
  if (!AreSame(record.fill, old.fill)) changed.fill = Color::From(record.fill);
  if (!AreSame(record.stroke, old.stroke)) changed.stroke = Color::From(record.stroke);
  if (record.extended != old.extended) {
    // A record without a handle asks for the initial effects, not for the old ones.
    changed.effects = Interpreter::InitialState().effects;
    if (record.extended) {
      Ref<ExtGState> const object = &CountedOf<ExtGState>(record.extended);
      changed.effects = EffectsFrom(object, *state.effects);
      // The caller's own object is kept with the effects, so that the next ToRecord answers this
      // same handle.
      changed.effects->given = std::make_shared<GivenEffects>(object);
    }
  }
  Element const* const source = FindCounted<Element>(record.source);
  // In rising order of precedence: the line as it was read, that of the source element, and last
  // the state's own. The first two may be null, which LineFrom skips.
  changed.line = LineFrom(record, {asRead ? &asRead->line : nullptr,
                                   source && source->state ? &source->state->line : nullptr, &state.line});
  if (record.flatness != old.flatness) changed.flatness = FromFixed(record.flatness);
  changed.intent = record.intent == Atom::Empty ? Atom::None : record.intent;
  state = std::move(changed);
}

CoreTextStateRecord ToRecord(TextState const& text) {
  CoreTextStateRecord record;
  record.marks = TextStateMarks::CharacterSpacing | TextStateMarks::WordSpacing | TextStateMarks::RenderMode |
                 TextStateMarks::FontSize | TextStateMarks::HScale | TextStateMarks::TextRise;
  record.characterSpacing = ToFixed(text.characterSpacing);
  record.wordSpacing = ToFixed(text.wordSpacing);
  record.renderMode = text.mode;
  record.fontSize = ToFixed(text.size);
  // The record has percent, the state a factor: 0.5 goes out as 50, and FromRecord divides by 100
  // again.
  record.hScale = ToFixed(text.scale * 100);
  record.rise = ToFixed(text.rise);
  return record;
}

// What is not marked falls back to its default, not to the value that the text had: size 1, scale
// 1, mode Fill and 0 for the rest. The font is not touched.
void FromRecord(CoreTextStateRecord const& record, TextState& text) {
  auto const value = [&](TextStateMarks mark, Fixed field, double otherwise) {
    return Has(record.marks, mark) ? FromFixed(field) : otherwise;
  };
  text.characterSpacing = value(TextStateMarks::CharacterSpacing, record.characterSpacing, 0);
  text.wordSpacing = value(TextStateMarks::WordSpacing, record.wordSpacing, 0);
  text.mode = Has(record.marks, TextStateMarks::RenderMode) ? record.renderMode : TextRenderMode::Fill;
  text.size = value(TextStateMarks::FontSize, record.fontSize, 1);
  text.scale = value(TextStateMarks::HScale, record.hScale, 100) / 100;
  text.rise = value(TextStateMarks::TextRise, record.rise, 0);
}
