/*
 * Checks how PDF fonts turn the codes of a string into glyphs, widths and text, and how new text
 * is turned back into codes. Most tests build a small PDF in memory or open a stored one, get a
 * font with Font::Of, and let Next cut a string into codes that TextOf, GlyphOf and WidthOf then
 * explain. Shapes are compared by the bounds of their outlines. Object numbers in the tests count
 * the strings given to MakePdf from 1, so an object put in between shifts each reference after it.
 * Other tests change dictionaries or programs, or let memory fail, and ask the same questions
 * again.
 */
#include "engine/fonts/font.h"

#include <ctime>

#include "engine/api/library_memory.h"
#include "engine/base/file.h"
#include "engine/base/names.h"
#include "engine/base/path_shapes.h"
#include "engine/base/text.h"
#include "engine/content/spelling.h"
#include "engine/fonts/character_map.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/fonts/made_font.h"
#include "engine/fonts/syllable_glyphs.h"
#include "engine/objects/object.h"
#include "tests/engine/document_support.h"
#include "tests/engine/fonts/changed_font.h"
#include "tests/failing_memory.h"

namespace {

std::string Utf8(std::u16string_view text) { return Utf16ToUtf8(text); }

// Pins the grammar of glyph names. What follows a dot is dropped before underscores part the name,
// so "one.oldstyle_two" is just "1", while "f_f_i" gives three letters. After "uni" come groups of
// four digits: "uni04160301" is U+0416 and U+0301, but "uni041" has too few and "uniD800" is half
// a surrogate pair, so both mean nothing. A name without meaning gives an empty text, not an
// error.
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
      {"epsilon1", "ϵ"},
      {"lessorequalslant", "⩽"},
      {"notlessorslnteql", "⩽̸"},
      {"summationdisplay", "∑"},
      {"parenleftBigg", "("},
      {"oneoldstyle", "1"},
      {"Eacutesmall", "é"},
      {"centinferior", "¢"},
      {"tsuperior", "t"},
      {"registerserif", "®"},
      {"parenlefttp", "⎛"},
  };
  for (Row const& row : rows) EXPECT_EQ(Utf8(TextOfGlyphName(row.name)), row.text) << row.name;
  // The list of names is chosen by the caller, since a name like "a9" has its meaning from the
  // font of signs that it belongs to.
  EXPECT_EQ(Utf8(TextOfGlyphName("a9", NamesOf::ZapfDingbats)), "✠");
}

// Codes as "value:cid".
std::string CodesOf(CharacterMap const& map, std::string_view string) {
  // Next takes the view by reference and cuts the code it has read off its front. The loop ends
  // because each call takes at least one byte, also from a string that stops in the middle of a
  // code.
  std::string codes;
  while (!string.empty()) {
    FontCode const code = map.Next(string);
    char text[40];
    // Two digits for each byte make the length of the code part of the result: one byte 41 prints
    // as "41", two bytes 00 41 would print as "0041". A map that cuts at the wrong place therefore
    // fails even if the value is the same.
    std::snprintf(text, sizeof text, "%0*X:%u ", 2 * code.size, code.value, code.cid);
    codes += text;
  }
  return codes;
}

// Lengths of codes are mixed within one string, so each code must be cut right for the next to be
// found. In the first row 41 is one byte, 93 FA are two and B1 is one again. Identity maps give
// the value as the CID: 1234 is 4660, and the lone byte 56 left at the end still becomes a code,
// 86.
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
    // The map is dereferenced next, so an unknown name has to end the test here instead of
    // crashing it.
    ASSERT_TRUE(map) << row.map;
    EXPECT_EQ(CodesOf(*map, row.string), row.codes) << row.map;
  }

  // Builds 112 ranges of two bytes, <1020> to <7F20>, that hold one code each, beside the range
  // <80> to <FF> of single bytes. A reader that keeps just the first few ranges would lose <4120>,
  // and with it the place where 85 begins.
  std::string map = "begincodespacerange <80> <FF> ";  // and a range for every code
  for (char const* digits = "0123456789ABCDEF"; *digits; digits++) {
    for (char const first : {'1', '2', '3', '4', '5', '6', '7'}) {
      std::string const code = std::string("<") + first + *digits + "20> ";
      map += code + code;
    }
  }
  CharacterMap::Shared const read = CharacterMap::Read(map + "endcodespacerange 1 begincidchar <4120> 7 endcidchar");
  // 85 lies in a range of codes but has no CID of its own, so it is read as one byte with CID 0.
  EXPECT_EQ(CodesOf(*read, "\x41\x20\x85"), "4120:7 85:0 ");
  EXPECT_EQ(read->CodeOfCid(7), "\x41\x20");
  // Names come from documents, so one that holds a path must not lead out to another file; it is
  // treated like a name that no map has.
  EXPECT_FALSE(CharacterMap::Named("../Unicode/glyphlist.txt"));
  EXPECT_FALSE(CharacterMap::Named("No-Such-H"));
}

// Ranges overlap on purpose, over a map taken in with usecmap. 1F is 100 + 31 = 131; 20 to 27
// belong to the second range; from 28 on the third wins, so 5F is 900 + 55 = 955; 2A is taken out
// of it by the single entry 7. 60 falls back to the first range, 100 + 96 = 196, and B1, which no
// range here names, keeps the 343 of the map below.
TEST(Fonts, WhatACharacterMapSaysLastHolds) {
  CharacterMap::Shared const map = CharacterMap::Read(
      "/90ms-RKSJ-H usecmap 1 begincodespacerange <00> <ff> endcodespacerange "
      "3 begincidrange <00> <7f> 100 <20> <2f> 500 <28> <5f> 900 endcidrange 1 begincidchar <2a> 7 endcidchar "
      "2 beginbfrange <41> <43> <0391> <61> <63> [<0066 0069> /Euro <D83DDE00>] endbfrange");
  EXPECT_EQ(CodesOf(*map, "\x1F\x20\x27\x28\x2A\x2B\x5F\x60\xB1"),
            "1F:131 20:500 27:507 28:900 2A:7 2B:903 5F:955 60:196 B1:343 ");
  // 43 is the third of a range that counts on from U+0391, hence U+0393. The codes 61 to 63 take
  // one item each from the array, which may be several characters, a glyph name or a surrogate
  // pair.
  EXPECT_EQ(Utf8(map->TextOf(0x43) + map->TextOf(0x61) + map->TextOf(0x62) + map->TextOf(0x63)), "Γfi€😀");
  EXPECT_EQ(map->CodeOfCid(903), "\x2B");
  // By the second range CID 510 would be code 2A, which now gives 7. The way back has to agree
  // with the way forth, or new text would be written with a code that shows something else.
  EXPECT_EQ(map->CodeOfCid(510), std::nullopt) << "another CID has taken its code";
}

// What the codes of a string mean in a font with these entries.
std::string TextIn(std::string const& font, std::string const& toUnicode, std::string_view string) {
  // Becomes object 3 whatever it holds. Rows refer to it as "3 0 R", as a ToUnicode map or as the
  // picture of a Type 3 glyph.
  std::string const stream = "<</Length " + std::to_string(toUnicode.size()) + ">>stream\n" + toUnicode + "\nendstream";
  // Object 4 exists but cannot be decoded. Rows use it as a map that yields nothing, and as a
  // picture that is there without telling anything of its shape.
  std::string const unreadable = "<</Filter/Unknown/Length 1>>stream\nx\nendstream";
  TestDocument const document(MakePdf({"<</Type/Catalog>>", "<<" + font + ">>", stream, unreadable}));
  Ref<Font> const read = Font::Of(document.Object(2));
  std::string text;
  while (!string.empty()) AppendUtf8(text, read->TextOf(read->Next(string)));
  return text;
}

