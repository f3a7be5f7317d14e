// The fonts that a program needs for its text, with the glyphs that it shows and no others.
//
//   GlyphFonts::Place const place = fonts.PlaceOf(font, code);
//   … show the byte place.code in the font "F" + place.font …
//   out = fonts.Program() + out;
#pragma once

#include <set>
#include <unordered_map>

#include "engine/fonts/font.h"
#include "engine/postscript/type1_program.h"

class GlyphFonts {
 public:
  struct Place {
    int font = 0;
    char code = 0;
    double advance = 0;  // in ems, as the font has it
  };

  // None for what draws nothing.
  Place const* PlaceOf(Ref<Font> const& font, FontCode code);
  std::string Program() const;  // that defines all of them

 private:
  struct Made {
    std::vector<Type1Glyph> glyphs;
    std::set<std::string> names;
  };
  struct Known {
    Ref<Font> font;  // whose outlines the glyphs are
    std::unordered_map<uint64_t, std::optional<Place>> places;
    int last = -1;  // of its fonts, which has room
  };
  std::unordered_map<Font const*, Known> known_;
  std::vector<Made> made_;
};
