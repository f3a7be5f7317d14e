/*
 * Checks that glyphs can be taken out of CFF programs and written as new ones. Shape spells
 * outlines byte by byte, FontOf wraps them in a CffFont, WriteCff makes bytes of it and
 * FontProgram reads them back. TakeCffGlyphs then picks glyphs from that program, and its result
 * goes through WriteCff and Read again to be compared with the first. Other tests feed it damaged
 * outlines and wrong bytes, which must end in BadObject or in a program that can be read.
 */
#include <gtest/gtest.h>

#include "engine/base/error.h"
#include "engine/fonts/cff_reader.h"
#include "engine/fonts/embedded_program.h"

namespace {

// Outlines as these programs have them: numbers from -107 to 107 are one byte, operators lie below 32.
std::string Shape(std::initializer_list<int> numbersAndOperators) {
  std::string shape;
  // Values from 1000 on are operators, the rest numbers stored with 139 added: 0 becomes 0x8B,
  // -107 becomes 32 and 107 becomes 246. Numbers outside that range would turn into other bytes.
  for (int const value : numbersAndOperators) shape += static_cast<char>(value < 1000 ? value + 139 : value - 1000);
  return shape;
}
constexpr int kHStem = 1001, kVMove = 1004, kLine = 1005, kHLine = 1006, kCallOwn = 1010, kReturn = 1011, kEnd = 1014,
              kHStemMask = 1018, kHintMask = 1019, kMove = 1021, kCallShared = 1029;

// The move needs two numbers, so the extra one in front is the width. The line operator then goes
// right, up and left by turns, and the outline closes itself.
std::string const kSquare = Shape({50, 0, 0, kMove, 100, 100, -100, kHLine, kEnd});  // 50 is its width

CffFont FontOf(std::vector<std::string> const& shapes) {
  CffFont font;
  font.name = "Test";
  // One part with a single subroutine, which does nothing but return.
  font.parts = {{"", {"\x0B"}}};
  // Glyph 0 comes first, so the shapes given become glyphs 1, 2 and so on, with names "g1", "g2"
  // and codes to match.
  font.glyphs = {{kSquare}};
  for (std::string const& shape : shapes) {
    font.glyphs.push_back({shape, "g" + std::to_string(font.glyphs.size()), uint32_t(font.glyphs.size())});
  }
  return font;
}

TEST(Cff, GlyphsThatAreTakenOutKeepOutlinesHintsAndSubroutines) {
  // Numbers of subroutines are stored less 107 in small fonts, so -107 calls the first one, which
  // is this line.
  std::string const line = Shape({0, 100, kLine, kReturn}), unused = kSquare;
  // There are two stems, one before kHStemMask and one from the numbers before kHintMask, so the
  // mask is one byte long.
  std::string const hinted = Shape({20, 0, 10, kHStemMask, 30, 10, kHintMask}) + '\x1B' /* a mask, and no number */ +
                             Shape({5, 5, kMove, -107, kCallOwn, 30, 0, kLine, -107, kCallShared, kEnd});
  for (bool const hasCids : {false, true}) {
    SCOPED_TRACE(hasCids);
    CffFont font = FontOf({kSquare, hinted, kSquare});
    font.hasCids = hasCids;
    font.subroutines = {line, unused};
    font.parts = {{Shape({0, 10, 1006}), {line, unused}}};  // with the heights to which hints align
    // With CIDs the glyph uses the second part, so taking it out must also renumber its part to 0.
    if (hasCids) font.parts.push_back(font.parts[0]), font.glyphs[2].part = 1;
    auto const whole = FontProgram::Read(WriteCff(font));
    ASSERT_TRUE(whole);
    Path const outline = whole->OutlineOf(2);
    ASSERT_FALSE(outline.IsEmpty());

    CffFont taken = TakeCffGlyphs(*whole, {2});
    ASSERT_EQ(taken.glyphs.size(), 2u);
    EXPECT_EQ(taken.glyphs[1].shape, hinted);
    // The subroutine that is left stays number 0, so the call in the outline is still right.
    EXPECT_EQ(taken.subroutines, (std::vector<std::string_view>{line}));
    ASSERT_EQ(taken.parts.size(), 1u);
    EXPECT_EQ(taken.parts[0].entries, font.parts[0].entries);
    taken.glyphs[1].name = "A";
    taken.glyphs[1].code = 65;
    auto const made = FontProgram::Read(WriteCff(taken));
    ASSERT_TRUE(made);
    EXPECT_EQ(made->OutlineOf(1).numbers, outline.numbers);
    EXPECT_EQ(hasCids ? made->GlyphOfCid(65) : made->GlyphOfBuiltInCode(65), 1u);
  }
}

// Cutting them would end the process.
TEST(Cff, ProgramsThatUseAllCodesStayWhole) {
  std::string bytes = WriteCff(FontOf(std::vector<std::string>(256, kSquare)));
  // Format 0 with 255 codes, counting from 1. The length is given because the string begins with a
  // zero byte.
  size_t const codes = bytes.find(std::string("\0\xFF\1\2\3", 5));
  ASSERT_NE(codes, std::string::npos);
  // Format 1 with one range that starts at 0 and has 255 more codes.
  bytes.replace(codes, 4, std::string("\1\1\0\xFF", 4));  // one range from 0 to 255
  auto const whole = FontProgram::Read(bytes);
  ASSERT_TRUE(whole);
  EXPECT_EQ(CutProgram(*whole, {{0, 1}}, NeedsNames::No), "");
}

TEST(Cff, LettersWithAccentsBringWhatTheyAreMadeOf) {
  // An end with four numbers after the width puts two letters together: the accent, code 66, is
  // moved by 20 and 30 over the base, code 65. Both are looked up by standard name, hence 34 and
  // 35 below.
  CffFont font = FontOf({Shape({50, 20, 30, 65, 66, kEnd}), kSquare, kSquare});  // "A" with a "B" on it
  font.glyphs[2].standardName = 34;
  font.glyphs[3].standardName = 35;
  auto const whole = FontProgram::Read(WriteCff(font));
  ASSERT_TRUE(whole);
  CffFont taken = TakeCffGlyphs(*whole, {1});
  // Glyph 0, the letter asked for, and the two that it is made of.
  ASSERT_EQ(taken.glyphs.size(), 4u);
  taken.glyphs[1].name = "accented";
  auto const made = FontProgram::Read(WriteCff(taken));
  ASSERT_TRUE(made);
  EXPECT_FALSE(made->OutlineOf(1).IsEmpty());
  EXPECT_EQ(made->OutlineOf(1).numbers, whole->OutlineOf(1).numbers);
}

TEST(Cff, DamagedGlyphsAreRefused) {
  struct Case {
    char const* what;
    std::string shape;
  };
  std::string many;
  // One more than the 48 numbers that an outline may have waiting.
  for (int i = 0; i < 49; i++) many += Shape({1});
  std::vector<Case> const cases = {
      {"no end", Shape({0, 0, kMove})},
      {"nothing", ""},
      {"too few numbers", Shape({0, 0, kMove, 1, kLine, kEnd})},
      {"a line from nowhere", Shape({1, 1, kLine, kEnd})},
      {"too many numbers", many + Shape({kHLine, kEnd})},
      {"a subroutine that is not there", Shape({7, kCallOwn, kEnd})},
      {"a subroutine without number", Shape({kCallShared, kEnd})},
      {"a number that is cut short", "\x1C\x01"},
      {"a mask that is cut short", Shape({0, 10, kHStem, kHintMask})},
      {"an unknown operator", Shape({1002, kEnd})},
      {"numbers left over", Shape({0, kVMove, 1, 1, 1, kEnd})},
  };
  for (Case const& test : cases) {
    SCOPED_TRACE(test.what);
    auto const program = FontProgram::Read(WriteCff(FontOf({test.shape, kSquare})));
    ASSERT_TRUE(program);
    EXPECT_EQ(StatusOf([&] { TakeCffGlyphs(*program, {1}); }), EngineError::BadObject);
    // The square beside the damaged glyph can still be taken: damage counts only for the glyphs
    // asked for.
    EXPECT_EQ(StatusOf([&] { TakeCffGlyphs(*program, {2}); }), EngineError::None);
  }
  // Subroutines that call each other, each one many times.
  CffFont bomb = FontOf({Shape({-107, kCallShared, kEnd})});
  std::vector<std::string> subroutines;
  // Eight subroutines call the next one 100 times each, which makes 100^8 calls of the last. They
  // nest only nine deep, within the ten that the format allows, so a limit on depth alone does not
  // stop them.
  for (int next = -106; next < -98; next++) {
    std::string calls;
    for (int i = 0; i < 100; i++) calls += Shape({next, kCallShared});
    subroutines.push_back(calls + Shape({kReturn}));
  }
  subroutines.push_back(Shape({kReturn}));
  // The font holds views of these strings, so they must live until it is written.
  bomb.subroutines.assign(subroutines.begin(), subroutines.end());
  auto const program = FontProgram::Read(WriteCff(bomb));
  ASSERT_TRUE(program);
  EXPECT_EQ(StatusOf([&] { TakeCffGlyphs(*program, {1}); }), EngineError::BadObject);
}

// What comes out of a damaged program is still one that says the same.
TEST(Cff, ProgramsWithWrongBytesGiveSoundOnesOrNone) {
  CffFont font = FontOf({kSquare, Shape({-107, kCallOwn, 0, 0, kMove, 5, 5, kLine, kEnd})});
  std::string const bytes = WriteCff(font);
  for (size_t at = 0; at < bytes.size(); at++) {
    for (int const value : {0, 1, 14, 29, 255}) {
      std::string damaged = bytes;
      damaged[at] = static_cast<char>(value);
      auto const program = FontProgram::Read(damaged);
      if (!program) continue;
      // If taking the glyphs fails, nothing is left to check; if it succeeds, the result must be
      // readable.
      Attempt([&] {
        CffFont const taken = TakeCffGlyphs(*program, {1, 2});
        EXPECT_TRUE(FontProgram::Read(WriteCff(taken))) << at << ' ' << value;
      });
    }
  }
}

}  // namespace
