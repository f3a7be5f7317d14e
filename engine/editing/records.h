// Graphic states as callers have them.
#pragma once

#include <string>

#include "engine/api/content_records.h"
#include "engine/content/state.h"
#include "engine/objects/watch.h"

// An extended graphic state that callers have, who may change it.
class GivenEffects {
 public:
  explicit GivenEffects(Ref<ExtGState> object);

  Ref<ExtGState> const& Object() const { return object_; }
  uint64_t LastEdit();  // as EditCount counts; 0: as it was

 private:
  Ref<ExtGState> const object_;
  ObjectWatch watch_;  // of all that could matter: most of the time, nothing has changed
  std::string seen_;
  uint64_t lastEdit_ = 0;
};

// Reads the effects of an extended graphic state, for an element that had others before.
std::shared_ptr<Effects const> EffectsFrom(Ref<ExtGState> const& object, Effects const& before);

// The handles in the record are borrowed from what holds the state.
CoreGraphicStateRecord ToRecord(GraphicState const& state);

// The whole record, whatever its marks say. Values that are as ToRecord would answer them keep their precision; so do
// lines that are as they were read, or as the element has them that was asked for the record.
void FromRecord(CoreGraphicStateRecord const& record, GraphicState& state, GraphicState const* asRead = nullptr);

CoreTextStateRecord ToRecord(TextState const& text);  // all marked as set
void FromRecord(CoreTextStateRecord const& record, TextState& text);
