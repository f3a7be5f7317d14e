// Some programs give one glyph the text of a whole line that runs from right to left, or of a word in it, and the other
// glyphs none. Which of them shows which letter cannot be told, and all of the text stays while that glyph does: so
// each letter takes the room of all of them. Less would leave a word on the page whose place is emptied.
//
//   LineTexts texts(page);
//   LineTexts::Room const room = texts.RoomOf(glyph);
#pragma once

#include <map>

#include "engine/words/glyphs.h"

class LineTexts {
 public:
  explicit LineTexts(PageGlyphs& page) : page_(page), count_(static_cast<uint32_t>(page.glyphs.size())) {}

  struct Room {
    uint32_t glyph;       // one without text, which is added behind those of the page
    uint16_t length = 0;  // of the text that takes it; the glyph that has the text shows the rest itself
  };
  Room RoomOf(uint32_t glyph);

 private:
  // Glyphs that were drawn one after the other, side by side.
  struct Run {
    uint32_t end;
    uint32_t room;  // of those in it that may share a text; kNone: each shows its own
  };
  using Runs = std::map<uint32_t, Run>;  // by their first glyphs
  static constexpr uint32_t kNone = UINT32_MAX;

  bool IsBesideNext(uint32_t glyph) const;
  template <class Belongs>
  uint32_t FindRoom(Runs& known, uint32_t glyph, Belongs belongs);
  uint32_t AddRoom(uint32_t begin, uint32_t end);

  PageGlyphs& page_;
  uint32_t const count_;
  Runs lines_, parts_;  // the second ones end at glyphs with a text of their own
};
