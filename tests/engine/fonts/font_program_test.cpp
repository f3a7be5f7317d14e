/*
 * Checks reading, measuring and cutting of font programs. TrueType fonts come from RESOURCES_DIR,
 * and a small Type 1 font is written by Type1WithAccent, encrypted as the format asks. One test
 * cuts that font down to its accented letter, reads the result and compares outlines, then does
 * the same work on damaged beginnings. The last one varies how the letter B states its width,
 * which must not change the advance but decides what IsPlainType1 says.
 */
#include "engine/fonts/font_program.h"

#include <gtest/gtest.h>

#include "engine/base/file.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/type1_cipher.h"
#include "engine/fonts/type1_subset.h"

namespace {

std::string const kFonts = RESOURCES_DIR "/Font/";

TEST(FontProgram, FindsAndMeasuresGlyphs) {
  struct Row {
    char const* file;
    char32_t character;
    char const* glyphName;
    double advance;
    Box box;
  } const rows[] = {
      {"LiberationSans-Regular.ttf", 'H', "H", 0.7222, {0.0820, 0, 0.6406, 0.6880}},
      {"LiberationSerif-Italic.ttf", u'Ж', "uni0416", 0.9160, {-0.0259, 0, 0.9521, 0.6548}},
      {"wqy-microhei.ttc", u'日', "uni65E5", 1, {0.1719, -0.0898, 0.8242, 0.7656}},
  };
  for (Row const& row : rows) {
    SCOPED_TRACE(row.file);
    auto const program = FontProgram::Open(kFonts + row.file);
    ASSERT_TRUE(program);
    uint32_t const glyph = program->GlyphOfCharacter(row.character);
    // The way back must give the same character, even if the font has other names for the glyph.
    EXPECT_EQ(program->CharacterOfGlyph(glyph), row.character);
    EXPECT_EQ(program->NameOfGlyph(glyph), row.glyphName);
    EXPECT_EQ(program->GlyphOfName(row.glyphName), glyph);
    EXPECT_NEAR(program->AdvanceOf(glyph), row.advance, 0.0001);
    Box const box = Bounds(program->OutlineOf(glyph));
    EXPECT_NEAR(box.left, row.box.left, 0.0001);
    EXPECT_NEAR(box.bottom, row.box.bottom, 0.0001);
    EXPECT_NEAR(box.right, row.box.right, 0.0001);
    EXPECT_NEAR(box.top, row.box.top, 0.0001);
  }
}

TEST(FontProgram, ReadsWhatIsLeftOfDamagedFiles) {
  std::string const whole = BytesOnDisk(kFonts + "LiberationMono-Bold.ttf");
  for (size_t size = 0; size < whole.size(); size += 4999) {
    auto const program = FontProgram::Read(whole.substr(0, size));
    if (!program) continue;
    // Goes up to the count itself, so some programs are asked for a glyph that they do not have.
    for (uint32_t glyph = 0; glyph <= program->GlyphCount(); glyph += 10) program->OutlineOf(glyph);
    program->GetFacts();
  }
  EXPECT_FALSE(FontProgram::Read("no font"));
  EXPECT_FALSE(FontProgram::Open("/nowhere"));
}

// A program of Type 1 as fonts are written, with a letter that is made of two others. The B begins with what says how
// wide it is, where it may call subroutines: 0 says it, 1 calls 0, and 2 has the last word of it alone.
std::string Type1WithAccent(std::string const& widthOfB = "\x8B\xEF\r") {
  auto const encrypted = [](std::string text, Type1Cipher::Key key) {
    // Readers throw away the first four bytes after decrypting, so these stand in front of the
    // text. The lengths written before RD include them.
    text.insert(0, 4, 'x');
    // The state of the cipher depends on the bytes before, so each text starts with a new one.
    Type1Cipher cipher(key);
    for (char& byte : text) byte = cipher.Encrypt(byte);
    return text;
  };
  // Lengths from -107 to 107 are bytes from 32 on.
  auto const square = [](char side) {
    // Sets side bearing 0 and width 100, then draws from the origin to the right by side and up by
    // side, and closes. The byte for side is its length plus 139: 0xC0 is 53 and 0x8B is 0.
    return std::string{'\x8B', '\xEF', 13, '\x8B', '\x8B', 21, side, '\x8B', 5, '\x8B', side, 5, 9, 14};
  };
  // The accent is moved by 20 and 50. The base is code 65 in one byte, but the accent is 194, too
  // large for that: F7 56 means 0x56 + 108. Both are codes of StandardEncoding, whatever the
  // encoding of the font.
  std::string const accented{'\x8B', '\xEF', 13, '\x8B', '\x9F', '\xBD', '\xCC', '\xF7', '\x56', 12, 6};  // A, acute
  // The first three bytes of the square are its own width, which widthOfB replaces.
  std::string const called = widthOfB + square('\xD0').substr(3);
  // The 3 after Subrs and the 5 after CharStrings count the entries of the two loops below and
  // must change with them.
  std::string hidden =
      "dup /Private 8 dict dup begin /RD{string currentfile exch readstring pop}def /ND{def}def /BlueValues[]def\n"
      "/MinFeature{16 16}def /password 5839 def /Subrs 3 array\n";
  int number = 0;
  for (char const* const subroutine : {"\x8B\xEF\r\v", "\x8B\n\v", "\r\v"}) {
    // Encrypted here with the key for glyphs, and once more as part of the whole hidden text.
    std::string const data = encrypted(subroutine, Type1Cipher::kGlyph);
    hidden += "dup " + std::to_string(number++) + ' ' + std::to_string(data.size()) + " RD " + data + " ND\n";
  }
  hidden += "ND 2 index /CharStrings 5 dict dup begin\n";
  for (auto const& [name, outline] : std::vector<std::pair<std::string, std::string>>{{".notdef", square('\x8B')},
                                                                                      {"A", square('\xC0')},
                                                                                      {"B", called},
                                                                                      {"acute", square('\xA0')},
                                                                                      {"Aacute", accented}}) {
    std::string const data = encrypted(outline, Type1Cipher::kGlyph);
    hidden += '/' + name + ' ' + std::to_string(data.size()) + " RD " + data + " ND\n";
  }
  hidden += "end end readonly put put dup/FontName get exch definefont pop mark currentfile closefile\n";
  return "%!PS-AdobeFont-1.0: T\n11 dict begin /FontName /T def /PaintType 0 def /FontType 1 def\n"
         "/FontMatrix[.001 0 0 .001 0 0]def /Encoding StandardEncoding def /FontBBox{0 0 100 100}def\n"
         "currentdict end currentfile eexec\n" +
         encrypted(hidden, Type1Cipher::kProgram) + std::string(64, '0') + "\ncleartomark\n";
}

TEST(FontProgram, OfType1KeepsWhatItsLettersAreMadeOfWhenItIsCut) {
  auto const whole = FontProgram::Read(Type1WithAccent());
  ASSERT_TRUE(whole);
  uint32_t const letter = whole->GlyphOfName("Aacute");
  ASSERT_FALSE(whole->OutlineOf(letter).IsEmpty());
  std::string const bytes = CutProgram(*whole, {{0, letter}}, NeedsNames::No);
  auto const cut = FontProgram::Read(bytes);
  ASSERT_TRUE(cut);
  // Four are left: .notdef, "Aacute", and the "A" and "acute" that it needs. "B" is gone, and a
  // name that is not there gives glyph 0.
  EXPECT_EQ(4u, cut->GlyphCount());
  EXPECT_EQ(0u, cut->GlyphOfName("B"));
  // Glyphs may have new numbers after the cut, so the letter is found by name again.
  EXPECT_EQ(whole->OutlineOf(letter).numbers, cut->OutlineOf(cut->GlyphOfName("Aacute")).numbers);
  for (size_t size = 0; size < bytes.size(); size += 7) {  // damaged ones may give anything
    if (auto const damaged = FontProgram::Read(Type1WithAccent().substr(0, size))) {
      CutProgram(*damaged, {{0, damaged->GlyphOfName("Aacute")}}, NeedsNames::No);
    }
  }
}

TEST(FontProgram, OfType1IsPlainWhenAllReadersKnowHowItIsWritten) {
  // The width of B is written out, then comes from subroutine 0, which readers all follow. 8C
  // calls subroutine 1, which calls another, and 8D calls 2 after pushing 0 and 100 for it to use;
  // these two are not plain.
  for (auto const& [width, isPlain] : std::vector<std::pair<std::string, bool>>{
           {"\x8B\xEF\r", true}, {"\x8B\n", true}, {"\x8C\n", false}, {"\x8B\xEF\x8D\n", false}}) {
    std::string const bytes = Type1WithAccent(width);
    auto const program = FontProgram::Read(bytes);
    ASSERT_TRUE(program);
    // Width 100 times the .001 of FontMatrix, however it is stated.
    EXPECT_EQ(0.1, program->AdvanceOf(program->GlyphOfName("B")));
    EXPECT_EQ(isPlain, IsPlainType1(bytes)) << width.size();
  }
  // An encrypted part spelled in hexadecimal digits is not plain either.
  EXPECT_FALSE(IsPlainType1("currentfile eexec\nD9D66F63"));
}

}  // namespace
