// Fonts for tests, made of those beside the library.
//
//   ChangedFont font("LiberationMono-Regular.ttf");
//   font.SetNames("Family", "Bold", "FullName");
//   WriteFile(path, font.bytes);
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/file.h"

class ChangedFont {
 public:
  explicit ChangedFont(std::string const& file) : bytes(BytesOnDisk(RESOURCES_DIR "/Font/" + file)) {}

  std::string bytes;

  // The last one is the PostScript name, too.
  void SetNames(std::string const& family, std::string const& style, std::string const& fullName) {
    std::string table, text;
    std::pair<int, std::string> const names[] = {{1, family}, {2, style}, {4, fullName}, {6, fullName}};
    for (int const number : {0, 4, 6 + 4 * 12}) table += Spell(number, 2);
    for (auto const& [kind, name] : names) {
      for (size_t const number : {size_t{1}, size_t{0}, size_t{0}, size_t(kind), name.size(), text.size()}) {
        table += Spell(number, 2);
      }
      text += name;
    }
    SetTable("name", "name", table + text);
  }

  // Letters get glyphs that draw nothing but in colours.
  void TakeShapes(std::vector<uint32_t> const& glyphs) {
    size_t const places = PlaceOf("loca");
    bool const isLong = bytes[PlaceOf("head") + 51];
    size_t const size = isLong ? 4 : 2;
    for (uint32_t const glyph : glyphs) {
      bytes.replace(places + glyph * size, size, bytes.substr(places + (glyph + 1) * size, size));
    }
    std::string const colour = "\xFF\x00\x00\xFF";
    SetTable("GPOS", "CPAL",
             Spell(0, 2) + Spell(1, 2) + Spell(1, 2) + Spell(1, 2) + Spell(14, 4) + Spell(0, 2) +
                 std::string(colour.data(), 4));
    SetTable("GSUB", "COLR",
             Spell(0, 2) + Spell(1, 2) + Spell(14, 4) + Spell(20, 4) + Spell(1, 2) + Spell(glyphs[0], 2) + Spell(0, 2) +
                 Spell(1, 2) + Spell(glyphs[0] + 1, 2) + Spell(0, 2));
  }

  // Its codes count from the first one, and nothing tells what they mean, as in subsets that macOS makes.
  void NumberGlyphs(char first, std::vector<uint32_t> const& glyphs) {
    std::string table;
    for (size_t const number : {0, 1, 1, 0, 0, 12}) table += Spell(number, 2);
    for (size_t const number : {size_t{6}, 10 + 2 * glyphs.size(), size_t{0}, size_t(first), glyphs.size()}) {
      table += Spell(number, 2);
    }
    for (uint32_t const glyph : glyphs) table += Spell(glyph, 2);
    SetTable("cmap", "cmap", table);
    bytes.replace(EntryOf("post"), 4, "none");
  }

  // Knows this character alone, and no names of glyphs.
  void SetCharacter(char16_t character, uint32_t glyph) {
    std::string table;
    for (size_t const number : {0, 1, 3, 1, 0, 12, 6, 12, 0}) table += Spell(number, 2);
    SetTable("cmap", "cmap", table + Spell(character, 2) + Spell(1, 2) + Spell(glyph, 2));
    bytes.replace(EntryOf("post"), 4, "none");
  }

  // Knows glyphs 40, 42 and 45 as the letters "r", "l" and "v" of Hindi, and makes 70 of "r" and 71 of "v" with the
  // sign for letters without a vowel, 60. 72 is a form of 50. It knows neither of these as characters.
  void SetHindi() {
    std::string table, rules;
    for (size_t const number : {0, 1, 3, 1, 0, 12, 6, 22, 0, 0x930, 6, 40, 0, 42, 0, 0, 45}) table += Spell(number, 2);
    SetTable("cmap", "cmap", table);
    for (size_t const number : {1, 0, 10, 12, 26, 0, 1}) rules += Spell(number, 2);  // no scripts, and one feature
    rules += "half";
    for (size_t const number : {8, 0, 1,  0, 2,  6, 52, 4,  0,  1, 8, 1, 30, 2, 10, 20, 1,  4, 70, 2, 60,
                                1, 4, 71, 2, 60, 1, 2,  40, 45, 1, 0, 1, 8,  2, 8,  1,  72, 1, 1,  50}) {
      rules += Spell(number, 2);
    }
    SetRules(rules);
  }
  void SetRules(std::string const& table) { SetTable("GSUB", "GSUB", table); }

  void SetWeight(int weight) { bytes.replace(PlaceOf("OS/2") + 4, 2, Spell(size_t(weight), 2)); }
  void ForbidEmbedding() { bytes.replace(PlaceOf("OS/2") + 8, 2, Spell(2, 2)); }

 private:
  static std::string Spell(size_t number, int size) {
    std::string spelled;
    while (size-- > 0) spelled += static_cast<char>(number >> 8 * size);
    return spelled;
  }
  size_t EntryOf(std::string_view table) const {
    size_t entry = 12;
    while (bytes.compare(entry, 4, table)) entry += 16;
    return entry;
  }
  size_t PlaceOf(std::string_view table) const {
    size_t place = 0;
    for (int i = 0; i < 4; i++) place = place << 8 | static_cast<uint8_t>(bytes[EntryOf(table) + 8 + i]);
    return place;
  }
  void SetTable(std::string_view old, std::string_view now, std::string const& data) {
    bytes.resize((bytes.size() + 3) / 4 * 4);
    bytes.replace(EntryOf(old), 16, std::string(now) + Spell(0, 4) + Spell(bytes.size(), 4) + Spell(data.size(), 4));
    bytes += data;
  }
};