// Each row puts sources of text in conflict: the map, glyph names, the encoding, the name of the
// font, widths and pictures. A map wins where it says something, as <0041> to U+0416 does. It is
// passed over where it gives U+0000 or blanks for all, and a private character such as F042 leaves
// the "B" of the code standing. In a font of signs F0A7 means the sign at A7 instead, so the name
// of the font decides.
TEST(Fonts, TextIsWhatTellsMost) {
  struct Row {
    // In Type 3 rows this may be a picture instead of a map. The last four numbers before d1 are
    // the box of the glyph: left, bottom, right, top. "65 0 7 19 58 23 d1" is a bar 51 wide and 4
    // high and reads as a minus; "23 0 7 24 18 30 d1" begins at 24 above the line, where accents
    // sit.
    char const *font, *toUnicode;
    // A view, because many strings contain zero bytes and are given with their length. The literal
    // "\0005" is two bytes, 00 and the digit 5, since an octal escape ends after three digits.
    std::string_view string;
    // Where widths help, the text tells which source won for each code. With the map <00> <FF>
    // <5700>, code 42 is 1000 wide and keeps the ideograph U+5742, while 41 and 43, which are 750
    // and 500 wide, get the meaning of their glyph names.
    char const* text;
  } const rows[] = {
      {"/Subtype/Type1/BaseFont/Helvetica", "", "a\x27\xE1\x80", "a’Æ"},
      {"/Subtype/TrueType/BaseFont/Arial", "", "\xE1\xF9\xE4\x80", "Æøä€"},
      {"/Subtype/Type1/BaseFont/Symbol/Encoding/WinAnsiEncoding", "", "ab", "αβ"},
      {"/Subtype/Type1/Encoding<</Differences[65/uni0416/f_i 200/zero]>>", "", "AB\xC8", "Жfi0"},
      {"/Subtype/Type1/Encoding<</Differences[65/.notdef]>>", "", "AB", "B"},
      // Maps that say nothing, for some codes or for all.
      {"/Subtype/Type1/ToUnicode 3 0 R", "2 beginbfchar <41> <0000> <42> <F042> endbfchar", "ABC", "ABC"},
      {"/Subtype/Type3/ToUnicode 3 0 R/Encoding<</Differences[65/g1/A]>>",
       "3 beginbfchar <41> <0000> <42> <0000> <43> <0043> endbfchar", "ABC", "AC"},
      // Fonts of signs, by their codes and by those that maps give as their text.
      {"/Subtype/TrueType/BaseFont/Wingdings-Regular", "", "\xA7\xFC(", "▪✓☎"},
      {"/Subtype/TrueType/BaseFont/Wingdings2", "", "R\xA3~A", "☑☐❿A"},
      {"/Subtype/Type0/Encoding/Identity-H/BaseFont/ABCDEF+Wingdings/ToUnicode 3 0 R",
       "4 beginbfchar <0083> <F0A7> <0021> <00D8F0D8> <0022> <006C> <0068> <0068> endbfchar",
       {"\0\x83\0\x21\0\x22\0\x68", 8},
       "▪➢●h"},
      {"/Subtype/TrueType/BaseFont/ABCDEF+Wingdings-Regular/ToUnicode 3 0 R",
       "4 beginbfchar <21> <00D8> <22> <006C> <23> <00A7> <24> <2022> endbfchar", "\x21\x22\x23\x24", "➢●▪•"},
      {"/Subtype/Type0/Encoding/Identity-H/BaseFont/SymbolMT/ToUnicode 3 0 R",
       "1 beginbfchar <0078> <F0B7> endbfchar",
       {"\0\x78", 2},
       "•"},
      // Small capitals and figures of old style, in whose places fonts of signs have others.
      {"/Subtype/Type0/Encoding/Identity-H/ToUnicode 3 0 R",
       "3 beginbfchar <0001> <F761> <0002> <F739> <0003> <0061> endbfchar",
       {"\0\1\0\2\0\3", 6},
       "a9a"},
      {"/Subtype/Type0/Encoding/Identity-H/ToUnicode 3 0 R",
       "1 beginbfchar <0001> <F761> endbfchar",
       {"\0\1", 2},
       "\uF761"},
      {"/Subtype/TrueType/BaseFont/ABCDEF+StandardSymbolsPS/ToUnicode 3 0 R", "1 beginbfchar <01> <F0B7> endbfchar",
       "\1", "•"},
      {"/Subtype/TrueType/BaseFont/BAAAAA+OpenSymbol/ToUnicode 3 0 R",
       "4 beginbfchar <01> <F0B7> <02> <F06E> <03> <F052> <04> <F0D8> endbfchar", "\1\2\3\4", "•■☑➢"},
      {"/Subtype/Type0/Encoding/Identity-H/BaseFont/Icons/ToUnicode 3 0 R",
       "1 beginbfchar <0078> <F0B7> endbfchar",
       {"\0\x78", 2},
       "\uF0B7"},
      {"/Subtype/Type0/Encoding/UniJIS-UTF16-H/ToUnicode 3 0 R",
       "1 beginbfchar <0035> <0054> endbfchar",
       {"\0005", 2},
       "5"},
      // Pictures of letters by TeX, in its two encodings.
      {"/Subtype/Type3/Encoding<</Differences[27/a27/a28/a29/a30 72/a72]>>", "", "H\x1E\x1C", "Hffifi"},
      {"/Subtype/Type3/Encoding<</Differences[12/a12 28/a28]>>/CharProcs<</a12 4 0 R>>", "", "\x0C\x1C", "fiø"},
      {"/Subtype/Type3/Encoding<</Differences[1/68/12/97]>>/CharProcs<</12 4 0 R>>", "", "\1\2\3", "Dfia"},
      {"/Subtype/Type3/Encoding<</Differences[12/#0C/#230D 48/0/1/2]>>/CharProcs<</#0C 4 0 R>>", "", "2\x0C\x0D",
       "2fifl"},
      {"/Subtype/Type3/Encoding<</Differences[19/a19 25/a25 97/a97 127/a127]>>/CharProcs<</a19 3 0 R/a97 3 0 R/a127 3 "
       "0 R>>",
       "23 0 7 24 18 30 d1", "\x7F\x13\x19", "¨´ß"},  // accents are high
      {"/Subtype/Type3/Encoding<</Differences[65/0/1/2/3]>>", "", "ABC", "ABC"},
      {"/Subtype/Type3/Encoding<</Differences[1/#2C/1/6/:]>>", "", "\1\2\3\4", ",16:"},  // names that are letters
      {"/Subtype/Type3/Encoding<</Differences[65/uni00000025/uni00000026]>>", "", "AB", "AB"},  // of glyphs
      // Signs of amounts in fonts for formulas, told by their pictures: the third object is one.
      {"/Subtype/Type3/Encoding<</Differences[0/a0]>>/CharProcs<</a0 3 0 R>>", "65 0 7 19 58 23 d1", {"\0", 1}, "−"},
      {"/Subtype/Type3/Encoding<</Differences[58/a58]>>/CharProcs<</a58 3 0 R>>", "23 0 7 0 17 9 d1", ":", "."},
      {"/Subtype/Type3/Encoding<</Differences[58/a58/a59]>>/CharProcs<</a58 3 0 R/a59 3 0 R>>", "25 0 6 -16 26 36 d1",
       ":;", ":;"},
      {"/Subtype/Type3/Encoding<</Differences[58/a58]>>/CharProcs<</a58 3 0 R>>", "27 0 8 1 19 -47 d1", ":", ":"},
      {"/Subtype/Type3/Encoding<</Differences[59/a59]>>/CharProcs<</a59 3 0 R>>", "23 0 7 -16 18 9 d1", ";", ","},
      // The same beyond ASCII: Latin letters, signs, Russian, and what the old encoding has in the place of a few
      // signs.
      {"/Subtype/Type3/Encoding<</Differences[97/a97 170/a170 255/a255]>>/CharProcs<</a97 4 0 R>>", "", "a\xAA\xFF",
       "ałß"},
      {"/Subtype/Type3/Encoding<</Differences[32/a32 97/a97 167/a167]>>/CharProcs<</a32 4 0 R/a97 4 0 R>>", "", "a\xA7",
       "a§"},
      {"/Subtype/Type3/Encoding<</Differences[136/x88 191/xBF]>>", "", "\x88\xBF", "•€"},
      {"/Subtype/Type3/Encoding<</Differences[207/a207 240/a240/a241/a242]>>/CharProcs<</a207 4 0 R/a240 4 0 R/a241 4 "
       "0 "
       "R/a242 4 0 R>>",
       "", "\xCF\xF0\xF1", "Прс"},
      {"/Subtype/Type3/FirstChar 97/Widths[400 500]/Encoding<</Differences[12/a12 92/a92 97/a97/a98 123/a123]>>"
       "/CharProcs<</a12 4 0 R/a97 4 0 R/a98 4 0 R>>",
       "", "\\a{b", "“a–b"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "", "A", "A"},
      {"/Subtype/Type1/ToUnicode 4 0 R", "", "A", "A"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "1 beginbfrange <41> <43> [<0020> <0020> <0020>] endbfrange", "ABC", "ABC"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "1 beginbfchar <0041> <0416> endbfchar", "A", "Ж"},
      {"/Subtype/Type1/ToUnicode 3 0 R", "1 begincidchar <41> 1046 endcidchar", "A", "Ж"},
      // Letters of another font with the text of all that follows them, and a dash as Windows counts it.
      {"/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</W[1[300 1000 1000 800]]>>]/ToUnicode 3 0 R",
       "4 beginbfchar <0001> <003A006D00610072007900400061> <0002> <00920073> <0003> <0096> <0004> <006600660069> "
       "endbfchar",
       {"\0\1\0\2\0\3\0\4", 8},
       ":’–ffi"},
      // Ligatures of which the map kept the last letter.
      {"/Subtype/Type1/ToUnicode 3 0 R/Encoding<</Differences[65/fi/T_h/i]>>",
       "1 beginbfrange <41> <43> [<0069> <0068> <0069>] endbfrange", "ABC", "fiThi"},
      // Latin letters with the map of a Chinese font, which is right for those that are as wide as high.
      {"/Subtype/Type1/FirstChar 65/Widths[750 1000 500]/Encoding<</Differences[65/A/B/fi]>>/ToUnicode 3 0 R",
       "1 beginbfrange <00> <FF> <5700> endbfrange", "ABC", "A坂ﬁ"},
      // Joined letters and signs beyond FFFF whose bytes are mixed up.
      {"/Subtype/Type1/ToUnicode 3 0 R",
       "5 beginbfchar <41> <66006900> <42> <6600CF00> <43> <06444427> <44> <54006800> <45> <D83D3DF1> endbfchar",
       "ABCDE", "fiffiلاThE"},
      {"/Subtype/Type0/Encoding/90ms-RKSJ-H/DescendantFonts[<<>>]", "", "A\x93\xFA", "A日"},
      {"/Subtype/Type0/Encoding/90msp-RKSJ-H/DescendantFonts[<<>>]", "", "\x81\x60\x81\x8E", "～℃"},
      {"/Subtype/Type0/Encoding/EUC-H/DescendantFonts[<<>>]", "", "\xA1\xC1\xB3\xEB\xBE\xFE", "〜葛飾"},
      // Simple fonts whose names are in the encoding of their text, unless they say more.
      {"/Subtype/TrueType/BaseFont/#CB#CE#CC#E5/Encoding/WinAnsiEncoding", "", "A\xC4\xE3", "A你"},
      {"/Subtype/TrueType/BaseFont/#82l#82r#20#96#BE#92#A9", "", "\x93\xFA\xB1", "日ｱ"},
      {"/Subtype/TrueType/BaseFont/#B9#D9#C5#C1,Bold", "", "\xC7\xD1", "한"},
      {"/Subtype/TrueType/BaseFont/#BC#D0#B7#A2#C5#E9", "", "\xC1\x63", "繁"},
      {"/Subtype/TrueType/BaseFont/#CB#CE#CC#E5/Encoding<</Differences[196/B]>>", "", "A\xC4", "AB"},
      {"/Subtype/Type0/Encoding/UniJIS-UTF16-H/DescendantFonts[<<>>]", "", "\xD8\x40\xDC\x0B", "𠀋"},
      {"/Subtype/Type0/Encoding/UniGB-UCS2-H/DescendantFonts[<<>>]", "", "\x2F\x49", "月"},  // by the sign for a part
      {"/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Ordering(Japan1)>>>>]", "", "\x0C\xD4",
       "日"},
      {"/Subtype/Type0/Encoding/Identity-H/ToUnicode/Identity-H", "", "\x04\x16", "Ж"},
  };
  // The dictionary of the font goes into the message, as rows have no names. Several rows differ
  // just in the map or the string, so the printed texts are needed too to find the one that
  // failed.
  for (Row const& row : rows) EXPECT_EQ(TextIn(row.font, row.toUnicode, row.string), row.text) << row.font;
}

