// The fonts that a program needs for its text, with the glyphs that it shows and no others.
//
//   GlyphFonts fonts("F");
//   GlyphFonts::Place const* const place = fonts.PlaceOf(font, code, GlyphFonts::Look::Drawn);
//   … show the byte place->code in the font fonts.NameOf(place->font) …
//   out = fonts.Program() + out;
#pragma once

#include <map>
#include <set>
#include <unordered_map>

#include "engine/fonts/font.h"
#include "engine/postscript/type1_program.h"

class GlyphFonts {
 public:
  // TrueType glyphs stay what they are, with their hints, or are drawn as all others.
  enum class TrueType : bool { Drawn, Kept };
  // The prefix is that of their names.
  explicit GlyphFonts(std::string prefix, TrueType trueType = TrueType::Drawn)
      : prefix_(std::move(prefix)), trueType_(trueType) {}

  struct Place {
    int font = 0;
    char code = 0;
    double advance = 0;  // in ems, as the font has it
  };

  // Blank glyphs leave no mark, and let text be found that is drawn otherwise, or not at all.
  enum class Look : uint8_t { Drawn, Blank };

  // None for what draws nothing and stands for no text.
  Place const* PlaceOf(Ref<Font> const& font, FontCode code, Look look);
  std::string NameOf(int font) const { return prefix_ + std::to_string(font); }
  std::string Program() const;           // that defines all of them
  size_t Size() const { return size_; }  // in glyphs

 private:
  FontProgram const* TrueTypeOf(Font const& font, FontCode code) const;  // null for what is drawn

  struct Made {
    FontProgram const* trueType;    // null: a font of outlines
    std::vector<uint32_t> numbers;  // of its glyphs there
    std::vector<Type1Glyph> glyphs;
    std::set<std::string> names;
  };
  struct Known {
    Ref<Font> font;  // whose outlines the glyphs are
    std::unordered_map<uint64_t, std::optional<Place>> places;
    std::map<FontProgram const*, int> last = {};  // of its fonts of each kind, which has room
  };
  std::string const prefix_;
  TrueType const trueType_;
  std::unordered_map<Font const*, Known> known_[2];  // by their looks
  std::vector<Made> made_;
  size_t size_ = 0;
};
