// Graphic states as callers have them.
#pragma once

#include "engine/api/content_records.h"
#include "engine/content/state.h"

// The handles in the record are borrowed from what holds the state.
CoreGraphicStateRecord ToRecord(GraphicState const& state);

// The whole record, whatever its marks say. Values that are as ToRecord would answer them keep their precision.
void FromRecord(CoreGraphicStateRecord const& record, GraphicState& state);

CoreTextStateRecord ToRecord(TextState const& text);  // all marked as set
void FromRecord(CoreTextStateRecord const& record, TextState& text);