// WinAnsiEncoding would make "T" a letter, but the name of the font says that its glyphs are
// signs, and the name has to win.
TEST(Fonts, OfSignsHaveNoLettersWhateverTheirEncodingSays) {
  TestDocument const document(BytesOnDisk(TEST_DATA "/fonts/tables.pdf"));
  QorObj const font = document.Object(6);  // with the table that such fonts have
  PutEntry(font, Names::BaseFont, NewFromText("/ABCDEF+Wingdings"));
  PutEntry(font, Names::Encoding, NewFromText("/WinAnsiEncoding"));
  Ref<Font> const changed = Font::Of(font);
  std::string_view string = "T";
  EXPECT_EQ(Utf8(changed->TextOf(changed->Next(string))), "❄");
  // Three ways to ask for one glyph: the sign itself, the letter on the same key, and the private
  // character F000 + 54. All must come back as the code 54, so that text typed or copied in any of
  // these forms can be written.
  for (auto const* const sign : {u"❄", u"T", u"\uF054"}) EXPECT_EQ(changed->Encode(sign), "T");
}

// The map sends 41 to F0D8, which has no meaning outside of a font of signs. OpenSymbol in
// BaseFont, behind its tag of six letters, has to be enough to read it.
TEST(Fonts, HaveTheirSignsWhereTheirProgramHasNoName) {
  ChangedFont program("LiberationSerif-Regular.ttf");
  program.SetNames("", "", "");
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>",
       "<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+OpenSymbol/ToUnicode 4 0 R/FontDescriptor<</FontFile2 5 0 R>>>>",
       Stream("1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <41> <F0D8> endbfchar"),
       Stream(program.bytes)}));
  std::string_view string = "A";
  Ref<Font> const font = Font::Of(document.Object(3));
  EXPECT_EQ(Utf8(font->TextOf(font->Next(string))), "➢");
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

std::string const kData = TEST_DATA "/fonts/";

// Reduces a glyph to the bounds of its outline, by which two fonts can be compared although they
// number their glyphs differently. The view is a copy, so the caller's string stays whole, and
// just its first code is looked at. A glyph without outline gives the empty box.
Box BoxOf(Font const& font, std::string_view code) {
  Path const* const outline = font.OutlineOf(font.GlyphOf(font.Next(code)));
  return outline ? Bounds(*outline) : Box::Empty();
}

