// Fonts for new text.
//
//   Ref<Font> const font = MakeFont(SystemFont::Find("Arial"), FontCreateFlags::EmbedOnSave);
//   std::optional<std::string> const codes = font->Encode(text);
//   if (codes) resources.Name(UseFont(store, *font, *codes));
//
// A made font has a dictionary in the thread's temporary document, and another one in each document whose content shows
// it. What is shown there is known (UseFont), so that a save embeds no more than that. Later text makes it grow.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/api/codes_text.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"

// Simple, with "WinAnsiEncoding" or its own encoding when it is symbolic; composite for a CID-keyed or vertical font.
Ref<Font> MakeFont(Ref<SystemFont> const& font, FontCreateFlags flags);
// Composite. With an Identity map its two-byte codes are glyph numbers, or CIDs where the font has its own. `name` may
// be None.
Ref<Font> MakeCompositeFont(Ref<SystemFont> const& font, Ref<CMap> const& map, Atom name, FontCreateFlags flags);

// The code that shows a glyph and stands for this text, which may be empty; none: for what the glyph usually means.
// Raises for fonts that were not made here with an Identity map, and for glyphs that they lack.
std::string CodeOfGlyph(Font const& font, uint32_t glyph, std::optional<std::u16string_view> text);

// The width of a code, which is that of its glyph where the font of a file leaves it out, as many do for all letters
// that nothing shows.
double FullWidthOf(Font const& font, FontCode code);
// As wide as a letter looks: some programs leave out all widths, which makes each an em, and place every letter alone.
double SeenWidthOf(Font const& font, FontCode code);
bool SaysNoWidths(QorObj dictionary);

// Whether a font leaves out the widths of some of these codes, and how to make it say them. Letters that follow others
// without a place of their own move.
bool LacksWidths(QorObj dictionary, std::vector<FontCode> const& codes);
void SayWidths(QorObj dictionary, std::vector<FontCode> const& codes);
// The font for new text with these codes: the same, or for a font of a file that leaves out their widths or what they
// mean, a copy in that file which says both. The font itself stays as it is, so that no other text moves.
Ref<Font> FontForNewText(Ref<Font> const& font, std::string_view codes);
Ref<Font> FontForNewText(Ref<Font> const& font, std::u16string_view text);  // with what it has of these characters

// Raises CannotEmbed when the font shows no text at all for want of the right to embed it.
void CheckRights(Font const& font);

// The dictionary of the font in this store, where these codes are shown from now on. For fonts of files that is their
// own dictionary, copied in when it comes from elsewhere. Raises CannotEmbed when that has to be and may not be.
QorObj UseFont(QorDoc store, Font const& font, std::string_view codes);

// What the temporary document shows from now on is for this one, and gets dictionaries that say nothing of what it has
// shown for others. Null: for one that nobody knows yet.
void ShowTemporarilyFor(QorDoc store);

// The store shows no others of its codes any more. Answers whether the font goes on bringing its dictionary there up to
// date: else, when there are none or for fonts of files, that is left to the caller.
bool ShowOnly(QorDoc store, Font const& font, std::vector<FontCode> const& codes);

SystemFont* SystemFontOf(Font const& font);  // that it was made from; null for fonts of files

// Embeds the font in the store from now on. Answers whether it shows it. Raises CannotEmbed.
bool EmbedMadeFont(Font const& font, QorDoc store, EmbeddedPart part);
// Brings its dictionary up to date, which a save does by itself. Nothing for other fonts.
void WritePendingFont(Font const& font, QorDoc store);
