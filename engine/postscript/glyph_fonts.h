// The fonts that a program needs for its text, with the glyphs that it shows and no others.
//
//   GlyphFonts fonts("F", {dialect});
//   GlyphFonts::Place const* const place = fonts.PlaceOf(font, code, GlyphFonts::Look::Drawn);
//   … show the bytes place->code in the font fonts.NameOf(place->font) …
//   out = fonts.Program() + out;
#pragma once

#include <map>
#include <set>
#include <unordered_map>

#include "engine/fonts/font.h"
#include "engine/postscript/printed_glyph.h"
#include "engine/postscript/program_data.h"

class GlyphFonts {
 public:
  // TrueType fonts go as their outlines, or as they are, with their hints: as fonts of Type 42, or as CIDFonts of Type
  // 2, which need level 3.
  enum class TrueType : uint8_t { Drawn, Type42, CidType2 };
  struct Settings {
    Dialect dialect = {};  // from level 3 on, CFF fonts go as they are
    TrueType trueType = TrueType::Drawn;
    bool trueTypeFirst = false;  // before all other fonts
  };
  // The prefix is that of their names.
  GlyphFonts(std::string prefix, Settings const& settings) : prefix_(std::move(prefix)), settings_(settings) {}

  struct Place {
    int font = 0;
    std::string code = {};  // as strings have it
    double advance = 0;     // in ems, as the font has it
  };

  // Blank glyphs leave no mark, and let text be found that is drawn otherwise, or not at all.
  enum class Look : uint8_t { Drawn, Blank };

  // None for what draws nothing and stands for no text.
  Place const* PlaceOf(Ref<Font> const& font, FontCode code, Look look);
  std::string NameOf(int font) const { return prefix_ + std::to_string(font); }
  std::string Program() const;           // that defines all of them
  size_t Size() const { return size_; }  // in glyphs

 private:
  enum class Kind : uint8_t { Drawn, Type42, CidTrueType, Cff, CidCff };
  static bool HasCids(Kind kind) { return kind == Kind::CidTrueType || kind == Kind::CidCff; }

  struct Made {
    Kind kind;
    FontProgram const* program;  // that it comes from
    std::vector<PrintedGlyph> glyphs;
    std::set<std::string> names;
  };
  struct Known {
    Ref<Font> font;  // whose outlines the glyphs are
    std::unordered_map<uint64_t, std::optional<Place>> places;
    std::map<std::pair<Kind, FontProgram const*>, int> last = {};  // of its fonts of each kind, which has room
  };

  Kind KindOf(FontProgram const& program) const;
  std::string ProgramOf(std::string const& name, Made const& made) const;

  std::string const prefix_;
  Settings const settings_;
  std::unordered_map<Font const*, Known> known_[2];  // by their looks
  std::vector<Made> made_;
  size_t size_ = 0;
};