// The rows are ways in which a simple or composite font leads from code to glyph. What counts is
// the shape in the end, so glyphs are looked up by character in the whole font and compared with
// those of the fonts in the file.
TEST(Fonts, CodesFindTheGlyphsThatOtherReadersShow) {
  struct Row {
    char const* name;
    int32_t object;
    // Runs in step with glyphs below: codes[i] must show glyphs[i], so a row needs a character for
    // each of its codes. The composite font has codes of two bytes, where {4, 0x16} is 0416.
    std::vector<std::string> codes;
    std::u16string_view glyphs;
  } const rows[] = {
      {"symbol table", 6, {"T", "y"}, u"Ty"},
      {"codes of its own", 9, {"\1", "\2"}, u"Ty"},
      {"table of the Macintosh, another encoding", 12, {"T", "\xC4", "\x80"}, u"TÄ€"},
      {"Differences", 15, {"T", "A", "B"}, u"TЖÄ"},
      {"symbolic: its own codes", 17, {"T"}, u"Ж"},
      {"symbolic, but with an encoding", 19, {"T"}, u"T"},
      {"names alone", 22, {"T", "y", "\x80"}, u"Ty€"},
      {"CIDToGIDMap", 27, {{0, 'T'}, {0, '\xC4'}, {4, 0x16}}, u"TÄЖ"},
  };
  TestDocument const document(BytesOnDisk(kData + "tables.pdf"));
  auto const original = FontProgram::Open(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf");
  for (Row const& row : rows) {
    Ref<Font> const font = Font::Of(document.Object(row.object));
    for (size_t i = 0; i < row.codes.size(); i++) {
      // The boxes are compared exactly. This holds as long as the fonts in tables.pdf have their
      // outlines from this very font; with another version of the resource the file has to be made
      // anew.
      Box const expected = Bounds(original->OutlineOf(original->GlyphOfCharacter(row.glyphs[i])));
      EXPECT_EQ(BoxOf(*font, row.codes[i]), expected) << row.name << ", glyph " << i;
    }
  }
  QorObj const letters = document.Object(15);  // not symbolic, and the table of the Macintosh has something else there
  // Has to come after the loop, whose row for object 15 relies on Differences to turn "A" into
  // another letter.
  RemoveEntry(letters, Names::Encoding);
  EXPECT_EQ(BoxOf(*Font::Of(letters), "T"), Bounds(original->OutlineOf(original->GlyphOfCharacter('T'))));
}

TEST(Fonts, AllFormatsAreRead) {
  TestDocument const document(BytesOnDisk(CORPUS "/font-formats-handwritten.pdf"));
  Ref<Font> const trueType = Font::Of(document.Object(9));
  // This font is the measure for the other four, so it must really have been read as TrueType. Had
  // another font been put in its place, the comparisons below would say nothing.
  ASSERT_EQ(trueType->Type(), FontKind::TrueType);
  struct Row {
    int32_t object;
    // The composite fonts need two bytes for the letter, and not the same ones: 0037 in object 5
    // and 0036 in object 6.
    std::string code;
  } const rows[] = {{5, {0, 0x37}}, {6, {0, 0x36}}, {7, "T"}, {8, "T"}};  // two composite ones, CFF, Type 1
  for (auto const& [object, code] : rows) {
    Ref<Font> const font = Font::Of(document.Object(object));
    Box const box = BoxOf(*font, code), same = BoxOf(*trueType, "T");
    // TrueType has quadratic curves, CFF and Type 1 cubic ones, and coordinates are rounded in
    // each format. Edges may therefore differ by up to 0.002 of the size of the font.
    EXPECT_NEAR(box.left, same.left, 0.002) << object;
    EXPECT_NEAR(box.bottom, same.bottom, 0.002) << object;
    EXPECT_NEAR(box.right, same.right, 0.002) << object;
    EXPECT_NEAR(box.top, same.top, 0.002) << object;
    EXPECT_TRUE(font->IsEmbedded());
  }
}

TEST(Fonts, GlyphNumbersOfMissingFontsMeanWhatTheyUsuallyDo) {
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>",
               "<</Subtype/Type0/BaseFont/ArialMT/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType2"
               "/BaseFont/ArialMT/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>]>>",
               "<</Subtype/TrueType/BaseFont/ArialMT/Encoding/WinAnsiEncoding>>"}));
  Ref<Font> const composite = Font::Of(document.Object(2)), simple = Font::Of(document.Object(3));
  // CIDs are here the glyph numbers of a font that is not in the file. In the order that Arial and
  // its kin share, ASCII characters stand 29 below their code: 65 - 29 = 36 for "A", 111 - 29 = 82
  // for "o". Beyond ASCII this sum fails, which the third pair checks.
  for (auto const& [cid, letter] : {std::pair(36, 'A'), std::pair(82, 'o'), std::pair(98, '\xC4')}) {
    uint32_t const glyph = composite->GlyphOf({static_cast<uint32_t>(cid), static_cast<uint32_t>(cid), 2});
    // Glyph 0 is the one for missing characters. Without this line two failed lookups would be
    // equal and pass.
    EXPECT_NE(glyph, 0u);
    // The cast to uint8_t matters where char is signed: C4 would otherwise widen to FFFFFFC4 and
    // be another code.
    EXPECT_EQ(glyph, simple->GlyphOf({static_cast<uint8_t>(letter), 0, 1})) << cid;
  }
}

// Some programs leave out all that tells what glyphs mean.
TEST(Fonts, GlyphNumbersOfSilentProgramsMeanWhatTheirShapesSay) {
  std::string program = BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf");
  // Renames the entries in the directory at the start of the program, where the tags are first
  // found. The new tag has four letters too, so no table moves and all offsets stay right. A
  // reader then takes both tables for absent.
  for (char const* const table : {"cmap", "post"}) program.replace(program.find(table), 4, "none");
  std::string shifted, ofWindows;  // all glyphs have the number of the next one; the second leaves two out
  // Entries are two bytes, high one first, and the first one is for CID 0. In the first map CID n
  // has glyph n + 1. In the second the glyphs 172 and 210 are left out, so CIDs from 172 on are
  // one behind and those from 209 on are two behind.
  for (int cid = 1; cid < 300; cid++) {
    shifted += {static_cast<char>(cid >> 8), static_cast<char>(cid)};
    if (cid != 173 && cid != 211) ofWindows += {static_cast<char>((cid - 1) >> 8), static_cast<char>(cid - 1)};
  }
  // Stops inside the descendant font, so that each object can add a CIDToGIDMap or nothing before
  // it closes the brackets. Object 2 has no map, object 3 has the shifted one and object 6 the one
  // with gaps; all share the program in object 4.
  std::string const font =
      "<</Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType2/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Identity)/Supplement 0>>/FontDescriptor<</FontFile2 4 0 R>>";
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>", font + ">>]>>", font + "/CIDToGIDMap 5 0 R>>]>>", Stream(program), Stream(shifted),
               font + "/CIDToGIDMap 7 0 R>>]>>", Stream(ofWindows)}));
  auto const textOf = [&](int object, std::vector<uint32_t> const& codes) {
    std::string text;
    for (uint32_t const code : codes) text += Utf8(Font::Of(document.Object(object))->TextOf({code, code, 2}));
    return text;
  };
  EXPECT_EQ(textOf(2, {36, 171, 178, 180, 189, 197, 201, 212}), "A…–“€„ÁÚ");
  // CID 36 shows glyph 37 here, whose shape is not the "A" that the number promises. The shape has
  // a veto, and the code stays without text.
  EXPECT_EQ(textOf(3, {36}), "");
  // The same glyphs as in object 2, counted with the gaps: 171 is still 171, 177 is glyph 178, and
  // 210 is glyph 212.
  EXPECT_EQ(textOf(6, {36, 171, 177, 179, 188, 196, 200, 210}), "A…–“€„ÁÚ");
}

// As drivers of printers write them.
TEST(Fonts, NamesThatAreGlyphNumbersMeanWhatTheShapesSay) {
  std::string program = BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf");
  program.replace(program.find("post"), 4, "none");
  // The length is given because the literal is full of zero bytes, the first of which would end
  // it. After these bytes comes one for each of the 256 codes, and code n gets glyph n.
  std::string codes("\0\0\0\1\0\1\0\0\0\0\0\14\0\0\1\6\0\0", 18);  // a table for Macs: each code has its glyph
  for (int code = 0; code < 256; code++) codes += static_cast<char>(code);
  auto const byteAt = [&](size_t place) { return static_cast<uint8_t>(program[place]); };
  // An entry of the directory has the tag, a checksum and the offset of the table, four bytes
  // each, so the offset begins 8 bytes after the tag. It is stored with its highest byte first.
  size_t const entry = program.find("cmap") + 8;
  size_t const place = byteAt(entry) << 24 | byteAt(entry + 1) << 16 | byteAt(entry + 2) << 8 | byteAt(entry + 3);
  // Writes over the old table in place with as many bytes as it takes out. Nothing behind it
  // moves, so the offsets of the other tables remain valid.
  program.replace(place, codes.size(), codes);
  std::string names, shifted;
  for (int glyph = 36; glyph < 94; glyph++) {
    // In the first list code 36 is called g36 and has glyph 36, so name and glyph agree. The
    // second calls the same code g37, though the table of the program still leads to glyph 36.
    names += "/g" + std::to_string(glyph);
    shifted += "/g" + std::to_string(glyph + 1);
  }
  std::string const font = "<</Subtype/TrueType/FontDescriptor<</Flags 4/FontFile2 4 0 R>>/Encoding<</Differences[36";
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>", font + names + "]>>>>", font + shifted + "]>>>>", Stream(program)}));
  Ref<Font> const given = Font::Of(document.Object(2));
  EXPECT_EQ(Utf8(given->TextOf({36, 36, 1})), "A");
  // The name is a number that does not fit the glyph, so it proves nothing, and the code is read
  // as the character that it is in ASCII: 36 is "$".
  EXPECT_EQ(Utf8(Font::Of(document.Object(3))->TextOf({36, 36, 1})), "$");

  // The same in PostScript, where the program alone has the names.
  std::vector<DrawnGlyph> glyphs;
  // Carries the outlines of glyphs 36 to 93 over into a new program that names them G36 and so on.
  // The dictionary made for it has no Encoding, so reading code 36 as "A" needs both the names
  // inside the program and the shapes.
  for (uint32_t glyph = 36; glyph < 94; glyph++) {
    glyphs.push_back({glyph, "G" + std::to_string(glyph), 0.5, *given->OutlineOf(glyph)});
  }
  TestDocument const distilled(MakePdf({"<</Type/Catalog>>", "<</Subtype/Type1/FontDescriptor<</FontFile3 3 0 R>>>>",
                                        Stream(EmbedDrawn(glyphs, IsComposite::No).bytes, "/Subtype/Type1C")}));
  EXPECT_EQ(Utf8(Font::Of(distilled.Object(2))->TextOf({36, 36, 1})), "A");
}

