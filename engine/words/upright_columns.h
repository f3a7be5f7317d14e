// Vertical writing whose letters were drawn one by one down the page in fonts for lines, as offices and browsers do,
// and numbers that stand upright in columns.
#pragma once

#include "engine/words/glyphs.h"

// Gives these the places that letters of vertical fonts have: along columns that run down. Only on pages whose text is
// mostly written so.
void TurnColumns(PageGlyphs& page);
