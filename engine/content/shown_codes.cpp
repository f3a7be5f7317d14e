/*
 * Runs all content of a document once, in the constructor, with the object itself as the sink, and
 * gathers for each given font the distinct codes that its text shows. The getters only look up the
 * result, and throw for a font that was not given.
 */
#include "engine/content/shown_codes.h"

#include "engine/content/all_content.h"

ShownCodes::ShownCodes(Document& document, std::vector<QorObj> const& fonts,
                       std::function<void(int32_t page)> const& reach) {
  for (QorObj const font : fonts) fonts_.emplace(font.value, Font::Of(font));
  // Entries must exist before the run, since TakeText skips fonts without one. Dictionaries that
  // lead to the same Font share an entry.
  for (auto const& [dictionary, font] : fonts_) byFont_[font.Get()];
  isComplete_ = RunAllContent(document, *this, reach);
}

std::vector<FontCode> const& ShownCodes::Of(QorObj font) const { return byFont_.at(fonts_.at(font.value).Get()).codes; }

bool ShownCodes::IsSeen(QorObj font) const { return byFont_.at(fonts_.at(font.value).Get()).areSeen; }

void ShownCodes::TakeText(ShownText const& text) {
  auto const found = byFont_.find(text.state.text.font.Get());
  if (found == byFont_.end()) return;
  found->second.areSeen = found->second.areSeen || text.state.text.mode != TextRenderMode::Invisible;
  for (ShownText::Piece const& piece : text.pieces) {
    for (std::string_view rest = piece.string; !rest.empty();) {
      FontCode const code = text.state.text.font->Next(rest);
      if (code.cid > 0xFFFF) continue;  // there is no such one
      // The size is part of the key: 0x41 in one byte and 0x0041 in two are different codes.
      if (found->second.known.insert(uint64_t{code.size} << 32 | code.value).second)
        found->second.codes.push_back(code);
    }
  }
}