// Browsers say nothing of ligatures that have no character.
TEST(Fonts, LigaturesWithoutTextMeanTheLettersThatTheyLookLike) {
  std::string program = BytesOnDisk(RESOURCES_DIR "/Font/DejaVuSans.ttf");
  for (char const* const table : {"cmap", "post"}) program.replace(program.find(table), 4, "none");
  // Each piece gives one letter its entry in the map. Codes are glyph numbers of the font: 0049 is
  // 73, the "f", for which the widths below have an entry as well.
  std::string const f = "<0049> <0066> ", i = "<004C> <0069> ", l = "<004F> <006C> ", t = "<0057> <0074> ",
                    x = "<005B> <0078> ";
  // Each case leaves the reader other letters to recognise ligatures by. It can do without "l",
  // without "i", and even without "f" if it has "t"; with just "i", "l" and "x" it must give up
  // and leave all five codes empty.
  struct {
    std::string known, words;
  } const cases[] = {
      {f + i + l + t, "ff fi fl ffi ffl "}, {f + i + t, "ff fi fl ffi ffl "},  // as headings may have no "l"
      {f + l + t + x, "ff fi fl ffi ffl "},                                    // or no "i"
      {i + l + t + x, "ff fi fl ffi ffl "}, {i + l + x, "     "},
  };
  // The ligatures are codes 5041 to 5045, or 13B1 to 13B5, and the map gives each U+0000. Their
  // widths are close to the sum of the letters but need not equal it: "fi" has 630 = 352 + 278,
  // while "ff" has 690 and not 704.
  for (auto const& [known, words] : cases) {
    TestDocument const document(MakePdf(
        {"<</Type/Catalog>>",
         "<</Subtype/Type0/Encoding/Identity-H/ToUnicode 4 0 R/DescendantFonts[<</Subtype/CIDFontType2/CIDSystemInfo"
         "<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor<</FontFile2 3 0 R>>/W[73[352]76[278]"
         "79[278]80[974]87[392]91[592]5041[690 630 630 967 967]]>>]>>",
         Stream(program),
         Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 9 beginbfchar <0050> <0000> <13B1> <0000> "
                "<13B2> <0000> <13B3> <0000> <13B4> <0000> <13B5> <0000> " +
                known + "endbfchar")}));
    Ref<Font> const font = Font::Of(document.Object(2));
    std::string text;
    // The blank after each code keeps the places apart, so a code without text shows as a lone
    // blank and cannot hide between its neighbours.
    for (uint32_t code = 5041; code < 5046; code++) text += Utf8(font->TextOf({code, code, 2})) + " ";
    EXPECT_EQ(text, words) << known;
    // Also U+0000 in the map, and with 974 nearly as wide as the "ffi" with 967. It guards against
    // taking any wide glyph for a ligature.
    EXPECT_EQ(Utf8(font->TextOf({80, 80, 2})), "") << "an \"m\"";
  }
}

// Nor does macOS, whose codes count the glyphs: "tt" may have that of an "8".
TEST(Fonts, CodesOfLigaturesWithoutTextMeanTheLettersThatTheyLookLike) {
  ChangedFont program("DejaVuSans.ttf");
  // The glyphs get the codes from "4" to ";" in this order, so "ff" has that of "8" and "m" that
  // of ";". The map covers just the first four. For the others the code looks like an ordinary
  // character, and reading it as such would give "8" for "ff".
  program.NumberGlyphs('4', {73, 76, 79, 87, 5041, 5042, 5044, 80});  // "f", "i", "l", "t", "ff", "fi", "ffi", "m"
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>",
               "<</Subtype/TrueType/ToUnicode 4 0 R/FontDescriptor<</Flags 4/FontFile2 3 0 R>>/FirstChar 52"
               "/Widths[352 278 278 392 690 630 967 974]>>",
               Stream(program.bytes),
               Stream("1 begincodespacerange <00> <FF> endcodespacerange 4 beginbfchar <34> <0066> <35> <0069> "
                      "<36> <006C> <37> <0074> endbfchar")}));
  Ref<Font> const font = Font::Of(document.Object(2));
  std::string text;
  for (uint32_t code = '4'; code < '<'; code++) text += Utf8(font->TextOf({code, code, 1})) + " ";
  EXPECT_EQ(text, "f i l t ff fi ffi  ") << "the \"m\" is no semicolon";
}

// Others make pictures of all glyphs, in fonts of 256 each that bear one name.
TEST(Fonts, PicturesOfLigaturesMeanTheLettersThatFontsOfTheirNameHave) {
  std::shared_ptr<FontProgram const> const program =
      FontProgram::Read(BytesOnDisk(RESOURCES_DIR "/Font/DejaVuSans.ttf"));
  // Codes 1 to 4 are single letters, 5 to 7 ligatures, and 8 is an "m" that must stay without
  // text. The two halves are kept apart so that a font can have one without the other.
  std::string const letters = "<01> <0066> <02> <0069> <03> <006C> <04> <0074> ",
                    ligatures = "<05> <0000> <06> <0000> <07> <0000> <08> <0000> ";
  // "Whole" can explain its ligatures by its own letters. The two called "Parts" differ in their
  // tags and share the rest of the name: one knows that its ligatures have no text, the other
  // knows the letters, and both must succeed. "Alone" has neither letters nor a relative and gets
  // nothing.
  struct {
    std::string name, known, words;
  } const fonts[] = {{"Whole", letters + ligatures, "ff fi ffi  "},
                     {"AAAAAA+Parts", ligatures, "ff fi ffi  "},
                     {"BAAAAA+Parts", letters, "ff fi ffi  "},
                     {"Alone", ligatures, "    "}};
  // The three objects here are followed by eight pictures, 4 to 11, and then by each font with its
  // map. This makes the fonts 12, 14, 16 and 18. The resources of the page name the first three by
  // number, so another object before them would break these references.
  std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                                   "<</Type/Page/Parent 2 0 R/Resources<</Font<</A 12 0 R/B 14 0 R/C 16 0 R>>>>>>"};
  std::string names, widths, pictures;
  for (char16_t const character : std::u16string_view(u"filt\uFB00\uFB01\uFB03m")) {
    uint32_t const glyph = program->GlyphOfCharacter(character);
    // The outline is written at half its size and doubled again by the matrix in the picture. To
    // match it with the letters, a reader has to apply that matrix.
    Path const half = Transformed(program->OutlineOf(glyph), Matrix::Scale(0.5, 0.5));  // archives resize glyphs
    std::string const drawn = "1 0 0 0 1 1 d1\n2 0 0 2 0 0 cm\n" + SpellPath(half) + "f";
    // "f", "i" and "l" are below "m" and stay plain; "t", the ligatures and "m" itself get
    // brackets of q and Q and an empty pair behind. Letters and ligatures are so written in
    // different ways but have to be compared all the same.
    objects.push_back(Stream(character < 'm' ? drawn : "q\n" + drawn + "\nQ\nq\nQ\n"));  // as some programs clean them
    // Taken after the picture was added, when the size of the list equals the number of that
    // object. The first picture is object 4 and is called g4.
    std::string const number = std::to_string(objects.size()), name = "/g" + number;
    names += name;
    widths += SpellNumber(program->AdvanceOf(glyph)) + " ";
    pictures += name + " " + number + " 0 R";
  }
  for (auto const& [name, known, words] : fonts) {
    // ToUnicode refers to an object that is added next. The size is taken before the font itself
    // goes in, hence + 2: with 11 objects so far the font is 12 and its map 13.
    objects.push_back("<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontDescriptor<</FontName/" + name +
                      ">>/FirstChar 1/Widths[" + widths + "]/Encoding<</Differences[1" + names + "]>>/CharProcs<<" +
                      pictures + ">>/ToUnicode " + std::to_string(objects.size() + 2) + " 0 R>>");
    objects.push_back(Stream("1 begincodespacerange <00> <FF> endcodespacerange 8 beginbfchar " + known + "endbfchar"));
  }
  TestDocument const document(MakePdf(objects));
  for (size_t i = 0; i < std::size(fonts); i++) {
    Ref<Font> const font = Font::Of(document.Object(static_cast<int32_t>(12 + 2 * i)));
    std::string text;
    for (uint32_t code = 5; code < 9; code++) text += Utf8(font->TextOf({code, code, 1})) + " ";
    EXPECT_EQ(text, fonts[i].words) << fonts[i].name;
  }
}

