// Fonts for new text, and the fonts of documents embedded.
//
//   Ref<Font> const font = MakeFont(*SystemFont::Find("Arial"), FontCreateFlags::EmbedOnSave);
//   std::optional<std::string> const codes = font->Encode(text);
//
// A made font lives in the thread's temporary document until content that uses it is written to another one, which then
// gets a copy. What is used of it there is known (UseFont), and embedded as a subset with the save at the latest.
#pragma once

#include <string_view>

#include "engine/api/codes.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"

// Simple, with "WinAnsiEncoding" or its own encoding when it is symbolic; composite for a CID-keyed font.
Ref<Font> MakeFont(SystemFont& font, FontCreateFlags flags);
// Composite; with an Identity map its two-byte codes are glyph numbers. `name` may be None.
Ref<Font> MakeCompositeFont(SystemFont& font, CMap const& map, Atom name, FontCreateFlags flags);

// The dictionary of the font in this store, where these codes are shown from now on. For fonts of files that is their
// own dictionary, copied in when it comes from elsewhere.
QorObj UseFont(QorDoc store, Font const& font, std::string_view codes);

// What the slots of the same names do.
void EmbedFont(Font const& font, QorDoc store);
void EmbedPendingFont(Font const& font, QorDoc store);
void CompleteFont(Font const& font, QorDoc store);
