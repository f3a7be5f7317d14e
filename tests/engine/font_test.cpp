/*
 * Checks how codes in strings become CIDs and text. Glyph names are turned into characters first,
 * then character maps, named ones and one written here, cut strings into codes. The last test puts
 * a font dictionary into a small PDF and reads text through Font, which has to choose between
 * ToUnicode, encodings, glyph names and CID collections. Expected text is UTF-8, so results in
 * UTF-16 are converted before they are compared.
 */
#include "engine/fonts/font.h"

#include "engine/base/text.h"
#include "engine/fonts/character_map.h"
#include "engine/fonts/encodings.h"
#include "tests/engine/document_support.h"

namespace {

std::string Utf8(std::u16string_view text) { return Utf16ToUtf8(text); }

TEST(Fonts, GlyphNamesMeanCharacters) {
  struct Row {
    char const *name, *text;
  } const rows[] = {
      {"Euro", "€"},
      {"f_f_i", "ffi"},
      {"A.alt", "A"},
      {"lamedholam", "לֹ"},
      {"uni04160301", "Ж́"},
      {"u1F600", "😀"},
      {".notdef", ""},
      {"g123", ""},
      {"uniD800", ""},
      {"uni041", ""},
      {"Lcommaaccent_a", "Ļa"},
      {"u12345678", ""},
      {"one.oldstyle_two", "1"},
  };
  // A name ends at its first dot, so "one.oldstyle_two" gives "1" and loses the "_two".
  // Underscores join parts, and "uni" takes groups of four digits: "uni04160301" is U+0416 and
  // U+0301, while three digits or a surrogate give nothing.
  for (Row const& row : rows) EXPECT_EQ(Utf8(TextOfGlyphName(row.name)), row.text) << row.name;
  EXPECT_EQ(Utf8(TextOfGlyphName("a9", NamesOf::ZapfDingbats)), "✠");
}

// Codes as "value:cid".
std::string CodesOf(CharacterMap const& map, std::string_view string) {
  std::string codes;
  // Next takes the code it returns off the front of the string; the loop ends only because of
  // that.
  while (!string.empty()) {
    FontCode const code = map.Next(string);
    char text[40];
    // Two hex digits for each byte show how long the code was: one byte 41 prints as "41", not
    // "0041".
    std::snprintf(text, sizeof text, "%0*X:%u ", 2 * code.size, code.value, code.cid);
    codes += text;
  }
  return codes;
}

TEST(Fonts, CharacterMapsCutStringsIntoCodes) {
  struct Row {
    char const *map, *string, *codes;
  } const rows[] = {
      {"90ms-RKSJ-H", "A\x93\xFA\xB1", "41:264 93FA:3284 B1:343 "},
      {"90ms-RKSJ-V", "\x81\x41", "8141:7887 "},  // the upright comma
      {"GBK2K-H", "\x81\x30\x84\x36\xB0\xA1", "81308436:22354 B0A1:940 "},
      {"UniJIS-UTF16-H", "\x65\xE5\xD8\x40\xDC\x0B", "65E5:3284 D840DC0B:13839 "},
      {"Identity-V", "\x12\x34\x56", "1234:4660 56:86 "},  // cut short
  };
  for (Row const& row : rows) {
    CharacterMap::Shared const map = CharacterMap::Named(row.map);
    ASSERT_TRUE(map) << row.map;
    EXPECT_EQ(CodesOf(*map, row.string), row.codes) << row.map;
  }
  // A name must not lead out of the directory of maps, even to a file that exists.
  EXPECT_FALSE(CharacterMap::Named("../Unicode/glyphlist.txt"));
  EXPECT_FALSE(CharacterMap::Named("No-Such-H"));
}

TEST(Fonts, WhatACharacterMapSaysLastHolds) {
  // Later entries win over earlier ones, and all of them over the map in usecmap. Code 27 is 500 +
  // 7, code 28 is in the second and third ranges and gets 900, and 2A gets 7 from its own entry
  // instead of 902. B1 is in no range here, so 343 comes from 90ms-RKSJ-H.
  CharacterMap::Shared const map = CharacterMap::Read(
      "/90ms-RKSJ-H usecmap 1 begincodespacerange <00> <ff> endcodespacerange "
      "3 begincidrange <00> <7f> 100 <20> <2f> 500 <28> <5f> 900 endcidrange 1 begincidchar <2a> 7 endcidchar "
      "2 beginbfrange <41> <43> <0391> <61> <63> [<0066 0069> /Euro <D83DDE00>] endbfrange");
  EXPECT_EQ(CodesOf(*map, "\x1F\x20\x27\x28\x2A\x2B\x5F\x60\xB1"),
            "1F:131 20:500 27:507 28:900 2A:7 2B:903 5F:955 60:196 B1:343 ");
  EXPECT_EQ(Utf8(map->TextOf(0x43) + map->TextOf(0x61) + map->TextOf(0x62) + map->TextOf(0x63)), "Γfi€😀");
  EXPECT_EQ(map->CodeOfCid(903), "\x2B");
  // CID 510 would be 500 + 10, code 2A, which now means CID 7.
  EXPECT_EQ(map->CodeOfCid(510), std::nullopt) << "another CID has taken its code";
}

// What the codes of a string mean in a font with these entries.
std::string TextIn(std::string const& font, std::string const& toUnicode, std::string_view string) {
  std::string const stream = "<</Length " + std::to_string(toUnicode.size()) + ">>stream\n" + toUnicode + "\nendstream";
  // Objects count from 1, so the font is object 2 and the map is the "3 0 R" that rows name.
  TestDocument const document(MakePdf({"<</Type/Catalog>>", "<<" + font + ">>", stream}));
  Ref<Font> const read = Font::Of(document.Object(2));
  std::string text;
  while (!string.empty()) AppendUtf8(text, read->TextOf(read->Next(string)));
  return text;
}

TEST(Fonts, TextIsWhatTellsMost) {
  struct Row {
    char const *font, *toUnicode, *string, *text;
  } const rows[] = {
      {"/Subtype/Type1/BaseFont/Helvetica", "", "a\x27\xE1\x80", "a’Æ"},
      {"/Subtype/TrueType/BaseFont/Arial", "", "\x27\x80", "'€"},
      {"/Subtype/Type1/BaseFont/Symbol/Encoding/WinAnsiEncoding", "", "ab", "αβ"},
      {"/Subtype/Type1/Encoding<</Differences[65/uni0416/f_i 200/zero]>>", "", "AB\xC8", "Жfi0"},
      // Maps that say nothing, for some codes or for all.
      {"/Subtype/Type1/ToUnicode 3 0 R", "2 beginbfchar <41> <0000> <42> <F042> endbfchar", "ABC", "ABC"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "", "A", "A"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "1 beginbfchar <0041> <0416> endbfchar", "A", "Ж"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "1 begincidchar <41> 1046 endcidchar", "A", "Ж"},
      {"/Subtype/Type0/Encoding/90ms-RKSJ-H/DescendantFonts[<<>>]", "", "A\x93\xFA", "A日"},
      {"/Subtype/Type0/Encoding/UniJIS-UTF16-H/DescendantFonts[<<>>]", "", "\xD8\x40\xDC\x0B", "𠀋"},
      {"/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Ordering(Japan1)>>>>]", "", "\x0C\xD4",
       "日"},
      {"/Subtype/Type0/Encoding/Identity-H/ToUnicode/Identity-H", "", "\x04\x16", "Ж"},
  };
  // CIDs in a ToUnicode map count as text, too: 1046 is 0x0416, "Ж". In the Japan1 row the code
  // 0CD4 is CID 3284, the same one that 90ms-RKSJ-H gives for "日".
  for (Row const& row : rows) EXPECT_EQ(TextIn(row.font, row.toUnicode, row.string), row.text) << row.font;
}

}  // namespace
