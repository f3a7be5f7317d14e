// The fonts of the machine, of the directories given at start-up, and of the resources beside the library.
//
//   if (Ref<SystemFont> const font = SystemFont::Find("DejaVu Sans Bold")) width = font->Program().AdvanceOf(glyph);
//
// The list is made once for each thread that asks for it; font files are read when they are needed.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/counted.h"
#include "engine/fonts/font_program.h"

class SystemFont : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::SystemFont;

  // By PostScript, full or family name, ignoring case, blanks and punctuation; null when there is none. The standard 14
  // fonts and their usual aliases find a font of the same widths, which keeps the name asked for.
  static Ref<SystemFont> Find(std::string_view name, bool isVertical = false);
  // In the order of their names, until the procedure answers false.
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

  virtual std::string const& Name() const = 0;  // PostScript name, or that of the standard font it was asked for by
  virtual bool IsVertical() const = 0;
  virtual FontProgram const& Program() const = 0;  // raises when the file has gone

 protected:
  SystemFont() : Counted(kKind) {}
};