// Programs for web pages let "Q" say all of "AB 1Q", a Hebrew letter what stands before it, or the last part of a Thai
// vowel all of it. Offices give glyphs of Hindi the characters of their syllable one by one, though they are drawn in
// another order, and miscount those of Korean.
TEST(Fonts, WhatMapsMixUpMeansWhatTheProgramSays) {
  std::string const hebrew = BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf");
  ChangedFont hindi("LiberationSerif-Regular.ttf");
  // Adds what the plain font lacks to explain glyphs of Hindi. The program is changed before the
  // cases take references to its bytes, and must not change after that.
  hindi.SetHindi();
  ChangedFont thai("LiberationSerif-Regular.ttf");
  // The font now says that glyph 40 is U+0E32, while the map says U+0E33 for both 40 and 41. The
  // program corrects the first; for the second it has nothing to say, so the map holds.
  thai.SetCharacter(0xE32, 40);
  struct {
    std::string const& program;
    std::string map;
    // Codes are glyph numbers, as the font has no CIDToGIDMap. In the first case 34 is the "Q"
    // that the map gives five characters. The glyphs before it have empty entries or their own,
    // and the text must hold each character once: "AB 1Q", then the "C".
    std::vector<uint32_t> codes;
    char const* text;
  } const cases[] = {
      {hebrew,
       "6 beginbfchar <0034> <00410042002000310051> <0024> <> <0025> <> <0003> <0020> <0014> <> <0026> <0043> "
       "endbfchar",
       {0x24, 0x25, 0x03, 0x14, 0x34, 0x26},
       "AB 1QC"},
      {hebrew,
       "2 beginbfchar <0518> <05DE05E905D4002005E4> <050A> <05EA05D005E8> endbfchar",
       {0x50E, 0x519, 0x504, 0x03, 0x514, 0x518, 0x515, 0x50A},
       "משה פרץך"},
      {hebrew, "1 beginbfchar <0518> <05DC05DB05D105D505D3> endbfchar", {0x518}, "ר"},
      {hebrew, "2 beginbfchar <0034> <00660069> <0024> <> endbfchar", {0x34, 0x24}, "fiA"},
      {hindi.bytes,
       "5 beginbfchar <0028> <0930> <002A> <0020> <0046> <093F> <0047> <0935094D> <0048> <0932> endbfchar",
       {72, 42, 70, 71, 40},
       "\u093F\u0932\u0930\u094D\u0935\u094D\u0930"},
      {thai.bytes, "2 beginbfchar <0028> <0E33> <0029> <0E33> endbfchar", {40, 41}, "\u0E32\u0E33"},
      {hebrew,  // Korean syllables in the order of most fonts, and in that of Unicode
       "5 beginbfrange <0279> <027B> <AC00> <02C5> <02C5> <ACE0> <057E> <0581> <B9C8> <0761> <0761> <C2DC> <0B19> "
       "<0B19> <D558> endbfrange",
       {0x279, 0x27A, 0x27B, 0x580, 0x581},
       "가각간만많"},
      {hebrew,
       "5 beginbfrange <0200> <0202> <AC00> <02E0> <02E0> <ACE0> <0FC8> <0FCB> <B9C8> <18DC> <18DC> <C2DC> <2B58> "
       "<2B58> <D558> endbfrange",
       {0x202, 0xFCA},
       "갂맊"},
  };
  // The Korean cases differ in how far apart the syllables are. Unicode has 224 from U+AC00 to
  // U+ACE0. In the second case the codes are as far apart, 2E0 - 200, so the map is believed and
  // 202 is U+AC02. In the first there are just 76, 2C5 - 279, so the font skips rare syllables,
  // and 27B is U+AC04 although the map counts on to U+AC02.
  for (auto const& [program, map, codes, expected] : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog>>",
                 "<</Subtype/Type0/Encoding/Identity-H/ToUnicode 3 0 R/DescendantFonts[<</Subtype/CIDFontType2"
                 "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor<</FontFile2 4 0 R>>"
                 ">>]>>",
                 Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange " + map), Stream(program)}));
    Ref<Font> const font = Font::Of(document.Object(2));
    std::string text;
    for (uint32_t const code : codes) text += Utf8(font->TextOf({code, code, 2}));
    EXPECT_EQ(text, expected);
  }
}

// What a search elsewhere finds must not change because a font has lost glyphs here. Letters that nothing shows any
// more are in no map.
TEST(Fonts, NewMapsOfIndianLettersSayToOthersWhatTheOldOnesDid) {
  ChangedFont hindi("LiberationSerif-Regular.ttf");
  hindi.SetHindi();
  struct {
    std::vector<uint32_t> codes;
    // The first is what the engine reads, the second what the map alone tells other programs. With
    // all five codes the map must still say what it said before, even where the engine knows
    // better: U+0932 for 72, a blank for 42. With two codes left both texts are the same.
    char const *text, *forOthers;
  } const cases[] = {
      {{72, 42, 70, 71, 40}, "\u093F\u0932\u0930\u094D\u0935\u094D\u0930", "\u0932 \u093F\u0935\u094D\u0930"},
      {{72, 71}, "\u093F\u0935\u094D", "\u093F\u0935\u094D"},
  };
  for (auto const& [codes, expected, forOthers] : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog>>",
                 "<</Subtype/Type0/Encoding/Identity-H/ToUnicode 3 0 R/DescendantFonts[<</Subtype/CIDFontType2"
                 "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor 5 0 R>>]>>",
                 Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 5 beginbfchar <0028> <0930> <002A> "
                        "<0020> <0046> <093F> <0047> <0935094D> <0048> <0932> endbfchar"),
                 Stream(hindi.bytes), "<</FontFile2 4 0 R>>"}));
    std::vector<FontCode> shown;
    for (uint32_t const code : codes) shown.push_back({code, code, 2});
    QorObj const dictionary = document.Object(2);
    // The second round starts from the map that the first one wrote, and from a program that no
    // longer has the rules. The results must not drift when a document is saved again and again.
    for (int times = 0; times < 2; times++) {
      // Has to come before the program is replaced: in the first round the rules are still there
      // to learn from, and what they say must be kept in the dictionary for the time after.
      ForgetOtherCodes(dictionary, shown);
      // A program that has lost its rules.
      ReplaceWithFlate(document.Object(4), BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf"));
      // Lets go of the font that was read, so that the text below comes from the dictionary and
      // program as they now are and not from what was learned earlier.
      Font::Forget(dictionary);
      CharacterMap::Shared const map = ReadCharacterMap(GetEntry(dictionary, Names::ToUnicode));
      std::string text, others;
      for (FontCode const code : shown) {
        text += Utf8(Font::Of(dictionary)->TextOf(code));
        others += Utf8(map->TextOf(code.value));
      }
      EXPECT_EQ(text, expected);
      EXPECT_EQ(others, forOthers);
    }
  }
}

// Programs that do not know their names read their text byte by byte.
TEST(Fonts, SimpleFontsWithEasternNamesStaySimpleWithoutOtherCodes) {
  TestDocument const document(MakePdf(
      {"<</Type/Catalog>>",
       "<</Subtype/TrueType/BaseFont/#CB#CE#CC#E5/Encoding/WinAnsiEncoding/FirstChar 65/Widths[501 502 503]>>"}));
  QorObj const dictionary = document.Object(2);
  // Keeps "B" and a code of two bytes, which the eastern name of the font makes possible. Code 66
  // has the second of the widths that start at 65, so what remains is FirstChar 66 and
  // Widths[502]. The longer code has no place in these widths and must not turn the font into a
  // composite one.
  ForgetOtherCodes(dictionary, {{'B', 0, 1}, {0xC4E3, 1, 2}});
  std::string const text = SpellObject(dictionary).text;
  for (char const* const kept : {"/Subtype/TrueType", "/WinAnsiEncoding", "/FirstChar 66", "/Widths[502]"}) {
    EXPECT_NE(text.find(kept), text.npos) << text;
  }
}

