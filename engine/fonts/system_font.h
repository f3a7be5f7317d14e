// The fonts of the machine, of the directories given at start-up, and of the resources beside the library.
//
//   if (Ref<SystemFont> const font = SystemFont::Find("DejaVu Sans Bold")) width = font->Program().AdvanceOf(glyph);
//
// The list is made when a name is first looked for that is none of the standard ones, once for all threads, and again
// when fonts have come or gone. Font files are read when they are needed. Only system_font.cpp knows the library behind
// it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/counted.h"
#include "engine/fonts/font_program.h"

class SystemFont : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::SystemFont;

  // Finds a font by PostScript, full or family name, ignoring case, blanks and punctuation; null when there is none.
  // The standard 14 fonts find a font of the same widths, which has their name; for their usual aliases, the name asked
  // for.
  static Ref<SystemFont> Find(std::string_view name, bool isVertical = false);
  static bool IsStandard(std::string_view name);  // one of the 14, not an alias
  // One that looks more like the standard font, with the same widths, but has Latin letters only. Null for other fonts,
  // and for those that the font of Find looks like.
  static Ref<SystemFont> LookAlike(std::string_view name);
  // One that is in no file of the machine; null for what is no font.
  static Ref<SystemFont> Read(std::string bytes, int index = 0);
  // Goes through the fonts in the order of their names, until the procedure answers false.
  static void ForEach(std::function<bool(Ref<SystemFont> const&)> const& procedure);

  // What shows the text of a font that is not embedded and not installed.
  struct Wanted {
    std::string_view name;  // without the prefix of a subset
    bool isFixedPitch = false, isSerif = false, isItalic = false, isBold = false, isSymbolic = false;
    std::string_view collection = {};  // such as "Adobe-Japan1", of a CID-keyed font
  };
  static Ref<SystemFont> Substitute(Wanted const& wanted);  // never null
  // One that has the character, in a style like that of `wanted`; null when none has.
  static Ref<SystemFont> WithCharacter(char32_t character, Wanted const& wanted);

  std::string const& Name() const {
    return name_;
  }  // PostScript name, or that of the standard font it was asked for by
  bool IsVertical() const { return isVertical_; }
  FontProgram const& Program() const;  // stays open; raises when the file has gone

  // What is known of the font without keeping it open.
  struct Info {
    FontProgram::Facts facts;
    FontProgram::Format format = FontProgram::Format::TrueType;
    bool isCidKeyed = false;
  };
  Info const& GetInfo() const;

 private:
  SystemFont(std::string path, int index, std::string name, bool isVertical)
      : Counted(kKind), path_(std::move(path)), index_(index), name_(std::move(name)), isVertical_(isVertical) {}
  static Ref<SystemFont> Get(std::string const& path, int index, std::string name, bool isVertical);
  static Ref<SystemFont> FromResources(char const* file, std::string_view name, bool isVertical);
  std::shared_ptr<FontProgram const> Open() const;

  std::string const path_;
  int const index_;  // in a collection; from bit 16 on, the number of a variable font's style, counted from 1
  std::string const name_;
  bool const isVertical_;
  mutable std::shared_ptr<FontProgram const> program_;
  mutable std::optional<Info> info_;
};
