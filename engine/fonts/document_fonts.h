// The fonts that a document has, as callers see them.
#pragma once

#include "engine/api/content_records.h"
#include "engine/document/document.h"
#include "engine/fonts/font.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/system_font.h"

bool IsFontDictionary(QorObj object);

// Reads a "FontFile" or the like; null for what cannot be read. Then fonts show their text in a substitute.
std::shared_ptr<FontProgram const> ReadProgram(QorObj stream);

CoreFontRecord Describe(Font const& font);
CoreFontRecord Describe(SystemFont const& font);
// The font that it was made from, else the installed one of its name; null when there is none.
Ref<SystemFont> FindInstalled(Font const& font);
