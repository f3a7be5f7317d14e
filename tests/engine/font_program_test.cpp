/*
 * Checks FontProgram against fonts in RESOURCES_DIR. One test finds a glyph by character, follows
 * it back to the character and to and from its name, then compares advance and outline bounds as
 * fractions of the em. The other reads beginnings of a file, where a refusal is as good as a
 * program that answers without crashing.
 */
#include "engine/fonts/font_program.h"

#include <gtest/gtest.h>

#include "engine/base/file.h"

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
  // The first piece is empty, and the step keeps the number of pieces small.
  for (size_t size = 0; size < whole.size(); size += 4999) {
    auto const program = FontProgram::Read(whole.substr(0, size));
    if (!program) continue;
    // The bound is inclusive, so a count that is a multiple of ten also asks for the glyph just
    // past the last one.
    for (uint32_t glyph = 0; glyph <= program->GlyphCount(); glyph += 10) program->OutlineOf(glyph);
    program->GetFacts();
  }
  EXPECT_FALSE(FontProgram::Read("no font"));
  EXPECT_FALSE(FontProgram::Open("/nowhere"));
}

}  // namespace