// Parts of the table stand for many others.
TEST(Fonts, RulesForLettersDoNotTakeForEver) {
  // Turns hex digits into bytes, four digits to two bytes, and repeats them. The count of digits
  // has to be a multiple of four, since a shorter rest would still be written as two bytes.
  auto const bytes = [](std::string_view digits, int times = 1) {
    std::string part, all;
    for (size_t i = 0; i < digits.size(); i += 4) {
      int const number = std::stoi(std::string(digits.substr(i, 4)), nullptr, 16);
      part += {static_cast<char>(number >> 8), static_cast<char>(number)};
    }
    while (times-- > 0) all += part;
    return all;
  };
  // A few short parts, repeated up to 65535 times, make tables in which a plain walk over all
  // entries multiplies. The file stays small while the work could grow without bound.
  std::pair<char const*, std::string> const tables[] = {
      {"features with all rules", bytes("000100000000000A0000FFFF0000FFFF0000") + bytes("68616C660002", 0xFFFE)},
      {"rules for no glyphs", bytes("0001000000000000000A0010") + bytes("0022", 16) + bytes("000100007D00") +
                                  bytes("FA06", 0x7D00) + bytes("0001000600000002FFFF") +
                                  bytes("000200010000", 0xFFFF)},
      {"rules for the same glyph", bytes("0001000000000000000A0001000400010000000100080002FA067D00") +
                                       bytes("0001", 0x7D00) + bytes("0002000100017D000000")},
  };
  for (auto const& [name, table] : tables) {
    ChangedFont font("LiberationSerif-Regular.ttf");
    font.SetRules(table);
    std::shared_ptr<FontProgram const> const program = FontProgram::Read(font.bytes);
    // Started after the program was read, so it measures the work on the rules. It is processor
    // time, which other processes on a busy machine do not lengthen.
    std::clock_t const start = std::clock();
    // Asks 20000 times for the same thing, so the test also fails if the table is walked again for
    // each question instead of once.
    for (int i = 0; i < 20000; i++) program->Syllables().TextOf(1, u"\u0915");
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC) << name;
  }
}

TEST(Fonts, SubstitutesKeepTheWidthsOfTheOriginal) {
  TestDocument const document(
      MakePdf({"<</Type/Catalog>>", "<</Subtype/TrueType/BaseFont/Nowhere-Bold/FirstChar 65/Widths[300 900]>>",
               "<</Subtype/Type1/BaseFont/Helvetica>>",
               "<</Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[32/.notdef]>>>>",
               "<</Subtype/TrueType/BaseFont/Helvetica,Bold/FirstChar 65/Widths[326 900]>>",
               "<</Subtype/TrueType/BaseFont/ArialMT/FirstChar 65/Widths[326 900]>>"}));
  Ref<Font> const font = Font::Of(document.Object(2)), standard = Font::Of(document.Object(3));
  for (auto const& [code, width] : {std::pair(65, 0.3), std::pair(66, 0.9)}) {
    FontCode const letter{static_cast<uint32_t>(code), 0, 1};
    uint32_t const glyph = font->GlyphOf(letter);
    // The glyph of the substitute is stretched until its advance fits the file: advance times
    // stretch is 0.3 for "A" and 0.9 for "B". The program is asked for by glyph, as not all glyphs
    // of a font need come from one program.
    EXPECT_NEAR(font->ProgramOf(glyph)->AdvanceOf(glyph) * font->StretchOf(letter), width, 0.001);
    EXPECT_EQ(standard->StretchOf(letter), 1);
    for (int const named : {5, 6}) {
      EXPECT_EQ(Font::Of(document.Object(named))->StretchOf(letter), 1) << "the very font, with false widths";
    }
  }
  EXPECT_NEAR(standard->WidthOf({0xB4, 0xB4, 1}), 0.278, 0.0001) << "periodcentered, whose delivered glyph is wider";
  EXPECT_NEAR(Font::Of(document.Object(4))->WidthOf({32, 32, 1}), 0.278, 0.0001) << "a blank without a name";
  // Counted after all five fonts were used, so each had its chance to report. One error means that
  // the unknown name alone counts as substituted. The check must end the test if it fails, since
  // error 0 is read next.
  ASSERT_EQ(RARuziv::CountErrors(document), 1) << "the standard fonts are no substitutes";
  EngineError error{};
  RARuziv::GetError(document, 0, &error, nullptr, 0);
  EXPECT_EQ(error, EngineError::FontSubstituted);
}

// Chinese invoices have codes for parts of ideographs where they mean the ideographs.
TEST(Fonts, SubstitutesShowGlyphsByAllOfTheirCodes) {
  // Two codes for what should be one glyph: the odd one that files contain and the usual one for
  // the same character.
  struct {
    std::string encoding, ordering;
    uint32_t code, usual;
  } const rows[] = {{"UniGB-UCS2-H", "GB1", 0x2F49, u'月'},
                    {"UniGB-UTF16-H", "GB1", 0xE76C, u'€'},
                    {"UniJIS-UTF16-H", "Japan1", 0xFA45, u'海'}};
  for (auto const& [encoding, ordering, code, usual] : rows) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog>>", "<</Subtype/Type0/BaseFont/SimSun/Encoding/" + encoding +
                                          "/DescendantFonts[<</CIDSystemInfo<</Ordering(" + ordering + ")>>>>]>>"}));
    Ref<Font> const font = Font::Of(document.Object(2));
    auto const glyphOf = [&](uint32_t value) {
      // Both encodings take two bytes for these characters, the high one first. The bytes need a
      // variable of their own, as the view that Next shortens points into them.
      std::string const bytes{static_cast<char>(value >> 8), static_cast<char>(value)};
      std::string_view string = bytes;
      return font->GlyphOf(font->Next(string));
    };
    // If the substitute lacked the character, both codes would lead to glyph 0 and the next line
    // would pass for nothing.
    EXPECT_TRUE(glyphOf(usual)) << encoding;
    EXPECT_EQ(glyphOf(code), glyphOf(usual)) << encoding;
  }
}

