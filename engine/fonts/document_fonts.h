// The fonts that a document has, as callers see them.
#pragma once

#include "engine/api/content_records.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"

bool IsFontDictionary(QorObj object);

CoreFontRecord Describe(Font const& font);
CoreFontRecord Describe(SystemFont const& font);
// The font that it was made from, else the installed one of its name; null when there is none.
Ref<SystemFont> FindInstalled(Font const& font);
