// Extended graphic states as callers read and change them.
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/color/color.h"
#include "engine/objects/object.h"

namespace {

QorObj EntryOf(CoreExtGState state, Atom key) { return GetEntry(CountedOf<ExtGState>(state).Object(), key); }

void Put(CoreExtGState state, Atom key, QorObj value) { PutEntry(CountedOf<ExtGState>(state).Object(), key, value); }

// An entry that is missing reads as `otherwise`, and reading does not write it. Setting writes the
// value even if it equals that default.
template <class Get, class Set>
void FillSwitch(Get get, Set set, Atom key, bool otherwise) {
  Fill(get, [=](CoreExtGState state) {
    QorObj const entry = EntryOf(state, key);
    return Bool16{IsNull(entry) ? otherwise : GetBoolean(entry)};
  });
  Fill(set, [=](CoreExtGState state, Bool16 on) { Put(state, key, NewBoolean({}, on)); });
}

// A missing entry means fully opaque, which is 1. Values are written as they come, without being
// clipped to 0 and 1.
template <class Get, class Set>
void FillOpacity(Get get, Set set, Atom key) {
  Fill(get, [=](CoreExtGState state) {
    QorObj const entry = EntryOf(state, key);
    return IsNull(entry) ? Fixed::Whole(1) : ToFixed(GetDouble(entry));
  });
  Fill(set, [=](CoreExtGState state, Fixed opacity) { Put(state, key, NewNumber({}, FormatReal(opacity))); });
}

// Fill overprint follows that of strokes as long as it has no entry of its own. With OP true and
// no op the answer is true; with op false it is false, whatever OP is.
bool FillOverprint(CoreExtGState state) {
  QorObj const own = EntryOf(state, Names::op);
  return GetBoolean(IsNull(own) ? EntryOf(state, Names::OP) : own);
}

}  // namespace

void FillExtGStateSlots() {
  using namespace ZURIdidRead;
  using namespace ZURIdidWrite;
  Fill(CreateExtGState,
       [](QorDoc store) { return GiveOut<CoreExtGState>(MakeRef<ExtGState>(NewDictionary(store, Indirect::Yes))); });
  Fill(GetExtGStateObject, [](CoreExtGState state, QorObj* dictionary) {
    if (!dictionary) Fail(EngineError::BadArgument);
    *dictionary = CountedOf<ExtGState>(state).Object();
  });

  // The keys differ in nothing but case: small letters are for fills, capitals for strokes. The
  // same goes for op and OP below.
  FillOpacity(GetFillOpacity, SetFillOpacity, Names::ca);
  FillOpacity(GetStrokeOpacity, SetStrokeOpacity, Names::CA);
  FillSwitch(GetAlphaIsShape, SetAlphaIsShape, Names::AIS, false);
  // The one switch of the three that is on when its entry is missing.
  FillSwitch(GetTextKnockout, SetTextKnockout, Names::TK, true);
  FillSwitch(GetStrokeAdjust, SetStrokeAdjust, Names::SA, false);

  Fill(GetFillOverprint, [](CoreExtGState state) { return Bool16{FillOverprint(state)}; });
  Fill(SetFillOverprint, [](CoreExtGState state, Bool16 on) { Put(state, Names::op, NewBoolean({}, on)); });
  Fill(GetStrokeOverprint, [](CoreExtGState state) { return Bool16{GetBoolean(EntryOf(state, Names::OP))}; });
  Fill(SetStrokeOverprint, [](CoreExtGState state, Bool16 on) {
    // Must come before OP changes, because FillOverprint may read OP. Without it, turning strokes
    // on in a state with neither entry would turn fills on as well; so op is first written with
    // what it amounts to now, and then OP is free to change.
    Put(state, Names::op, NewBoolean({}, FillOverprint(state)));  // which would follow the stroke's
    Put(state, Names::OP, NewBoolean({}, on));
  });
  Fill(GetOverprintMode, [](CoreExtGState state) { return GetInteger(EntryOf(state, Names::OPM)); });
  Fill(SetOverprintMode, [](CoreExtGState state, int32_t mode) { Put(state, Names::OPM, NewInteger({}, mode)); });

  Fill(GetBlendMode, [](CoreExtGState state) { return BlendModeName(EntryOf(state, Names::BM)); });
  Fill(SetBlendMode, [](CoreExtGState state, Atom mode) { Put(state, Names::BM, NewName({}, mode)); });
}