TEST(Fonts, AreReadAnewWhenTheyChange) {
  TestDocument const document(BytesOnDisk(kData + "tables.pdf"));
  QorObj const simple = document.Object(15), composite = document.Object(27);
  FontCode const code{'T', 'T', 1};
  Ref<Font> const before = Font::Of(simple);
  // As long as nothing has changed, asking again gives the very same object. This is what makes
  // the later differences meaningful.
  EXPECT_EQ(Font::Of(simple), before);
  double const width = before->WidthOf(code);
  PutEntry(simple, Names::Widths, NewFromText("[123]"));
  PutEntry(simple, Names::FirstChar, NewInteger({}, 'T'));
  // FirstChar makes the single width that of "T", and widths count in thousandths. The expected
  // value is a float because the comparison is exact, and 0.123 as a double is a slightly
  // different number.
  EXPECT_EQ(Font::Of(simple)->WidthOf(code), 0.123F);
  EXPECT_EQ(before->WidthOf(code), width);  // whoever has it goes on with it

  // The result is dropped, but the call is needed: the font must have been read once before its
  // entry changes, or the next line would merely test a first reading.
  Font::Of(composite);
  // The change is in the descendant and not in the dictionary that Font::Of is given, so changes
  // further down have to be noticed too.
  PutEntry(GetItem(GetEntry(composite, Names::DescendantFonts), 0), Names::DW, NewInteger({}, 321));
  EXPECT_EQ(Font::Of(composite)->WidthOf(code), 0.321);

  // Also when the program is still that of a font that somebody has.
  FontProgram const* const program = before->Program();
  // Replaces the content of the stream while the reference to it stays the same, so the object
  // number alone cannot tell whether a program is still current.
  ReplaceWithFlate(GetEntry(GetEntry(simple, Names::FontDescriptor), Names::FontFile2),
                   BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf"));
  EXPECT_NE(Font::Of(simple)->Program(), program);
}

TEST(Fonts, ThatLackedMemoryHaveTheirGlyphsLater) {
  auto const look = [](Font const& font) {  // whose glyph and how wide
    FontCode const letter{'M', 'M', 1};
    uint32_t const glyph = font.GlyphOf(letter);
    return std::tuple(glyph, font.ProgramOf(glyph)->AdvanceOf(glyph & 0xFFFF), Utf8(font.TextOf(letter)));
  };
  for (char const* const name : {"Helvetica", "Courier-Bold", "Nowhere"}) {
    std::string const file = MakePdf({"<</Type/Catalog>>", "<</Subtype/Type1/BaseFont/" + std::string(name) + ">>"});
    // Comes from a document of its own, read with enough memory, so that nothing found here can
    // help the fonts tested below.
    auto const expected = look(*Font::Of(TestDocument(file).Object(2)));
    // Each round lets memory fail in another way, until Next has none left. Document and font are
    // made anew in each, before memory gets short, so a round cannot profit from what an earlier
    // one has loaded.
    for (FailingMemory memory(1000); memory.Next();) {
      SCOPED_TRACE(std::string(name) + ", " + memory.Name());
      TestDocument const document(file);
      Ref<Font> const font = Font::Of(document.Object(2));
      // The first look may fail or give a poor answer, which is accepted. What it must not do is
      // leave that answer behind in the font: the second look, at the same object and with memory
      // again, has to equal the expected one.
      IgnoreFailure([&] { memory.During([&] { look(*font); }); });
      EXPECT_TRUE(look(*font) == expected);
    }
  }
}

// FreeType ends the process over a block that it does not get.
TEST(Fonts, AreReadWithAReserveOfMemory) {
  for (FailingMemory memory; memory.Next();) {
    SCOPED_TRACE(memory.Name());
    MemoryWatch const watch;
    void* const block = memory.During([] { return MemoryWatch::Take(100); });
    EXPECT_EQ(watch.HasRunOut(), memory.HasFailed());
    // A failure that happens once is bridged by the reserve, and the caller still gets a block;
    // null comes back just when the lack lasts. In both cases the watch has to report it, so that
    // the work can be given up in an orderly way.
    EXPECT_EQ(!block, memory.HasFailed() && memory.IsLasting());
    std::free(block);
  }
}

// ---- New text -------------------------------------------------------------------------------------------------------

TEST(Fonts, NewTextGetsTheCodesOfItsFont) {
  TestDocument const document(BytesOnDisk(kData + "tables.pdf"));
  struct Row {
    int32_t object;
    std::u16string_view text;
    // Empty as soon as one character has no code: text is encoded as a whole or not at all.
    std::optional<std::string> codes;
    // The place of the first character that cannot be written, not a count: in u"TÄy" it is 2, the
    // "y". It stays at the 0 it was set to where everything could be encoded.
    size_t missing;
  } const rows[] = {
      {6, u"yT", "yT", 0},
      {12, u"TÄ€", "T\xC4\x80", 0},
      {12, u"TÄy", std::nullopt, 2},
      {15, u"ÄЖT", "BAT", 0},
      {27, u"ЖT", std::string("\x04\x16\0T", 4), 0},
      {27, u"ЖZ", std::nullopt, 1},
      {32, u"TЖ", std::nullopt, 1},  // whose shape is left out
  };
  for (Row const& row : rows) {
    size_t missing = 0;
    EXPECT_EQ(Font::Of(document.Object(row.object))->Encode(row.text, &missing), row.codes) << row.object;
    EXPECT_EQ(missing, row.missing);
  }
  // Viewers would show something else, or nothing.
  TestDocument const unsure(MakePdf({
      "<</Type/Catalog>>",
      "<</Subtype/TrueType/BaseFont/Arial>>",
      "<</Subtype/Type1/BaseFont/Helvetica/Encoding<</BaseEncoding/PDFDocEncoding>>>>",
      "<</Subtype/TrueType/BaseFont/Arial/Encoding/MacRomanEncoding>>",
  }));
  // The first character of each text can be written and the second cannot, so the place reported
  // is 1 each time. The "ó" that is refused in objects 2 and 3 is accepted with MacRomanEncoding
  // in object 4, where the "π" fails.
  std::pair<int32_t, std::u16string_view> const texts[] = {{2, u"Có"}, {3, u"Có"}, {4, u"óπ"}};
  for (auto const& [object, text] : texts) {
    size_t missing = 0;
    EXPECT_FALSE(Font::Of(unsure.Object(object))->Encode(text, &missing)) << object;
    EXPECT_EQ(missing, 1u);
  }
}

// Each font has another code for the letter, or a glyph without a shape, where a guess would find it.
TEST(Fonts, NewTextIsSeen) {
  // Makes a program that holds exactly these glyphs, each with code, name, advance and outline. An
  // empty outline stands for a glyph that exists but shows nothing.
  auto const program = [](std::vector<DrawnGlyph> glyphs) {
    return Stream(EmbedDrawn(std::move(glyphs), IsComposite::No).bytes, "/Subtype/Type1C");
  };
  // A triangle is enough: it matters that there is something to see, not what.
  Path box;
  box.MoveTo({0, 0});
  box.LineTo({0.5, 0});
  box.LineTo({0.5, 0.5});
  box.Close();
  // Ends before the number of the program, which each font adds together with its own encoding.
  // Programs are referred to by number, so new objects belong at the end of the list.
  std::string const font = "<</Subtype/Type1/BaseFont/AAAAAA+A/FontDescriptor<</FontFile3 ";
  TestDocument const document(MakePdf({
      "<</Type/Catalog>>",
      font + "6 0 R>>/FirstChar 5/Widths[500]/Encoding<</Differences[97/a]>>>>",
      font + "7 0 R>>/FirstChar 84/Widths[500]/Encoding/WinAnsiEncoding>>",
      font + "8 0 R>>/FirstChar 32/Widths[500]/Encoding/WinAnsiEncoding>>",
      "<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FirstChar 5/Widths[1]/Encoding<</Differences[5/O 79/none 106/none]>>"
      "/CharProcs<</O 9 0 R/none 9 0 R>>/ToUnicode 10 0 R>>",
      program({{5, "a", 0.5, box}}),
      program({{'T', "T", 0.5, box}, {0xAD, "uni00AD", 0.5, {}}}),
      program({{' ', "space", 0.5, {}}, {'T', "T", 0.5, {}}}),
      Stream("1 0 d0 0 0 1 1 re f"),
      Stream("1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <05> <004F> endbfchar"),
      "<</Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType2/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Identity)/Supplement 0>>/DW 0/W[3[250]]/FontDescriptor<</FontFile2 12 0 R>>>>]>>",
      Stream(BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf")),
      "<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FirstChar 0/Widths[1 1 1]/Encoding<</Differences[0/oneoldstyle/one]>>"
      "/CharProcs<</oneoldstyle 9 0 R/one 9 0 R>>>>",
      "<</Subtype/Type0/Encoding/Identity-H/ToUnicode 15 0 R/DescendantFonts[<</Subtype/CIDFontType2/BaseFont/Arial"
      "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>]>>",
      Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <0037> <0054> endbfchar"),
      "<</Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType0/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Identity)/Supplement 0>>/FontDescriptor<</FontFile3 17 0 R>>>>]>>",
      program({{' ', "space", 0, {}}, {'T', "T", 0.5, box}, {'e', "e.sups", 0.5, box}}),
      font + "19 0 R>>/FirstChar 5/Widths[500 500]/Encoding<</Differences[5/fi/n]>>>>",
      program({{5, "fi", 0.5, box}, {6, "n", 0.5, box}}),
  }));
  // Object 3 refuses the hyphen and object 4 the "T", since their glyphs have no outline, but a
  // blank may be empty. Object 5 has "O" at 5, while 79, its code in ASCII, shows "none". Object
  // 13 has two glyphs for "1" and takes the one named plainly. Object 16 refuses an "e" that is
  // there as "e.sups" and a blank without advance. In object 18 "fin" needs two codes, as "fi" is
  // one glyph, and "f" alone cannot be had.
  struct Row {
    int32_t object;
    std::u16string_view text;
    std::optional<std::string> codes;
  } const rows[] = {
      {2, u"a", "a"},
      {3, u"T", "T"},
      {3, u"T-", std::nullopt},
      {4, u" ", " "},
      {4, u"T", std::nullopt},
      {5, u"O", "\5"},
      {5, u"j", std::nullopt},
      {11, u" ", std::string("\0\3", 2)},
      {11, u"T", std::string("\0\67", 2)},
      {13, u"1", "\1"},
      {14, u"T", std::string("\0\67", 2)},
      {14, u"O", std::nullopt},
      {16, u"T", std::string("\0\2", 2)},
      {16, u"e", std::nullopt},
      {16, u" ", std::nullopt},
      {18, u"fin", "\5\6"},
      {18, u"f", std::nullopt},
  };
  for (Row const& row : rows) {
    EXPECT_EQ(Font::Of(document.Object(row.object))->Encode(row.text), row.codes) << row.object << Utf8(row.text);
  }
  // Other readers learn what the file did not say of the letter, and nothing else changes for them.
  Ref<Font> const given = Font::Of(document.Object(11)), complete = FontForNewText(given, {"\0\67", 2});
  // 067 is octal for 55, or 37 in hex, the same code as in the string "\0\67".
  FontCode const blank{3, 3, 2}, letter{067, 067, 2};
  // Asked of the old font after the new one was made: whoever holds it goes on with unchanged
  // widths.
  EXPECT_EQ(given->WidthOf(letter), 0);
  EXPECT_NEAR(complete->WidthOf(letter), 0.611, 1e-6);
  EXPECT_EQ(complete->WidthOf(blank), 0.25);
  EXPECT_TRUE(complete->SaysTextOf(letter) && complete->TextOf(letter) == u"T");
  // Nothing is left to add, so the same font comes back and not a further copy. This holds
  // although the second code, 38 in hex, was not part of the first call.
  EXPECT_EQ(FontForNewText(complete, {"\0\67\0\70", 4}), complete);
}

}  // namespace
