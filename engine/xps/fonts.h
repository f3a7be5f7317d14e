// The fonts of XPS packages, and what stands in for those that cannot be used.
#pragma once

#include <map>
#include <string>

#include "engine/fonts/made_font.h"
#include "engine/xps/node.h"

struct XpsFont {
  Ref<SystemFont> program;  // null for one that is missing or damaged
  Ref<Font> font;           // null for one that must not be embedded, too
};

class XpsFonts {
 public:
  explicit XpsFonts(XpsPackage& package) : package_(package) {}

  XpsFont const& Get(std::string_view uri, XpsNode const& glyphs);
  XpsFont const& Substitute(char32_t character);  // of the machine; its program is null when none has it

 private:
  XpsPackage& package_;
  std::map<std::string, XpsFont> known_;
  std::map<SystemFont const*, XpsFont> machine_;  // by their programs
  std::map<char32_t, XpsFont const*> substitutes_;
};
